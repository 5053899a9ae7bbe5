import { resolveExecutablePathAsync } from '../../base/executable-path.ts';
import { runProgram } from '../../base/run-program.ts';

const VERSION_TIMEOUT_MS = 5_000;
const MAX_OUTPUT_BYTES = 64 * 1024;

/** The llama.cpp server on the search path, looked for anew each time, since people install it meanwhile. */
export class LlamaProgram {
  path: string | null = null;
  /** Null when the program doesn't say. */
  build: number | null = null;

  async refresh(): Promise<void> {
    const path = (await resolveExecutablePathAsync('llama-server')) ?? null;
    if (path === this.path) return;
    this.build = path === null ? null : await buildOf(path);
    this.path = path;
  }
}

async function buildOf(path: string): Promise<number | null> {
  const { stdout, stderr } = await runProgram(path, ['--version'], {
    timeoutMs: VERSION_TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
  });
  const build = /\bbuild\W{0,3}(\d+)/i.exec(`${stdout.toString()}\n${stderr.toString()}`)?.[1];
  return build === undefined ? null : Number(build);
}
