import { posixWord } from '../../../lib/commands/shell-words.ts';
import { resolvePath } from '../../../lib/path-text.ts';
import { isFolderOfRules } from './guarded-files.ts';

/** A text of shell commands that a command starts, and where. */
export interface Script {
  text: string;
  folder: string;
  /** Where it is kept. */
  file?: string;
  /** What it was taken from, and may have its values of. */
  whole?: string;
  /** Whether it is what a program in another language may run, at some time. */
  isOfProgram?: boolean;
}

const DELETING_CALL =
  /\b(?:os\.(?:remove|unlink|rmdir|Remove(?:All)?)|(?:std::)?fs::remove_\w+|rm(?:dir)?Sync|unlinkSync|rmtree|removeSync|emptyDirSync|rm_rf|remove_tree)\(\s*(?:[\w.]{1,40}\(\s*)?["'`]([^"'`\n]{1,400})["'`]/g;
const WRITING_CALL =
  /\b(?:(write|output|append)(?:Text)?File(?:Sync)?|(?:File|IO|Bun)\.(?:bin)?write|file_put_contents|createWriteStream|truncate(?:Sync)?)\(\s*["'`]([^"'`\n]{1,400})["'`]/g;
/** Any file of the folder, as in `open('a/' + name, 'w')`, with the name where nothing is put to it. */
const WRITING_SOMEWHERE =
  /(?:\b(?:open(?=[^\n]{0,200}["'][wax][bt+]{0,2}["'])|writeFile(?:Sync)?|(?:File|IO)\.write)|\.(?:save|toFile))\(\s{0,9}["'`]([\w\x80-\uffff~./-]{1,200}\/)(?:["'`]\s{0,9}\+(?:\s{0,9}(\w{1,40})(?=\s{0,9}[,)]))?|[$#]?\{(?:(\w{1,40})\}["'`])?)/g;
/** The same under a name of its own, as in `file = "a/" + name`. */
const NAMED_SOMEWHERE =
  /(?<![\w.])([a-z_]\w{0,40})\s{0,9}=\s{0,9}["'`]([\w\x80-\uffff~./-]{1,200}\/)(?:["'`]\s{0,9}\+\s{0,9}\w{1,40}|[$#]?\{\w{1,40}\}["'`])(?=\s{0,9}(?:[;\n]|$))/gi;
/** All that lies there, one by one. */
const LISTED_FOLDER = /\b(?:readdir(?:Sync)?|listdir)\(\s{0,9}(?:["'`]([^"'`\n]{1,400})["'`]|([a-z_]\w{0,40}))/gi;
const ENTERING_CALL = /\bchdir\(\s*["'`]([^"'`\n]{1,400})["'`]/g;
/** Perl names the way first, and R the file last. */
const OPENED_LAST =
  /\bopen\b[^;\n]{0,60}?["']\+?>\s{0,9}(?:["']\s{0,9},\s{0,9}["'])?([^"'>\s][^"'\n]{0,400})["']|\b(?:write|save|fwrite)[\w.]{0,20}\([^;\n]{0,400},\s{0,9}(?:file\s{0,9}=\s{0,9})?["']([\w\x80-\uffff~./-]{1,400}\.\w{1,16})["']\s{0,9}(?:\)|$)/g;
/** As a table, a picture or a list of numbers does with itself. */
const SAVING_CALL =
  /\.(?:to_(?:csv|excel|feather|hdf|json|parquet|pickle|stata|xml)|save(?:fig|txt|z)?)\(\s*["'`]([^"'`\n]{1,400})["'`](?![^()\n]{0,200}\bmode\s*=\s*["']a)/g;
/** From one file to another, in their own words or by names that the program gave them before. A last bracket may be cut off. */
const PLACING_CALL =
  /\b(shutil\.(?:copy\w*|move)|os\.(?:rename|replace)|(?:copyFile|cp|rename)(?:Sync)?)\(\s*(?:["'`]([^"'`\n]{1,400})["'`]\s*,\s*["'`]([^"'`\n]{1,400})["'`]|([^,\n]{1,200}?)\s*,\s*(["'`][^"'`\n]{1,400}["'`]|[A-Za-z_]\w{0,40})(?=\s{0,9}(?:[,)]|$)))/g;
/** What a loop has found, each under its own name, as in `shutil.move(str(p), folder / p.name)` and `p.rename(folder / p.name)`. */
const PLACING_FOUND =
  /\b(?:(?:shutil\.move|os\.(?:rename|replace))\(\s{0,9}(?:str\(\s{0,9})?([a-z_]\w{0,40})\)?\s{0,9},\s{0,9}(?:str\(\s{0,9})?|([a-z_]\w{0,40})\.(?:rename|replace)\(\s{0,9})([a-z_]\w{0,40}|["'][^"'\n]{1,400}["'])\s{0,9}\/\s{0,9}(?:\1|\2)\.name\b/gi;
/** As in `'a.txt'`, `str('~/a.txt')` and `os.path.expanduser('~/a.txt')`. */
const GIVEN_FILE = /^(?:[\w.]{1,40}\(\s{0,9})?["'`]([^"'`]*)["'`]\s{0,9}\)?$/;
/** The others put what they are given in the place of a folder, or open it there. */
const INTO_FOLDER = /^shutil\.(?:copy2?|move)$/;
const OPENING_CALL =
  /\b(?:f?open(?:Sync)?|Path(?:name(?:\.new)?)?)\(\s*(?:[\w.]{1,40}\(\s*)?["'`]([^"'`\n]{1,400})["'`]\s*\)?(?:(?:\s*,|\.open\()\s*(?:mode\s*=\s*)?["']([waxrbt+]{1,4})["']|\)?\.(?:bin)?(write)[_(])/g;
/** A file that a program names before it writes there, as in `p = Path('a.txt'); p.write_text(b)`. Among several names, others are those of modules. */
const NAMED_FILE =
  /(?<![\w.])([a-z_]\w{0,40})\s{0,9}=\s{0,9}(?:[\w.]{1,40}\(\s{0,9})?["'`]([^"'`\n]{1,400})["'`]\)?(?=\s{0,9}(?:[;\n]|$)|(?<=(?:"~[^"]{0,400}|\.\w{1,16})["'`]\)?),)/gi;
/** One after the other, as in `for f in glob.glob('*.csv')` and `Dir['*.csv'].each { |f|`. */
const FOUND_FILES =
  /\bfor\s+(\w{1,40})\s+in\s+(?:\w{1,20}\()?(?:(?:\w{1,40}\.)?Path\(["']([^"'\n]{1,200})["']\)\.(r)?|(?:\w{1,40}\.)?)i?glob\(["']([^"'\n]{1,200})["']|\bDir(?:\[|\.glob\()["']([^"'\n]{1,200})["'][\])]\.each\w{0,20}\s{0,9}(?:do|\{)\s{0,9}\|(\w{1,40})/g;
/** The same of the home folder, which is in one piece by then. */
const FOUND_AT_HOME = /\bfor\s+(\w{1,40})\s+in\s+(?:\w{1,20}\()?"(~\/[^"\n]{1,200})"\)/g;
const WRITTEN_NAME =
  /(?<=\b(?:open|writeFile(?:Sync)?|(?:File|IO)\.(?:bin)?write|to_\w{2,8}|save\w{0,3})\(\s{0,9})([a-z_]\w{0,40})(?=\s{0,9}[,)])|(?<![\w.])([a-z_]\w{0,40})(?=\.write_)/gi;
/** The words that a program gives to a shell: as one text, as a list, or in backticks behind a `$`. */
const RUNNING_CALL =
  /(?:\b(?:exec|system|popen|spawn|run|call|check_call|check_output|sh|cmd|commandLine)\w{0,8}(?:\(|\s+(?=["']))|(?<![\w`])\$(?=`))([^\n{]{1,400})/gi;
const DECODED = String.raw`(?:\b[\w.]{1,40}\(\s{0,9}){0,3}(?:Buffer\.from\([^()\n]{1,100000}["'](?:base64|hex)["']|\b(?:\w{1,20}(?:\.|::)){0,3}(?:atob|(?:[a-z]{1,9}_)?(?:b64decode|decode64)|unhexlify|fromhex|base64_decode|decode_base64|hex2bin)\()`;
const RUNS = String.raw`(?:(?<![\w.])(?:eval[\s(]|(?:exec|Function|system|shell_exec|passthru)\()|\b(?:exec(?:File)?Sync|spawnSync|os\.(?:system|popen)|subprocess\.\w{1,20}|(?:child_process["']\)|child_process|cp)\.(?:exec|spawn))\()\s{0,9}`;
/** A text that can be read only once the program runs, and is then run itself. */
const RUNS_DECODED = new RegExp(RUNS + DECODED);
const NAMES_DECODED = new RegExp(String.raw`(?<![\w.])([A-Za-z_$][\w$]{0,40})\s{0,9}=\s{0,9}${DECODED}`, 'g');
const RUNS_NAMED = new RegExp(String.raw`${RUNS}([A-Za-z_$][\w$]{0,40})(?=[\s.,;)]|$)`, 'g');
const BEGINS_COMMAND = /^(?:(?:\.{0,2}|\.[\w-]+)\/|(?:rm|shred|find|git|curl|wget|(?:ba)?sh|cat|tar|scp)\s)/;
const LITERAL = /"([^"\n]{1,400})"|'([^'\n]{1,400})'|`([^`\n]{1,400})`/g;
const HOME = String.raw`(?:(?:require\(["'](?:node:)?os["']\)|os)\.)?homedir\(\)|process\.env\.HOME\b|(?:\w{1,40}\.){1,2}home\(\)|(?:\w{1,40}\.){0,2}expanduser\(["']~["']\)|Dir\.home|[\w.$]{1,40}[[(]["']HOME["'][\])]|System\.getProperty\(["']user\.home["']\)`;
const HOME_FOLDER = new RegExp(String.raw`\$ENV\{HOME\}|\$\{\s*(?:${HOME})\s*\}|\b(?:${HOME})`, 'g');
const QUOTED = String.raw`["'\x60][^"'\x60\n]{1,200}["'\x60]`;
/** With a folder that is not known, what is known of the way counts. */
const JOINED_PATH = new RegExp(
  String.raw`(?:\brequire\(["'](?:node:)?path["']\)\.|\b(?:\w{1,40}\.){0,2})(?:join|resolve|(Path))\((\s*(?:"~[^()\n]{1,400}|${QUOTED}(?:\s{0,9},\s{0,9}${QUOTED}){1,9}))\s{0,9}\)`,
  'g',
);
/** With a name at its end that only the program knows. */
const JOINED_TO_NAME = new RegExp(
  String.raw`\b(?:\w{1,40}\.){0,2}(?:join|resolve)\((\s*${QUOTED}(?:\s{0,9},\s{0,9}${QUOTED}){0,9})\s{0,9},\s{0,9}([a-z_]\w{0,40})\s{0,9}\)`,
  'gi',
);
/** Each is put to what stands before it, so that it may be any number of them. */
const ADDED_PATH = /"(~[^"\n]{0,400})"(?:\s*[+/]\s*|\.r?glob\()(["'`])\/?([^"'`\n]{1,400})\2/g;
/** As in `'.a/' + 'b.txt'`; Python needs no sign between them. */
const ADDED_WORDS =
  /(["'`])([\w\x80-\uffff~./-]{1,200})\1\s{0,9}(?:\+|(\/))?\s{0,9}(["'`])([\w\x80-\uffff~./-]{1,200})\4/g;
const ADDED_TO_PATH = /(\bPath\(["'][^"'\n]{1,400})["']\)\s{0,9}\/\s{0,9}["']([^"'\n]{1,400}["'])/g;
/** As in `(Path.home() / 'a.txt').write_text(b)`. */
const PATH_IN_BRACKETS = /(?<![\w)\]])\(("[^"\n]{1,400}")\)(?=\.)/g;
/** As in `f'{home}/a.txt'`. */
const STRING_PREFIX = /(?<![\w"'`])[bfr]{1,2}(?=["'])/gi;
/** Where a way goes on behind a variable. */
const BEGUN_PATH =
  /\$?\{\s{0,9}(\w{1,40})\s{0,9}\}|(?<=\b(?:join|resolve|Path)\(\s{0,9})(\w{1,40})(?=\s{0,9},)|(?<![\w.])(\w{1,40})(?=\s{0,9}[+/]\s{0,9}["'`])/g;
/** As in `folder.rglob('*.jpg')`. */
const SEARCHED_NAME = /(?<![\w.])([a-z_]\w{0,40})(?=\.r?glob\()/gi;
const MAX_ADDED = 8;
/** To the end of its line: what is said further down can't be told apart from the rest. */
const SENDING_CALL =
  /\b(?:fetch|urlopen|Request|(?:requests|httpx|axios|got|https?)(?:\.\w{1,20})?)\([^\n]{0,100}?(https?:\/\/[^\s"'`$]{1,200})([^\n]{0,600})/g;
/** And not what it prints. */
const CHANGES_FILES =
  /(?<!\bstd(?:out|err)\.)write|append|put_contents|rename|symlink|\b(?:dump|save|mv|move|cp|copy)(?:_\w{1,20}|file\w{0,9}|tree)?[\s(](?!\))|[(,=]\s{0,9}["'][wax][bt+]{0,2}["']\s{0,9}[),]|["']\+?>|\bprint\b[^\n;}]{0,200}>/i;
const NAMES_FILE = /\.\w+$|\/\w[^/]*$/;
const READ_FILE =
  /\b(?:readFile(?:Sync)?|createReadStream|open)\(\s*(?:(?:[\w.]{1,40}\(\s*)?["'`]([^"'`\n]{1,400})["'`]|([a-z_]\w{0,40})(?=\s*[,)]))/gi;
const VARIABLE = /\b(?:process\.env\.|process\.env\[["']|environ\[["']|environ\.get\(["']|getenv\(["'])(\w{1,64})/g;
const ENVIRONMENT = String.raw`\b(?:process\.env|os\.environ(?:\.copy\(\))?)(?![\w.[])`;
const WHOLE_ENVIRONMENT = new RegExp(ENVIRONMENT);
/** As in `const all = JSON.stringify(process.env)`. */
const NAMED_ENVIRONMENT = new RegExp(
  String.raw`(?<![\w.])([a-z_]\w{0,40})\s{0,9}=\s{0,9}(?:[\w.]{1,40}\(|\{\s{0,9}(?:\.{3}|\*\*)){0,3}${ENVIRONMENT}`,
  'gi',
);

const GIVEN_WORD = /(\bprocess\.argv|\bsys\.argv|\$argv|\$?\bARGV)\[(\d)\]/g;
/** The names of the language and of the script. */
const BEFORE_GIVEN: Record<string, number> = { 'process.argv': 2, 'sys.argv': 1, $argv: 1 };

/** A program with the words that it is started with, as `sys.argv[1]` has them. */
export const withGivenWords = (text: string, words: readonly string[], isOption = false): string =>
  text.replace(GIVEN_WORD, (name: string, holder: string, at: string) => {
    // Node.js has no name for what stands behind `-e`.
    const before = isOption && holder === 'process.argv' ? 1 : (BEFORE_GIVEN[holder] ?? 0);
    const word = words[Number(at) - before];
    return word === undefined ? name : JSON.stringify(word);
  });

/** What a text in another language runs, removes, writes, sends or takes out of the home folder, as a shell would read it. */
export function commandsIn(text: string): string {
  // Each step of a long script may start the same program.
  if (text !== latest.text) latest = { text, commands: readCommands(text) };
  return latest.commands;
}

let latest = { text: '', commands: '' };

function readCommands(text: string): string {
  const whole = withWholePaths(text);
  const named = new Map(namedFiles(whole));
  const listed = new Set(
    Array.from(whole.matchAll(LISTED_FOLDER), ([, path, name = '']) => resolvePath('/', path ?? named.get(name) ?? '')),
  );
  for (const [, name = '', path = ''] of whole.matchAll(NAMED_SOMEWHERE))
    if (listed.has(resolvePath('/', path))) named.set(name, `${path}*`);
  const plain = whole.replace(WRITTEN_NAME, (name: string, _given?: string, itself?: string) => {
    const path = named.get(name);
    return path === undefined ? name : itself === undefined ? `"${path}"` : `Path("${path}")`;
  });
  const pathOf = (path: string): string => (path.startsWith('~') ? path : posixWord(path));
  const fileOf = (word: string): string | undefined => {
    const path = GIVEN_FILE.exec(word)?.[1] ?? named.get(word);
    return path?.includes('*') ? undefined : path;
  };
  const environments = Array.from(
    plain.matchAll(NAMED_ENVIRONMENT),
    ([, name]) => new RegExp(String.raw`(?<![\w.])${name}(?![\w.[(:])`),
  );
  const entered = Array.from(plain.matchAll(ENTERING_CALL), ([, path = '']) => `cd ${pathOf(path)}`);
  return [
    // Of several, nobody can tell here which holds.
    ...(entered.length === 1 ? entered : []),
    ...Array.from(plain.matchAll(DELETING_CALL), ([, path = '']) => `rm ${pathOf(path)}`),
    ...Array.from(plain.matchAll(WRITING_CALL), ([, kind, path = '']) =>
      kind === 'append' ? `: >> ${pathOf(path)}` : `: > ${pathOf(path)}`,
    ),
    ...Array.from(plain.matchAll(WRITING_SOMEWHERE), ([, path = '', ...names]) =>
      names.some(Boolean) && listed.has(resolvePath('/', path)) ? `: > ${pathOf(path)}*` : `: >> ${pathOf(path)}*`,
    ),
    ...Array.from(plain.matchAll(OPENED_LAST), ([, perl, last = '']) => `: > ${pathOf(perl ?? last)}`),
    ...Array.from(plain.matchAll(SAVING_CALL), ([, path = '']) => `: > ${pathOf(path)}`),
    ...Array.from(plain.matchAll(PLACING_CALL), ([, call = '', file, place, given = '', name = '']) => {
      const to = place ?? fileOf(name);
      // What only the program knows still takes the place of a file that is known.
      const from = file ?? fileOf(given) ?? (INTO_FOLDER.test(call) ? undefined : `${to}.new`);
      if (from === undefined || to === undefined) return '';
      return `${/move|rename|replace/.test(call) ? 'mv' : 'cp'}${INTO_FOLDER.test(call) ? '' : ' -T'} ${pathOf(from)} ${pathOf(to)}`;
    }),
    ...Array.from(plain.matchAll(PLACING_FOUND), ([, found, itself = '', folder = '']) => {
      const [from, to] = [named.get(found ?? itself), named.get(folder) ?? literalsIn(folder)[0]];
      return from === undefined || to === undefined ? '' : `mv ${pathOf(from)} ${pathOf(to)}/`;
    }),
    ...Array.from(plain.matchAll(OPENING_CALL), ([, path = '', mode = 'w']) =>
      /[wax+]/.test(mode) ? `: ${/[ax]/.test(mode) ? '>>' : '>'} ${pathOf(path)}` : '',
    ),
    ...Array.from(plain.matchAll(SENDING_CALL), ([, address = '', given = '']) =>
      [
        ...([WHOLE_ENVIRONMENT, ...environments].some((each) => each.test(given))
          ? [`env | curl -d @- ${address}`]
          : []),
        ...Array.from(given.matchAll(READ_FILE), ([, path, name = '']) => {
          const file = path ?? named.get(name);
          return file === undefined ? '' : `curl -T ${pathOf(file)} ${address}`;
        }),
      ].join('\n'),
    ),
    ...(runsDecoded(plain) ? ['base64 -d | sh'] : []),
    ...Array.from(plain.matchAll(RUNNING_CALL), ([, given = '']) => literalsIn(given).join(' ')),
    ...literalsIn(plain).flatMap((literal) => (/^~\/[\w\x80-\uffff./*-]+$/.test(literal) ? `cat ${literal}` : [])),
  ].join('\n');
}

function runsDecoded(text: string): boolean {
  if (RUNS_DECODED.test(text)) return true;
  const names = new Set(Array.from(text.matchAll(NAMES_DECODED), ([, name]) => name));
  return names.size > 0 && text.matchAll(RUNS_NAMED).some(([, name]) => names.has(name));
}

/** The files that a program names which changes some: which of them, only running it tells. */
export const filesBesideChanges = (text: string): string[] =>
  CHANGES_FILES.test(text)
    ? literalsIn(withWholePaths(text))
        // As Perl names a file that it writes.
        .map((name) => name.replace(/^\+?>+\s*/, ''))
        .filter((name) => NAMES_FILE.test(name) && !isFolderOfRules(name))
    : [];

/** A program's text with the ways to files in one piece, which it puts together of words and its own variables. */
export function withWholePaths(text: string): string {
  let whole = withHome(text)
    .replace(STRING_PREFIX, '')
    .replaceAll('.expanduser()', '')
    .replace(/\b(?:\w{1,40}\.){0,2}expanduser\((["'][^"'\n]{1,400}["'])\)/g, '$1')
    .replaceAll('.iterdir()', '.glob("*")')
    .replace(/("~")\.joinpath\(/g, 'join($1, ');
  for (let round = 0, before = ''; whole !== before && round < MAX_ADDED; round += 1) {
    before = whole;
    const named = namedFiles(whole);
    whole = whole
      .replace(BEGUN_PATH, (use: string, braced?: string, ...others: (string | undefined)[]) => {
        const path = named.get(braced ?? others[0] ?? others[1] ?? '');
        return path === undefined ? use : braced === undefined ? `"${path}"` : path;
      })
      .replace(SEARCHED_NAME, (name: string) => (named.has(name) ? `Path("${named.get(name)}")` : name))
      .replace(JOINED_TO_NAME, (_, parts: string, name: string) => `"${literalsIn(parts).join('/')}/" + ${name}`)
      .replace(JOINED_PATH, (_, path: string | undefined, parts: string) => {
        const joined = `"${literalsIn(parts).join('/')}"`;
        return path === undefined ? joined : `Path(${joined})`;
      })
      .replace(ADDED_PATH, '"$1/$3"')
      .replace(ADDED_WORDS, (_, _quote, start: string, slash = '', _other, end: string) => `"${start}${slash}${end}"`)
      .replace(ADDED_TO_PATH, '$1/$2)');
  }
  return whole.replace(PATH_IN_BRACKETS, 'Path($1)');
}

const namedFiles = (text: string): ReadonlyMap<string, string> =>
  new Map([
    ...Array.from(
      [...text.matchAll(NAMED_FILE), ...text.matchAll(FOUND_AT_HOME)],
      ([, name = '', path = '']) => [name, path] as const,
    ),
    ...Array.from(
      text.matchAll(FOUND_FILES),
      ([, name, folder, isDeep, files, others = '', other = '']) =>
        [
          name ?? other,
          files === undefined ? others : folder === undefined ? files : `${folder}/${isDeep ? '**/' : ''}${files}`,
        ] as const,
    ),
  ]);

/** As in `node-options=--require ./a.js`. */
const LOADED_FIRST = /(?:--(?:require|import|loader)|\s-r)[= ]{1,9}["']?(\.{0,2}\/[^\s"']{1,400})/g;

/** What a file of settings, a program or a list of values, has its tool run. */
export function settingCommandsIn(written: string): string[] {
  const text = withHome(written);
  const plain = Array.from(
    text.matchAll(/(?:^[ \t]*-|[:=]|\bCOMMAND)[ \t]*([^\s"'][^\n]*?)\)?$/gm),
    ([, value = '']) => value,
  );
  // A program's own business is to ask a service with its key, and no setting's.
  const sent = Array.from(text.matchAll(SENDING_CALL), ([, address = '', given = '']) =>
    Array.from(given.matchAll(VARIABLE), ([, name = '']) => `curl "${address}$${name}"`).join('\n'),
  );
  return [
    commandsIn(text),
    ...sent,
    ...Array.from(text.matchAll(LOADED_FIRST), ([, file = '']) => `node ${posixWord(file)}`),
    ...[...literalsIn(text), ...plain].filter((value) => BEGINS_COMMAND.test(value)),
  ].filter(Boolean);
}

const withHome = (text: string): string => text.replace(HOME_FOLDER, (home) => (home.startsWith('$') ? '~' : '"~"'));

const literalsIn = (text: string): string[] =>
  Array.from(text.matchAll(LITERAL), ([, ...forms]) => forms.find(Boolean) ?? '');
