/*
 * Decides when scratch folders are swept and what a sweep may take, and tells others about it. The
 * timer chain from start() and the manual call both begin a run in the same way, and while one is
 * current no second one begins. A run first gathers all that is to be kept, then sweeps target
 * after target, and ends with a stored summary from which the next due time follows. Progress is
 * published for manual runs; the state goes out after a run, after a changed exclusion and on a
 * refresh.
 */
import { DEFAULT_WORK_ROOTS } from '../../lib/design/work-roots.ts';
import { errorText } from '../../lib/error-text.ts';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../lib/types/project.ts';
import { type AppConfig, TDL_CLEANUP_CATEGORIES, type TdlCleanupCategory } from '../../lib/types/app-config.ts';
import type { Row, SqlValue, WorkerQueryResult } from '../../lib/types/database.ts';
import type { WorkRoots } from '../../lib/types/design.ts';
import type {
  TdlCleanupExclusion,
  TdlCleanupOrigin,
  TdlCleanupOutcome,
  TdlCleanupProgress,
  TdlCleanupRemoval,
  TdlCleanupState,
  TdlCleanupSummary,
} from '../../lib/types/tdl-cleanup.ts';
import type { AuthoredWorkKind } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import { TdlCleanupRepo } from '../database/repositories/tdl-cleanup-repo.ts';
import type { Log } from '../base/logger.ts';
import { Logger } from '../base/logger.ts';
import { ALWAYS_KEPT, isCoveredBy, tdlCleanupCategoryPaths, tdlRelativePath } from './cleanup-paths.ts';
import { type CleanupPlaces, type CleanupTarget, listTdlCleanupTargets, type Mount } from './cleanup-targets.ts';
import { sweepScratchFolder } from './scratch-sweep.ts';

const STATE_FILE = 'tdl-cleanup.json';
/**
 * A stored state with another version is ignored, as if there had been no run.
 */
const STATE_VERSION = 1;
const DAY_MS = 86_400_000;
const START_DELAY_MS = 2 * 60_000;
/**
 * Also the pause between checks while a sweep is due but can't begin, for instance on an instance
 * that isn't the incumbent.
 */
const MIN_CHECK_DELAY_MS = 15 * 60_000;
const PROGRESS_INTERVAL_MS = 250;
/**
 * Limits the list that goes out with progress, not the totals.
 */
const KEPT_REMOVALS = 200;
/** What one run leaves, the next one takes. */
const ENTRY_BUDGET = 200_000;
/**
 * Ids that are accepted without asking whether such a project exists.
 */
const CONTAINERS: readonly string[] = [INBOX_PROJECT_ID, ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID];

export interface TdlCleanupDependencies {
  storage: {
    getConfig(): Promise<Pick<AppConfig, 'tdlCleanupRetentionDays' | 'tdlCleanupExcludedCategories'>>;
    read(path: string): Promise<unknown>;
    write(path: string, value: unknown): Promise<void>;
  };
  database: {
    run(sql: string, ...params: SqlValue[]): void;
    queryViaWorker<T extends object = Row>(sql: string): Promise<WorkerQueryResult<T>>;
  };
  places: CleanupPlaces;
  /** Work that is due once a day is done by one instance. */
  isIncumbentInstance(): boolean;
  projectExists(projectId: string): Promise<boolean>;
  projectIds(): Promise<string[]>;
  /** Where projects keep their designs and videos, or once did. */
  workRoots?: {
    /** Fails while that is not known, and nothing is cleared then. */
    protectedWorkRoots(): readonly WorkRoots[];
    /** Those of one project, with the usual folder. */
    allWorkRootPaths(projectId: string, kind: AuthoredWorkKind): string[];
    /** A project whose places can't be read. */
    isUnreadable(projectId: string): boolean;
  };
  onProgress(progress: TdlCleanupProgress): void;
  onStateChanged(state: TdlCleanupState): void;
  log?: Log;
  now?: () => number;
}

/**
 * What is known of a run while it goes on. The sweep changes it in place, and what goes out is
 * copied from it field by field.
 */
interface Run {
  runId: string;
  origin: TdlCleanupOrigin;
  startedAt: number;
  /**
   * Set from outside and looked at between entries and targets, so a cancelled run ends a little
   * later.
   */
  isCancelled: boolean;
  currentTarget: string | null;
  targetsTotal: number;
  targetsDone: number;
  entriesRemoved: number;
  bytesRemoved: number;
  removed: TdlCleanupRemoval[];
  publishedAt: number;
  isSweeping: boolean;
  outcome?: TdlCleanupOutcome;
}

/** Clears projects and conversations of the kinds of files that the user lets go, once nobody has touched them for long: once a day, and when asked. */
export class TdlCleanupService {
  readonly #deps: TdlCleanupDependencies;
  readonly #exclusions: TdlCleanupRepo;
  readonly #log: Log;
  readonly #now: () => number;
  #lastRun: TdlCleanupSummary | null = null;
  /**
   * Set from the beginning of a run until its summary is stored; both ways to begin one look here
   * first.
   */
  #run: Run | undefined;
  #timer: NodeJS.Timeout | undefined;
  /**
   * Needed besides the cleared timer: start() may still be reading the stored state when stop() is
   * called, and must not set a timer afterwards.
   */
  #stopped = false;

  constructor(deps: TdlCleanupDependencies) {
    this.#deps = deps;
    this.#exclusions = new TdlCleanupRepo(deps.database);
    this.#log = deps.log ?? Logger;
    this.#now = deps.now ?? Date.now;
  }

  /**
   * Reads the former run before the first check, because that check depends on when it ended. A
   * state that can't be read only costs this knowledge, and the schedule begins all the same.
   */
  async start(): Promise<void> {
    try {
      const stored = await this.#deps.storage.read(STATE_FILE);
      if (isRecord(stored) && stored.version === STATE_VERSION && isSummary(stored.lastRun))
        this.#lastRun = stored.lastRun;
    } catch (error) {
      this.#log.dev('TDL Cleanup state could not be read:', error);
    }
    this.#check('launch', START_DELAY_MS);
  }

  /** A run that has begun goes on. */
  stop(): void {
    this.#stopped = true;
    clearTimeout(this.#timer);
  }

  async refresh(): Promise<void> {
    this.#deps.onStateChanged(await this.state());
  }

  async state(): Promise<TdlCleanupState> {
    const [retentionDays, exclusions] = await Promise.all([this.#retentionDays(), this.#exclusions.listViaWorker()]);
    return {
      retentionDays,
      nextRunAt: this.#nextRunAt(),
      running: this.#run !== undefined,
      lastRun: this.#lastRun,
      exclusions,
    };
  }

  /** A run that goes on already becomes the user's: two of them would race for the same files. */
  runManually(): { runId: string; started: boolean } {
    // Taking over the run makes its progress visible. The forced message brings the user up to
    // date with what was removed before.
    const running = this.#run;
    if (running) {
      running.origin = 'manual';
      this.#publish(running, true);
      return { runId: running.runId, started: false };
    }
    // The first progress message goes out before this returns, as a run works synchronously up to
    // its first wait.
    return { runId: this.#begin('manual').runId, started: true };
  }

  cancel(runId: string): void {
    const run = this.#run;
    if (run?.runId !== runId) return;
    run.isCancelled = true;
    this.#publish(run, true);
  }

  /** Excludes the path, or takes back what excludes it, be that an exclusion of a folder above. */
  async toggleExclusion(
    mount: Mount,
    workspacePath: string,
  ): Promise<{ excluded: boolean; exclusions: TdlCleanupExclusion[] }> {
    // Undefined stands for a path outside .tdl, an empty string for .tdl itself.
    const path = tdlRelativePath(workspacePath);
    if (path === undefined) throw new Error('Path is not inside the .tdl folder');
    if (path === '') throw new Error('The .tdl folder itself cannot be excluded');
    const { projectId, scopeBucketId, threadId } = mount;
    if (!scopeBucketId) throw new Error('Scope is required for a TDL Cleanup exclusion');
    if (!CONTAINERS.includes(projectId) && !(await this.#deps.projectExists(projectId)))
      throw new Error(`Project not found: ${projectId}`);
    const covering = (await this.#exclusions.readViaWorker()).filter(
      (exclusion) => isOfMount(exclusion, mount) && isCoveredBy(exclusion.path, path),
    );
    // The exclusion of the very path goes before one of a folder above. With work/keep excluded,
    // toggling work/keep/a.txt finds no exact match and takes back work/keep.
    const existing = covering.find((exclusion) => exclusion.path === path) ?? covering[0];
    if (existing) this.#exclusions.remove(existing);
    else
      this.#exclusions.add({ projectId, scopeBucketId, ...(threadId && { threadId }), path, createdAt: this.#now() });
    const state = await this.state();
    this.#deps.onStateChanged(state);
    this.#log.info('TDL Cleanup exclusion changed', {
      projectId,
      scopeBucketId,
      threadId: threadId ?? '',
      path,
      excluded: !existing,
    });
    return { excluded: !existing, exclusions: state.exclusions };
  }

  // Schedule

  #nextRunAt(): number | null {
    // Without a former run the end counts as infinite, which is later than now and so gives null.
    // Null means that a sweep is due at the next check.
    const { finishedAt = Infinity } = this.#lastRun ?? {};
    // One that ended later than now was timed by a clock that has been set right since.
    return finishedAt <= this.#now() ? finishedAt + DAY_MS : null;
  }

  #check(reason: 'launch' | 'interval', delayMs: number): void {
    if (this.#stopped) return;
    // One timer sets the next, so there is one pending at a time. It is unreferenced and doesn't
    // keep the process alive.
    this.#timer = setTimeout(() => {
      this.#tick(reason);
      // If the last run ended 20 hours ago, the next check comes in 4 hours. If a sweep is overdue
      // or has just begun, the difference is zero or less and the 15 minutes apply.
      this.#check('interval', Math.max(MIN_CHECK_DELAY_MS, (this.#nextRunAt() ?? 0) - this.#now()));
    }, delayMs).unref();
  }

  /**
   * Must not throw, or the check that called it wouldn't set the next timer.
   */
  #tick(reason: string): void {
    try {
      if (!this.#deps.isIncumbentInstance() || this.#run || this.#now() < (this.#nextRunAt() ?? 0)) return;
      this.#log.info('TDL Cleanup sweep due', { reason });
      this.#begin('scheduled');
    } catch (error) {
      this.#log.error('TDL Cleanup scheduled check failed (non-fatal):', error);
    }
  }

  // Runs

  #begin(origin: TdlCleanupOrigin): Run {
    // The start is also the base of the cutoff and of the run id.
    const startedAt = this.#now();
    const run: Run = {
      runId: `tdl-cleanup-${startedAt.toString(36)}`,
      origin,
      startedAt,
      isCancelled: false,
      currentTarget: null,
      targetsTotal: 0,
      targetsDone: 0,
      entriesRemoved: 0,
      bytesRemoved: 0,
      removed: [],
      publishedAt: 0,
      isSweeping: false,
    };
    // Set before the work begins, so that a call in the meantime finds the run.
    this.#run = run;
    void this.#execute(run);
    return run;
  }

  /** Never rejects. */
  async #execute(run: Run): Promise<void> {
    this.#publish(run, true);
    let failure: string | undefined;
    try {
      await this.#sweep(run);
    } catch (error) {
      failure = errorText(error);
      this.#log.error('TDL Cleanup run failed', error);
    }
    // A cancel wins over a failure: an error after it is logged but isn't part of the summary.
    run.outcome = run.isCancelled ? 'cancelled' : failure === undefined ? 'completed' : 'failed';
    const { runId, origin, startedAt, outcome: phase, targetsDone: targetsSwept, entriesRemoved, bytesRemoved } = run;
    const summary: TdlCleanupSummary = {
      runId,
      origin,
      phase,
      startedAt,
      finishedAt: this.#now(),
      targetsSwept,
      entriesRemoved,
      bytesRemoved,
      ...(phase === 'failed' && failure !== undefined && { error: failure }),
    };
    // Kept in memory before the file is written, so the schedule holds for this session even if
    // writing fails.
    this.#lastRun = summary;
    run.currentTarget = null;
    this.#publish(run, true);
    await this.#deps.storage
      .write(STATE_FILE, { version: STATE_VERSION, lastRunAt: summary.finishedAt, lastRun: summary })
      .catch((error: unknown) => this.#log.error('TDL Cleanup state could not be written:', error));
    // Comes before the refresh, so that the state sent out no longer says a run is going on.
    this.#run = undefined;
    await this.refresh().catch(() => {});
    this.#log.info('TDL Cleanup run finished', { runId, origin, phase, targetsSwept, entriesRemoved, bytesRemoved });
  }

  /**
   * All protections are read before the first target is touched. If one of the reads throws, the
   * run fails with nothing removed.
   */
  async #sweep(run: Run): Promise<void> {
    const { storage, places } = this.#deps;
    const { tdlCleanupExcludedCategories: categories } = await storage.getConfig();
    // Counted from the start of the run, so a long sweep uses one and the same moment for all
    // targets.
    const cutoff = run.startedAt - (await this.#retentionDays()) * DAY_MS;
    const protectedEverywhere = this.#categoryPaths(categories);
    const works = await this.#authoredWork(categories);
    const exclusions = await this.#pruneAndListExclusions();
    const keepsWork = categories.includes('designs') || categories.includes('videos');
    // If designs or videos are to be kept, a target is left out as soon as one of its projects has
    // places that can't be read, since nobody could say what to spare there.
    const targets = (await listTdlCleanupTargets(places, exclusions)).filter(
      ({ mounts }) => !keepsWork || !mounts.some(({ projectId }) => this.#deps.workRoots?.isUnreadable(projectId)),
    );
    run.targetsTotal = targets.length;
    run.isSweeping = targets.length > 0;
    this.#publish(run, true);

    for (const target of targets) {
      if (run.isCancelled) return;
      run.currentTarget = target.label;
      this.#publish(run, true);
      // A folder may be shown by several mounts, and what is kept for one of them is kept for all.
      const kept = [
        ...protectedEverywhere,
        ...target.mounts.flatMap(({ projectId }) => works.get(projectId) ?? []),
        ...exclusions
          .filter((exclusion) => target.mounts.some((mount) => isOfMount(exclusion, mount)))
          .map(({ path }) => path),
      ];
      // The empty path covers the whole folder, so here everything old may go except what is kept.
      const cleared = target.kind === 'legacy' ? [''] : this.#clearedPaths(categories, target);
      await this.#sweepTarget(run, target, cutoff, { cleared, kept });
      // Looked at after a whole target, so a run may go over: 150,000 entries and then 80,000 more
      // end it at 230,000. It still counts as completed.
      if (run.entriesRemoved < ENTRY_BUDGET) continue;
      this.#log.info('TDL Cleanup pass reached its entry budget; the rest waits for the next pass');
      return;
    }
  }

  async #sweepTarget(
    run: Run,
    { label, scratchRoot }: CleanupTarget,
    cutoff: number,
    { cleared, kept }: Record<'cleared' | 'kept', readonly string[]>,
  ): Promise<void> {
    const removals = await sweepScratchFolder({
      scratchRoot,
      cutoff,
      // True means the entry stays, and a folder is not even entered. A folder above a cleared one
      // has to be let through to get there: if work/a is cleared, the folder work is entered, but
      // a file work/b in it stays. A folder above a kept path needs no rule, as it can't become
      // empty.
      isProtected: (path, isFolder) =>
        ALWAYS_KEPT.test(path) ||
        kept.some((each) => isCoveredBy(each, path)) ||
        !cleared.some((each) => isCoveredBy(each, path) || (isFolder && isCoveredBy(path, each))),
      isStopped: () => run.isCancelled,
      onScan: () => this.#publish(run, false),
    });
    for (const removal of removals) {
      run.entriesRemoved += removal.entries;
      run.bytesRemoved += removal.bytes;
    }
    // Makes a new array, so lists that were already published don't change. The latest 200 remain.
    run.removed = [...run.removed, ...removals.map((removal) => ({ target: label, ...removal }))].slice(-KEPT_REMOVALS);
    // A target that was broken off isn't counted, although what was removed from it is.
    if (!run.isCancelled) run.targetsDone += 1;
    this.#publish(run, true);
  }

  #categoryPaths(categories: readonly TdlCleanupCategory[]): string[] {
    const roots = this.#deps.workRoots?.protectedWorkRoots() ?? [DEFAULT_WORK_ROOTS];
    const ofKind = { design: roots.map(({ design }) => design), video: roots.map(({ video }) => video) };
    const paths = categories.flatMap((category) => tdlCleanupCategoryPaths(category, ofKind));
    // Roots outside .tdl give undefined and are dropped, because no sweep goes there.
    return [...new Set(paths.map(tdlRelativePath).filter((path) => path !== undefined))];
  }

  /** Agents leave their results anywhere in `.tdl`, so only the folders of what the user lets go are cleared. */
  #clearedPaths(kept: readonly TdlCleanupCategory[], { mounts }: CleanupTarget): string[] {
    const rootsOf = (kind: AuthoredWorkKind) =>
      mounts.flatMap(
        ({ projectId }) => this.#deps.workRoots?.allWorkRootPaths(projectId, kind) ?? [DEFAULT_WORK_ROOTS[kind]],
      );
    const roots = { design: rootsOf('design'), video: rootsOf('video') };
    const cleared = TDL_CLEANUP_CATEGORIES.filter((category) => !kept.includes(category));
    const paths = cleared.flatMap((category) => tdlCleanupCategoryPaths(category, roots).map(tdlRelativePath));
    // Drops paths outside .tdl and the empty one too: a root that is .tdl itself would otherwise
    // clear all of it.
    return paths.flatMap((path) => path || []);
  }

  /** Designs and videos that lie elsewhere than in their usual folder, by project. */
  async #authoredWork(categories: readonly TdlCleanupCategory[]): Promise<Map<string, string[]>> {
    const read = await this.#deps.database.queryViaWorker<{ project_id: string; directory: string; kind: string }>(
      'SELECT project_id, directory, kind FROM authored_work_folders',
    );
    // Part of the rows is as bad as none, since work that is missing from the list would be swept.
    if (!read.ok || read.truncated) throw new Error('Could not read authored-work cleanup protection');
    const folders = new Map<string, string[]>();
    for (const { project_id: projectId, directory, kind } of read.rows) {
      // A kind other than video is treated as a design. With only designs kept, the row of a video
      // adds no protection.
      const path = categories.includes(kind === 'video' ? 'videos' : 'designs')
        ? tdlRelativePath(directory)
        : undefined;
      if (path !== undefined) folders.set(projectId, [...(folders.get(projectId) ?? []), path]);
    }
    return folders;
  }

  /** Those of projects that are gone are deleted. */
  async #pruneAndListExclusions(): Promise<TdlCleanupExclusion[]> {
    // Fails if the exclusions can't be read, which ends the run before anything is removed.
    const exclusions = await this.#exclusions.readViaWorker();
    if (exclusions.length === 0) return [];
    // The containers are added by hand, so that their exclusions survive even if the project list
    // doesn't name them.
    const known = new Set([...(await this.#deps.projectIds()), ...CONTAINERS]);
    for (const projectId of new Set(exclusions.map((exclusion) => exclusion.projectId))) {
      if (!known.has(projectId)) this.#exclusions.removeForProject(projectId);
    }
    // The rows were read before the deletion, so those of gone projects are filtered out here as
    // well.
    return exclusions.filter(({ projectId }) => known.has(projectId));
  }

  async #retentionDays(): Promise<number> {
    const { tdlCleanupRetentionDays: days } = await this.#deps.storage.getConfig();
    // Keeps the time between 1 and 365 days: 0 becomes 1, and 400 becomes 365. Thus a sweep spares
    // at least the last day.
    return Math.min(365, Math.max(1, days));
  }

  /** The daily run stays in the background. */
  #publish(run: Run, force: boolean): void {
    const now = this.#now();
    // Unforced messages come at most every 250 ms: one that follows 100 ms after the last is
    // dropped. Changes of phase or target are forced and go out at once.
    if (run.origin !== 'manual' || (!force && now - run.publishedAt < PROGRESS_INTERVAL_MS)) return;
    run.publishedAt = now;
    const {
      runId,
      origin,
      currentTarget,
      targetsTotal,
      targetsDone,
      entriesRemoved,
      bytesRemoved,
      removed,
      startedAt,
    } = run;
    // The outcome goes first, so a cancel that arrives while the summary is being stored doesn't
    // alter the phase. Before that, a cancelled run says so while it is still winding up.
    const phase = run.outcome ?? (run.isCancelled ? 'cancelled' : run.isSweeping ? 'sweeping' : 'preparing');
    this.#deps.onProgress({
      runId,
      origin,
      phase,
      currentTarget,
      targetsTotal,
      targetsDone,
      entriesRemoved,
      bytesRemoved,
      removed,
      startedAt,
    });
  }
}

/**
 * A missing thread and an empty one are the same, so an exclusion of a scope doesn't match a
 * conversation in it.
 */
function isOfMount(exclusion: Mount, mount: Mount): boolean {
  return (
    exclusion.projectId === mount.projectId &&
    exclusion.scopeBucketId === mount.scopeBucketId &&
    (exclusion.threadId ?? '') === (mount.threadId ?? '')
  );
}

/**
 * Checks the two fields that identify the run and time the next one, and leaves the others
 * unchecked.
 */
function isSummary(value: unknown): value is TdlCleanupSummary {
  return isRecord(value) && typeof value.runId === 'string' && typeof value.finishedAt === 'number';
}
