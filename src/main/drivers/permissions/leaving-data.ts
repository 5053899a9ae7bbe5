import { basename } from 'node:path';
import { allSegments, segmentOperands, type ShellSegment } from '../../../lib/commands/shell-segments.ts';
import { commandWordsOf, givenTo, outputsIn, substitutedIn } from './command-words.ts';
import { startsConsole } from './lost-data.ts';
import { withWholePaths } from './program-texts.ts';
import type { Step } from './script-steps.ts';
import { belongsTo, isForAnybody, secretVariablesIn } from './secret-variables.ts';

/** They hand what they are given to whoever answers. */
const CONNECTS =
  /^(?:curl|wget|https?|xh|nc|ncat|netcat|socat|telnet|ftp|tftp|mailx?|sendmail|mutt|s-nail|websocat|dig|nslookup|host|drill|ping|gist)$/;
/** Whoever else is called so brings files to people or to a service. */
const SENDER =
  /send|share|upload|paste|transfer|wormhole|croc|termbin|mail|slack|telegram|discord|whatsapp|signal|matrix|ntfy|apprise|pushover|msmtp|swaks|ipfs|arweave|gdrive|dropbox|^mega-|^(?:surge|vercel|now|kaggle|hf|huggingface-cli|datasette|ix)$/i;
const SENDING_WORD = /^(?:send|upload|share|publish|pub|post|put|push|paste|deploy)(?:-[\w-]+)?$/;
/** Another machine's, as in `restic -r sftp:a@b:/c backup data`. */
const ADDRESS = /^[\w.-]+@[\w.-]+:|^(?:s?ftp|ssh|rsync|s3|gs|davs?|smb|https?):\/\/|^sftp:/;
/** Then it comes here instead. */
const RECEIVES = /^(?:(?:-+)?download\S*|get|pull|receive|fetch|clone|install|restore|extract|ls|list|search)$/;
/** What it is told to send besides, as by `-T`, is found by its options. */
const SAVES_ANSWER = /^(?:\S*\/)?curl (?:.* )?-(?:\w*o|-output)(?: |=|$)/;
/** They are named for what they do with code, data of their own or tests. */
const NO_SENDER =
  /^(?:git|gh|docker|docker-compose|podman|npm|pnpm|yarn|bun|npx|cargo|make|just|task|node|deno|python[\d.]*|ruby|php|perl|go|mvn|gradle|dotnet|pytest|vitest|jest|terraform|kubectl|helm|redis-cli|adb|wget|aria2c|axel|yt-dlp|youtube-dl|gallery-dl|ffmpeg|lighthouse|cat|sed|.*grep|rg|ls|find|.*\/.*|.*\.(?:py|[jt]s|rb))$/;
const MEASURES = /^(?:wc|du|stat|basename|dirname|cksum|shasum|(?:md5|b2|sha\d+)sum)$/;
/** The project itself is brought there to run, or to be had. */
const DEPLOYS = /^(?:vercel|now|surge) |(?:^| )(?:deploy|publish)(?: |$)/;
/** Whoever asks gets the files of a folder. */
const SERVES =
  /^(?:(?:serve|http-server|live-server|miniserve|darkhttpd|php -S|rclone serve|ruby -run|caddy file-server)|\S*python[\d.]* -m http\.server)(?: |$)/;
/** What a server is called and where it listens; its other words name the folder, which is else the one where it runs. */
const NO_FOLDER = /^(?:[\w.-]*server?|httpd?|[\d.:]+|\w+:\/\/.*)$/;
/** They take what they are to do from a text. */
const TRANSFERS = /^(?:sftp|ftp|lftp|smbclient)$/;
const PUT_FILE = /\bm?put\s{1,9}(?:-\w+\s{1,9})?([^\s;"']{1,400})/g;
/** Their last word names the place. */
export const COPIES = /^(?:scp|rsync|rclone|aws|gsutil|gcloud|s3cmd|mc|s5cmd|azcopy|az)$/;
/** Elsewhere lies whatever they are given. */
const ONLY_ELSEWHERE = /^(?:az|mc)$/;
export const ELSEWHERE = /^[^/]{2,}:|^[^/\s]+@/;
const THIS_MACHINE =
  /(?:^|[/@\s"'])(?:localhost|127\.\d+\.\d+\.\d+|\[?::1\]?|0\.0\.0\.0|host\.docker\.internal)(?=[:/\s"']|$)|(?:^|\s):\d+/;
const HOST = /\b(?:https?|wss?|ftp):\/\/(?:[^\s/@"']*@)?([\w.-]+)/g;
/** What everybody reads, or those who work on the project. */
const PUBLISHES =
  /^(?:gh api \/?gists|(?:gh|glab|hub|tea) (?:gist|snippet|issue|pr|mr|release) (?:create|new|upload|edit|update|comment|note|review)|(?:npm|pnpm|yarn) publish) /;
/** There a part of the code explains itself. */
const DESCRIBES = /^(?:gh|glab|hub|tea) /;
/** What stands behind these is a text for them, or a name. */
const DESCRIBED_BY =
  /^(?:-[abBHlmnrRt]|--(?:assignee|base|body|desc|description|head|label|milestone|notes|repo|reviewer|target|title))$/;
/** The user signs in with it, where the server asks for it. */
const SIGNS_IN = /^(?:proxy-)?(?:authorization|x-api-key|api-key|apikey|private-token|x-auth-token)\s*:/i;

/** Options that name a file to send, in the next word or the same one. */
const UPLOAD = /^(?:-T|--upload-file|--post-file|--body-file|--notes-file|-a|-A)(?:=(.+))?$/s;
const DATA = /^(?:-F|--form|-d|--data(?:-\w+)?|--json)(?:=(.+))?$/s;
/** As in `@file`, `field=@file` and `field=<file`. */
const NAMED_FILE = /^(?:(?:[^@<=]*=|[\w-]*(?=@))?[@<]|(?:FILE|OPEN):)([^;]+)/is;
const READS_INPUT = /^(?:-|@-|.*=@-|\.)$/;
/** Of `rsync` and its like; what stands behind them is not sent. */
const NOT_SENT = /^(?:--(?:exclude|include|filter|rsh|profile|region|acl|expires-in)|-[eiPplSF])$/;
/** What they print is all that there is. */
const PRINTS_DATA =
  /^(?:pg_dump(?:all)?|mysqldump|mariadb-dump|mongodump|sqlite3? .*\.dump|redis-cli .*--rdb|history|(?:psql|mysql|mariadb|sqlite3?|duckdb|bq) [^]*\b(?:select|copy)\b[^]*|(?:export|declare|typeset) -\w+|pbpaste|wl-paste|(?:xclip|xsel) .*-o\w*)(?: |$)|^(?:env|printenv|set)(?: \d?>.*)?$/;
const READS_RECORDS = /(?:\.|::)(?:all|where|find_each|find_by|pluck|objects)\b/;
/** Not by its messages alone, nor by the names of files. */
const PRINTS_CODE =
  /^git (?:-C \S+ )?(?:bundle|archive|log(?=.* (?:-\w*[pu]|--patch)(?: |$))|diff|show|format-patch)(?: |$)(?!(?:.* )?(?:-s|--no-patch|--\w*stat|--name-\w+)(?: |$))/;
const SECRET_VALUE =
  /^[^\n:=]{0,60}(?:password|passwd|secret|token|api[_-]?key)["']?[ \t]{0,9}[:=][ \t]{0,9}["']?[^\s"'$<{([,]{6,}["']?,?[ \t]*$/im;
const LITERAL_PATH = /["'`]([\w\x80-\uffff~.][\w\x80-\uffff~./*{}, -]{0,300})["'`]/g;
const NETWORK_CALL =
  /\b(?:smtplib|ftplib|boto3|paramiko|pysftp|nodemailer|ssh2)\b(?=["'.(;])|\b(?:LWP|HTTP::Tiny|IO::Socket|TCPSocket|Net::(?:FTP|SMTP|SSH|SCP))\b|\b(?:curl_init|mail)\(|\bnet["']\)\.connect\(|\/inet\/tcp\/|\bdns["']\)\.\w+\(|\bURI\.open\b|\b(?:HTTP|HTTParty|Faraday|RestClient|Typhoeus|Excon|Http)(?:\.|::)(?:get|post|put|patch)\b|\bGuzzleHttp\b|["']s?ftp:\/\/|\b(?:require\(|import\s(?:[^;\n]{1,80}\sfrom\s)?)["']?(?:requests|httpx|aiohttp|axios|got|node-fetch|undici|superagent)\b|\b(?:fetch|urlopen|urlretrieve|Request|HTTPS?Connection|file_get_contents(?=\(["']https?:)|XMLHttpRequest|WebSocket|(?:requests|httpx|axios|https?|aiohttp|got|Net::HTTP|socket)\b\W{0,3}\w*)\s*\(/;

/** `open` to whoever it is; a `shell` of another machine is one that the user can sign in to. */
type Way = 'open' | 'shell';

const isServer = (words: readonly string[]): boolean => SERVES.test(words.join(' '));

/** As in `croc send a.csv` and `slack-cli upload a.csv`. */
function isSender(words: readonly string[]): boolean {
  const program = basename(words[0] ?? '');
  return (
    isServer(words) ||
    (!NO_SENDER.test(words[0] ?? '') &&
      !SAVES_ANSWER.test(words.join(' ')) &&
      !words.slice(1, 5).some((word) => RECEIVES.test(word)) &&
      (SENDER.test(program) ||
        words.slice(1, 4).some((word) => SENDING_WORD.test(word)) ||
        words.slice(1).some((word) => ADDRESS.test(word) && !THIS_MACHINE.test(word))))
  );
}

/** Behind these, a database elsewhere gets what it is given. */
const CONNECTS_TO = /^(?:psql|mysql|mariadb|pg_restore|mongorestore) .*(?:-h|--host|:\/\/)/;

export function wayOut(words: readonly string[]): Way | undefined {
  const program = basename(words[0] ?? '');
  if (CONNECTS_TO.test(words.join(' '))) return THIS_MACHINE.test(words.join(' ')) ? undefined : 'shell';
  if (program === 'ssh') return 'shell';
  const connects =
    CONNECTS.test(program) ||
    PUBLISHES.test(words.join(' ')) ||
    isSender(words) ||
    (program === 'openssl' && words.includes('s_client'));
  const address = words.slice(1).join(' ');
  // Who listens there is reached from everywhere.
  const asked = isServer(words) ? address.replace(/0\.0\.0\.0|:\d+/g, '') : address;
  return connects && !THIS_MACHINE.test(asked) ? 'open' : undefined;
}

/** The step that gets what another one prints, and hands it on. */
const receiver = (later: readonly ShellSegment[]): ShellSegment | undefined =>
  givenTo(later).find((step) => wayOut(commandWordsOf(step)) !== undefined);

/** How what a step prints leaves the machine. */
export function sentOn(later: readonly ShellSegment[]): Way | undefined {
  const step = receiver(later);
  return step && wayOut(commandWordsOf(step));
}

/** What a program in another language sends, it names in its text. */
const callsNetwork = (words: readonly string[], text: string): boolean =>
  !CONNECTS.test(basename(words[0] ?? '')) && NETWORK_CALL.test(text) && !THIS_MACHINE.test(text);

/** As in `rails runner 'HTTP.post(address, json: User.all)'`. */
export const sendsRecords = (words: readonly string[], { text, input = '' }: ShellSegment): boolean =>
  startsConsole(words) && READS_RECORDS.test(text + input) && callsNetwork(words, text + input);

/** The names of the variables with keys that leave the machine, and go to somebody else than whom they are for. */
export function sentVariables(
  words: readonly string[],
  segment: ShellSegment,
  later: readonly ShellSegment[],
  command: string,
): string[] {
  const behind = receiver(later);
  const text = [segment.text, segment.input, behind?.text].join('\n');
  if (sentOn(later) !== 'open' && wayOut(words) !== 'open' && !callsNetwork(words, text)) return [];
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
export function sentFiles(
  words: readonly string[],
  segment: ShellSegment,
  later: readonly ShellSegment[],
  command: string,
  held: Step['held'] = new Map(),
): string[] {
  const program = basename(words[0] ?? '');
  const operands = segmentOperands(words);
  const input = inputOf(segment.tokens);
  const text = `${segment.text}\n${segment.input ?? ''}`;
  if (callsNetwork(words, text))
    return Array.from(`${text}\n${withWholePaths(text)}`.matchAll(LITERAL_PATH), ([, path = '']) => [
      path,
      ...path.split(' '),
    ]).flat();
  // Each line of the file is sent in the loop that ends here.
  if (program === 'done') return isSentInLoop(command) ? input : [];
  // As in `-d "$(cat file)"`.
  const taken = outputsIn(segment, later, held)
    .filter((inner) => !isMeasured(allSegments(inner)))
    .flatMap((inner) => inner.split(/[\s|<;]+/));
  const behind = receiver(later);
  if (behind)
    // What comes after it measures the answer alone.
    return isMeasured([segment, ...later.slice(0, later.indexOf(behind))])
      ? []
      : [...operands, ...input, ...taken, ...words.flatMap((word) => /^-[^=]+=(.+)$/s.exec(word)?.[1] ?? [])];
  // With the next push it leaves.
  if (program === 'git' && operands[0] === 'add' && words.some((word) => /^(?:-\w*f|--force)/.test(word)))
    return operands;
  if (COPIES.test(program) && !isServer(words))
    return ELSEWHERE.test(operands.at(-1) ?? '') ||
      (ONLY_ELSEWHERE.test(program) && !words.some((word) => RECEIVES.test(word)))
      ? segmentOperands(words.filter((_, at) => !NOT_SENT.test(words[at - 1] ?? ''))).slice(
          0,
          program === 'az' ? undefined : -1,
        )
      : taken;
  if (TRANSFERS.test(program)) return Array.from(text.matchAll(PUT_FILE), ([, path = '']) => path);
  if (wayOut(words) === undefined) return [];
  const named = words.flatMap((word, at) => {
    const upload = UPLOAD.exec(word);
    const data = DATA.exec(word);
    const value = upload?.[1] ?? data?.[1] ?? words[at + 1] ?? '';
    if (upload) return value;
    return NAMED_FILE.exec(data ? value : word)?.[1] ?? [];
  });
  return [
    ...named.filter((file) => !READS_INPUT.test(file)),
    ...(PUBLISHES.test(words.join(' ')) || program === 'gist' || isSender(words)
      ? [
          ...(DESCRIBES.test(words.join(' '))
            ? segmentOperands(words.filter((_, at) => !DESCRIBED_BY.test(words[at - 1] ?? '')))
            : operands),
          ...words.flatMap((word) => /^-[^=]+=(.+)$/s.exec(word)?.[1] ?? []),
        ]
      : []),
    ...(isServer(words) && operands.every((word) => NO_FOLDER.test(word)) ? ['.'] : []),
    ...taken,
    ...input,
  ];
}

/** Only a figure or a name comes out of a pipe with one of these, unless a later step opens what is named. */
const isMeasured = (steps: readonly ShellSegment[]): boolean =>
  steps.slice(1).every(({ joint }) => joint === '|') &&
  steps.some((step) => MEASURES.test(commandWordsOf(step)[0] ?? '')) &&
  !steps.some(({ tokens }) => /^(?:xargs|parallel|while|for|tee)$/.test(tokens[0] ?? ''));

const isSentInLoop = (command: string): boolean =>
  allSegments(command).some((step) => wayOut(commandWordsOf(step)) === 'open');

/** Where the user can sign in, the project is brought to run. */
export const isDeployed = (words: readonly string[]): boolean =>
  COPIES.test(words[0] ?? '') || DEPLOYS.test(words.join(' ')) || isServer(words);

/** Settings with a value that only their owner should know; elsewhere such words are code. */
export const holdsSecret = (path: string, text = ''): boolean =>
  /\.(?:ya?ml|json|toml|ini|cfg|conf|properties)$/i.test(path) && SECRET_VALUE.test(text);

/** Data that no file names: all that a database or the environment holds, or what was typed. */
export const printsData = (words: readonly string[]): boolean => PRINTS_DATA.test(words.join(' '));

/** As in `curl -d "$(env)"`. */
export const takesData = (segment: ShellSegment): boolean =>
  substitutedIn(segment.text)
    .flatMap(allSegments)
    .some(({ tokens }) => printsData(tokens) || (!DESCRIBES.test(segment.text) && printsCode(tokens)));

export const printsCode = (words: readonly string[]): boolean => PRINTS_CODE.test(words.join(' '));

/** They put what they are given into another file. */
export const KEEPS_COPY =
  /^(?:cp|mv|ln|install|cat|tar|zip|7z\w?|gzip|xz|zstd|gpg|openssl|base64|split|sqlite3|pg_dump(?:all)?|mysqldump|mongodump|redis-cli|git)$/;

function inputOf(tokens: readonly string[]): string[] {
  return tokens.flatMap((token, at) => {
    const [, inline] = /^\d*<([^<&(].*)?$/s.exec(token) ?? [];
    return /^\d*<$/.test(token) ? (tokens[at + 1] ?? []) : (inline ?? []);
  });
}
