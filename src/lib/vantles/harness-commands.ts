/** The harnesses that can run on another machine, by their command. */
export const VANTLE_HARNESS_ID_BY_COMMAND = {
  codex: 'codex',
  claude: 'claude-code',
  opencode: 'opencode',
  muse: 'muse',
  pi: 'pi',
  cline: 'cline',
  agy: 'antigravity',
} as const;

export type VantleHarnessCommand = keyof typeof VANTLE_HARNESS_ID_BY_COMMAND;

export const VANTLE_HARNESS_COMMANDS: readonly VantleHarnessCommand[] = [
  'codex',
  'claude',
  'opencode',
  'muse',
  'pi',
  'cline',
  'agy',
];

export function isVantleHarnessCommand(command: unknown): command is VantleHarnessCommand {
  return VANTLE_HARNESS_COMMANDS.some((known) => known === command);
}

export function vantleHarnessIdForCommand(command: string): string | undefined {
  return isVantleHarnessCommand(command) ? VANTLE_HARNESS_ID_BY_COMMAND[command] : undefined;
}

/** Undefined for a harness that cannot run on another machine. */
export function vantleCommandForHarness(harnessId: string): VantleHarnessCommand | undefined {
  return VANTLE_HARNESS_COMMANDS.find((command) => VANTLE_HARNESS_ID_BY_COMMAND[command] === harnessId);
}

/** Antigravity can be installed there, but does no turns. */
export function takesTurnsOnVantles(harnessId: string): boolean {
  return harnessId !== 'antigravity' && vantleCommandForHarness(harnessId) !== undefined;
}
