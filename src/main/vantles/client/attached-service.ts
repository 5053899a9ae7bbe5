import { type ChildProcessByStdio, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { errorText } from '../../../lib/error-text.ts';
import { ANSWER_LATE } from '../../../lib/vantles/lost-answer.ts';
import { MAX_ROOT_OPERATION_BYTES, VANTLE_PULSE_MS } from '../../../lib/vantles/service-protocol.ts';
import { Logger } from '../../base/logger.ts';
import { CLIENT_FAILED, connectionLoss, VantleConnectionError } from '../ssh/connection-failure.ts';
import { withoutClientNotes } from '../ssh/remote-failure.ts';
import type { SshLaunch } from '../ssh/ssh-launch.ts';

const MAX_ANSWER_BYTES = 2 * MAX_ROOT_OPERATION_BYTES;
const STDERR_TAIL = 4_000;
/** A process that has ended may have left words in its pipes, and others may hold these open. */
const LAST_WORDS_MS = 500;

export const CHANNEL_CLOSED = 'The Vantle channel closed.';

interface Waiting {
  resolve(line: string): void;
  reject(error: Error): void;
  timeoutMs: number;
}

/** One lasting run of a Vantle's service: a line in, a line out, in order. */
export class AttachedService {
  /** Settles when the run is over, or given up, and its credentials are gone. */
  readonly ended: Promise<void>;
  readonly #child: ChildProcessByStdio<Writable, Readable, Readable>;
  readonly #greeting: SshLaunch['greeting'];
  readonly #waiting: Waiting[] = [];
  /** Joined once: a large answer comes in many pieces. */
  #pieces: string[] = [];
  #bytes = 0;
  #stderr = '';
  #timer: NodeJS.Timeout | undefined;
  readonly #pulse: NodeJS.Timeout;
  #isClosed = false;
  #isRetired = false;
  #cleanUp: () => void = () => undefined;

  /** Ends with the signal, whose reason tells those who still wait. */
  static async start(launch: SshLaunch, signal: AbortSignal): Promise<AttachedService> {
    try {
      return new AttachedService(launch, signal);
    } catch (error) {
      await launch.dispose();
      throw error;
    }
  }

  private constructor(launch: SshLaunch, signal: AbortSignal) {
    const abort = (): void => this.close(errorText(signal.reason));
    this.ended = new Promise<void>((resolve) => (this.#cleanUp = resolve)).then(async () => {
      signal.removeEventListener('abort', abort);
      await launch.dispose().catch((error: unknown) => {
        Logger.dev('Vantle channel credential cleanup failed', { error: errorText(error) });
      });
    });
    const { executable, args, env } = launch;
    this.#greeting = launch.greeting;
    this.#child = spawn(executable, args, { env, stdio: ['pipe', 'pipe', 'pipe'], windowsHide: true });
    const { stdin, stdout, stderr } = this.#child;
    this.#pulse = setInterval(() => stdin.write('\n'), VANTLE_PULSE_MS).unref();
    this.#child.on('error', (error) => this.close(error.message));
    stdout.setEncoding('utf8').on('data', (text: string) => this.#receive(text));
    stderr.setEncoding('utf8').on('data', (text: string) => {
      this.#stderr = (this.#stderr + text).slice(-STDERR_TAIL);
    });
    const gone = (code: number | null): void => {
      const words = withoutClientNotes(this.#stderr).trim();
      const loss = connectionLoss(words, code);
      if (loss) this.close(loss, VantleConnectionError);
      else this.close(words || `The Vantle channel closed (${code ?? 'no exit code'}).`);
    };
    this.#child.on('close', gone);
    this.#child.on('exit', (code) => setTimeout(gone, LAST_WORDS_MS, code).unref());
    // Whoever still writes hears of a lost line before the client says so.
    stdin.on('error', () => setTimeout(gone, LAST_WORDS_MS, CLIENT_FAILED).unref());
    signal.addEventListener('abort', abort);
    if (signal.aborted) abort();
  }

  /** The time counts from when the service gets to the request, so a short one may stand behind long work. */
  request(payload: string, timeoutMs: number): Promise<string> {
    if (this.#isClosed) return Promise.reject(new Error(CHANNEL_CLOSED));
    return new Promise((resolve, reject) => {
      this.#waiting.push({ resolve, reject, timeoutMs });
      if (this.#waiting.length === 1) this.#watchFirst();
      this.#child.stdin.write(`${payload.trim()}\n`);
    });
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** Ends once it has answered what it was asked. */
  retire(): void {
    this.#isRetired = true;
    if (this.#waiting.length === 0) this.close(CHANNEL_CLOSED);
  }

  close(reason: string, Failure: new (reason: string) => Error = Error): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    clearTimeout(this.#timer);
    clearInterval(this.#pulse);
    this.#pieces = [];
    for (const { reject } of this.#waiting.splice(0)) reject(new Failure(reason));
    this.#child.stdin.end();
    this.#child.kill();
    this.#cleanUp();
  }

  #receive(text: string): void {
    const [first = '', ...lines] = text.split('\n');
    this.#add(first);
    for (const line of lines) {
      const answer = this.#pieces.join('').trim();
      this.#pieces = [];
      this.#bytes = 0;
      if (answer !== '' && !this.#greeting?.covers(answer)) this.#answer(answer);
      this.#add(line);
    }
  }

  #add(piece: string): void {
    if (piece === '' || this.#isClosed) return;
    this.#pieces.push(piece);
    this.#bytes += Buffer.byteLength(piece);
    if (this.#bytes > MAX_ANSWER_BYTES) this.close('The Vantle answer exceeded the size limit.');
  }

  #answer(line: string): void {
    // What the client and the shell said as they began is no reason for the end.
    this.#stderr = '';
    this.#waiting.shift()?.resolve(line);
    this.#watchFirst();
    if (this.#isRetired && this.#waiting.length === 0) this.close(CHANNEL_CLOSED);
  }

  /** A late answer would go to the next request, so the whole run ends with one that takes too long. */
  #watchFirst(): void {
    clearTimeout(this.#timer);
    const [first] = this.#waiting;
    const giveUp = (): void => this.close(ANSWER_LATE, VantleConnectionError);
    if (first) this.#timer = setTimeout(giveUp, first.timeoutMs);
  }
}
