// DuckDB's library, which is opened when it is first needed: its functions, and its objects as owners.
//
// Every function that can fail answers a status and leaves an error object. `duck_call` makes a failure of them:
//
//   duck_statements statements;
//   if (failure problem = duck_call(duckdb.parse_sql, connection, text, statements.out())) return problem;
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "mem/error.h"

using duck = struct duck_object*; // any object of the library's

// A pointer and a length that own nothing: the bytes must outlive it, and they need not end in a
// zero.
struct duck_text {
    const char* data;
    uint64_t size;

    // Leaves both fields unset in a plain declaration; with braces, as in `duck_text text{}`, they
    // are zero. Code that may read a text which no call has filled needs the braces.
    duck_text() = default;
    duck_text(std::string_view text) : data(text.data()), size(text.size()) {}
    // Null data reads as empty text whatever the size says, so duck_failure can pass on a text
    // that was never filled.
    operator std::string_view() const { return {data ? data : "", data ? size : 0}; }
};
// The items of a vector, made flat: `valid` has a bit for each row, and is null when no row is NULL.
struct duck_view {
    // The library writes this struct through vector_get_view, so the order and widths of its
    // fields are part of the binary interface and cannot be changed here alone. The items have no
    // type; the reader casts them to that of the column.
    const void* data;
    const uint64_t* valid;
    const uint32_t* selected;
    uint64_t count;

    // Row 70 is bit 6 of word 1, since 70 / 64 is 1 and 70 % 64 is 6. A set bit means that there
    // is a value. The row is not compared with `count`; the caller keeps it in range.
    bool has(int64_t row) const { return !valid || valid[row / 64] >> (row % 64) & 1; }
};
// Clears a row's bit in a vector's validity.
inline void duck_set_null(uint64_t* valid, int64_t row) { valid[row / 64] &= ~(uint64_t(1) << (row % 64)); }
struct duck_entry { // a row of lists: where its items stand among those of all rows
    // A start of 3 and a count of 2 are items 3 and 4 of the child vector.
    uint64_t start, count;
};
// The three parts are kept apart because a month has no fixed number of days, nor a day a fixed
// number of microseconds. A conversion to one number has to choose those lengths.
struct duck_interval {
    int32_t months, days;
    int64_t micros;
};
// Two's complement in two halves, the low one first: the value is high * 2^64 + low. So -1 has a
// high of -1 and a low with all 64 bits set.
struct duck_int128 {
    uint64_t low;
    int64_t high;
};
// State that is handed to the library together with the function that frees it, so whoever makes
// the state must not free it as well. `equals` may be null, as it is for the states of a batch
// source.
struct duck_user_data {
    void* data;
    void (*destroy)(void*);
    bool (*equals)(void*, void*);
};
using duck_callback = void (*)(duck info, duck context, duck* error);
using duck_bind_callback = void (*)(duck arguments, duck info, duck context, duck* error);

// clang-format off
#define DUCKDB_DESTROYERS(row) \
    row(environment) row(instance) row(connection) row(error_info) row(statement_iterator) row(sql_statement) \
    row(result) row(schema) row(data_chunk) row(logical_type) row(value) row(column_data_collection) \
    row(replacement_scan) row(qname) row(table_function)

// A row is a function's name and its parameters without the last one, the error object, which
// DUCKDB_SLOT adds. The list is expanded twice, here into slots and in duckdb_load into imports,
// so a new row gives both. The addresses are cast on import, so the compiler cannot notice a
// parameter that differs from the library's. What comes out as `borrowed` belongs to another
// object: keep it in a plain `duck`, since a duck_owner would destroy it.
#define DUCKDB_FUNCTIONS(row) \
    row(environment_create, duck* out) \
    row(instance_create_with_options, duck environment, const duck_text* names, const duck_text* values, uint64_t n, \
        duck* out) \
    row(instance_get_config, duck instance, duck* borrowed) \
    row(instance_attach, duck instance, const duck_text* name, const duck_text* path, duck options, bool is_default) \
    row(connection_create, duck instance, duck* out) \
    row(connection_get_factory, duck connection, duck* borrowed) \
    row(connection_interrupt, duck connection) \
    row(connection_get_config, duck connection, duck* borrowed) \
    row(config_set_option_text, duck config, const duck_text* name, const duck_text* value, int scope) \
    row(parse_sql, duck connection, const char* sql, duck* statements) \
    row(statement_iterator_next, duck statements, duck* statement) \
    row(sql_statement_get_type, duck statement, int* type) \
    row(sql_statement_get_text, duck statement, duck_text* text) \
    row(sql_statement_get_parameter_count, duck statement, uint64_t* count) \
    row(sql_statement_get_parameter_name, duck statement, uint64_t i, duck_text* name) \
    row(statement_execute, duck connection, duck statement, const duck_text* names, const duck* values, uint64_t n, \
        duck* result) \
    row(result_get_result_type, duck result, int* type) \
    row(result_get_schema, duck result, duck* schema) \
    row(result_fetch_chunk, duck result, duck* chunk) \
    row(schema_get_count, duck schema, uint64_t* count) \
    row(schema_get_field, duck schema, uint64_t i, duck_text* name, duck* borrowed_type) \
    row(data_chunk_create, duck factory, const duck* types, uint64_t n, duck* out) \
    row(data_chunk_get_size, duck chunk, uint64_t* rows) \
    row(data_chunk_get_vector, duck chunk, uint64_t i, duck* borrowed) \
    row(vector_flatten, duck vector) \
    row(vector_get_view, duck vector, duck_view* view) \
    row(vector_get_data_mutable, duck vector, void** data) \
    row(vector_flat_get_validity_mutable, duck vector, uint64_t** valid) \
    row(vector_get_size, duck vector, uint64_t* size) \
    row(vector_set_size, duck vector, uint64_t size) \
    row(vector_get_child, duck vector, uint64_t i, duck* borrowed) \
    row(vector_get_value, duck vector, uint64_t row, duck* value) \
    row(vector_get_arena, duck vector, duck* borrowed) \
    row(arena_allocate, duck arena, uint64_t n, uint8_t** bytes) \
    row(logical_type_copy, duck type, duck* out) \
    row(logical_type_get_id, duck type, int* id) \
    row(logical_type_get_param_count, duck type, uint64_t* count) \
    row(logical_type_get_param, duck type, uint64_t i, duck_text* name, duck* value) \
    row(factory_create_type_from_text, duck factory, const duck_text* text, duck* out) \
    row(value_is_null, duck value, bool* is) \
    row(value_to_string, duck value, char* buffer, uint64_t capacity, uint64_t* length) \
    row(value_get_type, duck value, duck* type) \
    row(value_get_varchar, duck value, duck_text* text) \
    row(value_get_utinyint, duck value, uint8_t* x) \
    row(value_get_bigint, duck value, int64_t* x) \
    row(value_create_type, duck factory, duck type, duck* out) \
    row(column_data_collection_create, duck factory, const duck* types, uint64_t n, duck* out) \
    row(replacement_scan_create, duck factory, duck* out) \
    row(replacement_scan_set_callback, duck scan, duck_callback f) \
    row(replacement_scan_set_user_data, duck scan, const duck_user_data* data) \
    row(replacement_scan_get_user_data, duck info, void** data) \
    row(replacement_scan_get_name, duck info, duck* qname) \
    row(replacement_scan_set_collection, duck info, duck collection, const duck_text* columns, uint64_t n) \
    row(connection_register_replacement_scan, duck connection, duck scan) \
    row(qname_get_part_count, duck qname, uint64_t* count) \
    row(qname_get_part, duck qname, uint64_t i, duck_text* part) \
    row(table_function_create, duck factory, duck* out) \
    row(table_function_set_name, duck function, const duck_text* name) \
    row(table_function_set_bind_callback, duck function, duck_bind_callback f) \
    row(table_function_set_init_global_callback, duck function, duck_callback f) \
    row(table_function_set_init_local_callback, duck function, duck_callback f) \
    row(table_function_set_exec_callback, duck function, duck_callback f) \
    row(table_function_set_partition_data_callback, duck function, duck_callback f) \
    row(table_function_bind_add_result_column, duck info, const duck_text* name, duck type) \
    row(table_function_bind_set_cardinality, duck info, uint64_t rows, bool is_exact) \
    row(table_function_init_global_set_global_state, duck info, const duck_user_data* state) \
    row(table_function_init_global_set_max_threads, duck info, uint64_t n) \
    row(table_function_init_local_set_local_state, duck info, const duck_user_data* state) \
    row(table_function_exec_get_global_state, duck info, void** state) \
    row(table_function_exec_get_local_state, duck info, void** state) \
    row(table_function_exec_get_output_chunk, duck info, duck* borrowed) \
    row(table_function_partition_data_get_local_state, duck info, void** state) \
    row(table_function_partition_data_set_batch_index, duck info, uint64_t i) \
    row(connection_register_table_function, duck connection, duck function)
// clang-format on

struct duckdb_functions {
// parse_sql becomes int (*parse_sql)(duck connection, const char* sql, duck* statements, duck*
// error). The status is 0 on success.
#define DUCKDB_SLOT(name, ...) int (*name)(__VA_ARGS__, duck * error);
    DUCKDB_FUNCTIONS(DUCKDB_SLOT)
#undef DUCKDB_SLOT
#define DUCKDB_SLOT(name) void (*name##_destroy)(duck*);
    DUCKDB_DESTROYERS(DUCKDB_SLOT)
#undef DUCKDB_SLOT
    void (*error_info_get_text)(duck error, duck_text* text);
    int (*error_info_set_text)(duck error, const duck_text* text); // of one that a callback is given
    int (*error_info_set_code)(duck error, int code);              // which makes it a failure
};
extern duckdb_functions duckdb; // all there once duckdb_load was true

// Looks for the library each time until it is found. The reason says why it was not.
bool duckdb_load(std::string* reason);
// Only tells; unlike duckdb_load it does not look for the library.
bool duckdb_is_loaded();

// Owns one object of the library and destroys it once. The parameter names a slot of `duckdb` and
// not a function, because the address is known only after loading; it is read when an object is
// destroyed. The move operations below rule out copies, so two owners cannot come to hold the same
// object by copying.
template <void (*duckdb_functions::*Destroy)(duck*)>
class duck_owner {
public:
    duck_owner() = default;
    duck_owner(duck_owner&& other) noexcept : object(std::exchange(other.object, nullptr)) {}
    // Swaps instead of destroying: the old object goes to `other` and lives until that one is
    // destroyed or reset, for a temporary the end of the statement. Moving an owner to itself
    // leaves it as it was.
    duck_owner& operator=(duck_owner&& other) noexcept {
        std::swap(object, other.object);
        return *this;
    }
    ~duck_owner() { reset(); }

    duck get() const { return object; }
    // Lets an owner stand where a function wants a `duck`. Ownership stays here, so the pointer
    // must not be kept beyond the owner's life.
    operator duck() const { return object; }
    duck* out() { // for the function that makes it
        // Frees what a former call made, so an owner can be used again in a loop, and leaves null
        // if the function then fails without writing.
        reset();
        return &object;
    }
    void reset() {
        // An empty owner does not touch the slot, so it can be destroyed even where the library
        // was never loaded.
        if (object) (duckdb.*Destroy)(&object);
        object = nullptr;
    }

private:
    duck object = nullptr;
};
using duck_environment = duck_owner<&duckdb_functions::environment_destroy>;
using duck_instance = duck_owner<&duckdb_functions::instance_destroy>;
using duck_connection = duck_owner<&duckdb_functions::connection_destroy>;
using duck_error = duck_owner<&duckdb_functions::error_info_destroy>;
using duck_statements = duck_owner<&duckdb_functions::statement_iterator_destroy>;
using duck_statement = duck_owner<&duckdb_functions::sql_statement_destroy>;
using duck_result = duck_owner<&duckdb_functions::result_destroy>;
using duck_schema = duck_owner<&duckdb_functions::schema_destroy>;
using duck_chunk = duck_owner<&duckdb_functions::data_chunk_destroy>;
using duck_type = duck_owner<&duckdb_functions::logical_type_destroy>;
using duck_value = duck_owner<&duckdb_functions::value_destroy>;
using duck_collection = duck_owner<&duckdb_functions::column_data_collection_destroy>;
using duck_scan = duck_owner<&duckdb_functions::replacement_scan_destroy>;
using duck_qname = duck_owner<&duckdb_functions::qname_destroy>;
using duck_table_function = duck_owner<&duckdb_functions::table_function_destroy>;

ref q_duckdb_fail(std::string_view text); // 'duckdb; natives leave the text to .duckdb.err
// The error stays the caller's. Null is allowed and gives an empty text.
ref duck_failure(duck error);             // with DuckDB's own text

template <class... P, class... A>
failure duck_call(int (*f)(P...), A&&... args) {
    // Destroyed on return, after duck_failure below has made a q value of its text.
    duck_error error;
    // The error goes last, where DUCKDB_SLOT put it. An empty failure means success and tests as
    // false, which is why callers write `if (failure why = duck_call(...)) return why;`.
    if (f(std::forward<A>(args)..., error.out()) == 0) return {};
    return duck_failure(error);
}
// For questions whose failure means that there is no answer.
template <class... P, class... A>
bool duck_ask(int (*f)(P...), A&&... args) {
    // With null for the error there is no object to free, and the reason is lost. Set what the
    // call should fill beforehand, as on failure it may be left unwritten.
    return f(std::forward<A>(args)..., nullptr) == 0;
}

// Replaces the text. After a failure it holds a leftover buffer, not a shorter form of the value.
failure duck_value_text(duck value, std::string* text); // as DuckDB shows it
