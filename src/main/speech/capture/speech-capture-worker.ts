import { type ChildProcessByStdio, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { errorText } from '../../../lib/error-text.ts';
import { LineReader } from '../../../lib/formats/line-reader.ts';
import { lastText } from '../../../lib/text-bounds.ts';
import { CafFile, CAPTURE_SAMPLE_RATE, SAMPLE_BYTES } from './caf-file.ts';

/**
 * Records the microphone with ffmpeg and is asked by lines of JSON: `arm` opens it, `start` writes to a file, `stop`
 * ends that, `disarm` closes the microphone, `ping` only answers. A line with `isMissing` tells, unasked, that the
 * recording lacks sound from now on, or has it again. It ends with the app.
 */

// The sound server's own clock makes ffmpeg drop sound as late.
const MICROPHONE =
  '-nostdin -hide_banner -loglevel error -f pulse -wallclock 0 -fragment_size 3200 -i default ' +
  `-ac 1 -ar ${CAPTURE_SAMPLE_RATE} -f f32le -flush_packets 1 -`;
/** The most that is kept of what was heard before the recording begins. */
const KEPT_MS = 3_000;
/** An open microphone that nobody records is closed again. */
const ARMED_MS = 10_000;
/** Between two tries to open a lost microphone again. */
const REOPEN_MS = 250;
const KEPT_ERROR_CHARS = 500;

let microphone: Microphone | undefined;
let take: CafFile | undefined;
let restarts = 0;
let warning: string | undefined;
let isMissing = false;
let recent: { at: number; samples: Buffer }[] = [];
let armedTimer: NodeJS.Timeout | undefined;

class Microphone {
  readonly #child: ChildProcessByStdio<null, Readable, Readable> = spawn('ffmpeg', MICROPHONE.split(' '), {
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  /** Settles with the first sound. */
  readonly opened: Promise<void>;
  #isClosed = false;

  constructor(onSamples: (samples: Buffer) => void, onLost: () => void) {
    let said = '';
    this.#child.stderr.setEncoding('utf8').on('data', (text: string) => {
      said = lastText(said + text, KEPT_ERROR_CHARS);
    });
    this.opened = new Promise((resolve, reject) => {
      let rest: Buffer = Buffer.alloc(0);
      this.#child.stdout.on('data', (chunk: Buffer) => {
        resolve();
        // A recording may begin with any piece, so each holds whole samples.
        const bytes = Buffer.concat([rest, chunk]);
        const end = bytes.length - (bytes.length % SAMPLE_BYTES);
        rest = bytes.subarray(end);
        if (!this.#isClosed) onSamples(bytes.subarray(0, end));
      });
      const ended = (): void => {
        reject(new Error(`No microphone could be opened. Connect one and check the sound settings. ${said}`.trim()));
        if (!this.#isClosed) onLost();
        this.#isClosed = true;
      };
      this.#child.once('error', ended).once('exit', ended);
    });
    this.opened.catch(() => undefined);
  }

  close(): void {
    this.#isClosed = true;
    this.#child.kill('SIGKILL');
  }
}

function openMicrophone(): Microphone {
  clearTimeout(armedTimer);
  microphone ??= new Microphone(hear, lose);
  return microphone;
}

function closeMicrophone(): void {
  clearTimeout(armedTimer);
  microphone?.close();
  microphone = undefined;
  recent = [];
}

function hear(samples: Buffer): void {
  if (take) {
    try {
      take.append(samples);
      tell(false);
    } catch (error) {
      warning = errorText(error);
      tell(true);
    }
    return;
  }
  const at = Date.now();
  recent = [...recent.filter((each) => at - each.at < KEPT_MS), { at, samples }];
}

/** The recording goes on as soon as the microphone can be opened again. */
function lose(): void {
  microphone = undefined;
  if (!take) return;
  warning = 'The microphone was lost for a moment.';
  tell(true);
  setTimeout(() => {
    if (!take) return;
    restarts += 1;
    openMicrophone();
  }, REOPEN_MS);
}

function tell(missing: boolean): void {
  if (isMissing === missing) return;
  isMissing = missing;
  process.stdout.write(`${JSON.stringify({ isMissing })}\n`);
}

function endTake(): { framesWritten: number; engineRestarts: number; captureWarning?: string } {
  if (!take) throw new Error('Nothing is being recorded.');
  const { framesWritten } = take;
  take.close();
  take = undefined;
  tell(false);
  closeMicrophone();
  return { framesWritten, engineRestarts: restarts, ...(warning !== undefined && { captureWarning: warning }) };
}

async function answer({ operation, outputPath, since }: Record<string, unknown>): Promise<object> {
  if (operation === 'arm') {
    await openMicrophone().opened;
    // Another request may have waited for the same microphone.
    clearTimeout(armedTimer);
    if (!take) armedTimer = setTimeout(closeMicrophone, ARMED_MS);
  } else if (operation === 'disarm') {
    if (!take) closeMicrophone();
  } else if (operation === 'stop') {
    return endTake();
  } else if (operation === 'start') {
    if (typeof outputPath !== 'string') throw new Error('The recording has no place.');
    if (take) endTake();
    await openMicrophone().opened;
    clearTimeout(armedTimer);
    take = new CafFile(outputPath);
    restarts = 0;
    warning = undefined;
    for (const { at, samples } of recent) if (typeof since === 'number' && at >= since) take.append(samples);
    recent = [];
  } else if (operation !== 'ping') throw new Error('The recorder does not know this request.');
  return {};
}

const lines = new LineReader();
process.stdin.on('data', (chunk: Buffer) => {
  for (const line of lines.push(chunk)) void reply(line);
});
process.stdin.once('end', () => {
  closeMicrophone();
  process.exit(0);
});

async function reply(line: string): Promise<void> {
  const request = JSON.parse(line) as Record<string, unknown>;
  let result: object;
  try {
    result = { ok: true, ...(await answer(request)) };
  } catch (error) {
    result = { ok: false, error: errorText(error) };
  }
  process.stdout.write(`${JSON.stringify({ id: request['id'], ...result })}\n`);
}
