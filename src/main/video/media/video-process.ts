import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { AwakeTimer } from '../../base/awake-timer.ts';
import { resolveFfmpegPath } from '../../base/ffmpeg-path.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';

const DEADLINE_MS = 30 * 60_000;
const MAX_REPORT_CHARS = 32_768;
const MAX_FAILURE_CHARS = 3_000;

/** Leaves the machine to the agents that run beside it. */
const COMMON_ARGS = '-hide_banner -nostdin -threads 2 -filter_threads 1 -filter_complex_threads 1'.split(' ');

export interface VideoProcess {
  /** For who writes its input or reads its output. */
  child: ChildProcessWithoutNullStreams;
  /** What ffmpeg reported, once it has ended well. */
  completion: Promise<string>;
}

/** Every piece of media work starts ffmpeg here. It ends with the signal, and after half an hour unless it is fed with frames. */
export async function startVideoProcess(
  args: readonly string[],
  cwd: string,
  signal: AbortSignal,
  { isFed = false } = {},
): Promise<VideoProcess> {
  signal.throwIfAborted();
  const [program, env] = await Promise.all([
    resolveFfmpegPath().catch((cause: unknown) => {
      throw new Error('Films need ffmpeg, which this computer does not have. Install it and try again.', { cause });
    }),
    buildProcessEnvironmentAsync(),
  ]);
  signal.throwIfAborted();
  const child = spawn(program, [...COMMON_ARGS, ...args], { cwd, env, stdio: 'pipe', windowsHide: true });
  const completion = new Promise<string>((resolve, reject) => {
    let report = '';
    const stop = (): void => void child.kill('SIGKILL');
    const deadline = isFed ? undefined : new AwakeTimer(stop, DEADLINE_MS);
    signal.addEventListener('abort', stop, { once: true });
    const settled = (): void => {
      deadline?.stop();
      signal.removeEventListener('abort', stop);
    };
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      report = (report + text).slice(-MAX_REPORT_CHARS);
    });
    // Who stops reading its input says why in the report.
    child.stdin.on('error', () => undefined);
    child.once('error', (error) => {
      settled();
      reject(error);
    });
    child.once('close', (code) => {
      settled();
      if (signal.aborted) reject(new Error('Video job cancelled'));
      else if (code === 0) resolve(report);
      else reject(new Error(`Media processing failed: ${failureIn(report)}`));
    });
  });
  // Whoever reads the output may fail first and never ask.
  completion.catch(() => undefined);
  return { child, completion };
}

/** Answers ffmpeg's report. */
export async function videoProcess(args: readonly string[], cwd: string, signal: AbortSignal): Promise<string> {
  const { child, completion } = await startVideoProcess(args, cwd, signal);
  child.stdout.resume();
  child.stdin.end();
  return completion;
}

/** Newer programs tell the file and the fault in two lines. */
const UNREADABLE =
  /^(?:Error opening input file )?(?:[A-Z]:)?[\\/].*?([^\\/\n]+)(?:\.\nError opening input files)?: (?:Invalid data found when processing input|could not find codec parameters)/m;
/** Nobody knows an imported file by the id before its name. */
const IMPORT_ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}-/;

function failureIn(report: string): string {
  if (report.includes('No space left on device')) return 'the disk is full.';
  const [, file] = UNREADABLE.exec(report) ?? [];
  if (file !== undefined) return `${file.replace(IMPORT_ID, '')} is damaged, or is no video, picture or sound.`;
  return report.slice(-MAX_FAILURE_CHARS).trim() || 'ffmpeg ended without a word.';
}
