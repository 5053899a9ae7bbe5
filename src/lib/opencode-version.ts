import { parseMajorVersion } from './version-compare.ts';

export const OPENCODE_HARNESS_ID = 'opencode';
export const OPENCODE_COMMAND = 'opencode';
/** A package manager may install the second generation under this name as well. */
export const OPENCODE_COMMAND_ALIASES: readonly string[] = ['opencode2'];
export const OPENCODE_COMMAND_CANDIDATES: readonly string[] = [OPENCODE_COMMAND, ...OPENCODE_COMMAND_ALIASES];

/** Whether a version line names the second generation of the protocol. */
export function isOpenCodeV2Version(version: string): boolean {
  return parseMajorVersion(version) >= 2;
}
