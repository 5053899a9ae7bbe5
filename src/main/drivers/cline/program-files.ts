import { type ProgramFiles, wholeFile } from '../project-program-files.ts';

export const PROGRAM_FILES: readonly ProgramFiles[] = [
  { pattern: '{.cline/{hooks,plugins},.clinerules/hooks}/**/*', commands: wholeFile },
];
