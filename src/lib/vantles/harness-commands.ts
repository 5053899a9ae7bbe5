import { AGENTS, findAgent } from '../agents.ts';

const KNOWN = AGENTS.filter(({ elsewhere }) => elsewhere);

/** Those of the harnesses that can run on another machine. */
export const VANTLE_HARNESS_COMMANDS: readonly string[] = KNOWN.map(({ command }) => command);

export function isVantleHarnessCommand(command: unknown): command is string {
  return VANTLE_HARNESS_COMMANDS.some((known) => known === command);
}

export function vantleHarnessIdForCommand(command: string): string | undefined {
  return KNOWN.find((agent) => agent.command === command)?.id;
}

/** Undefined for a harness that cannot run on another machine. */
export function vantleCommandForHarness(harnessId: string): string | undefined {
  return KNOWN.find(({ id }) => id === harnessId)?.command;
}

/** Some can be installed there, but do no turns. */
export function takesTurnsOnVantles(harnessId: string): boolean {
  const { elsewhere = 'installed' } = findAgent(harnessId) ?? {};
  return elsewhere !== 'installed';
}
