/*
 * Collects what a supervisor needs to launch the service, and runs command-line tools with a plain
 * yes or no as the result. The systemd and Termux modules take both as parameters, so the way
 * commands are run can be exchanged.
 */
import { homedir } from 'node:os';
import { runProgram } from '../../../base/run-program.ts';
import { serviceCommand, servicePaths, serviceRevision } from '../service-paths.ts';

/** What a supervisor must know to run the service. */
export interface SupervisionInput {
  runtimePath: string;
  servicePath: string;
  dataRoot: string;
  revision: string;
  home: string;
  /** Where Termux keeps its system. */
  prefix: string;
}

/** Whether the command succeeded. */
export type RunCommand = (
  program: string,
  args: readonly string[],
  environment?: Readonly<Record<string, string>>,
) => Promise<boolean>;

const TIMEOUT_MS = 15_000;

/**
 * An empty `PREFIX` counts as unset and gives way to the default path.
 */
export function supervisionInput(): SupervisionInput {
  const [runtimePath, servicePath] = serviceCommand();
  return {
    runtimePath,
    servicePath,
    dataRoot: servicePaths().root,
    revision: serviceRevision(),
    home: homedir(),
    prefix: process.env['PREFIX'] || '/data/data/com.termux/files/usr',
  };
}

export const runSupervisionCommand: RunCommand = async (program, args, environment = {}) => {
  const { end, code } = await runProgram(program, args, {
    env: { ...process.env, ...environment },
    timeoutMs: TIMEOUT_MS,
    maxBytes: 1024 * 1024,
  });
  // Both must hold: a program that ended in some other way has failed, whatever its code says.
  return end === 'exit' && code === 0;
};
