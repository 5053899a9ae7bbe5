import { realpathSync } from 'node:fs';
import { createRequire } from 'node:module';
import { basename } from 'node:path';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { isInside } from '../base/contained-path.ts';

/** A server that would run code of a project that the user has not allowed. */
export class ProjectCodeError extends Error {}

/** They read a project's settings by running them, and its tools with its build. */
const NEEDS_PROJECT_CODE: ReadonlySet<string> = new Set([
  'rust-analyzer',
  'tailwindcss-language-server',
  'vscode-eslint-language-server',
]);

/** With these initialization options, a server of this name uses what was installed with it in place of the project's. */
const WITHOUT_PROJECT_CODE: Readonly<Record<string, (program: string, given: UnknownRecord) => UnknownRecord>> = {
  'typescript-language-server': (program, { tsserver }) => ({
    tsserver: {
      path: createRequire(program).resolve('typescript/lib/tsserver.js'),
      ...(isRecord(tsserver) && tsserver),
    },
  }),
  svelteserver: () => ({ isTrusted: false }),
};

/** The options with which a server runs none of the project's code. Fails where it can't do without. */
export function optionsWithoutProjectCode(
  root: string,
  executable: string,
  { name, initializationOptions }: { name: string; initializationOptions: UnknownRecord },
): UnknownRecord {
  const command = basename(executable).replace(/\.(?:cmd|exe)$/i, '');
  const program = realpathSync(executable);
  const refusal = new ProjectCodeError(`${name} runs code of this project, which you have not allowed yet.`);
  if (NEEDS_PROJECT_CODE.has(command) || isInside(root, executable) || isInside(root, program)) throw refusal;
  try {
    return { ...initializationOptions, ...WITHOUT_PROJECT_CODE[command]?.(program, initializationOptions) };
  } catch {
    // Nothing was installed with it.
    throw refusal;
  }
}
