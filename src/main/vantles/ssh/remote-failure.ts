/*
 * Turns the stderr of a failed remote command into text for the user. remoteCommandIssue first
 * unpacks a PowerShell transcript, then looks for an outdated Node.js, then for the first known
 * pattern, and quotes a filtered excerpt when none fits. That excerpt and readableOutput drop
 * lines that seem to hold a credential. The patterns kept as constants have no g flag, so they
 * remember no position between calls. Advice for a host that cannot be reached is worded
 * separately, from the platform and the host name.
 */
import { stripVTControlCharacters } from 'node:util';
import { redact } from '../../../lib/secrets/redaction.ts';
import { VANTLE_SERVICE_FILE } from '../../../lib/vantles/layout.ts';
import { withoutGreeting } from './greeting.ts';

const MAX_LINE = 240;
const MAX_LINES = 3;

const NODE_MISSING =
  'Node.js was not found on the Vantle’s non-interactive SSH PATH. Confirm Node.js 22 or later is installed and reachable there, then retry this step.';
/**
 * Must be tried before ISSUES, whose first entry matches the same sentence without a version and
 * would say that Node.js was not found.
 */
const OLD_NODE = /Node\.js 22 or later is required on this Vantle \(found (v[\d.]+)\)/;

/** How Node.js says that the service was never installed, or was removed. */
const SERVICE_MISSING = new RegExp(`Cannot find module .*${VANTLE_SERVICE_FILE.replace('.', '\\.')}`);

/** The first that matches speaks. */
const ISSUES: readonly [RegExp, string][] = [
  [/Node\.js 22 or later is required on this Vantle/, NODE_MISSING],
  [/is not recognized as an internal or external command/i, NODE_MISSING],
  [
    SERVICE_MISSING,
    "The Vantle's Reroruv service file is missing, so no request can run. Reinstalling it repairs this Vantle.",
  ],
  [
    /npm err(?:!|or).*EACCES/i,
    'Permission denied: npm cannot write to its installation prefix or cache. The Vantle needs a writable user-owned npm directory.',
  ],
  [
    /sudo:.*(?:password is required|a terminal is required|interactive authentication is required)/i,
    'sudo: a password is required. Setup needs a password-authenticated Vantle connection or passwordless sudo for system package changes.',
  ],
  [
    /not in the sudoers|not allowed to execute|may not run sudo/i,
    'Permission denied: the Vantle user is not allowed to run this command with sudo.',
  ],
  [
    /are you root|must be root|must be run as root|requires root|superuser privilege|permission denied/i,
    'Permission denied: system package changes require root or sudo.',
  ],
  [
    /could not get lock|unable to acquire.*lock|another (?:process|instance).*running/i,
    'Another package operation holds the package-manager lock. Wait for it to finish, then retry.',
  ],
  [
    /dpkg was interrupted/i,
    'The Vantle has an interrupted package configuration. Repair it on the Vantle before retrying setup.',
  ],
  [
    /is not valid yet|Release file .* not valid|not valid for another/i,
    'The Vantle clock is behind the package mirrors, so their metadata was rejected as not yet valid. Reroruv matches the Vantle clock before upgrading packages; if this repeats, correct the Vantle time source, then retry this step.',
  ],
  [
    /command not found|is not recognized|No such file or directory/i,
    'A command or file required by this step is missing on the Vantle.',
  ],
  [/no space left on device/i, 'The Vantle has insufficient free disk space for this command.'],
  [
    /could not resolve|temporary failure resolving|failed to fetch|could not connect/i,
    'The remote command could not reach its package source. Check the Vantle network and repositories.',
  ],
];

/**
 * The words of the remote command alone. A server takes few sessions over one connection, and the client says so before
 * it opens another one. A login shell warns where the machine lacks the user's language.
 */
export function withoutClientNotes(stderr: string): string {
  // The m flag lets ^ match at the start of each line, and the optional line break goes too, so a
  // removed note leaves no blank line behind.
  return withoutGreeting(stderr).replace(
    /^(?:mux_client_request_session: session request failed|ControlSocket .* already exists, disabling multiplexing).*\r?\n?/gm,
    '',
  );
}

/** One sentence for the user about what a failed remote command printed. */
export function remoteCommandIssue(stderr: string): string {
  const text = plainPowerShellStderr(stderr);
  const version = OLD_NODE.exec(text)?.[1];
  if (version !== undefined)
    return `The Vantle runs Node.js ${version}, but version 22 or later is required. Install or select a newer Node.js on the Vantle, then retry this step.`;
  // Order decides: 'npm ERR! code EACCES' followed by 'npm ERR! permission denied' fits both the
  // npm entry and the general permission entry, and the npm entry stands first.
  const issue = ISSUES.find(([pattern]) => pattern.test(text))?.[1];
  if (issue !== undefined) return issue;
  // The text is already unpacked here; remoteFailureDetail does not read transcripts itself.
  const detail = remoteFailureDetail(text);
  return detail === ''
    ? 'Check the package manager or command on the Vantle, then retry this step.'
    : `The Vantle reported: ${detail}`;
}

export function isServiceMissing(stderr: string): boolean {
  return SERVICE_MISSING.test(plainPowerShellStderr(stderr));
}

const NODE_TRAILER =
  /^(?:at .+|node:internal.*|Node\.js v\d[\d.]*|[\^~]+|throw err;?|[{}],?|code: '.*',?|requireStack: .*)$/;
const ERROR_REPORT = /\b(?:error|failed|failure|fatal|cannot|could not|unable|denied|refused|invalid)\b|^E:/i;

/** What is left to show of a failure that nothing classifies: no credentials, no user names, no stack. */
export function remoteFailureDetail(stderr: string): string {
  const lines = stderr
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '' && !holdsCredential(line) && !NODE_TRAILER.test(line))
    .map((line) => line.replace(/\/(?:home|Users)\/[\w.-]+/g, '~').slice(0, MAX_LINE));
  const reports = lines.filter((line) => ERROR_REPORT.test(line));
  // Plain lines are used only if no line reads like an error. The last lines win, up to three, and
  // empty input gives an empty string, which remoteCommandIssue answers with general advice.
  return (reports.length > 0 ? reports : lines).slice(-MAX_LINES).join(' · ');
}

/** What a command printed, to be read as a whole: without credentials, and without what a terminal writes over. */
export function readableOutput(text: string): string {
  // Terminal sequences go first. Of each line the text after the last carriage return stays, so
  // '10%\r50%\r' becomes '50%'; trimEnd has to come before that split, or the final return would
  // leave an empty string.
  return stripVTControlCharacters(plainPowerShellStderr(text))
    .split('\n')
    .map((line) => line.trimEnd().split('\r').at(-1) ?? '')
    .filter((line) => !holdsCredential(line))
    .join('\n')
    .trim();
}

/**
 * A line that redact would change is dropped whole, so no half-masked text is shown.
 */
function holdsCredential(line: string): boolean {
  return redact(line) !== line || /PRIVATE KEY|\b(?:gh[pousr]|github_pat|sk|xox[abp])[-_]\w{10,}/.test(line);
}

/** Windows may print its errors as a transcript in XML. */
export function plainPowerShellStderr(stderr: string): string {
  if (!stderr.includes('#< CLIXML')) return stderr;
  const spoken = (stream: string): string =>
    [...stderr.matchAll(new RegExp(`<S S="${stream}">([\\s\\S]*?)</S>`, 'g'))]
      .map(([, text = '']) => decodeCliXml(text))
      .join('\n');
  // Warnings count only when there is no error text. A transcript with progress records alone
  // gives an empty string.
  return spoken('Error') || spoken('Warning');
}

const ENTITIES: Readonly<Record<string, string>> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' };

/**
 * Entities are decoded in one pass, so '&amp;lt;' becomes '&lt;' and no further. The _xHHHH_
 * escapes follow as UTF-16 units: '_x000D__x000A_' becomes a CR and an LF.
 */
function decodeCliXml(text: string): string {
  return text
    .replace(/&(?:#x([\da-f]{1,5})|#(\d{1,6})|(\w+));/gi, (entity, hex?: string, decimal?: string, name = '') => {
      // Five hexadecimal digits reach at most 0xFFFFF and six decimal ones 999999, both below the
      // limit of 0x10FFFF, so fromCodePoint cannot throw.
      if (hex !== undefined) return String.fromCodePoint(Number.parseInt(hex, 16));
      return decimal === undefined ? (ENTITIES[name] ?? entity) : String.fromCodePoint(Number(decimal));
    })
    .replace(/_x([\dA-Fa-f]{4})_/g, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));
}

export function unreachableHostIssue(platform: string, host: string): string {
  const issue = 'This host is unreachable from this computer.';
  return platform === 'darwin' && isLocalHost(host)
    ? `${issue} macOS also blocks an app's local network access until it is allowed: open System Settings, Privacy & Security, Local Network, and turn this app on, then try again.`
    : issue;
}

function isLocalHost(host: string): boolean {
  // Private and link-local IPv4 ranges, where 172.16 to 172.31 count and 172.32 does not, then
  // IPv6 beginnings such as fe80: and fd12:, then .local names, and last bare names such as
  // 'attic'.
  return (
    /^(?:10\.|192\.168\.|169\.254\.|172\.(?:1[6-9]|2\d|3[01])\.)/.test(host) ||
    /^(?:fe[89ab]|f[cd])[\da-f]{0,2}:/i.test(host) ||
    /\.local\.?$/i.test(host) ||
    !/[.:]/.test(host)
  );
}
