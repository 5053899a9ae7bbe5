import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../../../lib/error-text.ts';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { LineReader } from '../../../../lib/formats/line-reader.ts';
import type { PiRpcTransport } from '../../../drivers/pi/pi-rpc-client.ts';
import { Logger } from '../../../base/logger.ts';
import type { VantleService } from '../../client/vantle-service.ts';
import { dropRun } from '../drop-run.ts';

const POLL_MS = 100;
/** For a Pi that has said nothing for a while, which then most likely waits for its user. */
const IDLE_POLL_MS = 1_000;
const IDLE_AFTER_MS = 60_000;
const CLOSED = 'The Vantle run is no longer accepting input';

type Service = Pick<VantleService, 'events' | 'write' | 'stop' | 'remove'>;

/** Carries Pi's lines over a run on a Vantle, which keeps them in a journal that is asked for. */
export function vantleRpcTransport(
  service: Service,
  vantleId: string,
  runId: string,
  pollMs = POLL_MS,
): PiRpcTransport {
  const onLine: ((line: string) => void)[] = [];
  const onStderr: ((text: string) => void)[] = [];
  const onExit: Parameters<PiRpcTransport['onExit']>[0][] = [];
  const lines = new LineReader();
  const writes = new KeyedQueue();
  let after = 0;
  let heardAt = Date.now();
  let waiting = new AbortController();
  let state: 'new' | 'polling' | 'exited' | 'closed' = 'new';
  let closing: Promise<void> | undefined;

  const exit = (code: number | null, reason?: string): void => {
    if (state !== 'polling') return;
    state = 'exited';
    for (const handler of onExit) handler(code, reason);
  };
  const poll = async (): Promise<void> => {
    while (state === 'polling') {
      const { run, events } = await service.events(vantleId, runId, after);
      for (const { sequence, stream, text } of events) {
        if (sequence <= after) continue;
        after = sequence;
        heardAt = Date.now();
        if (stream === 'stdout') for (const line of lines.push(Buffer.from(text))) onLine.forEach((tell) => tell(line));
        else if (stream === 'stderr') onStderr.forEach((tell) => tell(text));
      }
      if (run.status !== 'running' && events.length === 0) return exit(run.exitCode ?? null);
      if (events.length > 0) continue;
      const isIdle = Date.now() - heardAt > IDLE_AFTER_MS;
      await sleep(isIdle ? IDLE_POLL_MS : pollMs, undefined, { ref: false, signal: waiting.signal }).catch(
        () => undefined,
      );
    }
  };
  const begin = (): void => {
    if (state !== 'new') return;
    state = 'polling';
    poll().catch((error: unknown) => {
      Logger.dev('A Pi session lost its Vantle', { vantleId, error: errorText(error) });
      exit(null, 'the connection to its Vantle was lost');
    });
  };
  return {
    write: (line) =>
      writes.run('line', async () => {
        if (state === 'closed' || state === 'exited') throw new Error(CLOSED);
        await service.write(vantleId, runId, `${line}\n`);
        // An answer will follow.
        heardAt = Date.now();
        waiting.abort();
        waiting = new AbortController();
      }),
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
    close: () =>
      (closing ??= (async () => {
        state = 'closed';
        waiting.abort();
        await dropRun(service, vantleId, runId).catch((error: unknown) =>
          Logger.dev('A Pi session was left on its Vantle', { vantleId, runId, error: errorText(error) }),
        );
      })()),
  };
}
