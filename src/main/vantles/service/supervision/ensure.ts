import { setTimeout as sleep } from 'node:timers/promises';
import { errorCode } from '../../../../lib/error-code.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { VANTLE_PROTOCOL_VERSION, type VantleServiceRequest } from '../../../../lib/vantles/service-protocol.ts';
import { VANTLE_REPLACEMENT_BUSY, VANTLE_REPLACEMENT_FAILED } from '../../../../lib/vantles/service-refusals.ts';
import { askDaemon } from '../daemon/daemon-client.ts';
import { readLock } from '../daemon/service-lock.ts';
import { type ServicePaths, serviceRevision } from '../service-paths.ts';
import { forceStopDaemon, startDaemon } from './start-daemon.ts';

const POLL_MS = 100;
/** A run that was stopped gets five seconds to end. */
const LEAVE_MS = 7_000;
/** The app gives the whole installation a minute. */
const START_MS = 12_000;
const ATTEMPTS = 2;

/** Makes sure that this revision of the service runs, and answers what it says of the machine. */
export async function ensureDaemon(paths: ServicePaths): Promise<string> {
  let current = await probe(paths);
  // It may still be asking slow harnesses for their versions, which it does once.
  if (current?.text === '') current = await probe(paths);
  if (current?.isCurrent === true) return current.text;
  assertIdle(current);
  if (current !== undefined) await until(LEAVE_MS, async () => (await hasLeft(paths)) || undefined);
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    await startDaemon();
    const started = await until(START_MS, async () => {
      const answer = await probe(paths);
      if (answer?.isCurrent === true) return answer.text;
      // Another app may have been faster with its own.
      assertIdle(answer);
      return undefined;
    });
    if (started !== undefined) return started;
    await forceStopDaemon(paths);
  }
  throw new Error(VANTLE_REPLACEMENT_FAILED);
}

/** Asks again each time: the service refuses while a run that was stopped has not ended. */
async function hasLeft(paths: ServicePaths): Promise<boolean> {
  await ask(paths, 'shutdown').catch(() => undefined);
  const current = await probe(paths);
  assertIdle(current);
  // While its lock is there, the next one would end at once.
  return current === undefined && (await readLock(paths.lock)) === undefined;
}

/** Whatever has begun there is not to be lost. */
function assertIdle(current: ProbeAnswer | undefined): void {
  if (current !== undefined && current.activeRuns > 0) throw new Error(VANTLE_REPLACEMENT_BUSY);
}

interface ProbeAnswer {
  text: string;
  isCurrent: boolean;
  activeRuns: number;
}

/** Undefined when no service listens. One that says nothing, or something else, is there but not current. */
async function probe(paths: ServicePaths): Promise<ProbeAnswer | undefined> {
  const text = await ask(paths, 'probe').catch((error: unknown) => (isNobodyThere(error) ? undefined : ''));
  if (text === undefined) return undefined;
  const answer = parseJson(text);
  const value = isRecord(answer) && answer['ok'] === true && isRecord(answer['value']) ? answer['value'] : {};
  const activeRuns = value['activeRuns'];
  return {
    text,
    isCurrent: value['serviceRevision'] === serviceRevision(),
    activeRuns: typeof activeRuns === 'number' ? activeRuns : 0,
  };
}

function isNobodyThere(error: unknown): boolean {
  return errorCode(error) === 'ENOENT' || errorCode(error) === 'ECONNREFUSED';
}

function ask({ socket }: ServicePaths, method: 'probe' | 'shutdown'): Promise<string> {
  const request: VantleServiceRequest = { method, protocolVersion: VANTLE_PROTOCOL_VERSION };
  return askDaemon(socket, `${JSON.stringify(request)}\n`);
}

async function until<T>(limitMs: number, look: () => Promise<T | undefined>): Promise<T | undefined> {
  for (const deadline = Date.now() + limitMs; Date.now() < deadline; await sleep(POLL_MS)) {
    const found = await look();
    if (found !== undefined) return found;
  }
  return undefined;
}
