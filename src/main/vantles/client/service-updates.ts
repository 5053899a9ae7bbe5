import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { errorText } from '../../../lib/error-text.ts';
import { compareVersions } from '../../../lib/version-compare.ts';
import type { VantleProbe, VantleRun } from '../../../lib/vantles/service-protocol.ts';
import { VANTLE_RUN_STILL_WORKING } from '../../../lib/vantles/service-refusals.ts';
import { Logger } from '../../base/logger.ts';
import type { JsonStoreStorage } from '../../storage/json-store.ts';
import type { ServiceBundle } from '../service-bundle.ts';
import { remoteInstallServiceCommand } from '../ssh/remote-commands.ts';
import { remoteShell } from '../ssh/vantle-remote-shell.ts';
import type { VantleSsh } from '../ssh/vantle-ssh.ts';
import type { OwnRuns } from './own-runs.ts';
import { decodeAnswer, readProbe } from './service-answers.ts';
import { activeRunsBlockUpdate, serviceFaultOf, serviceNotRunning } from './service-faults.ts';

const INSTALL_TIMEOUT_MS = 60_000;
const SERVICE_REPAIR_COOLDOWN_MS = 5 * 60_000;
/** Without a pause between them. */
const MAX_REPAIRS_IN_A_ROW = 4;
const POLLS = 20;
const POLL_MS = 500;
const UPDATES_PATH = 'vantles/service-updates.jsonl';

const WAITS_FOR_TURNS = 'It is replaced as soon as the agents at work there are done.';

const HELD_UPDATE = 'The Vantle service was replaced while these runs held it on the previous one.';
const LEFT_BEHIND = 'The turn these runs belonged to is no longer running.';

/** Tells a turn's working trace what takes so long. */
export type ProgressNote = (text: string) => void;

/** What reaches the service whatever its revision is. */
export interface RunControl {
  runs(vantleId: string): Promise<VantleRun[]>;
  stop(vantleId: string, runId: string): Promise<void>;
  remove(vantleId: string, runId: string): Promise<void>;
  activeRuns(vantleId: string): Promise<number>;
  /** Runs that only wait for their user's next message end, and don't count. */
  isAtWork(vantleId: string): Promise<boolean>;
}

export interface ServiceUpdatesParts {
  ssh: VantleSsh;
  storage: JsonStoreStorage & { appendRaw(relativePath: string, text: string): Promise<void> };
  ownRuns: OwnRuns;
  bundle: () => Promise<ServiceBundle>;
  appVersion: string;
  control: RunControl;
  /** The service that runs now, which may be the one that ran before. */
  renewChannels(vantleId: string, revision: string): void;
}

/** Keeps the service of every Vantle as new as the app, and free of runs that nobody follows. */
export class ServiceUpdates {
  readonly #parts: ServiceUpdatesParts;
  readonly #installs = new SingleFlight<VantleProbe>();
  readonly #installedAt = new Map<string, number>();
  readonly #repairs = new SingleFlight<boolean>();
  readonly #lastRepairs = new Map<string, { at: number; hasWorked: boolean; inARow: number }>();
  /** Since when their runs have kept them from a new service. */
  readonly #waiting = new Map<string, number>();
  readonly #reaps = new Map<string, Promise<void>>();
  /** Why the last installation failed. */
  readonly #faults = new Map<string, string>();
  /** Who else keeps the service from being replaced. */
  readonly #blockers = new Map<string, string>();

  constructor(parts: ServiceUpdatesParts) {
    this.#parts = parts;
  }

  install(vantleId: string): Promise<VantleProbe> {
    return this.#installs.run(vantleId, () => this.#install(vantleId));
  }

  /** For a request that found no service then. The first requests come together, and one of them may have brought it since. */
  async installMissing(vantleId: string, lookedAt: number): Promise<void> {
    if ((this.#installedAt.get(vantleId) ?? 0) < lookedAt) await this.install(vantleId);
  }

  async #install(vantleId: string): Promise<VantleProbe> {
    const { ssh, bundle, renewChannels } = this.#parts;
    const { text, revision } = await bundle();
    const command = remoteInstallServiceCommand(await remoteShell(ssh, vantleId), revision, randomUUID());
    const run = (): Promise<string> => ssh.execute(vantleId, command, text, { timeoutMs: INSTALL_TIMEOUT_MS });
    const output = await run().catch(async (error: unknown) => {
      const isBlocked = activeRunsBlockUpdate(errorText(error));
      if (isBlocked && (await this.#stopAbandonedRuns(vantleId).catch(() => false))) return run();
      throw error;
    });
    this.#lastRepairs.delete(vantleId);
    const probe = readProbe(decodeAnswer(output));
    this.#installedAt.set(vantleId, Date.now());
    renewChannels(vantleId, probe.serviceRevision);
    if (probe.serviceRevision !== revision)
      throw new Error(
        'The Vantle kept the service it was running instead of the one just installed. Finish any active runs on it, then install the service again.',
      );
    this.#faults.delete(vantleId);
    this.#blockers.delete(vantleId);
    return probe;
  }

  /** Repeats a call once after a service that is old or not running was replaced. */
  async withServiceRepair<T>(vantleId: string, call: () => Promise<T>, note?: ProgressNote): Promise<T> {
    try {
      return await call();
    } catch (error) {
      const fault = serviceFaultOf(error);
      if (!fault) throw error;
      if (!(await this.refreshService(vantleId, fault.message, note))) throw this.#updateFailure(vantleId, fault);
      return call();
    }
  }

  /** One that a newer app has brought stays, or each would undo the other's. */
  async isOutdated({ serviceRevision, appVersion = '' }: VantleProbe): Promise<boolean> {
    const isOurs = serviceRevision === (await this.#parts.bundle()).revision;
    return !isOurs && compareVersions(appVersion, this.#parts.appVersion) <= 0;
  }

  /** Whether the service was replaced now. */
  async replaceOutdated(vantleId: string, probe: VantleProbe): Promise<boolean> {
    if (await this.isOutdated(probe))
      return this.refreshService(vantleId, 'The Vantle runs a different service revision.');
    this.#waiting.delete(vantleId);
    return false;
  }

  /** It may have been the last that a new service waits for. */
  async runEnded(vantleId: string): Promise<void> {
    if (this.#waiting.has(vantleId) && !(await this.#isAtWork(vantleId)))
      await this.refreshService(vantleId, 'The runs of the older service have ended.');
  }

  /** A Vantle that doesn't tell is left alone. */
  #isAtWork(vantleId: string): Promise<boolean> {
    return this.#parts.control.isAtWork(vantleId).catch(() => true);
  }

  /**
   * Whether the service was replaced now. A Vantle that cannot be mended, or that another app gives its own revision, is left
   * in peace for a while; a service that has only stopped once more is started at once, unless it does nothing else.
   */
  refreshService(vantleId: string, reason: string, note?: ProgressNote): Promise<boolean> {
    return this.#repairs.run(vantleId, async () => {
      if (!serviceNotRunning(reason) && (await this.#isHeld(vantleId))) return false;
      const last = this.#lastRepairs.get(vantleId);
      const isRecent = last !== undefined && Date.now() - last.at < SERVICE_REPAIR_COOLDOWN_MS;
      const inARow = isRecent ? last.inARow + 1 : 1;
      if (isRecent && !(last.hasWorked && serviceNotRunning(reason) && inARow <= MAX_REPAIRS_IN_A_ROW)) return false;
      let outcome = await this.#replace(vantleId, reason, note);
      if (outcome === 'busy') {
        this.#waiting.set(vantleId, Date.now());
        if (!(await this.#isAtWork(vantleId))) outcome = await this.#replace(vantleId, reason, note);
      }
      if (outcome === 'busy') return false;
      this.#waiting.delete(vantleId);
      const hasWorked = outcome === 'replaced';
      this.#lastRepairs.set(vantleId, { at: Date.now(), hasWorked, inARow });
      return hasWorked;
    });
  }

  /** Whether runs keep the service from being replaced, as they did before. */
  async #isHeld(vantleId: string): Promise<boolean> {
    const since = this.#waiting.get(vantleId);
    if (since === undefined) return false;
    try {
      return (await this.#parts.control.activeRuns(vantleId)) > 0;
    } catch {
      // A service of another protocol does not tell.
      return Date.now() - since < SERVICE_REPAIR_COOLDOWN_MS;
    }
  }

  #updateFailure(vantleId: string, cause: Error): Error {
    const detail = this.#blockers.get(vantleId) ?? this.#faults.get(vantleId);
    const sentence = serviceNotRunning(cause.message)
      ? 'The Vantle service is not running and automatic recovery could not start it. Check its service settings.'
      : this.#waiting.has(vantleId)
        ? `This Vantle runs an older service than this app. ${WAITS_FOR_TURNS}`
        : 'This Vantle runs an older service than this app. Install the service again from its settings.';
    return new Error(detail === undefined ? sentence : `${sentence} ${detail}`, { cause });
  }

  /** Once for each Vantle, unless there is a reason to look again: what earlier launches left running there takes the place of new runs. */
  reapOwnRuns(vantleId: string): Promise<void> {
    const reaping = this.#reaps.get(vantleId) ?? this.#reap(vantleId);
    this.#reaps.set(vantleId, reaping);
    return reaping;
  }

  async #reap(vantleId: string): Promise<void> {
    try {
      const { control, ownRuns } = this.#parts;
      const runs = await control.runs(vantleId);
      const [clientId, followed] = await Promise.all([ownRuns.clientId(), ownRuns.followed(vantleId)]);
      const left = runs.filter((run) => run.clientId === clientId && !followed.has(run.id));
      const abandoned = left.filter(({ status }) => status === 'running');
      // The Vantle keeps a limited number, and nobody will ask for these again.
      for (const { id } of left)
        if (!abandoned.some((run) => run.id === id)) await control.remove(vantleId, id).catch(() => undefined);
      if (abandoned.length === 0) return;
      Logger.info('Stopping runs this client left on the Vantle', { vantleId, runIds: idsOf(abandoned) });
      await this.#stopAll(vantleId, abandoned, LEFT_BEHIND);
      // Whatever goes on in their place must not meet them.
      await Promise.all(abandoned.map(({ id }) => this.#removeEnding(vantleId, id)));
    } catch (error) {
      this.reapAgain(vantleId);
      Logger.dev('The runs of the Vantle could not be tidied', { vantleId, error: errorText(error) });
    }
  }

  /** A program takes a moment to end, and cannot be removed before. One that takes longer goes with the next probe. */
  async #removeEnding(vantleId: string, runId: string): Promise<void> {
    for (let poll = 0; poll < POLLS; poll += 1) {
      const refusal = await this.#parts.control.remove(vantleId, runId).then(() => undefined, errorText);
      if (refusal !== VANTLE_RUN_STILL_WORKING) return;
      await sleep(POLL_MS);
    }
  }

  /** With the next probe: a run may have been left behind since. */
  reapAgain(vantleId: string): void {
    this.#reaps.delete(vantleId);
  }

  async #replace(vantleId: string, reason: string, note?: ProgressNote): Promise<'replaced' | 'busy' | 'failed'> {
    const startedAt = Date.now();
    note?.('Reinstalling the Vantle service…');
    Logger.info('Installing the current Vantle service', { vantleId, reason });
    try {
      await this.install(vantleId);
      Logger.info('Installed the current Vantle service', { vantleId, durationMs: Date.now() - startedAt });
      return 'replaced';
    } catch (error) {
      const message = errorText(error);
      if (activeRunsBlockUpdate(message)) {
        Logger.info('Vantle service update waits for its active runs', { vantleId });
        // The new program is there, though, and does the work on files and git for each new connection.
        this.#parts.renewChannels(vantleId, (await this.#parts.bundle()).revision);
        return 'busy';
      }
      this.#faults.set(vantleId, message);
      Logger.error('The Vantle service could not be installed', { vantleId, error: message });
      return 'failed';
    }
  }

  /** Whether runs were stopped, so that another try is worth it. Nobody else's run is touched. */
  async #stopAbandonedRuns(vantleId: string): Promise<boolean> {
    const { control, ownRuns } = this.#parts;
    const runs = await control.runs(vantleId).catch(() => undefined);
    if (!runs) return false;
    const ended = runs.filter(({ status }) => status !== 'running');
    await ownRuns.forget(vantleId, idsOf(ended));
    const [clientId, followed] = await Promise.all([ownRuns.clientId(), ownRuns.followed(vantleId)]);
    const unfollowed = runs.filter((run) => run.status === 'running' && !followed.has(run.id));
    const foreign = unfollowed.filter((run) => run.clientId !== undefined && run.clientId !== clientId);
    if (foreign.length > 0) this.#noteBlockers(vantleId, foreign);
    const abandoned = unfollowed.filter((run) => !foreign.includes(run));
    if (abandoned.length === 0) return false;
    Logger.info('Stopping runs that block the Vantle service update', { vantleId, runIds: idsOf(abandoned) });
    await this.#stopAll(vantleId, abandoned, HELD_UPDATE);
    const remaining = runs.length - ended.length - abandoned.length;
    for (let poll = 0; poll < POLLS; poll += 1) {
      const active = await control.activeRuns(vantleId).catch(() => 0);
      if (active <= remaining) break;
      await sleep(POLL_MS);
    }
    return true;
  }

  #noteBlockers(vantleId: string, foreign: readonly VantleRun[]): void {
    const owners = [...new Set(foreign.map(({ clientId }) => clientId))].join(', ');
    this.#blockers.set(
      vantleId,
      `This Vantle is still working for another Reroruv client (${owners}), so its service cannot be replaced until those runs finish.`,
    );
    const runIds = idsOf(foreign);
    Logger.info('Left the Vantle service update to the client that still owns runs', { vantleId, owners, runIds });
  }

  async #stopAll(vantleId: string, runs: readonly VantleRun[], reason: string): Promise<void> {
    await this.#recordServiceUpdate(vantleId, runs, reason);
    for (const { id } of runs) await this.#parts.control.stop(vantleId, id).catch(() => undefined);
  }

  async #recordServiceUpdate(vantleId: string, runs: readonly VantleRun[], reason: string): Promise<void> {
    const { storage, ownRuns } = this.#parts;
    const stopped = runs.map(({ id, command, cwd, createdAt, clientId = null }) => ({
      id,
      command,
      cwd,
      createdAt,
      owner: clientId,
    }));
    try {
      const clientId = await ownRuns.clientId();
      const record = { at: new Date().toISOString(), vantleId, clientId, reason, stopped };
      await storage.appendRaw(UPDATES_PATH, `${JSON.stringify(record)}\n`);
    } catch (error) {
      const failure = { vantleId, error: errorText(error) };
      Logger.dev('The Vantle service update record could not be written', failure);
    }
  }
}

function idsOf(runs: readonly VantleRun[]): string[] {
  return runs.map(({ id }) => id);
}
