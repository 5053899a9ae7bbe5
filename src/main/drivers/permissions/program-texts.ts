import { posixWord } from '../../../lib/commands/shell-words.ts';

/** A text of shell commands that a command starts, and where. */
export interface Script {
  text: string;
  folder: string;
  /** Where it is kept. */
  file?: string;
}

const DELETING_CALL =
  /\b(?:os\.(?:remove|unlink|rmdir)|rm(?:dir)?Sync|unlinkSync|rmtree|removeSync|emptyDirSync|rm_rf|remove_tree)\(\s*(?:[\w.]{1,40}\(\s*)?["'`]([^"'`\n]{1,400})["'`]/g;
const WRITING_CALL =
  /\b(?:(write|output|append)File(?:Sync)?|(?:File|IO)\.write|file_put_contents|createWriteStream)\(\s*["'`]([^"'`\n]{1,400})["'`]/g;
const OPENING_CALL =
  /\b(?:open|Path)\(\s*(?:[\w.]{1,40}\(\s*)?["'`]([^"'`\n]{1,400})["'`]\s*\)?(?:\s*,\s*(?:mode\s*=\s*)?["']([waxrbt+]{1,4})["']|\)?(?:\.expanduser\(\))?\.(write)_)/g;
/** The words that a program gives to a shell, as one text or as a list. */
const RUNNING_CALL =
  /\b(?:exec|system|popen|spawn|run|call|check_call|check_output|sh|cmd|commandLine)\w{0,8}(?:\(|\s+(?=["']))([^\n{]{1,400})/gi;
const BEGINS_COMMAND = /^(?:\.{0,2}\/|(?:rm|shred|find|git|curl|wget|(?:ba)?sh|cat|tar|scp)\s)/;
const LITERAL = /"([^"\n]{1,400})"|'([^'\n]{1,400})'|`([^`\n]{1,400})`/g;
const HOME = String.raw`(?:(?:require\(["'](?:node:)?os["']\)|os)\.)?homedir\(\)|process\.env\.HOME\b|Path\.home\(\)|os\.environ\[["']HOME["']\]|ENV\[["']HOME["']\]|Dir\.home|System\.getProperty\(["']user\.home["']\)`;
const HOME_FOLDER = new RegExp(String.raw`\$ENV\{HOME\}|\$\{\s*(?:${HOME})\s*\}|\b(?:${HOME})`, 'g');
const JOINED_PATH = /\b(?:(?:os\.)?path\.)?(?:join|resolve)\((\s*"~"[^()\n]{1,400})\)/g;
const ADDED_PATH = /"~"\s*[+/]\s*(["'`])\/?([^"'`\n]{1,400})\1/g;

/** What a text in another language runs, removes, writes or takes out of the home folder, as a shell would read it. */
export function commandsIn(text: string): string {
  const plain = withHome(text)
    .replace(JOINED_PATH, (_, parts: string) => `"${literalsIn(parts).join('/')}"`)
    .replace(ADDED_PATH, '"~/$2"');
  const pathOf = (path: string): string => (path.startsWith('~') ? path : posixWord(path));
  return [
    ...Array.from(plain.matchAll(DELETING_CALL), ([, path = '']) => `rm ${pathOf(path)}`),
    ...Array.from(plain.matchAll(WRITING_CALL), ([, kind, path = '']) =>
      kind === 'append' ? `: >> ${pathOf(path)}` : `: > ${pathOf(path)}`,
    ),
    ...Array.from(plain.matchAll(OPENING_CALL), ([, path = '', mode = 'w']) =>
      /[wax+]/.test(mode) ? `: ${mode.startsWith('w') ? '>' : '>>'} ${pathOf(path)}` : '',
    ),
    ...Array.from(plain.matchAll(RUNNING_CALL), ([, given = '']) => literalsIn(given).join(' ')),
    ...literalsIn(plain).flatMap((literal) => (/^~\/[\w./-]+$/.test(literal) ? `cat ${literal}` : [])),
  ].join('\n');
}

/** What a file of settings, a program or a list of values, has its tool run. */
export function settingCommandsIn(written: string): string[] {
  const text = withHome(written);
  const plain = Array.from(
    text.matchAll(/(?:^[ \t]*-|[:=]|\bCOMMAND)[ \t]*([^\s"'][^\n]*?)\)?$/gm),
    ([, value = '']) => value,
  );
  return [commandsIn(text), ...[...literalsIn(text), ...plain].filter((value) => BEGINS_COMMAND.test(value))].filter(
    Boolean,
  );
}

const withHome = (text: string): string => text.replace(HOME_FOLDER, (home) => (home.startsWith('$') ? '~' : '"~"'));

const literalsIn = (text: string): string[] =>
  Array.from(text.matchAll(LITERAL), ([, ...forms]) => forms.find(Boolean) ?? '');
