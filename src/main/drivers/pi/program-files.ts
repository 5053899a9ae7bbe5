/*
 * Pairs glob patterns for a project's Pi instructions, settings and extensions with how each is
 * looked into: chosen settings keys, the whole file, or no further includes.
 */
import { inSettings, nothingMore, type ProgramFiles, wholeFile } from '../project-program-files.ts';

export const PROGRAM_FILES: readonly ProgramFiles[] = [
  { pattern: '{{AGENTS{,.override},CLAUDE}.{md,MD},.pi/{,APPEND_}SYSTEM.md}', includes: nothingMore },
  { pattern: '.pi/settings.json', commands: inSettings(/^(?:packages|extensions|httpProxy)$|^shell|Command$/) },
  { pattern: '.pi/mcp.json', commands: inSettings(/^mcpServers$/) },
  { pattern: '.pi/extensions/{*,.*,{*,.*}/{index.*,package.json}}', commands: wholeFile },
  { pattern: '.pi/extensions/*/{*,src/**/*}' },
];
