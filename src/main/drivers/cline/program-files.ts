/*
 * Sorts Cline's project files into instructions, which include nothing further, and hooks and
 * plugins, whose whole content counts as commands.
 */
import { nothingMore, type ProgramFiles, wholeFile } from '../project-program-files.ts';

export const PROGRAM_FILES: readonly ProgramFiles[] = [
  { pattern: '{AGENTS.md,.clinerules,{.clinerules,.cline/rules}/**/*}', includes: nothingMore },
  { pattern: '{.cline/{hooks,plugins},.clinerules/hooks}/**/*', commands: wholeFile },
];
