/*
 * Makes a run on a Vantle look like a local process with lines in and out. A loop asks for the
 * journal entries after the last one seen and hands them to the handlers, while input passes
 * through a queue that keeps its order. After a lost connection the loop asks again from the same
 * place; a finished run or an error in LOST ends it. Polling begins with the first handler, and
 * once exited or closed the transport does not start again.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../../../lib/error-text.ts';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { LineReader } from '../../../../lib/formats/line-reader.ts';
import { VANTLE_RUN_NOT_WORKING } from '../../../../lib/vantles/service-refusals.ts';
import type { PiRpcTransport } from '../../../drivers/pi/pi-rpc-client.ts';
import { Logger } from '../../../base/logger.ts';
import type { VantleService } from '../../client/vantle-service.ts';
import { dropRunForSure } from '../drop-run.ts';
import { LOST, RECONNECT_MS, type RunReach } from '../run-reach.ts';

/**
 * The wait after an empty answer. A page with entries is followed by the next request at once.
 */
const POLL_MS = 100;
/** For a Pi that has said nothing for a while, which then most likely waits for its user. */
const IDLE_POLL_MS = 1_000;
/**
 * Counted from the last output or the last line written, whichever is later.
 */
const IDLE_AFTER_MS = 60_000;
const CLOSED = 'The Vantle run is no longer accepting input';

type Service = Pick<VantleService, 'events' | 'write' | 'disown' | 'stop' | 'remove'>;

/** Carries Pi's lines over a run on a Vantle, which keeps them in a journal that is asked for. */
export function vantleRpcTransport(
  service: Service,
  vantleId: string,
  runId: string,
  { reach, pollMs = POLL_MS }: { reach?: RunReach; pollMs?: number } = {},
): PiRpcTransport {
  const onLine: ((line: string) => void)[] = [];
  const onStderr: ((text: string) => void)[] = [];
  const onExit: Parameters<PiRpcTransport['onExit']>[0][] = [];
  // Shared by all pages, since an entry need not end where a line does.
  const lines = new LineReader();
  const writes = new KeyedQueue();
  let after = 0;
  let heardAt = Date.now();
  // Aborting it cuts the present pauses short.
  let waiting = new AbortController();
  let state: 'new' | 'polling' | 'exited' | 'closed' = 'new';
  let closing: Promise<void> | undefined;

  const exit = (code: number | null, reason?: string): void => {
    // Lets the handlers hear of one end at most, and of none after close().
    if (state !== 'polling') return;
    state = 'exited';
    for (const handler of onExit) handler(code, reason);
  };
  // The timer does not keep the process alive, and an aborted pause simply ends early.
  const pause = (ms: number): Promise<void> =>
    sleep(ms, undefined, { ref: false, signal: waiting.signal }).catch(() => undefined);
  const poll = async (): Promise<void> => {
    while (state === 'polling') {
      const page = await service.events(vantleId, runId, after).catch(async (error: unknown) => {
        // Thrown on, this ends the loop. Any other error leaves `page` undefined, and the loop
        // tries again after a pause.
        if (LOST.has(errorText(error))) throw error;
        Logger.dev('Vantle connection interrupted; reconnecting', { vantleId, error: errorText(error) });
        if (state === 'polling') await reach?.missed(error);
      });
      if (!page) {
        await pause(reach?.pauseMs ?? RECONNECT_MS);
        continue;
      }
      reach?.heard();
      const { run, events } = page;
      for (const { sequence, stream, text } of events) {
        // An entry that comes twice is told once: with `after` at 5, a page of 5 and 6 yields only
        // 6.
        if (sequence <= after) continue;
        after = sequence;
        heardAt = Date.now();
        if (stream === 'stdout') for (const line of lines.push(Buffer.from(text))) onLine.forEach((tell) => tell(line));
        else if (stream === 'stderr') onStderr.forEach((tell) => tell(text));
      }
      // The end counts only with an empty page, so what a finished run still has in its journal is
      // read first.
      if (run.status !== 'running' && events.length === 0) return exit(run.exitCode ?? null, run.failure);
      if (events.length > 0) continue;
      const isIdle = Date.now() - heardAt > IDLE_AFTER_MS;
      await pause(isIdle ? IDLE_POLL_MS : pollMs);
    }
  };
  // Handlers added in the same tick as the first miss nothing, as the loop tells nothing before
  // its first await.
  const begin = (): void => {
    if (state !== 'new') return;
    state = 'polling';
    poll().catch((error: unknown) => {
      Logger.dev('A Pi session lost its Vantle', { vantleId, error: errorText(error) });
      exit(null, 'it can no longer be found on its Vantle');
    });
  };
  const write = (line: string, recall?: AbortSignal): Promise<void> =>
    writes.run('line', async () => {
      // Checked when the line's turn comes, as the answer may have been recalled while it waited
      // in the queue.
      recall?.throwIfAborted();
      if (state === 'closed' || state === 'exited') throw new Error(CLOSED);
      await service.write(vantleId, runId, `${line}\n`);
      // An answer will follow.
      heardAt = Date.now();
      waiting.abort();
      // An aborted signal would end each later pause at once, so a new one takes its place.
      waiting = new AbortController();
    });
  return {
    write: (line) => write(line),
    async deliver(line, recall) {
      // Tries until the line is through, it is recalled, polling has ended or the error is one
      // that trying again cannot mend. Before the first handler, a single failure is thrown.
      for (;;) {
        try {
          return await write(line, recall);
        } catch (error) {
          const text = errorText(error);
          if (recall.aborted || state !== 'polling' || text === VANTLE_RUN_NOT_WORKING || LOST.has(text)) throw error;
        }
        // Also cut short when another line gets through, so a waiting answer follows as soon as
        // the way is open.
        await pause(reach?.pauseMs ?? RECONNECT_MS);
      }
    },
    onLine(handler) {
      onLine.push(handler);
      begin();
    },
    onStderr(handler) {
      onStderr.push(handler);
      begin();
    },
    onExit(handler) {
      onExit.push(handler);
      begin();
    },
    // A second call gets the promise of the first, so the run is dropped once.
    close: () =>
      (closing ??= (async () => {
        // Set before the wake-up below, so that the loop finds it and stops without telling the
        // exit handlers.
        state = 'closed';
        waiting.abort();
        await dropRunForSure(service, vantleId, runId);
      })()),
  };
}
