import { fileURLToPath } from 'node:url';
import { succeeds } from '../../../lib/async/succeeds.ts';
import { resolveFfmpegPath } from '../../base/ffmpeg-path.ts';
import { Logger } from '../../base/logger.ts';
import { entryUrl } from '../../entry-url.ts';
import { JsonLineProgram } from '../json-line-program.ts';
import { mergeCaptureSegments } from './merge-segments.ts';

const REQUEST_TIMEOUT_MS = 10_000;
const RESUME_DELAY_MS = 250;
/** The pauses grow up to so many times the first. */
const LONGEST_PAUSE = 8;
const HEALTH_INTERVAL_MS = 5_000;
const HEALTH_TIMEOUT_MS = 3_000;
const HEALTH_FAILURE_LIMIT = 2;

const UNAVAILABLE = 'Native microphone recording is unavailable.';
const LOST = 'the microphone recorder stopped before the take ended';
const SILENT = 'the microphone recorder stopped responding';

export interface NativeCaptureReport {
  /** Absent when no number covers the whole recording. */
  framesWritten?: number;
  engineRestarts: number;
  warning?: string;
}

/** One recording. */
interface Take {
  readonly sessionId: string;
  /** The first is the capture's staging file. */
  readonly segments: string[];
  /** Since the recorder was last there. */
  resumes: number;
  /** Its recorder has died and none has taken over. */
  isLost: boolean;
  healthFailures: number;
  resumeTimer?: NodeJS.Timeout;
  watchdog?: NodeJS.Timeout;
}

interface NativeSpeechCaptureOptions {
  /** The recorder; this app's own when absent. */
  command?: readonly [program: string, ...args: string[]];
  platform?: NodeJS.Platform;
  resumeDelayMs?: number;
  healthIntervalMs?: number;
  /** The recording lacks sound from now on, or has it again. */
  onMissing?(isMissing: boolean): void;
}

/**
 * Records the microphone with a program of its own, which is ready before a page could open one. When it dies in the
 * middle of a recording, another one goes on in a further file, and the pieces are joined at the end.
 */
export class NativeSpeechCapture {
  readonly #program: JsonLineProgram;
  readonly #platform: NodeJS.Platform;
  readonly #resumeDelayMs: number;
  readonly #healthIntervalMs: number;
  readonly #onMissing: (isMissing: boolean) => void;
  #take: Take | undefined;

  constructor({
    command = [process.execPath, fileURLToPath(entryUrl('./speech/capture/speech-capture-worker.ts'))],
    platform = process.platform,
    resumeDelayMs = RESUME_DELAY_MS,
    healthIntervalMs = HEALTH_INTERVAL_MS,
    onMissing = () => undefined,
  }: NativeSpeechCaptureOptions = {}) {
    this.#platform = platform;
    this.#resumeDelayMs = resumeDelayMs;
    this.#healthIntervalMs = healthIntervalMs;
    this.#onMissing = onMissing;
    this.#program = new JsonLineProgram({
      name: 'Native microphone recorder',
      command: async () => command,
      onNews: ({ isMissing }) => typeof isMissing === 'boolean' && onMissing(isMissing),
      onExit: (code, signal) => this.#recorderEnded(code, signal),
    });
  }

  /** Elsewhere the page records: only Linux lets a program reach the microphone by one name. */
  async isAvailable(): Promise<boolean> {
    if (this.#platform !== 'linux') return false;
    return succeeds(resolveFfmpegPath());
  }

  get activeSessionId(): string | undefined {
    return this.#take?.sessionId;
  }

  /** Starts the program, which leaves the microphone alone, so that no recording waits for it. */
  async startAhead(): Promise<void> {
    if (await this.isAvailable()) await this.#request({ operation: 'ping' });
  }

  /** Opens the microphone for a recording that is about to begin. */
  async arm(): Promise<void> {
    await this.#request({ operation: 'arm' });
  }

  async disarm(): Promise<void> {
    if (this.#program.isRunning) await this.#request({ operation: 'disarm' });
  }

  /** Sound since `since` belongs to the recording, if the microphone was open by then. */
  async start(sessionId: string, outputPath: string, since?: number): Promise<void> {
    if (!(await this.isAvailable())) throw new Error(UNAVAILABLE);
    if (this.#take) await this.stop(this.#take.sessionId);
    try {
      await this.#request({ operation: 'start', outputPath, ...(since !== undefined && { since }) });
    } catch (error) {
      this.#restart();
      throw error;
    }
    const take: Take = { sessionId, segments: [outputPath], resumes: 0, isLost: false, healthFailures: 0 };
    take.watchdog = setInterval(() => void this.#checkHealth(take), this.#healthIntervalMs).unref();
    this.#take = take;
  }

  /** Never fails: what was recorded is in the first file. */
  async stop(sessionId: string): Promise<NativeCaptureReport> {
    const take = this.#take;
    if (take?.sessionId !== sessionId) return { engineRestarts: 0 };
    this.#take = undefined;
    clearInterval(take.watchdog);
    clearTimeout(take.resumeTimer);
    if (take.isLost) this.#onMissing(false);
    const report = take.isLost ? { engineRestarts: 0, warning: LOST } : await this.#stopRecorder();
    if (take.segments.length === 1) return report;
    await mergeCaptureSegments(take.segments);
    // The recorder counts the last piece alone.
    const { framesWritten: _, ...rest } = report;
    return rest;
  }

  async dispose(): Promise<void> {
    if (this.#take) await this.stop(this.#take.sessionId);
    this.#program.dispose('Native microphone recording stopped.');
  }

  async #stopRecorder(): Promise<NativeCaptureReport> {
    try {
      const reply = await this.#request({ operation: 'stop' });
      const { framesWritten, captureWarning, engineRestarts } = reply;
      if (captureWarning !== undefined)
        Logger.error('Native speech capture lost audio during the take', { captureWarning });
      return {
        ...(typeof framesWritten === 'number' && framesWritten >= 0 && { framesWritten }),
        engineRestarts: typeof engineRestarts === 'number' ? engineRestarts : 0,
        ...(typeof captureWarning === 'string' && { warning: captureWarning }),
      };
    } catch {
      this.#restart();
      return { engineRestarts: 0, warning: SILENT };
    }
  }

  async #request(message: object, timeoutMs = REQUEST_TIMEOUT_MS): Promise<Record<string, unknown>> {
    const reply = await this.#program.request(message, timeoutMs);
    if (reply['ok'] === true) return reply;
    if (this.#program.errorOutput) Logger.dev('Native speech capture stderr:', this.#program.errorOutput);
    throw new Error(typeof reply['error'] === 'string' ? reply['error'] : 'Native microphone recorder failed.');
  }

  /** One that was left running after a failure would keep the microphone. */
  #restart(): void {
    this.#program.stop('Native microphone recorder was started anew.');
  }

  #recorderEnded(code: number | null, signal: NodeJS.Signals | null): void {
    const take = this.#take;
    Logger.dev('Native speech capture worker exited', { code, signal, session: take?.sessionId });
    if (!take) return;
    Logger.error('Native microphone recorder stopped during a recording.');
    this.#lose(take);
  }

  #lose(take: Take): void {
    take.isLost = true;
    this.#onMissing(true);
    this.#scheduleResume(take);
  }

  /** As long as the recording runs. */
  #scheduleResume(take: Take): void {
    if (take.resumeTimer) return;
    take.resumes = Math.min(take.resumes + 1, LONGEST_PAUSE);
    take.resumeTimer = setTimeout(() => {
      delete take.resumeTimer;
      void this.#resume(take);
    }, take.resumes * this.#resumeDelayMs).unref();
  }

  async #resume(take: Take): Promise<void> {
    if (this.#take !== take) return;
    const outputPath = `${take.segments[0]}.${take.segments.length + 1}`;
    try {
      await this.#request({ operation: 'start', outputPath });
    } catch (error) {
      Logger.error('Native speech capture could not resume the take', error);
      if (this.#take === take) this.#scheduleResume(take);
      return;
    }
    if (this.#take !== take) {
      // The user stopped meanwhile; this piece came too late.
      this.#restart();
      return;
    }
    take.segments.push(outputPath);
    take.isLost = false;
    take.resumes = 0;
    take.healthFailures = 0;
    this.#onMissing(false);
    Logger.info('Native speech capture resumed after its recorder stopped', { segments: take.segments.length });
  }

  async #checkHealth(take: Take): Promise<void> {
    if (take.isLost) return;
    try {
      await this.#request({ operation: 'ping' }, HEALTH_TIMEOUT_MS);
      take.healthFailures = 0;
    } catch {
      if (this.#take !== take || take.isLost) return;
      take.healthFailures += 1;
      Logger.dev('Native speech capture did not answer its health check', { failures: take.healthFailures });
      if (take.healthFailures < HEALTH_FAILURE_LIMIT) return;
      Logger.error('Native microphone recorder stopped responding; resuming the take');
      this.#restart();
      this.#lose(take);
    }
  }
}
