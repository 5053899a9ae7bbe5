import { APP_REFUSALS } from './conversation/app-refusals.ts';

export interface TempWorkspaceReference {
  /** The text that was caught. */
  reference: string;
}

/** Each finds at most its first match in a text; a session's own `.tdl/tmp` is none. */
const REFERENCES: readonly RegExp[] = [
  ...['/private/tmp', '/var/tmp', '/var/folders', '/tmp'].map(
    (root) => new RegExp(`(?<![A-Za-z0-9._~/\\\\])${root}(?![A-Za-z0-9._~-])`),
  ),
  /[\\/]AppData[\\/]Local[\\/]Temp\b/i,
  /[\\/]Windows[\\/]Temp\b/i,
  /\$\{?(?:TMPDIR|TMP|TEMP|XDG_RUNTIME_DIR)\b\}?/,
  /%TMP(?:DIR)?%/i,
  /%TEMP%/i,
  /(?:^|\s|[;&|(]\s*)(?:mktemp|tempfile)(?=\s|$|[;&|)])/,
  /\bos\.tmpdir\s*\(/,
  /\btempfile\.(?:mkstemp|mkdtemp|TemporaryDirectory|gettempdir)\b/,
];

const SHOWN_REFERENCES = 3;

/** What in the texts of a tool call works in the system's folder for temporary files. */
export function tempWorkspaceReferences(texts: readonly string[]): TempWorkspaceReference[] {
  const found = texts.flatMap((text) => REFERENCES.flatMap((reference) => reference.exec(text)?.[0].trim() ?? []));
  return [...new Set(found)].map((reference) => ({ reference }));
}

/** What the agent reads in place of a result. */
export function tempWorkspaceRefusal(references: readonly TempWorkspaceReference[], scratchFolder: string): string {
  const shown = references
    .slice(0, SHOWN_REFERENCES)
    .map(({ reference }) => `"${reference}"`)
    .join(', ');
  const more = references.length > SHOWN_REFERENCES ? ` (+${references.length - SHOWN_REFERENCES} more)` : '';
  return [
    `${APP_REFUSALS.temporaryFolder.told} (${shown}${more}), which is banned for agent work.`,
    'The behavior contract bans `os.tmpdir()`, `$TMPDIR`, `$TMP`, `$TEMP`, `%TEMP%`, `$XDG_RUNTIME_DIR`, `mktemp`, `tempfile`, `/tmp`, `/private/tmp`, `/var/tmp` and `/var/folders/...`, in code and in a shell command alike: nothing there belongs to this session, and whatever it leaves behind outlives the step.',
    `Stage disposable files in this session's scratch folder instead: \`${scratchFolder}\`, created with \`mkdir -p\` and cleaned up when the step ends. A tool that insists on a temp directory gets one: point \`TMPDIR\`, \`TEMP\` and \`TMP\` at that folder for its own process.`,
    'If the step genuinely cannot run without the OS temp directory, report that blocker instead of retrying it.',
  ].join(' ');
}
