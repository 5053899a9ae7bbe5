/** A text without placeholders, or a name that may stand for one. */
const STATIC = String.raw`(?:[rb]?"(?:[^"\\\n]|\\.)*"|[rb]?'(?:[^'\\\n]|\\.)*'|${'`'}[^${'`'}$\\]*${'`'}|[A-Za-z_$][\w$]*)`;
const WRITING_MODE = String.raw`\s*,\s*(?:mode\s*=\s*)?[rbu]?(["'])[^"'\n]*[awx+][^"'\n]*\2`;
/** As libraries for data, plots and pictures name the methods that write a file. */
const SAVING_METHODS =
  '(?:savefig|imsave|imwrite|save|savetxt|savez(?:_compressed)?|write_(?:csv|html|image|json|parquet)|to_(?:csv|excel|feather|html|json|latex|markdown|parquet|pickle))';
const PATH_WRITERS = '(?:touch|unlink|write_bytes|write_text)';

/** Calls that write the file named by their first argument. */
const WRITING_CALLS = [
  String.raw`Bun\.write\(\s*(${STATIC})\s*[,)]`,
  String.raw`Deno\.write(?:Text)?File(?:Sync)?\(\s*(${STATIC})\s*[,)]`,
  String.raw`(?<![\w$])(?:appendFile|outputFile|writeFile)(?:Sync)?\(\s*(${STATIC})\s*[,)]`,
  String.raw`(?<![\w$])open\(\s*(${STATIC})${WRITING_MODE}`,
  String.raw`(?<![\w$])open\(\s*(${STATIC})\s*\)\.(?:write|writelines|truncate)\(`,
  String.raw`(?<![\w$])Path\(\s*(${STATIC})\s*\)\.${PATH_WRITERS}\(`,
  String.raw`\.${SAVING_METHODS}\(\s*(${STATIC})\s*[,)]`,
  // What is kept comes before its place.
  String.raw`(?<![\w$.])(?:joblib\.dump|torch\.save)\([^,\n]+,\s*(${STATIC})\s*[,)]`,
].map((source) => new RegExp(source, 'g'));
const ASSIGNMENT = new RegExp(
  String.raw`(?:^|[\n;])[ \t]*(?:(?:const|let|var)[ \t]+)?([A-Za-z_$][\w$]*)[ \t]*=[ \t]*(${STATIC})[ \t]*(?=[;\n]|$)`,
  'g',
);
const PATH_USE = new RegExp(
  String.raw`(?:^|[\n;])[ \t]*(?<name>[A-Za-z_]\w*)[ \t]*=[ \t]*(?:pathlib\.)?Path\(\s*(?<path>${STATIC})\s*\)[ \t]*(?=[;\n]|$)|(?<![\w$.])(?<used>[A-Za-z_]\w*)\.${PATH_WRITERS}\(`,
  'g',
);
/** Calls that name the files of a folder, by a pattern or all of them. */
const LISTING = new RegExp(
  String.raw`(?:\bPath\(\s*(${STATIC})\s*\)\.|(?<![\w$]))(?:[\w$]+\.)?(?:i?glob|rglob|iterdir|walk|listdir|scandir|globSync|readdir(?:Sync)?)\(\s*(${STATIC})?`,
  'g',
);
const FUNCTION = /^def[ \t]+([A-Za-z_]\w*)\(\s*([A-Za-z_]\w*)[^\n]*\n((?:[ \t][^\n]*(?:\n|$))*)/gm;

/** What an inline script writes, as its calls name it. Calls in comments and in texts don't count. */
export const scriptWritePaths = (code: string): string[] =>
  readScript(code).written.filter((path) => path !== undefined);

/** Where a script looks for files, as commands that find them; nothing if its calls name all that it writes. */
export function scriptSearches(code: string): string[][] {
  const { isCode, valueOf, written } = readScript(code);
  if (!written.includes(undefined)) return [];
  const patterns = [...code.matchAll(LISTING)]
    .filter(({ index }) => isCode[index] === 1)
    .map(([, folder = '', listed = '']) => [valueOf(folder), valueOf(listed)].filter(Boolean).join('/'));
  // Each search goes through all files.
  return [...new Set(patterns)].map((pattern) => {
    const place = pattern.replace(/(?:^|\/)[^/]*[*?[{].*$/, '') || '.';
    const [ending] = /\*\.[\w.]+$/.exec(pattern) ?? [];
    return ['find', place, ...(ending ? ['-name', ending] : [])];
  });
}

/** A path that is written is undefined where only the running script knows it. */
function readScript(code: string): {
  isCode: Uint8Array;
  valueOf: (expression: string) => string | undefined;
  written: (string | undefined)[];
} {
  const isCode = codePositions(code);
  const variables = staticVariables(code, isCode);
  const valueOf = (expression: string) => staticStringValue(expression) ?? variables.get(expression);
  const calls = (pattern: RegExp) =>
    [...code.matchAll(pattern)].filter(({ index }) => isCode[index] === 1).map(([, path = '']) => valueOf(path));
  const helpers = pathWritingHelpers(code).map(
    (name) => new RegExp(String.raw`(?<![\w$.]|def )${name}\(\s*(${STATIC})\s*[,)]`, 'g'),
  );
  const written = [
    ...WRITING_CALLS.flatMap(calls),
    ...helpers.flatMap(calls),
    ...pathObjectWrites(code, isCode, valueOf),
  ];
  return { isCode, valueOf, written };
}

/** Agents like to write one function that rewrites a file, and to call it for each. */
function pathWritingHelpers(code: string): string[] {
  return [...code.matchAll(FUNCTION)].flatMap(([, name = '', parameter = '', body = '']) => {
    const writes = new RegExp(
      String.raw`\bopen\(\s*(${parameter})${WRITING_MODE}|\bPath\(\s*${parameter}\s*\)\.${PATH_WRITERS}\(|\b${parameter}\.write_(?:text|bytes)\(`,
    );
    return writes.test(body) ? [name] : [];
  });
}

function pathObjectWrites(
  code: string,
  isCode: Uint8Array,
  valueOf: (expression: string) => string | undefined,
): (string | undefined)[] {
  const objects = new Map<string, string | undefined>();
  const written: (string | undefined)[] = [];
  for (const { index, 0: match, groups = {} } of code.matchAll(PATH_USE)) {
    if (isCode[index + match.search(/[A-Za-z_]/)] !== 1) continue;
    if (groups['name'] !== undefined) objects.set(groups['name'], valueOf(groups['path'] ?? ''));
    else written.push(objects.get(groups['used'] ?? ''));
  }
  return written;
}

function staticVariables(code: string, isCode: Uint8Array): Map<string, string> {
  const variables = new Map<string, string>();
  for (const { index, 0: match, 1: name = '', 2: expression = '' } of code.matchAll(ASSIGNMENT)) {
    const value = staticStringValue(expression);
    if (value !== undefined && isCode[index + match.search(/[A-Za-z_$]/)] === 1) variables.set(name, value);
  }
  return variables;
}

function staticStringValue(expression: string): string | undefined {
  const [, raw, , text] = /^([rb]?)(["'`])(.*)\2$/s.exec(expression) ?? [];
  return raw === 'r' ? text : text?.replace(/\\(.)/g, '$1');
}

/** Marks the characters that are neither in a comment nor in a text. */
function codePositions(code: string): Uint8Array {
  const isCode = new Uint8Array(code.length).fill(1);
  const spans =
    /(?<![^\s;(])#[^\n]*|(?<!:)\/\/[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|("""|''')(?:\\[\s\S]|(?!\1)[\s\S])*(?:\1|$)|(["'`])(?:\\[\s\S]|(?!\2)[^\\])*(?:\2|$)/g;
  for (const { index, 0: span } of code.matchAll(spans)) isCode.fill(0, index, index + span.length);
  return isCode;
}
