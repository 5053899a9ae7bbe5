import { UNAVAILABLE_MODEL } from './providers/provider-issue.ts';
import { CRASHED_TURN_MESSAGE } from './types/checkpoint.ts';

/** The app's own terms: stored turns and other machines are recognised by them, and their readers get plainer ones. */
const OWN_TERMS: readonly (readonly [from: string | RegExp, to: string])[] = [
  [CRASHED_TURN_MESSAGE, 'Reroruv ended before the agent had finished.'],
  [
    new RegExp(`${UNAVAILABLE_MODEL}[^/\\s]+/(\\S+)`),
    'TDL Pi can’t use the model $1: its provider isn’t connected, or no longer offers it.',
  ],
  [/Managed scope root unavailable \([\w-]+\): /, 'This scope’s folder can’t be used: '],
  [/\bmanaged checkout(?: directory)?\b/, 'folder'],
  [
    'Repositories with tracked submodules are not supported for managed worktrees in this release',
    'The project has submodules, so the app can’t make a work tree of it yet. “New scope…” in the menu of its branch says how to bring one of your own.',
  ],
];

/** How the drivers tell of a program that ended: its code or signal, and whatever follows. */
const EXIT =
  /(?:(?:Harness process|The ACP agent(?: process)?) (?:exited(?: with code (-?\d+))?|was ended by (\w+)|ended without an exit code)|Codex app-server exited \(([^)]+)\))([^]*)/;
/** How the threads of earlier releases tell of an agent that went silent. */
const STALL = /session reported itself busy but produced no output for (\d+ minutes)/;
const LOST_TURN = /session (?:stopped responding \(|went idle without completing the turn)/;
/** Codex advises to begin anew, or to write something else. Claude Code seems to speak of the last message. */
const TOO_LONG =
  /^(?:Codex ran out of room in the model's context window|Your input exceeds the context window of this model)\b|^Prompt is too long$/;
const TOO_MANY = /exceeded retry limit, last status: 429/;

/** A shell answers 128 and the number of the signal. */
const KILLED = ['SIGKILL', '137'];
const ENDED = ['SIGTERM', '143', 'SIGINT', '130', 'SIGHUP', '129'];

/** What happened and what to do, for a failure that is told in the terms of programs; nothing for any other. */
export function failureInWords(raw: string): string | undefined {
  const own = OWN_TERMS.reduce((text, [from, to]) => text.replace(from, to), raw);
  if (own !== raw) return systemFailuresInWords(own);
  const silence = STALL.exec(raw)?.[1];
  if (silence) return `The agent said nothing for ${silence} and was stopped.`;
  if (TOO_LONG.test(raw)) return 'The conversation is longer than the model can read at once.';
  if (TOO_MANY.test(raw)) return 'The model’s service takes no more requests for now.';
  if (LOST_TURN.test(raw)) return 'The agent no longer answered and was stopped.';
  const exit = EXIT.exec(raw);
  if (!exit) {
    const words = systemFailuresInWords(raw);
    return words === raw ? undefined : words;
  }
  const [, code, signal, either, rest = ''] = exit;
  return adviceIn(rest) ?? exitInWords(code ?? signal ?? either ?? '', rest);
}

/** Why something failed a while ago, for which there is a sentence and perhaps what the program said. */
export function reasonInWords(text: string, raw = text): string {
  const words = failureInWords(raw);
  // A whole log is no reason, though one of its lines could be put into words.
  const isLog = raw !== text && words?.includes('\n');
  const reason = (isLog ? undefined : words) ?? failureInWords(text) ?? text;
  // It may be back by now, as with its disk.
  return reason.replace(/ is not there\.$/, ' was not there.');
}

/** The driver knows the likely cause, and what helps. */
function adviceIn(rest: string): string | undefined {
  const advice = /(?:^ before it produced any output, so |\. (?=This release of ))([^]+)/.exec(rest)?.[1];
  return advice ?? (rest.startsWith('. Check its command') ? `The agent’s program ended${rest}` : undefined);
}

function exitInWords(how: string, rest: string): string {
  if (KILLED.includes(how))
    return 'The agent was ended from outside, perhaps because memory ran out. Try again to let it go on.';
  if (ENDED.includes(how)) return 'The agent was ended from outside before it had finished. Try again to let it go on.';
  const lastWords = rest.startsWith(': ') ? ` It said: ${rest.slice(2).trim().split('\n').at(-1)}` : '';
  return `The agent ended before it had finished. Try again, or choose another agent.${lastWords}`;
}

/** A failure of the system as Node.js puts it into a message, or SQLite. Of a used-up quota Node.js knows no name. */
const SYSTEM_FAILURE =
  /\b(E[A-Z]{2,}): [a-z][^,\n]*, \w+(?: '([^'\n]*)')?(?: -> '([^'\n]*)')?$|\b(?:database or disk is full|disk I\/O error)$|\b(?:UNKNOWN: unknown error, (?:write|fsync|close|copyfile)\b|Unknown system error -(?:122|69): ).*$/gm;
/** Where new content waits under a name that nobody has given it: what fails is its folder, or the file whose place it takes. */
const WAITING_FILE = /[\\/]\.[^\\/]+\.\d+\.[\da-f-]{36}\.tmp$/;
const FULL = 'the disk is full. Make room there, then try again';
/** Of a disk that fails, the system often lets everything be read and nothing written. */
const FAILING =
  'the disk fails to read or write. Copy what is not saved yet to another one, then have the disk checked';
const SYSTEM_FAILURES: Record<string, (path: string) => string> = {
  ENOSPC: () => FULL,
  EDQUOT: () => FULL,
  EROFS: (path) => `${path} lies on a disk that can only be read`,
  EACCES: (path) => `the system gives no access to ${path}`,
  EPERM: (path) => `the system gives no access to ${path}`,
  ENOENT: (path) => `${path} is not there`,
  ENAMETOOLONG: () => 'the name is too long for the disk. Take a shorter one, then try again',
  EBUSY: (path) => `${path} is in use by another program`,
  EMFILE: () => 'too many files are open. Close some programs, then try again',
  ENFILE: () => 'too many files are open. Close some programs, then try again',
  EIO: (path) => `the disk failed at ${path}`,
};

/** The same text with what the system said as a person would say it. */
export function systemFailuresInWords(text: string): string {
  return text.replaceAll(SYSTEM_FAILURE, (raw, code?: string, named?: string, target?: string, at = 0) => {
    const folder = named?.replace(WAITING_FILE, '');
    const path = folder === named ? named : (target ?? folder);
    const withoutCode = raw === 'disk I/O error' ? FAILING : FULL;
    const words = code === undefined ? withoutCode : SYSTEM_FAILURES[code]?.(path ?? 'a file');
    if (words === undefined) return raw;
    const beginsSentence = /(?:^|[.!?\n]\s*)$/.test(text.slice(0, at));
    const beginsWithName = path !== undefined && words.startsWith(path);
    return `${beginsSentence && !beginsWithName ? words.charAt(0).toUpperCase() + words.slice(1) : words}.`;
  });
}
