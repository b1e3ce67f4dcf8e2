# embed_files(OUTPUT FILE...) writes an assembler source that holds the files' bytes and the table declared in
# src/runtime/embedded.h. Each text is followed by a zero byte that its size does not count.
function(embed_files output)
  set(texts "")
  set(rows "")
  set(paths "")
  set(count 0)
  foreach(file ${ARGN})
    set(path ${PROJECT_SOURCE_DIR}/${file})
    list(APPEND paths ${path})
    string(APPEND texts
      "name_${count}: .asciz \"${file}\"\n"
      "text_${count}: .incbin \"${path}\"\n"
      "end_${count}: .byte 0\n")
    string(APPEND rows "    .quad name_${count}, text_${count}, end_${count} - text_${count}\n")
    math(EXPR count "${count} + 1")
  endforeach()
  file(CONFIGURE OUTPUT ${output} @ONLY CONTENT [[
    .section .rodata
@texts@
    .section .data.rel.ro, "aw"
    .balign 32
    .globl embedded_files
    .type embedded_files, %object
    .size embedded_files, @count@ * 24
embedded_files:
@rows@
    .section .rodata
    .balign 8
    .globl embedded_file_count
    .type embedded_file_count, %object
    .size embedded_file_count, 8
embedded_file_count:
    .quad @count@
    .section .note.GNU-stack, "", %progbits
]])
  set_source_files_properties(${output} PROPERTIES
    OBJECT_DEPENDS "${paths}"
    COMPILE_OPTIONS -Wno-unused-command-line-argument)   # clang's, of definitions meant for C++
endfunction()
