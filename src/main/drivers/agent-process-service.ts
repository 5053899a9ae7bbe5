import { uptime } from 'node:os';
import { asTyped } from '../../lib/commands/as-typed.ts';
import type { Work } from '../../lib/types/work.ts';
import { canonicalPath, isInside } from '../base/contained-path.ts';
import { bootedAt } from '../base/process-exists.ts';
import { INSTANCE_OWNER_ID, isRecycledPid, isSharedDaemon } from '../base/process-ownership.ts';
import { type Log, Logger } from '../base/logger.ts';
import { detectPorts, type ProcessOwnership, readOwnership, resolveWorkingDirectories } from './process-probes.ts';
import { type ProcessJournal, reapOrphans, type ReapOptions, type ReapResult } from './process-reaper.ts';
import { type ProcessEntry, type ProcessTable, readProcessTable } from '../base/process-table.ts';
import { killTree } from '../base/process-tree-stop.ts';

/** Joins the requests of a busy page into one look at the process table. */
const MIN_SCAN_INTERVAL_MS = 2_000;
/** A harness's way to the app's tools, which ends with it: nothing that an agent started. */
const GATEWAY_SCRIPT = /[\\/]gateway-script\.[jt]s"?$/;
/** A shell that runs one command line, as an agent's, and the sandboxes around it. */
const WRAPPER = /^(?:\S*\/)?(?:(?:ba|da|z|fi)?sh\s(?:-\S+\s)*-\w*c|codex-linux-sandbox|bwrap|sandbox-exec)\s/;
/** They start again whenever somebody needs them. */
const HELPER =
  /\b(?:gpg-agent|scdaemon|keyboxd|dirmngr|ssh-agent|fsmonitor--daemon|credential-cache--daemon|GradleDaemon|KotlinCompileDaemon|VBCSCompiler|watchman|sccache)\b/;
/** They go on until somebody ends them. */
const WATCHER = /\bwatch(?:all)?(?=[\s=]|$)|\btsc\s.*-w\b|\btail\s.*-f/i;
const OTHER_SYSTEM = /\b(?:wsl|ssh)(?:\.exe)?\b/i;
/** The process table tells ages in whole seconds. */
const START_STEP_MS = 1_000;
/** The scope of one that the user types in. */
const TERMINAL = /^pty:/;
/** Holds what serves several sessions at once. */
const APP_SCOPE = '';

export interface AgentProcess {
  pid: number;
  parentPid: number;
  command: string;
  startedAt: number;
  scope: 'thread' | 'app';
}

export interface AppProcess extends AgentProcess {
  cwd: string;
  projectId: string | null;
  threadId: string | null;
  /** Listening TCP ports. */
  ports: number[];
  cpuPercent: number | null;
  memoryBytes: number | null;
}

export type ProcessResources = Pick<ProcessEntry, 'cpuPercent' | 'memoryBytes'>;

interface Owner {
  projectId: string;
  threadId: string;
}

/** A process the app started, or one found below it. */
interface Recorded {
  pid: number;
  /** Zero for what the app started itself. */
  parentPid: number;
  command: string;
  cwd: string;
  /** When it was first seen. */
  startedAt: number;
  /** The same from the start of the computer: its clock may be set meanwhile. */
  seenAfter: number;
  /** Nobody asked for the harnesses and shells at the top, but for this one. */
  isListed?: boolean;
  /** The thread whose agent started it with a command that is over. */
  leftBy?: string;
}

/** What one session started; the app itself has one too. */
interface Family {
  roots: Map<number, Recorded>;
  tracked: Map<number, Recorded>;
}

export interface AgentProcessServiceOptions {
  /** Every root is written there, so that a later launch can end what a crash leaves behind. */
  journal: ProcessJournal;
  /** All journals that earlier launches may have left, and the own one. */
  findJournals: () => Promise<readonly ProcessJournal[]>;
  onThreadProcessesChanged: (projectId: string, threadId: string) => void;
  platform?: NodeJS.Platform;
  readTable?: () => Promise<ProcessTable>;
  log?: Log;
}

/**
 * Knows which processes the app and its agents started. Nothing a shell command reports proves that, so the app notes
 * each process it starts itself and finds what lies below in the process table.
 */
export class AgentProcessService {
  private readonly options: AgentProcessServiceOptions;
  private readonly platform: NodeJS.Platform;
  private readonly log: Log;
  private readonly readTable: () => Promise<ProcessTable>;
  private readonly families = new Map<string, Family>();
  private readonly owners = new Map<string, Owner>();
  private latest: ProcessTable | undefined;
  private scanning: Promise<void> | undefined;
  /** Whether the journal has this process itself. */
  private isNoted = false;
  private lastScanAt = Number.NEGATIVE_INFINITY;
  /** Orphans that proved to be somebody else's, by their pid. */
  private readonly strangers = new Map<number, string>();
  /** Those of this instance's harnesses that serve several sessions: only the time tells which thread's command left one. */
  private readonly unclaimed = new Map<number, Recorded>();

  constructor(options: AgentProcessServiceOptions) {
    this.options = options;
    this.platform = options.platform ?? process.platform;
    this.log = options.log ?? Logger;
    this.readTable = options.readTable ?? (() => readProcessTable(this.platform));
  }

  /** One that is listed stands among the thread's processes itself, and not only what it starts. */
  watchProcess(
    sessionId: string | undefined,
    pid: number | undefined,
    command: string,
    cwd: string,
    isListed = false,
  ): void {
    if (pid === undefined || !Number.isSafeInteger(pid) || pid <= 0) return;
    this.familyOf(sessionId ?? APP_SCOPE).roots.set(pid, {
      pid,
      parentPid: 0,
      command,
      cwd,
      ...seenNow(),
      isListed,
    });
    const owner = isListed ? this.owners.get(sessionId ?? APP_SCOPE) : undefined;
    if (owner) this.options.onThreadProcessesChanged(owner.projectId, owner.threadId);
    this.options.journal.register(pid, command, cwd);
  }

  claimSession(sessionId: string, projectId: string, threadId: string): void {
    this.owners.set(sessionId, { projectId, threadId });
  }

  /** What the thread's harnesses and shells started, oldest first. */
  async list(projectId: string, threadId: string, refresh = true): Promise<AgentProcess[]> {
    if (refresh) await this.scan();
    const tracked = this.sessionsForThread(projectId, threadId).flatMap((sessionId) => {
      const family = this.families.get(sessionId);
      return family
        ? [...[...family.roots.values()].filter(({ isListed }) => isListed), ...family.tracked.values()]
        : [];
    });
    const rows = new Map(
      tracked.map(({ pid, parentPid, command, startedAt }) => [
        pid,
        { pid, parentPid, command, startedAt, scope: 'thread' as const },
      ]),
    );
    return [...rows.values()].toSorted(byAge);
  }

  /** Undefined where that can't be seen: the harness serves many sessions, or works inside another system. */
  async hasChildren(sessionId: string): Promise<boolean | undefined> {
    await this.scan();
    const { roots, tracked } = this.families.get(sessionId) ?? {};
    const isSeen = roots?.size && ![...roots.values()].some(({ command }) => OTHER_SYSTEM.test(command));
    return isSeen ? Boolean(tracked?.size) : undefined;
  }

  /**
   * What still runs of all that a thread's commands have left behind, these, which are over, or earlier ones: work that began since
   * then and will end, or only what serves somebody.
   */
  async leftBy(
    sessionId: string,
    threadId: string,
    commands: readonly { from: number; to?: number }[],
    since = 0,
  ): Promise<'work' | 'service' | undefined> {
    const isAnyLeft = (): boolean =>
      this.#startedFor(threadId).some(({ leftBy, isListed }) => isListed || leftBy === threadId);
    if (commands.length === 0 && !isAnyLeft()) return undefined;
    await this.scan({ force: true });
    const startOf = ({ pid, startedAt }: Recorded): number => this.latest?.get(pid)?.startedAt ?? startedAt;
    const wasStartedThen = (process: Recorded): boolean => {
      const at = startOf(process);
      return commands.some(({ from, to = at }) => at >= from && at <= to + START_STEP_MS);
    };
    // Whoever works with a harness of its own has started nothing through one that others share.
    const hasOwnHarness =
      this.families
        .get(sessionId)
        ?.roots.values()
        .some(({ isListed }) => !isListed) === true;
    for (const [pid, process] of this.unclaimed) {
      if (hasOwnHarness || !wasStartedThen(process)) continue;
      this.unclaimed.delete(pid);
      this.familyOf(APP_SCOPE).tracked.set(pid, process);
    }
    for (const process of this.#startedFor(threadId, !hasOwnHarness))
      if (wasStartedThen(process)) process.leftBy ??= threadId;
    const left = this.#leftAtTop().filter((each) => each.threadId === threadId);
    if (left.length === 0) return undefined;
    const trees = left
      .filter((each) => startOf(each) >= since)
      .map((each) => [each, ...(this.latest?.descendantsOf(each.pid) ?? [])]);
    const ports = await this.detectPorts(trees.flat().map(({ pid }) => pid));
    const serves = ({ pid, command }: Pick<Recorded, 'pid' | 'command'>): boolean =>
      ports.has(pid) || WATCHER.test(command);
    return trees.some((tree) => !tree.some(serves)) ? 'work' : 'service';
  }

  /** The servers and the like that agents have left running, each by the command that somebody would know it by. */
  async leftRunning(): Promise<Work[]> {
    if (this.families.size === 0) return [];
    // Harnesses run short programs of their own all the time, which an earlier look may have met.
    await this.scan({ force: true });
    return this.#leftAtTop().map(({ command, threadId }) => ({
      kind: 'server',
      name: asTyped(command),
      threadId,
      endsWith: 'app',
    }));
  }

  /** What the commands of all threads have left behind, without the shells around it and what it has started itself. */
  #leftAtTop(): (Recorded & { threadId: string })[] {
    const left = [...this.families].flatMap(([scope, { roots, tracked }]) =>
      [...roots.values(), ...tracked.values()].flatMap((process) => {
        const { pid, command, isListed, leftBy } = process;
        const threadId = isListed ? this.owners.get(scope)?.threadId : leftBy;
        return threadId === undefined || HELPER.test(command) || this.latest?.isUnderSharedDaemon(pid)
          ? []
          : [{ ...process, threadId }];
      }),
    );
    type Left = (typeof left)[number];
    const isWrapper = ({ pid, command }: Left): boolean =>
      WRAPPER.test(command) && left.some(({ parentPid }) => parentPid === pid);
    const isPartOfAnother = ({ parentPid }: Left): boolean => {
      const parent = left.find(({ pid }) => pid === parentPid);
      return parent !== undefined && (!isWrapper(parent) || isPartOfAnother(parent));
    };
    return left.filter((process) => !isWrapper(process) && !isPartOfAnother(process));
  }

  /** By its harnesses or one that threads share, also what those have let go of. */
  #startedFor(threadId: string, alsoShared = true): Recorded[] {
    return [...this.families].flatMap(([scope, { roots, tracked }]) => {
      const isOwn = this.owners.get(scope)?.threadId === threadId && !TERMINAL.test(scope);
      if (!isOwn && (scope !== APP_SCOPE || !alsoShared)) return [];
      const started = [...roots.values()].filter(({ pid, isListed }) => {
        const entry = this.latest?.get(pid);
        return isListed || (entry !== undefined && this.latest?.isOrphan(entry));
      });
      return [...started, ...tracked.values()];
    });
  }

  /** Everything the app owns, oldest first. */
  async listAll(): Promise<AppProcess[]> {
    await this.scan();
    const owned = [...this.owners, [APP_SCOPE, undefined] as const].flatMap(([scope, owner]) => {
      const { roots, tracked } = this.families.get(scope) ?? { roots: new Map(), tracked: new Map() };
      return [...roots.values(), ...tracked.values()].map((recorded: Recorded) => ({ recorded, owner }));
    });
    const ports = await this.detectPorts(owned.map(({ recorded }) => recorded.pid));
    const resources = this.processResources(owned.map(({ recorded }) => recorded.pid));
    const rows = new Map(
      owned.map(({ recorded: { pid, parentPid, command, cwd, startedAt }, owner }): [number, AppProcess] => [
        pid,
        {
          pid,
          parentPid,
          command,
          cwd,
          startedAt,
          scope: owner === undefined ? 'app' : 'thread',
          projectId: owner?.projectId ?? null,
          threadId: owner?.threadId ?? null,
          ports: ports.get(pid) ?? [],
          ...(resources.get(pid) ?? { cpuPercent: null, memoryBytes: null }),
        },
      ]),
    );
    return [...rows.values()].toSorted(byAge);
  }

  /** As of the latest look at the process table. */
  processResources(pids: readonly number[]): Map<number, ProcessResources> {
    return new Map(
      pids.flatMap((pid) => {
        const entry = this.latest?.get(pid);
        return entry === undefined
          ? []
          : [[pid, { cpuPercent: entry.cpuPercent, memoryBytes: entry.memoryBytes }] as const];
      }),
    );
  }

  detectPorts(pids: readonly number[]): Promise<Map<number, number[]>> {
    return detectPorts(pids, this.platform);
  }

  readOwnership(pids: readonly number[]): Promise<Map<number, ProcessOwnership>> {
    return readOwnership(pids, this.platform);
  }

  #resolveWorkingDirectories(pids: readonly number[]): Promise<Map<number, string>> {
    return resolveWorkingDirectories(pids, this.platform);
  }

  #killTree(pid: number, force = false, known?: ProcessTable): Promise<void> {
    return killTree(pid, { force, platform: this.platform, ...(known === undefined ? {} : { known }) });
  }

  async killProcess(projectId: string, threadId: string, pid: number, force = false): Promise<void> {
    await this.stopOwned(
      () => this.sessionsForThread(projectId, threadId),
      pid,
      force,
      `Process ${pid} does not belong to this thread`,
    );
  }

  async killProcessGlobal(pid: number, force = false): Promise<void> {
    await this.stopOwned(() => [...this.families.keys()], pid, force, `Process ${pid} was not started by the app`);
  }

  async killThread(projectId: string, threadId: string): Promise<void> {
    const sessions = this.sessionsForThread(projectId, threadId);
    await this.findLeftBehind(sessions);
    await this.stop(this.#startedFor(threadId).filter(({ leftBy }) => leftBy === threadId));
    // What could not be identified still runs, and a later attempt must find it.
    if (await this.stopRecorded(sessions)) this.forget(sessions);
    this.options.onThreadProcessesChanged(projectId, threadId);
  }

  /** The thread's work is over: nothing of it stays. */
  async releaseThread(projectId: string, threadId: string): Promise<void> {
    await this.killThread(projectId, threadId);
    for (const sessionId of this.sessionsForThread(projectId, threadId))
      if (!this.families.has(sessionId)) this.owners.delete(sessionId);
  }

  /**
   * For a folder that is about to go: what agents started there ends, also when its harness has died. Harnesses and the
   * user's shells stay.
   */
  async endProcessesIn(folder: string): Promise<void> {
    await this.scan({ force: true });
    const table = this.latest;
    const isLeftBehind = (pid: number): boolean => {
      const entry = table?.get(pid);
      return entry !== undefined && table?.isOrphan(entry) === true;
    };
    const started = [...this.families.values()].flatMap(({ roots, tracked }) => [
      ...[...roots.values()].filter(({ pid, isListed }) => isListed === true || isLeftBehind(pid)),
      ...tracked.values(),
    ]);
    const [place, folders] = await Promise.all([
      canonicalPath(folder).catch(() => folder),
      this.#resolveWorkingDirectories(started.map(({ pid }) => pid)),
    ]);
    const inside = started.filter(({ pid, cwd }) => isInside(place, folders.get(pid) ?? cwd));
    if (inside.length === 0) return;
    await this.stop(inside);
    await this.scan({ force: true });
  }

  /** At quit. The journal keeps what could not be stopped for the next launch. */
  async killAll(): Promise<void> {
    await this.findLeftBehind([...this.families.keys()]);
    const stopped = await this.stopRecorded([...this.families.keys()]);
    const threads = new Map([...this.owners.values()].map((owner) => [`${owner.projectId}\0${owner.threadId}`, owner]));
    this.families.clear();
    this.owners.clear();
    if (stopped) {
      this.options.journal.clear();
      await this.options.journal.flush();
    }
    for (const { projectId, threadId } of threads.values()) this.options.onThreadProcessesChanged(projectId, threadId);
  }

  /** False when nothing could be told apart, and so nothing was touched. */
  async stopRecorded(sessionIds: readonly string[]): Promise<boolean> {
    const recorded = new Map(
      sessionIds.flatMap((sessionId) => {
        const family = this.families.get(sessionId);
        return family === undefined ? [] : [...family.tracked, ...family.roots];
      }),
    );
    return this.stop([...recorded.values()]);
  }

  private async stop(recorded: readonly Recorded[]): Promise<boolean> {
    if (recorded.length === 0) return true;
    if (this.platform === 'win32') {
      await Promise.allSettled(
        recorded.filter(({ command }) => !isSharedDaemon(command)).map(({ pid }) => this.#killTree(pid)),
      );
      return true;
    }
    const table = await this.readTable().catch(() => undefined);
    if (table === undefined) {
      this.log.error('Processes were left running: the process table could not be read');
      return false;
    }
    const alive = recorded.filter(
      (each) => isSameProcess(each, table.get(each.pid)) && !table.isUnderSharedDaemon(each.pid),
    );
    await Promise.allSettled(alive.map(({ pid }) => this.#killTree(pid, false, table)));
    return true;
  }

  async reapOrphans(options: ReapOptions = {}): Promise<ReapResult> {
    const { journal, findJournals } = this.options;
    const result = await reapOrphans(
      await findJournals(),
      {
        readTable: this.readTable,
        readOwnership: (pids) => this.readOwnership(pids),
        stop: (pid, known) => this.#killTree(pid, false, known),
        platform: this.platform,
      },
      options,
    );
    // After a crash the next launch then also looks for what carries this instance's mark and is in no journal.
    if (!this.isNoted) journal.register(process.pid, 'reroruv', '');
    this.isNoted = true;
    return result;
  }

  /** Brings the records up to date. Callers that come together share one look at the process table. */
  async scan({ force = false } = {}): Promise<void> {
    if (this.scanning !== undefined) return this.scanning;
    if (!force && performance.now() - this.lastScanAt < MIN_SCAN_INTERVAL_MS) return;
    this.lastScanAt = performance.now();
    this.scanning = this.performScan()
      .catch((error: unknown) => this.log.dev('Agent process scan failed:', error))
      .finally(() => {
        this.scanning = undefined;
      });
    await this.scanning;
  }

  private async performScan(): Promise<void> {
    const lookedAfter = sinceBoot();
    const table = await this.readTable();
    this.latest = table;
    await this.adoptMarkedOrphans(table);
    const changed = new Map<string, Owner>();
    for (const [scope, family] of this.families) {
      const owner = this.owners.get(scope);
      if (this.updateFamily(family, table, lookedAfter) && owner !== undefined)
        changed.set(`${owner.projectId}\0${owner.threadId}`, owner);
      if (family.roots.size + family.tracked.size === 0) this.families.delete(scope);
    }
    for (const { projectId, threadId } of changed.values()) this.options.onThreadProcessesChanged(projectId, threadId);
  }

  /** Answers whether the processes below the roots are others than before. */
  private updateFamily({ roots, tracked }: Family, table: ProcessTable, lookedAfter: number): boolean {
    let isChanged = false;
    for (const root of roots.values()) {
      // It may have started too late to be in the table.
      if (root.seenAfter >= lookedAfter && table.get(root.pid) === undefined) continue;
      if (!isSameProcess(root, table.get(root.pid))) {
        roots.delete(root.pid);
        this.options.journal.unregister(root.pid);
        isChanged ||= root.isListed === true;
        continue;
      }
      for (const { pid, parentPid, command } of table.descendantsOf(root.pid)) {
        if (tracked.has(pid) || roots.has(pid) || GATEWAY_SCRIPT.test(command)) continue;
        tracked.set(pid, { pid, parentPid, command, cwd: root.cwd, ...seenNow() });
        isChanged = true;
      }
    }
    for (const each of tracked.values()) {
      const entry = table.get(each.pid);
      // It stays ours when its parent dies and the system takes it over.
      if (entry !== undefined && isSameProcess(each, entry))
        Object.assign(each, { command: entry.command, parentPid: entry.parentPid });
      else isChanged = tracked.delete(each.pid);
    }
    return isChanged;
  }

  /** Daemons leave their parent, but still carry the marks of the session that started them. */
  private async adoptMarkedOrphans(table: ProcessTable): Promise<void> {
    const known = new Set(
      [...this.families.values()].flatMap(({ roots, tracked }) => [...roots.keys(), ...tracked.keys()]),
    );
    // The app's own services have their own place.
    const own = new Set([
      process.pid,
      ...table.descendantsOf(process.pid).map(({ pid }) => pid),
      ...table.lineageOf(process.pid).map(({ pid }) => pid),
    ]);
    const orphans = [...table.entries].filter(
      (entry) =>
        table.isOrphan(entry) &&
        !known.has(entry.pid) &&
        !own.has(entry.pid) &&
        this.strangers.get(entry.pid) !== entry.command,
    );
    const ownership = await this.readOwnership(orphans.map(({ pid }) => pid));
    const marked = orphans.filter(({ pid }) => ownership.get(pid)?.instance === INSTANCE_OWNER_ID);
    const folders = await this.#resolveWorkingDirectories(marked.map(({ pid }) => pid));
    for (const seen of [this.strangers, this.unclaimed])
      for (const pid of seen.keys()) if (table.get(pid) === undefined) seen.delete(pid);
    for (const entry of orphans) {
      const { pid, parentPid, command } = entry;
      const sessionId = marked.includes(entry) ? ownership.get(pid)?.sessionId : undefined;
      const cwd = folders.get(pid) ?? '';
      if (typeof sessionId === 'string') this.watchProcess(sessionId, pid, command, cwd);
      else this.strangers.set(pid, command);
      if (sessionId === null) this.unclaimed.set(pid, { pid, parentPid, command, cwd, ...seenNow() });
    }
  }

  /** A harness may have ended since the last look, and left a server running. */
  private async findLeftBehind(scopes: readonly string[]): Promise<void> {
    if (scopes.some((scope) => this.families.has(scope))) await this.scan({ force: true });
  }

  private async stopOwned(
    scopes: () => readonly string[],
    pid: number,
    force: boolean,
    refusal: string,
  ): Promise<void> {
    // The number may have gone to another process since the last look.
    await this.scan({ force: true });
    const isOwned = scopes().some(
      (scope) =>
        this.families.get(scope)?.roots.has(pid) === true || this.families.get(scope)?.tracked.has(pid) === true,
    );
    if (!isOwned) throw new Error(refusal);
    await this.#killTree(pid, force);
    await this.scan({ force: true });
  }

  private forget(sessionIds: readonly string[]): void {
    for (const sessionId of sessionIds) {
      for (const pid of this.families.get(sessionId)?.roots.keys() ?? []) this.options.journal.unregister(pid);
      this.families.delete(sessionId);
    }
  }

  private sessionsForThread(projectId: string, threadId: string): string[] {
    return [...this.owners].flatMap(([sessionId, owner]) =>
      owner.projectId === projectId && owner.threadId === threadId ? [sessionId] : [],
    );
  }

  private familyOf(scope: string): Family {
    const family = this.families.get(scope) ?? { roots: new Map(), tracked: new Map() };
    this.families.set(scope, family);
    return family;
  }
}

const sinceBoot = (): number => uptime() * 1_000;

const seenNow = (): Pick<Recorded, 'startedAt' | 'seenAfter'> => ({ startedAt: Date.now(), seenAfter: sinceBoot() });

function isSameProcess({ startedAt, seenAfter }: Recorded, entry: ProcessEntry | undefined): boolean {
  // Once the clock was set, Linux tells the start by the new one, and macOS by the old one.
  return entry !== undefined && !isRecycledPid(entry.startedAt, Math.max(startedAt, bootedAt() + seenAfter));
}

function byAge(left: AgentProcess, right: AgentProcess): number {
  return left.startedAt - right.startedAt;
}
