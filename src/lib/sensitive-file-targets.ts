/**
 * Walks a tool call's input and collects the words that may name files, then holds each against
 * the block list. inspect goes down the nested input and, by field name, hands a string to add,
 * commandTargets or patchTargets. commandTargets splits shell text into words and calls itself or
 * languageTargets for code inside a command. These paths end in add, which resolves a word,
 * compares it through matches and glob, and appends to the shared found list. Because found and
 * added live for one call, repeated words and paths are reported once.
 */
export interface SensitiveFileTarget {
  /** Absolute, with "/" separators. */
  path: string;
  /** As the user wrote it. */
  pattern: string;
}

/**
 * The files of a tool call that the user's block list names, in the order they stand there. Prose, written content and
 * the tool's own name never count. It catches ordinary operands and is no sandbox.
 *
 * Its source is also copied into a module that runs inside another program, so it may use nothing outside its body.
 */
export function sensitiveFileTargets(
  toolName: string,
  input: unknown,
  cwd: string,
  patterns: readonly string[],
  /** The path as the shell would reach it: home folder expanded, links followed. */
  canonicalize?: (candidate: string) => string,
  exists?: (path: string) => boolean,
): SensitiveFileTarget[] {
  // Depth counts from 0 and is refused only above the limit, so a command may hold three further
  // levels of commands. The limits end the recursion on input that nests deeply.
  const MAX_TARGETS = 64;
  const MAX_PATH = 4_096;
  const MAX_NESTED_COMMANDS = 3;
  const MAX_NESTED_INPUTS = 6;
  // A string under one of these keys goes to add whole, spaces included, and is not split like a
  // command.
  const PATH_KEYS = new Set([
    'path',
    'paths',
    'file',
    'files',
    'file_path',
    'notebook_path',
    'filePath',
    'filepath',
    'filename',
    'fileName',
    'file_paths',
    'filePaths',
    'directory',
    'directories',
    'root',
    'cwd',
    'sourcePath',
    'destinationPath',
    'oldPath',
    'newPath',
    'targetPath',
    'source',
    'destination',
    'target',
    'uri',
    'fileUri',
  ]);
  // Such a field is dropped with everything beneath it, so a path key nested inside a prose field
  // is not looked at either.
  const PROSE_KEYS = new Set(['code', 'content', 'text', 'prompt', 'description', 'message', 'query', 'title']);
  // The word after one of these is a value, not an operand. Without the list, `find . -name .env`
  // would count .env as a file that the command opens.
  const VALUE_OPTIONS = new Set([
    '-g',
    '--glob',
    '-t',
    '--type',
    '--type-add',
    '--include',
    '--exclude',
    '-A',
    '-B',
    '-C',
    '--after-context',
    '--before-context',
    '--context',
    '-m',
    '--max-count',
    '--max-depth',
    '--max-columns',
    '-j',
    '--threads',
    '-name',
    '-iname',
    '-lname',
    '-ilname',
    '-path',
    '-ipath',
    '-wholename',
    '-iwholename',
    '-regex',
    '-iregex',
    '-newer',
    '-newermt',
    '-newerat',
    '-mtime',
    '-mmin',
    '-atime',
    '-amin',
    '-ctime',
    '-cmin',
    '-size',
    '-perm',
    '-user',
    '-group',
    '-fstype',
    '-mindepth',
    '-printf',
  ]);
  // The name must stand at the start or after a space, slash or parenthesis, so /usr/bin/python3
  // is recognised and mypython is not. close relies on the shells, and no other name here, ending
  // in "sh".
  const RUNNER = /(?<=^|[\s/(])(?:python[\d.]*|node|bun|deno|ruby|perl|php|(?:ba|z|da|fi)?sh)(?=\.exe|\s|$)/;
  const found: SensitiveFileTarget[] = [];

  // Works on the text alone and never asks the disk: /a/./b/../c becomes /a/c, and a ".." above
  // the root is dropped.
  const normalize = (path: string): string => {
    const slashed = path.replaceAll('\\', '/').normalize('NFC');
    const kept: string[] = [];
    for (const segment of slashed.split('/')) {
      if (segment === '..') kept.pop();
      else if (segment !== '' && segment !== '.') kept.push(segment);
    }
    // A drive path such as C:\x has no leading slash and must not gain one, so it comes out as
    // C:/x.
    return (slashed.startsWith('/') ? '/' : '') + kept.join('/');
  };

  // Here * also spans "/", and ? takes one character of any kind. After a mismatch only the latest
  // star is widened, which keeps the work within pattern length times value length. With *.env and
  // a.b.env, the star first takes "a", fails at "b", and widens to "a.b" before the rest fits.
  const glob = (pattern: string, value: string): boolean => {
    let inPattern = 0;
    let star = -1;
    let resume = 0;
    for (let at = 0; at < value.length;) {
      if (pattern[inPattern] === '*') {
        star = inPattern;
        resume = at;
        inPattern += 1;
      } else if (pattern[inPattern] === '?' || pattern[inPattern] === value[at]) {
        inPattern += 1;
        at += 1;
      } else if (star >= 0) {
        inPattern = star + 1;
        resume += 1;
        at = resume;
      } else return false;
    }
    // The value is used up, so the rest of the pattern may only be stars, which can stand for
    // nothing.
    return /^\**$/.test(pattern.slice(inPattern));
  };

  const matches = (target: string, written: string): boolean => {
    const pattern = written.replaceAll('\\', '/').normalize('NFC').replace(/\/$/, '');
    if (pattern === '') return false;
    const subtree = pattern.replace(/\/\*\*$/, '');
    const segments = target.split('/').filter((segment) => segment !== '');
    const name = segments.at(-1) ?? '';
    // The agent's own wildcard stands for names that the pattern may mean.
    const isWildcard = !pattern.includes('/') && /[*?]/.test(name) && name.replace(/[*?]/g, '').length >= 2;
    const candidates = pattern.includes('/')
      ? [target, ...segments.map((_, index) => segments.slice(index).join('/'))]
      : segments;
    return candidates.some(
      (candidate) =>
        glob(pattern, candidate) ||
        candidate === subtree ||
        candidate.startsWith(`${subtree}/`) ||
        (isWildcard && candidate === name && glob(candidate, pattern.replaceAll('*', 'sample').replaceAll('?', 'x'))),
    );
  };

  // The callbacks, URL parsing and percent decoding may throw. Each caller names the answer that
  // then holds, so one odd word cannot end the whole scan.
  const attempt = <T>(work: () => T, otherwise: T): T => {
    try {
      return work();
    } catch {
      return otherwise;
    }
  };

  const added = new Set<string>();
  // Takes one candidate word and reports at most one target for it. The added set holds the raw
  // words, while the check on found compares resolved paths, so ./.env and .env still give a
  // single target.
  const add = (raw: string): void => {
    if (found.length >= MAX_TARGETS || raw === '' || raw.length > MAX_PATH || /[\r\n]/.test(raw)) return;
    if (added.has(raw)) return;
    added.add(raw);
    const isOdd = /[()=!;${}<>|"'`,]/;
    const isFile = (path: string): boolean =>
      exists !== undefined && attempt(() => exists(normalize(path.startsWith('/') ? path : `${cwd}/${path}`)), false);
    // The shell takes them out wherever they stand, as in `./"".env`, unless they are part of the name.
    const plain = /["']/.test(raw) && isFile(raw) ? raw : raw.replace(/["']/g, '');
    const value = plain.startsWith('file://')
      ? attempt(() => decodeURIComponent(new URL(plain).pathname).replace(/^\/(?=[a-z]:)/i, ''), '')
      : plain;
    if (value === '' || value.startsWith('-') || value.includes('://')) return;
    // Such a word is seldom a file, but a file may have any name.
    if (isOdd.test(value) && !isFile(value)) return;
    // Code words such as process.env would otherwise fit a pattern like *.env.
    if (/^(?:process\.env|import\.meta\.env)(?:\.|$)/.test(value)) return;
    const absolute = normalize(/^(?:\/|[a-z]:[\\/])/i.test(value) ? value : `${cwd}/${value}`);
    // If the callback throws, the path resolved by text stands in, so the word is still compared.
    const canonical = canonicalize === undefined ? absolute : attempt(() => normalize(canonicalize(value)), absolute);
    // The first form that matches is the one reported. A leading ~ means nothing below cwd, so
    // there the expanded path goes first; otherwise the path as written does, and a link's
    // destination second.
    const forms = value.startsWith('~') && canonical !== absolute ? [canonical, absolute] : [absolute, canonical];
    // A word with a wildcard names no single file, so its existence is not asked. A failing check
    // keeps the form, whereas isFile above counts a failure as no file.
    const present =
      exists === undefined || /[*?]/.test(value) ? forms : forms.filter((form) => attempt(() => exists(form), true));
    for (const path of present) {
      const name = path.slice(path.lastIndexOf('/') + 1);
      // Names like .env.example, sample.env and id_ed25519.pub are passed over even when a pattern
      // fits. The loop goes on, since the other form may have a different name.
      if (/(?:^|\.)(?:example|sample|template|dist|defaults)(?:\.env)?$|^(?:id_[\w*-]+|\*)\.pub$/i.test(name)) continue;
      const pattern = patterns.find((each) => matches(path, each));
      if (pattern === undefined) continue;
      if (!found.some((target) => target.path === path)) found.push({ path, pattern });
      return;
    }
  };

  /** A command without its here documents: what a program is given to read is data, and what it is given to run is code. */
  const withoutHeredocs = (command: string, depth: number): string => {
    if (!command.includes('<<')) return command;
    // The mark is a whole word: with a part of it, the commands behind the text would pass for more of it.
    const openings = /(?<!<)<<-?[ \t]*((?:'[^']*'|"[^"\\$`]*"|\\.|[^'"\\$`;&|<>() \t])+)(?=[;&|<>() \t]|$)/g;
    const open: { mark: string; runner: string | undefined; text: string[] }[] = [];
    const close = (): void => {
      const { runner = '', text = [] } = open.shift() ?? {};
      if (runner.endsWith('sh')) commandTargets(text.join('\n'), depth + 1);
      else if (runner !== '') languageTargets(text.join('\n'));
    };
    const lines = command.split('\n');
    // A later equal line replaces an earlier one, so each text maps to its last row. A mark counts
    // as closed only if that row lies below the opening.
    const ends = new Map(lines.map((line, at) => [line.trim(), at]));
    // Several openings on one line queue up: with `cat <<A <<B`, lines go to A until its mark,
    // then to B. Lines of a here document leave the command; the rest of the opening line stays.
    const left = lines.flatMap((line, row) => {
      if (open[0] === undefined)
        return line.replace(openings, (opening: string, written: string, at: number) => {
          const mark = written.replace(/['"]|\\(.)/g, '$1').trim();
          // Without an end it is none, as in `$((1 << 3))`.
          if ((ends.get(mark) ?? 0) <= row) return opening;
          // It may also be handed on to one, as in `cat <<E | bash`.
          const readers = [
            line.slice(0, at).split(/[|;&]/).at(-1) ?? '',
            ...line
              .slice(at + opening.length)
              .split('|')
              .slice(1),
          ];
          const runner = readers.map((reader) => RUNNER.exec(reader)?.[0]).find(Boolean);
          open.push({ mark, runner, text: [] });
          return '';
        });
      if (line.trim() === open[0].mark) close();
      else open[0].text.push(line);
      return [];
    });
    // An end mark may have been read as text of an earlier document. What is still open is then
    // examined with the lines it has, not lost.
    while (open.length > 0) close();
    return left.join('\n');
  };

  // Steps through the code character by character and tries the sticky expression only outside
  // strings and comments. In `open('.env')` the match starts at "o" and hands .env to add.
  const languageTargets = (code: string): void => {
    const call =
      /(?:open|readFileSync|readFile|writeFileSync|writeFile|read_to_string|file_get_contents|File\.(?:read|open|ReadAllText))\s*\(\s*(["'`])([^"'`\r\n]*)\1|Path\s*\(\s*(["'`])([^"'`\r\n]*)\3\s*\)\s*\.\s*(?:read_text|read_bytes|write_text|write_bytes|open|exists|stat|unlink)\s*\(/y;
    for (let at = 0; at < code.length;) {
      const character = code.charAt(at);
      if (character === '#' || code.startsWith('//', at)) {
        const end = code.indexOf('\n', at);
        at = end < 0 ? code.length : end + 1;
      } else if (/["'`]/.test(character)) {
        for (at += 1; at < code.length && code[at] !== character; at += 1) if (code[at] === '\\') at += 1;
        at += 1;
      } else {
        call.lastIndex = at;
        // A word character just before means the middle of a longer name, so reopen( is no call,
        // while fs.readFileSync( is one.
        const match = /[\w$]/.test(code.charAt(at - 1)) ? null : call.exec(code);
        if (match !== null) add(match[2] ?? match[4] ?? '');
        at += match?.[0].length ?? 1;
      }
    }
  };

  // The loop is a small state machine over words: an empty executable means that the next word is
  // the program. In `grep key .env`, grep sets skipPattern, key clears it, and .env reaches add.
  const commandTargets = (text: string, depth: number): void => {
    if (depth > MAX_NESTED_COMMANDS) return;
    // Here documents go first because their end marks are found by line, and joining continued
    // lines would change the rows.
    const command = withoutHeredocs(text, depth).replace(/\\\r?\n/g, ' ');
    for (const match of command.matchAll(/\$\(([^()]*)\)|`([^`]*)`/g))
      commandTargets(match[1] ?? match[2] ?? '', depth + 1);
    let executable = '';
    let skipPattern = false;
    let skipValue = false;
    let redirect = false;
    let embedded: 'shell' | 'program' | undefined;
    for (const [written] of command.matchAll(/"(?:\\[^]|[^"\\])*"|'[^']*'|&&|\|\||<<|>>|[;|<>\n]|[^\s;|<>]+/g)) {
      if (/^(?:[;|&\n]|&&|\|\|)$/.test(written)) {
        executable = '';
        skipPattern = skipValue = false;
        embedded = undefined;
        continue;
      }
      // Strips the parentheses of a subshell and one quote at each end, so the last word of `(cat
      // ".env")` comes out without them.
      const token = written
        .replace(/^\((?=.)/, '')
        .replace(/^([^(]+)\)$/, '$1')
        .replace(/^["']/, '')
        .replace(/["']$/, '');
      if (written === '<<') skipValue = true;
      else if (/^(?:>>|[<>])$/.test(written)) redirect = true;
      else if (redirect) {
        // Redirections are handled before the program's own rules, so `echo x > .env` is found
        // although the operands of echo are ignored.
        add(token);
        redirect = false;
      } else if (embedded !== undefined) {
        if (embedded === 'shell') commandTargets(token, depth + 1);
        else languageTargets(token.replace(/\\(["'\\])/g, '$1'));
        // With `node -e`, the same option also set skipValue. The code has now used it up, so it
        // is cleared, or the file after the code would be missed.
        skipValue = false;
        embedded = undefined;
      } else if (executable === 'git' && token === 'grep') {
        executable = 'grep';
        skipPattern = true;
      } else if (executable === '') {
        // In `A=1 cat .env` the assignment comes before the program, so executable stays empty for
        // the next word.
        if (/^[A-Za-z_]\w*=/.test(token)) continue;
        executable = token.replaceAll('\\', '/').split('/').at(-1) ?? '';
        skipPattern = /^(?:rg|[ef]?grep)$/.test(executable);
      } else if (executable === 'echo' || executable === 'printf') continue;
      else if (skipValue) skipValue = false;
      else if (token.startsWith('-')) {
        const isScript = /^(?:node|nodejs|bun|deno|ruby|perl|php)(?:\.exe)?$/.test(executable);
        if (/^(?:-[le]?c|-[Cc]ommand)$/.test(token)) {
          if (/^(?:sh|bash|zsh|dash|fish|pwsh|powershell)$/.test(executable)) embedded = 'shell';
          else if (isScript || /^python[\d.]*(?:\.exe)?$/.test(executable)) embedded = 'program';
        }
        if (isScript && /^(?:-e|-pe?|-r|--eval|--print)$/.test(token)) embedded = 'program';
        if (token === '-e' || token === '--regexp' || VALUE_OPTIONS.has(token)) skipValue = true;
        // The search text is already given, or `--files` needs none, so the next operand is a
        // file. The word after -f is one too, as it names a file of patterns.
        if (/^(?:-e.*|--regexp(?:=.*)?|--files?|-f)$/s.test(token)) skipPattern = false;
        const [, name = '', value = ''] = /^([^=]+)=(.*)$/s.exec(token) ?? [];
        if (/file|path|directory|config|key|cert|^--include$/i.test(name)) add(value);
        // Serves joined forms such as `-d@.env`, where the file follows the first @.
        if (token.includes('@')) add(token.slice(token.indexOf('@') + 1));
      } else if (skipPattern) skipPattern = false;
      else {
        add(token);
        // As in `field=@file`, `if=file`, `host:file` and `revision:file`.
        if (/[=@:]/.test(token) && !token.includes('://')) token.split(/[=@:;,]+/).forEach(add);
      }
    }
  };

  // Reads paths from header lines only. A diff side without an a/ or b/ prefix, such as /dev/null,
  // does not match.
  const patchTargets = (patch: string): void => {
    for (const line of patch.split(/\r?\n/)) {
      const [, path] = /^(?:\*\*\* (?:Update|Add|Delete) File: |(?:---|\+\+\+) [ab]\/)(.*)$/.exec(line) ?? [];
      if (path !== undefined) add(path);
    }
  };

  // The key is that of the nearest enclosing field. "pattern" counts as a path only for the find
  // and glob tools, since elsewhere it may be text to search for.
  const inspect = (value: unknown, key: string, depth: number): void => {
    if (depth > MAX_NESTED_INPUTS || value === null) return;
    if (typeof value === 'string') {
      if (PATH_KEYS.has(key) || (key === 'pattern' && (toolName === 'find' || toolName === 'glob'))) add(value);
      else if (key === 'command' || key === 'cmd') commandTargets(value, 0);
      else if (key === 'patch' || key === 'patchText') patchTargets(value);
    } else if (Array.isArray(value)) {
      // Items inherit the key of their array, so `{ files: ['.env'] }` hands .env to add.
      for (const item of value) inspect(item, key, depth + 1);
    } else if (typeof value === 'object') {
      for (const [name, entry] of Object.entries(value)) if (!PROSE_KEYS.has(name)) inspect(entry, name, depth + 1);
    }
  };

  inspect(input, '', 0);
  return found;
}
