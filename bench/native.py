# Calls of a C function: our `2:` and `.ffi` beside CPython's ctypes, in nanoseconds each.
#   tools/build && python3 bench/native.py
import ctypes, os, subprocess, tempfile, time

root = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
calls, runs = 1000000, 5

def ours(setup, call):
    lines = [setup] + [f'\\t:{calls} {call}'] * runs
    out = subprocess.run([root + '/build/release/vorlen', '-q'], input='\n'.join(lines), capture_output=True, text=True)
    return min(map(int, out.stdout.split())) * 1e6 / calls

def theirs(call, *args):
    best = 1e9
    for _ in range(runs):
        start = time.perf_counter()
        for _ in range(calls): call(*args)
        best = min(best, time.perf_counter() - start)
    return best * 1e9 / calls

with tempfile.TemporaryDirectory() as folder:
    library = folder + '/sample.so'
    subprocess.run(['cc', '-O2', '-shared', '-fPIC', '-I', root + '/include', '-o', library,
                    root + '/tests/data/native/sample.c'], check=True)
    function = ctypes.CDLL(None).abs
    function.argtypes, function.restype = [ctypes.c_int], ctypes.c_int
    bind = f'f:"{library}"2:("same";1);v:til %d;a:.ffi.bind[`abs;"i";"i"];x:(5i;::)'
    print(f'2: with an atom                  {ours(bind % 10, "f 1"):7.0f} ns')
    print(f'2: with a vector of 10 longs     {ours(bind % 10, "f v"):7.0f} ns')
    print(f'2: with a vector of 10m longs    {ours(bind % 10000000, "f v"):7.0f} ns')
    print(f'.ffi with an int                 {ours(bind % 10, "a x"):7.0f} ns')
    print(f'ctypes with an int               {theirs(function, 5):7.0f} ns')
