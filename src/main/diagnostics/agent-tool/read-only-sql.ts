export const MAX_QUERY_SQL_LENGTH = 4_000;
export const MAX_QUERY_ROWS = 200;
const MAX_QUERY_PARAMS = 32;

/** They describe the schema, and none of them sets anything. */
export const READABLE_PRAGMAS = [
  'table_list',
  'table_info',
  'table_xinfo',
  'index_list',
  'index_info',
  'index_xinfo',
  'foreign_key_list',
];
/**
 * The optional quote or bracket before the parenthesis also catches quoted names, such as
 * "load_extension"(.
 */
const DENIED_SQL_FUNCTIONS = /\b(?:load_extension|readfile|writefile|edit|fts3_tokenizer)["'`\]]?\s*\(/i;

export type QueryParam = string | number | null;

/** The text to run for one statement that only reads; anything else is refused with a sentence. */
export function readOnlyStatement(input: string): string {
  const given = input.trim();
  if (given === '') throw new Error('sql is required for query_sql');
  if (given.length > MAX_QUERY_SQL_LENGTH) throw new Error(`sql must be at most ${MAX_QUERY_SQL_LENGTH} characters`);
  // "SELECT 1;;" passes because trailing semicolons are dropped. One left elsewhere is refused
  // below, even inside a string literal.
  const sql = given.replace(/;+$/, '').trim();
  if (sql === '' || sql.includes(';'))
    throw new Error('query_sql accepts exactly one statement — remove the extra ";"');
  if (sql.includes('\0')) throw new Error('sql must not contain a null byte');
  if (DENIED_SQL_FUNCTIONS.test(sql)) throw new Error('That SQL function is not allowed in read-only diagnostics');

  // Text that starts with a comment yields an empty word and so ends in the refusal below.
  const word = /^[a-z_]*/i.exec(sql)?.[0].toLowerCase();
  // The newlines keep a trailing -- comment from swallowing the closing parenthesis. The limit is
  // 201, so one extra row can show that more than 200 exist.
  if (word === 'select' || word === 'with') return `SELECT * FROM (\n${sql}\n) LIMIT ${MAX_QUERY_ROWS + 1}`;
  if (word === 'pragma') assertReadablePragma(sql.slice(word.length));
  else if (word !== 'explain')
    throw new Error('query_sql accepts read-only SELECT, WITH, EXPLAIN, or schema PRAGMA statements only');
  return sql;
}

export function normalizeQueryParams(params: readonly unknown[]): QueryParam[] {
  if (params.length > MAX_QUERY_PARAMS) throw new Error(`query_sql accepts at most ${MAX_QUERY_PARAMS} parameters`);
  return params.map((value, index) => {
    if (value === null || value === undefined) return null;
    if (typeof value === 'string') return value;
    if (typeof value === 'number') return Number.isFinite(value) ? value : null;
    if (typeof value === 'boolean') return Number(value);
    throw new Error(`Query parameter ${index + 1} must be a string, number, boolean, or null`);
  });
}

function assertReadablePragma(rest: string): void {
  // For "main".table_info("db_meta") this keeps "main".table_info, and the part after the last dot
  // gives table_info.
  const qualified = rest.trim().split(/[\s(=]/)[0] ?? '';
  const name = /^"?([a-z_]\w*)/i.exec(qualified.split('.').at(-1) ?? '')?.[1]?.toLowerCase() ?? '(unknown)';
  if (!READABLE_PRAGMAS.includes(name))
    throw new Error(`PRAGMA ${name} is not allowed. Allowed: ${READABLE_PRAGMAS.join(', ')}`);
}
