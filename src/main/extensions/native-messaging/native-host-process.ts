/*
 * Launches a native host and exchanges JSON messages with it, each preceded by its length in four
 * bytes. Output is gathered in chunks and cut into messages for one callback; errors, bad output
 * and the exit all lead to a single ending, which tells the other callback once. Call start before
 * send, since without a child nothing is written. An instance is not meant to be started again
 * after it has ended.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { endianness } from 'node:os';
import { errorText } from '../../../lib/error-text.ts';
import { Logger } from '../../base/logger.ts';
import { stopChild } from '../../base/process-group-stop.ts';

const HEADER_BYTES = 4;
const MAX_INBOUND_BYTES = 1024 * 1024;
const MAX_OUTBOUND_BYTES = 64 * 1024 * 1024;
const MAX_COMPLAINT_LENGTH = 4_000;
const MAX_LOGGED_COMPLAINT_LENGTH = 2_000;
const KILL_GRACE_MS = 2_000;
/**
 * The length is written and read in the byte order of the machine, as native messaging prescribes.
 */
const IS_LITTLE_ENDIAN = endianness() === 'LE';

/** A program that an extension talks to over its standard input and output. It ends once. */
export class NativeHostProcess {
  readonly #path: string;
  readonly #environment: Record<string, string>;
  readonly #onMessage: (message: unknown) => void;
  readonly #onExit: (error: string | undefined) => void;
  #child: ChildProcess | undefined;
  /**
   * Chunks not yet cut into messages; the count beside it is the sum of their lengths and has to
   * change with them.
   */
  #received: Buffer[] = [];
  #receivedBytes = 0;
  /**
   * The tail of the host's standard error, kept for the exit message and the log.
   */
  #complaint = '';
  #hasEnded = false;
  /**
   * Set by kill alone. It makes the ending that follows a quiet one.
   */
  #isStopping = false;

  /** `onExit` hears why the connection ended; nothing when that was quiet, or the app's own wish. */
  constructor(
    path: string,
    environment: Record<string, string>,
    onMessage: (message: unknown) => void,
    onExit: (error: string | undefined) => void,
  ) {
    this.#path = path;
    this.#environment = environment;
    this.#onMessage = onMessage;
    this.#onExit = onExit;
  }

  /** Whether the program was launched. That it does not exist shows later. */
  start(): boolean {
    try {
      const child = spawn(this.#path, [], {
        env: this.#environment,
        stdio: 'pipe',
        windowsHide: true,
        detached: process.platform !== 'win32',
      });
      this.#child = child;
      // A missing program is reported here, after start has answered true. The close event may
      // follow; the ending ignores the second call.
      child.on('error', (error) => this.#end(error.message));
      // Its output may still wait in the pipe when it exits.
      child.on('close', (code, signal) => this.#exited(code, signal));
      child.stdout.on('data', (chunk: Buffer) => this.#read(chunk));
      child.stdout.on('error', () => this.#end('the host output could not be read'));
      child.stdin.on('error', () => this.#end('the host input could not be written'));
      child.stderr.setEncoding('utf8').on('data', (text: string) => {
        this.#complaint = (this.#complaint + text).slice(-MAX_COMPLAINT_LENGTH);
      });
      // An error event without a listener would be thrown in the app. Losing this stream does not
      // end the connection.
      child.stderr.on('error', () => {});
      return true;
    } catch (error) {
      // The exit callback is called here, before start answers false.
      this.#end(errorText(error));
      return false;
    }
  }

  /** Whether it was written. */
  send(message: unknown): boolean {
    const input = this.#child?.stdin;
    if (this.#hasEnded || !input?.writable) return false;
    let text: string | undefined;
    try {
      // Throws on cycles and on BigInt, and gives undefined for a function or undefined itself.
      // None of these is written.
      text = JSON.stringify(message);
    } catch {
      return false;
    }
    if (text === undefined) return false;
    // The header counts bytes, not characters: the text "é" with its quotes has 3 characters but 4
    // bytes.
    const payload = Buffer.from(text);
    if (payload.length > MAX_OUTBOUND_BYTES) return false;
    const header = Buffer.alloc(HEADER_BYTES);
    if (IS_LITTLE_ENDIAN) header.writeUInt32LE(payload.length);
    else header.writeUInt32BE(payload.length);
    input.write(Buffer.concat([header, payload]));
    return true;
  }

  /**
   * Only asks the process to stop. The exit callback is heard later, when the child closes, and
   * then without an error.
   */
  kill(): void {
    if (!this.#child || this.#hasEnded) return;
    this.#isStopping = true;
    void stopChild(this.#child, KILL_GRACE_MS);
  }

  #exited(code: number | null, signal: NodeJS.Signals | null): void {
    // Cleared first, so that the ending does not try to stop a process that is already gone.
    this.#child = undefined;
    if (signal) return this.#end(`the host was stopped by ${signal}`);
    const complaint = this.#complaint.trim();
    // Code 0 ends quietly. Code 1 with "no config" on standard error gives "the host exited with
    // code 1: no config".
    this.#end(code ? `the host exited with code ${code}${complaint && `: ${complaint}`}` : undefined);
  }

  #read(chunk: Buffer): void {
    this.#received.push(chunk);
    this.#receivedBytes += chunk.length;
    // One chunk may hold several messages, or only part of one, hence the loop. Chunks that come
    // after the ending are not parsed.
    while (!this.#hasEnded && this.#receivedBytes >= HEADER_BYTES) {
      // A large message comes in many chunks, which are joined once.
      if ((this.#received[0]?.length ?? 0) < HEADER_BYTES) this.#received = [Buffer.concat(this.#received)];
      const head = this.#received[0] ?? Buffer.alloc(HEADER_BYTES);
      const length = IS_LITTLE_ENDIAN ? head.readUInt32LE() : head.readUInt32BE();
      // Tested before waiting for the body, so an oversized message is refused by its header and
      // not gathered first.
      if (length > MAX_INBOUND_BYTES)
        return this.#end('the host sent a message larger than the native messaging limit');
      const end = HEADER_BYTES + length;
      if (this.#receivedBytes < end) return;
      const bytes = Buffer.concat(this.#received);
      // With a 7-byte body the message ends at byte 11. Of 20 bytes received, 9 stay for the next
      // turn. An empty body is not JSON and ends the connection.
      this.#received = bytes.length > end ? [bytes.subarray(end)] : [];
      this.#receivedBytes = bytes.length - end;
      let message: unknown;
      try {
        message = JSON.parse(bytes.toString('utf8', HEADER_BYTES, end));
      } catch {
        return this.#end('the host sent a message that is not JSON');
      }
      this.#onMessage(message);
    }
  }

  #end(failure: string | undefined): void {
    if (this.#hasEnded) return;
    // Set before anything else, so whatever the steps below set off cannot end it a second time.
    this.#hasEnded = true;
    const child = this.#child;
    this.#child = undefined;
    this.#received = [];
    if (failure !== undefined && !this.#isStopping)
      Logger.dev('Native messaging host ended:', {
        path: this.#path,
        failure,
        stderr: this.#complaint.trim().slice(-MAX_LOGGED_COMPLAINT_LENGTH),
      });
    // No host outlives its connection.
    if (child && !this.#isStopping) void stopChild(child, KILL_GRACE_MS);
    this.#onExit(this.#isStopping ? undefined : failure);
  }
}
