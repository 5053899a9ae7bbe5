import { runProgram } from './run-program.ts';

const TIMEOUT_MS = 300_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;
const MAX_ERROR_CHARS = 2_000;

/** Runs the system's program that unpacks an archive; fails with what it says. */
export async function extractArchive(program: string, args: readonly string[], signal?: AbortSignal): Promise<void> {
  const { end, code, stderr, error } = await runProgram(program, args, {
    timeoutMs: TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
    ...(signal && { signal }),
  });
  if (end === 'exit' && code === 0) return;
  signal?.throwIfAborted();
  const said = stderr.toString().slice(0, MAX_ERROR_CHARS).trim();
  throw error ?? new Error(said || `Extraction exited with code ${code ?? 'unknown'}.`);
}
