/*
 * Speaks to one Pi process in JSON lines, over a transport that hides how the lines travel. Each
 * command gets an id and waits in a map of pending commands until a response with that id, a
 * timeout, a failed write or the end of the process settles it. Other records go to the event
 * callback or, for dialogs of extensions, to the base class. Once the client has ended, by exit or
 * by disposal, it takes no more commands and passes on no more records.
 */
import { LineReader } from '../../../lib/formats/line-reader.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { redact } from '../../../lib/secrets/redaction.ts';
import { lastText } from '../../../lib/text-bounds.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { textOf } from '../../../lib/wire-readers.ts';
import { AwakeTimer } from '../../base/awake-timer.ts';
import { stopChild } from '../../base/process-group-stop.ts';
import type { HarnessProcess } from '../harness-process.ts';
import { PiClient, type PiClientCallbacks, type PiCommand, type PiDialogAnswer } from './pi-client.ts';
import { COMPACTION_PROGRESS, PI_COMPACTION_KEY } from './pi-markers.ts';

/** The first command waits for Pi's start, which may install the user's packages. */
const REQUEST_TIMEOUT_MS = 120_000;
/** For one page of a summary. */
const COMPACTION_TIMEOUT_MS = 600_000;
const CLOSE_GRACE_MS = 2_000;
const STDERR_TAIL_LENGTH = 4_000;
const NOT_RUNNING = 'Pi process is not running';

/** Carries the lines of one Pi process. */
export interface PiRpcTransport {
  /** Adds the line end. */
  write(line: string): Promise<void>;
  /** For an answer that Pi waits for and takes once, however often it comes: through every loss of the connection, until it is recalled. */
  deliver(line: string, recall: AbortSignal): Promise<void>;
  onLine(handler: (line: string) => void): void;
  onStderr(handler: (text: string) => void): void;
  /** Called once, with null when no code is known, and with a clause that says why where that is no exit. */
  onExit(handler: (code: number | null, reason?: string) => void): void;
  close(): Promise<void>;
}

export function localRpcTransport(child: HarnessProcess): PiRpcTransport {
  // Shared by all calls of `close`, so that a disposal after an exit does not stop the child a
  // second time.
  let closing: Promise<void> | undefined;
  const write = (line: string): Promise<void> =>
    new Promise((resolve, reject) => {
      // The cause of a failed write gives way to the same message that `send` uses after the end.
      child.stdin.write(`${line}\n`, (error) => (error ? reject(new Error(NOT_RUNNING)) : resolve()));
    });
  // A local pipe has no connection to restore, so delivering is one plain write and the recall
  // signal goes unused.
  return {
    write,
    deliver: write,
    onLine(handler) {
      // A chunk can end in the middle of a line, so one reader has to live across all chunks.
      const lines = new LineReader();
      child.stdout.on('data', (chunk: Buffer) => lines.push(chunk).forEach(handler));
    },
    onStderr: (handler) => void child.stderr.setEncoding('utf8').on('data', handler),
    // A moment later, so that its last words have arrived.
    onExit: (handler) => void child.once('exit', (code) => setImmediate(handler, code)),
    // Asked by signal, Pi also ends the commands that it runs.
    close: () => (closing ??= stopChild(child, CLOSE_GRACE_MS)),
  };
}

interface PendingCommand {
  isCompaction: boolean;
  timer: AwakeTimer;
  resolve(data: unknown): void;
  reject(error: Error): void;
}

/** A Pi process of its own, spoken to in JSON lines. */
export class PiRpcClient extends PiClient {
  readonly #transport: PiRpcTransport;
  readonly #pending = new Map<string, PendingCommand>();
  /**
   * Covers the dialog answers sent since the last recall.
   */
  #recall = new AbortController();
  #nextId = 1;
  #stderr = '';
  /**
   * Set once and never reset; a new process needs a new client.
   */
  #isEnded = false;

  constructor(transport: PiRpcTransport, callbacks: PiClientCallbacks = {}) {
    super(callbacks);
    this.#transport = transport;
    transport.onLine((line) => this.#consumeLine(line));
    transport.onStderr((text) => (this.#stderr = lastText(this.#stderr + text, STDERR_TAIL_LENGTH)));
    transport.onExit((code, reason) => this.#exited(code, reason));
  }

  get running(): boolean {
    return !this.#isEnded;
  }

  send(command: PiCommand): Promise<unknown> {
    if (this.#isEnded) return Promise.reject(new Error(NOT_RUNNING));
    const id = String(this.#nextId++);
    const isCompaction = command.type === 'compact';
    return new Promise((resolve, reject) => {
      // The time runs from sending, so it includes any wait for commands that Pi handles first.
      const timer = new AwakeTimer(
        () => this.#take(id)?.reject(new Error(`Pi command ${command.type} timed out`)),
        isCompaction ? COMPACTION_TIMEOUT_MS : REQUEST_TIMEOUT_MS,
      );
      // Registered before the write, so that even an immediate response finds its command.
      this.#pending.set(id, { isCompaction, timer, resolve, reject });
      this.#transport.write(JSON.stringify({ ...command, id })).catch((error: Error) => this.#take(id)?.reject(error));
    });
  }

  respondToExtensionUiRequest(id: string | number, answer: PiDialogAnswer): void {
    if (this.#isEnded) return;
    const line = JSON.stringify({ type: 'extension_ui_response', id, ...answer });
    this.#transport.deliver(line, this.#recall.signal).catch(() => undefined);
  }

  override recallAnswers(): void {
    // An aborted signal stays aborted, so later answers need a new controller or they would be
    // recalled at once.
    this.#recall.abort();
    this.#recall = new AbortController();
  }

  dispose(): Promise<void> {
    // Ending first rejects the waiting commands without waiting for the process to stop, and keeps
    // the exit that follows from being reported through `onExit`.
    this.#end(new Error('Pi process disposed'));
    return this.#transport.close();
  }

  #consumeLine(line: string): void {
    const record = parseJson(line);
    if (this.#isEnded || !isRecord(record)) return;
    if (record['type'] === 'response') return this.#resolveResponse(record);
    if (record['type'] !== 'extension_ui_request') return this.callbacks.onEvent?.(record);
    // Each sign of progress gives a waiting compaction its full time again: one that comes after
    // 500 s moves the deadline from 600 s to 1,100 s. Other commands keep theirs.
    if (record['statusKey'] === PI_COMPACTION_KEY && record['statusText'] === COMPACTION_PROGRESS) {
      for (const { isCompaction, timer } of this.#pending.values()) if (isCompaction) timer.refresh();
    }
    this.routeUiRequest(record);
  }

  #resolveResponse(record: UnknownRecord): void {
    const { id } = record;
    // Ids are sent as text, but a numeric 7 in a response still finds '7'. A response that comes
    // after the timeout finds nothing and is dropped.
    const pending = typeof id === 'string' || typeof id === 'number' ? this.#take(String(id)) : undefined;
    if (record['success'] === true) pending?.resolve(record['data']);
    else pending?.reject(new Error(textOf(record, 'error') ?? 'Pi command failed'));
  }

  #exited(code: number | null, reason?: string): void {
    if (this.#isEnded) return;
    // Redacted because the text leaves with the error as its cause, and Pi's error output may
    // contain keys.
    const tail = redact(this.#stderr.trim());
    this.#end(new Error(`Pi process exited with code ${code ?? 'unknown'}`, tail ? { cause: tail } : {}));
    this.callbacks.onExit?.(
      reason ?? (code === null ? 'its process was killed' : `its process exited with code ${code}`),
    );
    void this.#transport.close();
  }

  #end(error: Error): void {
    // Goes before the rejections, so that a caller who tries again on one is refused instead of
    // left waiting.
    this.#isEnded = true;
    // A Map allows its entries to be deleted while its keys are walked, so none is skipped.
    for (const id of this.#pending.keys()) this.#take(id)?.reject(error);
  }

  /**
   * Every way to settle a command goes through here. Removing it first lets only the earliest of
   * response, timeout, failed write and end count; later ones get undefined.
   */
  #take(id: string): PendingCommand | undefined {
    const pending = this.#pending.get(id);
    this.#pending.delete(id);
    pending?.timer.stop();
    return pending;
  }
}
