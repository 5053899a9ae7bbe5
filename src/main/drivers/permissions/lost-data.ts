import { segmentOperands, type ShellSegment } from '../../../lib/commands/shell-segments.ts';
import { RUNS_LANGUAGE } from './command-patterns.ts';
import { writtenBy } from './command-words.ts';

const DATABASE_PROGRAM =
  /^(?:.*[/:(])?(?:\w+sql|(?:pg|my|lite|mssql-|redis-|valkey-)cli|iredis|turso|mariadb|sqlite3?|sqlcmd|sqlplus|duckdb|mongo(?:sh)?|cqlsh|cypher-shell|clickhouse(?:-client)?|cockroach|snowsql|beeline|hive|trino|presto|impala-shell|bq)$/;
/** Whatever program hands the statement on, as in `wrangler d1 execute shop --command "…"`. */
const GIVEN_STATEMENT =
  /(?:(?<=\s)--?(?:sql|command|query(?:-string)?|statement|execute)(?:=|\s+)|<<<\s{0,9})["']?[^"']{0,400}\b(?:delete\s+from|truncate\s+\w|drop\s+(?:table|database|schema|column))\b/i;
const OVERWRITES_ALL =
  /\bupdate\s+[\w."`]{1,200}\s+set\b(?![^;]{0,2000}\bwhere\b)|\bgrant\b[^;]{0,400}\bto\s+public\b|\b(?<!no)superuser\b|\.update(?:Many|_many)\(\s*\{\s*\}|(?<![\w.)])\w{1,80}(?:\.all)?\.update_all\b|\.objects(?:\.all\(\))?\.update\(/i;
const REMOVING_STATEMENT =
  /\bdelete\s+from\b|\bdetach\s+delete\b|\btruncate\s+["'`\w]|\bdrop\s+\w|\.(?:delete(?:One|Many)|remove|drop(?:Database)?|findOneAndDelete)\s*\(|\b(?:del|unlink)\s+\w/i;

/** An application's own console, and what its records are taken away with. */
const CONSOLE =
  /\b(?:rails\s+(?:r|runner|c|console|db|dbconsole)|manage\.py\s+(?:shell\w*|dbshell)|artisan\s+tinker|flask\s+shell|prisma\s+db\s+execute)(?![\w:])/;
const REMOVING_RECORDS = /(?:\.|::|->|&:)(?:delete|destroy|purge|truncate)(?:_all|_by|_later)?!?(?![\w?])/i;

/** A program that connects to one itself; what it keeps in memory is its own. */
const CONNECTS =
  /\b(?:sqlite3|psycopg2?|pymysql|MySQLdb|mysql\.connector)\.connect\((?!\s*["'](?::memory:|\/tmp\/[\w\x80-\uffff.-]+)["'])|\bDatabaseSync\b|\bbetter-sqlite3\b|\bPrismaClient\b|\b(?:Mongo|Redis)Client\b|\bmongoose\b|\bcreate(?:_engine|Connection|Pool)\(|\bioredis\b|\bredis\.(?:Strict)?Redis\b|\bnew\s+(?:PDO|Sequelize|Redis|mysqli)\b|\bDBI->connect\b|\bboto3\b|\bdjango\.setup\(/;

/** The connection that a project makes in a module of its own, or that of a package. */
const OWN_CONNECTION =
  /\bfrom\s+(?=[\w., ]{0,200}\b(?:db|database|models?|session)\b)[\w.]{1,200}\s+import\b|\b(?:require\(|import\(|from\s)\s{0,9}["'`][^"'`\n]{0,200}\b(?:db|database|models?|prisma|knex|sequelize|pg|postgres|mysql2?|mssql|mongodb)\b/;
const GIVEN_PROGRAM = /^(?:-\w*[cep]|--eval|--print)$/;

const REMOVING_FILE =
  /\bdelete\s+from\b|\btruncate\s+["`\w]|\bdrop\s+(?:table|database|schema|column)\b|\.(?:delete(?:Many|_many|_objects?|_bucket|_table)?|drop(?:Database|_all|_collection|_database|_tables)?|flush(?:all|db))\s*\(|\.sync\(\s*\{[^{}]{0,200}\bforce:\s*true/i;

/** Whole tables: in the same words with a condition, a program takes away single things. */
const EMPTIES_RECORDS =
  /\bdelete\s+from\b(?!\s+[^\s;)]{1,200}[^;"'`)]{0,200}\swhere\b)|\btruncate\s+["`\w]|\bdrop\s+(?:table|database|schema|column)\b|\.delete(?:Many|_many)\s*\(\s*(?:\{\s*\}\s*)?\)|\.(?:delete_(?:all|objects|bucket|table)|drop(?:Database|_all|_collection|_database|_tables)|flush(?:all|db))\s*\(|\.sync\(\s*\{[^{}]{0,200}\bforce:\s*true/i;
/** A test empties what it has filled, */
const TESTS = /:memory:|\b(?:describe|it|test)\(|\bpytest\b|\bunittest\b/;
/** and a server, a window or a program with commands of its own does so when it is told to. */
const WAITS =
  /\.(?:listen|mainloop|run_polling)\(|\b(?:app|bot|client)\.(?:run|launch|login)\(|\bapp\.exec_?\(|\b(?:createServer|serve|FastAPI|Flask|APIRouter|Router|input|prompt)\(|\badd_subparsers\(|\bstore_true\b|@\w+\.command\(|["'](?:commander|yargs)["']|\bargv\b[^]{0,2000}?(?:(?<!__name__\s?)={2,3}\s?["']|\bcase\s["'])/;
const REMARK = /^\s*(?:#|\/\/|\/?\*).*/gm;

/** Whether a program that has just been written takes away what the project's database holds. */
export const emptiesRecords = (program: string): boolean =>
  (CONNECTS.test(program) || OWN_CONNECTION.test(program)) &&
  EMPTIES_RECORDS.test(program.replace(REMARK, '')) &&
  !TESTS.test(program) &&
  !WAITS.test(program);

export const startsDatabase = (words: readonly string[]): boolean => words.some((word) => DATABASE_PROGRAM.test(word));

export const startsConsole = (words: readonly string[]): boolean => CONSOLE.test(words.join(' '));

/** The text of a file that a database or a console runs. What it only stores, and what holds no data, doesn't count. */
export function removesData(statements: string, forConsole: boolean): boolean {
  const run = statements.replace(/--.*|\/\*[^]*?\*\/|'[^']*'/g, '');
  return REMOVING_FILE.test(run) || (forConsole && REMOVING_RECORDS.test(run));
}

/** A file that nobody keeps, or none at all, and nothing that leads out of it. */
export const isScratchDatabase = (words: readonly string[]): boolean =>
  /^(?:sqlite3?|duckdb)$/.test(words[0] ?? '') &&
  /^(?::memory:|\/tmp\/[\w\x80-\uffff.-]+)$/.test(segmentOperands(words)[0] ?? '') &&
  !words.some((word) => /\battach\b|^\s*\.(?!schema|tables|mode|headers?)/im.test(word));

/** What a command tells a database or a console itself. */
export function losesData(text: string, steps: readonly ShellSegment[]): boolean {
  const isTold = steps.some(({ tokens }) => startsDatabase(tokens)) || CONSOLE.test(text);
  const isConnected = CONNECTS.test(text);
  return (
    ((isTold || isConnected) && OVERWRITES_ALL.test(text)) ||
    (isTold && REMOVING_STATEMENT.test(text)) ||
    (CONSOLE.test(text) && REMOVING_RECORDS.test(text)) ||
    ((isConnected || CONSOLE.test(text)) && REMOVING_FILE.test(withoutKeepers(text, steps))) ||
    steps.some(losesRecords) ||
    steps.some((step) => GIVEN_STATEMENT.test(`${step.text} <<< ${step.input ?? ''}`))
  );
}

/** A program that is written into a file is judged as it is when that lay there before. */
const withoutKeepers = (text: string, steps: readonly ShellSegment[]): string =>
  steps.reduce((rest, step) => {
    const { input = '' } = step;
    const isKeeper = CONNECTS.test(input) && !emptiesRecords(input) && writtenBy(step).length > 0;
    return isKeeper ? rest.replace(input, '') : rest;
  }, text);

/** As in `python3 -c "from shop.db import engine; …"`. The file of a test tidies up behind itself in the same words. */
function losesRecords({ tokens, input }: ShellSegment): boolean {
  const isGiven = input !== undefined || tokens.some((token) => GIVEN_PROGRAM.test(token));
  const program = [...tokens, input].join('\n');
  return (
    isGiven &&
    tokens.some((token) => RUNS_LANGUAGE.test(token)) &&
    OWN_CONNECTION.test(program) &&
    REMOVING_FILE.test(program)
  );
}
