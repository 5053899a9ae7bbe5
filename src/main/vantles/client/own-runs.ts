import { randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { whenMissing } from '../../../lib/error-code.ts';
import { isRecord } from '../../../lib/validation.ts';
import { mayStillRun } from '../../base/process-exists.ts';
import { CorruptFileError, readJson } from '../../base/stored-files.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';

interface StartedRun {
  vantleId: string;
  runId: string;
  /** The instance that started it. */
  pid: number;
  /** Some have none: they are older than this field. */
  startedAt?: number;
  /** Nobody wants it any more, and its Vantle may not know yet. */
  isUnwanted?: boolean;
}

interface ClientDocument {
  clientId: string;
  /** The configuration folder's number on its disk, which no copy shares. */
  folder?: number | undefined;
  runs: StartedRun[];
}

/** What this installation is called on Vantles, and which of its runs there somebody still follows. */
export class OwnRuns {
  readonly #storage: JsonStoreStorage;
  readonly #document: JsonStore<ClientDocument>;
  readonly #startedHere = new Set<string>();

  constructor(storage: JsonStoreStorage) {
    this.#storage = storage;
    this.#document = new JsonStore(storage, {
      path: 'vantles/client.json',
      parse: (value) => this.#ofThisComputer(parseDocument(value)),
      empty: () => this.#newDocument(),
      damaged: 'aside',
    });
  }

  #newDocument(): ClientDocument {
    const folder = statSync(this.#storage.root, { throwIfNoEntry: false })?.ino;
    return { clientId: `${hostName()}/${randomUUID().slice(0, 8)}`, folder, runs: [] };
  }

  /** Whoever moves to a new computer copies this along. The first may still have agents at work, which this one would end. */
  #ofThisComputer(document: ClientDocument): ClientDocument {
    const own = this.#newDocument();
    // A computer can be renamed, and a folder be restored.
    const isCopy = document.folder !== own.folder && !document.clientId.startsWith(`${hostName()}/`);
    return isCopy ? own : { ...document, folder: own.folder };
  }

  async clientId(): Promise<string> {
    // Written at once: a missing file gets another name with each reading.
    const { clientId } = await this.#document.update((document) => document);
    return clientId;
  }

  /** Before the run starts: no instance may take it for abandoned. Answers the name it runs under. */
  async add(vantleId: string, runId: string): Promise<string> {
    this.#startedHere.add(runId);
    const run = { vantleId, runId, pid: process.pid, startedAt: Date.now() };
    const { clientId } = await this.#document.update(({ runs, ...document }) => ({
      ...document,
      runs: [...runs.filter((each) => each.isUnwanted || this.#isFollowed(each)), run],
    }));
    return clientId;
  }

  /** For the next start of the app, should this one end before the Vantle has heard of it. */
  async disown(vantleId: string, runId: string): Promise<void> {
    const run = { vantleId, runId, pid: process.pid, isUnwanted: true };
    await this.#document.update(({ runs, ...document }) => ({
      ...document,
      runs: [...runs.filter((each) => each.runId !== runId), run],
    }));
  }

  async unwanted(): Promise<StartedRun[]> {
    return (await this.#document.read()).runs.filter(({ isUnwanted }) => isUnwanted);
  }

  async forget(vantleId: string, runIds: readonly string[]): Promise<void> {
    const isGone = (run: StartedRun): boolean => run.vantleId === vantleId && runIds.includes(run.runId);
    await this.#document.update(({ runs, ...document }) =>
      runs.some(isGone) ? { ...document, runs: runs.filter((run) => !isGone(run)) } : undefined,
    );
  }

  /** Runs of instances that are open, and of turns that go on when their thread is next looked at. */
  async followed(vantleId: string): Promise<Set<string>> {
    const { runs } = await this.#document.read();
    const started = runs.filter((run) => run.vantleId === vantleId && this.#isFollowed(run));
    return new Set([...started.map(({ runId }) => runId), ...(await this.#runsOfTurns(vantleId))]);
  }

  /** An earlier instance may have had the id of this one. */
  #isFollowed({ runId, pid, startedAt = Infinity, isUnwanted }: StartedRun): boolean {
    if (isUnwanted) return false;
    if (pid === process.pid) return this.#startedHere.has(runId);
    return mayStillRun(pid, startedAt);
  }

  /** Fails when one can't be read: its run would count as abandoned. */
  async #runsOfTurns(vantleId: string): Promise<string[]> {
    const folder = this.#storage.resolve('vantles/threads');
    const runIds: string[] = [];
    for (const project of await namesIn(folder))
      for (const name of await namesIn(join(folder, project))) {
        if (!name.endsWith('.json')) continue;
        const turn = await readJson(join(folder, project, name)).catch(whenDamaged);
        if (!isRecord(turn) || turn['vantleId'] !== vantleId || turn['finished'] === true) continue;
        if (typeof turn['runId'] === 'string') runIds.push(turn['runId']);
      }
    return runIds;
  }
}

/** A deleted project takes its folder along. */
const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(whenMissing([]));

/** Nobody can go on with such a turn. */
function whenDamaged(error: unknown): undefined {
  if (!(error instanceof CorruptFileError)) throw error;
}

/** People read it when another installation waits for this one. */
function hostName(): string {
  const host = hostname().replace(/[^A-Za-z0-9.-]/g, '-');
  return host.slice(0, 40) || 'computer';
}

function parseDocument(value: unknown): ClientDocument {
  if (!isRecord(value) || typeof value['clientId'] !== 'string') throw new Error('Not a record of this client.');
  const runs: unknown[] = Array.isArray(value['runs']) ? value['runs'] : [];
  const folder = typeof value['folder'] === 'number' ? value['folder'] : undefined;
  return { clientId: value['clientId'], folder, runs: runs.filter(isStartedRun) };
}

function isStartedRun(value: unknown): value is StartedRun {
  return (
    isRecord(value) &&
    typeof value['vantleId'] === 'string' &&
    typeof value['runId'] === 'string' &&
    typeof value['pid'] === 'number'
  );
}
