import { createHash } from 'node:crypto';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { onErrorCode } from '../../../../lib/error-code.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import { runProgram } from '../../../base/run-program.ts';

const COMMAND_TIMEOUT_MS = 10_000;
const MAX_OUTPUT_BYTES = 1_048_576;

export type ProbeResult = { available: true } | { available: false; reason: string };

/** The machine's own place for secrets. */
export interface SecretBackend {
  readonly id: string;
  probe(): Promise<ProbeResult>;
  /** Undefined when nothing is kept under the key. */
  read(key: string): Promise<string | undefined>;
  write(key: string, value: string): Promise<void>;
  /** To remove what is not there is no failure. */
  remove(key: string): Promise<void>;
}

export interface SecretCommandResult {
  /** Undefined when the program is missing; null when it had to be stopped. */
  code: number | null | undefined;
  stdout: string;
  stderr: string;
}

/** Secrets go through the input alone: every user of a machine can read the arguments of its processes. */
export type RunSecretCommand = (
  command: readonly [string, ...string[]],
  input?: string,
) => Promise<SecretCommandResult>;

export const runSecretCommand: RunSecretCommand = async ([program, ...args], input) => {
  const limits = { timeoutMs: COMMAND_TIMEOUT_MS, maxBytes: MAX_OUTPUT_BYTES };
  const { end, code, stdout, stderr } = await runProgram(program, args, {
    ...limits,
    ...(input !== undefined && { input }),
  });
  return {
    code: end === 'failed' ? undefined : end === 'exit' ? code : null,
    stdout: stdout.toString('utf8').replace(/[\r\n]+$/, ''),
    stderr: stderr.toString('utf8').trim(),
  };
};

/** Encrypted values, one file each, for systems whose own store keeps a key or none. */
export class SecretFiles {
  readonly #folder: string;
  readonly #suffix: string;

  constructor(folder: string, suffix: string) {
    this.#folder = folder;
    this.#suffix = suffix;
  }

  async read(key: string): Promise<Buffer | undefined> {
    return readFile(this.#pathFor(key)).catch(onErrorCode('ENOENT', undefined));
  }

  async write(key: string, content: string | Uint8Array): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    await replaceFile(this.#pathFor(key), content, { mode: 0o600 });
  }

  async remove(key: string): Promise<void> {
    await rm(this.#pathFor(key), { force: true });
  }

  #pathFor(key: string): string {
    return join(this.#folder, `${createHash('sha256').update(key).digest('hex')}${this.#suffix}`);
  }
}
