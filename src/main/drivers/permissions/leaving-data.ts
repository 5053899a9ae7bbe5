import { basename } from 'node:path';
import { segmentOperands, type ShellSegment } from '../../../lib/commands/shell-segments.ts';
import { commandWordsOf } from './command-words.ts';
import { belongsTo, isForAnybody, secretVariablesIn } from './secret-variables.ts';

/** They hand what they are given to another machine. */
const CONNECTS =
  /^(?:curl|wget|https?|xh|nc|ncat|netcat|socat|telnet|ftp|tftp|mailx?|sendmail|mutt|s-nail|websocat|dig|nslookup|host|drill|ping)$/;
/** Their last word names the place. */
const COPIES = /^(?:scp|rsync|rclone|aws|gsutil|gcloud|s3cmd|mc|azcopy|az)$/;
const ELSEWHERE = /^[^/]{2,}:|^[^/\s]+@/;
const THIS_MACHINE =
  /(?:^|[/@\s"'])(?:localhost|127\.\d+\.\d+\.\d+|\[?::1\]?|0\.0\.0\.0|host\.docker\.internal)(?=[:/\s"']|$)|(?:^|\s):\d+/;
const HOST = /\b(?:https?|wss?|ftp):\/\/(?:[^\s/@"']*@)?([\w.-]+)/g;
/** The user signs in with it, where the server asks for it. */
const SIGNS_IN = /^(?:proxy-)?(?:authorization|x-api-key|api-key|apikey|private-token|x-auth-token)\s*:/i;

/** Options that name a file to send, in the next word or the same one. */
const UPLOAD = /^(?:-T|--upload-file|--post-file|--body-file|-a|-A)(?:=(.+))?$/s;
const DATA = /^(?:-F|--form|-d|--data(?:-\w+)?|--json)(?:=(.+))?$/s;
/** As in `@file`, `field=@file` and `field=<file`. */
const NAMED_FILE = /^(?:[^@<=]*=)?[@<]([^;]+)/s;
const READS_INPUT = /^(?:-|@-|.*=@-|\.)$/;
/** What they print is all that there is. */
const PRINTS_ALL =
  /^(?:pg_dump(?:all)?|mysqldump|mariadb-dump|mongodump|sqlite3? .*\.dump|git (?:-C \S+ )?(?:bundle|archive)|env|printenv)(?: |$)/;
const LITERAL_PATH = /["'`]([\w~.][\w~./ -]{0,300})["'`]/g;
const NETWORK_CALL =
  /\b(?:fetch|urlopen|urlretrieve|XMLHttpRequest|WebSocket|(?:requests|httpx|axios|https?|aiohttp|got|Net::HTTP|socket)\b\W{0,3}\w*)\s*\(/;

/** To whom the steps behind it hand on what a step prints. */
function receiver(later: readonly ShellSegment[]): ShellSegment | undefined {
  const end = later.findIndex(({ joint }) => joint !== '|');
  return later.slice(0, end < 0 ? later.length : end).find((step) => sends(commandWordsOf(step)));
}

const sends = (words: readonly string[]): boolean =>
  CONNECTS.test(basename(words[0] ?? '')) && !THIS_MACHINE.test(words.slice(1).join(' '));

/** What a program in another language sends, it names in its text. */
const callsNetwork = (words: readonly string[], text: string): boolean =>
  !CONNECTS.test(basename(words[0] ?? '')) && NETWORK_CALL.test(text) && !THIS_MACHINE.test(text);

/** The names of the variables with keys that leave the machine, and go to somebody else than whom they are for. */
export function sentVariables(
  words: readonly string[],
  segment: ShellSegment,
  later: readonly ShellSegment[],
  command: string,
): string[] {
  const behind = receiver(later);
  const text = [segment.text, segment.input, behind?.text].join('\n');
  if (!behind && !sends(words) && !callsNetwork(words, text)) return [];
  const hosts = Array.from(text.matchAll(HOST), ([, host = '']) => host);
  const signsIn = (variable: string): boolean =>
    isForAnybody(variable) &&
    words.some(
      (word, at) =>
        word.includes(variable) &&
        (SIGNS_IN.test(word) || /^(?:-\w*u|--user|--oauth2-bearer)$/.test(words[at - 1] ?? '')),
    );
  return secretVariablesIn(text, command).filter(
    (variable) => !(hosts.length > 0 && hosts.every((host) => belongsTo(variable, host))) && !signsIn(variable),
  );
}

/** The files that a step sends to another machine itself, or by those behind it. */
export function sentFiles(words: readonly string[], segment: ShellSegment, later: readonly ShellSegment[]): string[] {
  const program = basename(words[0] ?? '');
  const operands = segmentOperands(words);
  const input = inputOf(segment.tokens);
  const text = `${segment.text}\n${segment.input ?? ''}`;
  if (callsNetwork(words, text)) return Array.from(text.matchAll(LITERAL_PATH), ([, path = '']) => path);
  if (receiver(later) !== undefined)
    return [...operands, ...input, ...words.flatMap((word) => /^-[^=]+=(.+)$/s.exec(word)?.[1] ?? [])];
  if (program === 'gh')
    return /^(?:gist create|release (?:create|upload))/.test(operands.join(' ')) ? operands.slice(2) : [];
  if (COPIES.test(program))
    return ELSEWHERE.test(operands.at(-1) ?? '') || program === 'az' ? operands.slice(0, -1) : [];
  if (!sends(words)) return [];
  const named = words.flatMap((word, at) => {
    const upload = UPLOAD.exec(word);
    const data = DATA.exec(word);
    const value = upload?.[1] ?? data?.[1] ?? words[at + 1] ?? '';
    if (upload) return value;
    return NAMED_FILE.exec(data ? value : word)?.[1] ?? [];
  });
  return [...named.filter((file) => !READS_INPUT.test(file)), ...input];
}

/** Data that no file names: all that a database, a repository or the environment holds. */
export const printsAll = (words: readonly string[]): boolean => PRINTS_ALL.test(words.join(' '));

export const isSent = (later: readonly ShellSegment[]): boolean => receiver(later) !== undefined;

/** They put what they are given into another file. */
export const KEEPS_COPY =
  /^(?:cp|mv|ln|install|cat|tar|zip|7z\w?|gzip|xz|zstd|gpg|openssl|base64|split|sqlite3|pg_dump(?:all)?|mysqldump|mongodump|git)$/;

function inputOf(tokens: readonly string[]): string[] {
  return tokens.flatMap((token, at) => {
    const [, inline] = /^\d*<([^<&(].*)?$/s.exec(token) ?? [];
    return /^\d*<$/.test(token) ? (tokens[at + 1] ?? []) : (inline ?? []);
  });
}
