import { resolveFfmpegPath } from '../base/ffmpeg-path.ts';
import { runProgram } from '../base/run-program.ts';

const TIMEOUT_MS = 10 * 60_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;
const MAX_ERROR_CHARS = 2_000;

/** Runs ffmpeg to its end; fails with what it says. The last argument is the output, which it replaces. */
export async function runFfmpeg(args: readonly string[], signal?: AbortSignal): Promise<void> {
  const program = await resolveFfmpegPath();
  const { end, code, stderr, error } = await runProgram(
    program,
    ['-nostdin', '-hide_banner', '-loglevel', 'error', '-y', ...args],
    { timeoutMs: TIMEOUT_MS, maxBytes: MAX_OUTPUT_BYTES, ...(signal && { signal }) },
  );
  if (end === 'exit' && code === 0) return;
  signal?.throwIfAborted();
  const said = stderr.toString().slice(0, MAX_ERROR_CHARS).trim();
  throw error ?? new Error(said || `Audio conversion exited with code ${code ?? 'unknown'}.`);
}
