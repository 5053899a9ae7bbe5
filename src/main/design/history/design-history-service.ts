/*
 * Records the states of a design or video folder as revisions and puts the folder, or one of its
 * pages, back to any of them. Tasks on a folder run one at a time through a queue keyed by project
 * and folder. Inside it a snapshot becomes a digest, which either matches a revision, and then
 * only moves the cursor, or is appended as a new one. File contents lie in a blob store under
 * their hashes, while revisions and cursors lie in the database. Running agent turns and folders
 * that can't be found are tracked in memory as well, and decide who caused a revision and when a
 * history is dropped.
 */
import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, lstatSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { isAbsolute, join, posix, relative, resolve, sep } from 'node:path';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { designScreenName, isDesignScreenEntry } from '../../../lib/design/screen-entries.ts';
import type { CheckpointSnapshot } from '../../../lib/types/checkpoint.ts';
import type {
  HistoryCause,
  PageHistory,
  PageRevision,
  WorkHistory,
  WorkHistoryFile,
} from '../../../lib/types/design.ts';
import { errorText } from '../../../lib/error-text.ts';
import { CHANGED_SINCE } from '../../../lib/types/turn-undo.ts';
import { hasFolderHere } from '../../../lib/workspace/project-folder.ts';
import { removeAbandonedWrites } from '../../base/abandoned-writes.ts';
import { isInside } from '../../base/contained-path.ts';
import { Logger } from '../../base/logger.ts';
import { beganOnDisk } from '../../checkpoints/disk-clock.ts';
import type { Database } from '../../database/database.ts';
import { ProjectRepo } from '../../database/repositories/project-repo.ts';
import { ChangeTrackingService, DEFAULT_LIMITS } from '../../git/change-tracking-service.ts';
import { CheckpointLimitError } from '../../git/checkpoint-errors.ts';
import { hasSucceeded, runGitProgram } from '../../git/git-runner.ts';
import { isFolder, requireProjectFolder } from '../roots/work-folders.ts';
import { DesignHistoryBlobStore } from './design-history-blob-store.ts';
import {
  type DesignRevision,
  DesignRevisionRepo,
  type FileState,
  type HistoryFolder,
  type RevisionFiles,
} from './design-revision-repo.ts';

/** The folder whose history is asked for. */
export interface DesignHistoryTarget extends HistoryFolder {
  /** The checkout that the folder lies in. */
  projectPath: string;
  /** As answers name it. */
  directory: string;
  absolute: string;
  /**
   * Git is asked about the folder only where this is set.
   */
  gitMode: boolean;
}

interface Step {
  /**
   * The page that the step is about. It has to be among the captured files.
   */
  entry: string;
  label: string;
}

/**
 * How a capture treats the state it finds. With a step, failures are thrown and a mixture of known
 * states is recorded; without one, failures are only logged.
 */
interface CaptureOptions {
  cause: HistoryCause;
  step?: Step;
  /** A page was just restored from it. */
  preferred?: DesignRevision;
  /** The folder's state, where it is known. */
  known?: CheckpointSnapshot;
  /** The folder is about to be changed, so that a mixture of known states is a step of its own. */
  isLeft?: boolean;
}

/** Timelines are read whole, so no folder keeps more. */
const MAX_REVISIONS = 200;
/**
 * Compared with the label as given, before its white space is collapsed.
 */
const MAX_LABEL = 160;
/** Pages are smaller, and always kept. */
const LEAST_FILE_BYTES = 64 * 1024;
const GIT_TIMEOUT_MS = 10_000;
const FOLDERS_AT_ONCE = 100;
/** A folder may lie on another disk, on another branch, or in the wastebasket. */
const KEPT_WHILE_AWAY_MS = 30 * 24 * 60 * 60 * 1_000;

/**
 * A timeline for each design and video that git does not keep: whoever looks at it has the folder's present state recorded, and the
 * folder or one page of it goes back and forth on it.
 */
export class DesignHistoryService {
  readonly #repo: DesignRevisionRepo;
  readonly #projects: ProjectRepo;
  readonly #configRoot: string;
  /**
   * By keyOf. They are kept between calls because a folder with too much content gets a tracker
   * with a lower file limit, which later snapshots should use at once.
   */
  readonly #trackers = new Map<string, ChangeTrackingService>();
  readonly #queue = new KeyedQueue();
  /** Since when folders were not found, as far as this is being looked at. */
  readonly #away = new Map<string, number>();
  /** What agents are at work on, by thread. */
  readonly #atWork = new Map<string, { projectId: string; createdAt: number; folders: DesignHistoryTarget[] }>();

  constructor(database: Database, configRoot: string) {
    this.#repo = new DesignRevisionRepo(database);
    this.#projects = new ProjectRepo(database);
    this.#configRoot = configRoot;
  }

  state(target: DesignHistoryTarget, cause: HistoryCause, isLeft = false): Promise<WorkHistory> {
    return this.#exclusive(target, async () => {
      if (await this.#isGitBacked(target)) return gitOwned(target);
      // #capture answers whether the folder equals a revision; modified is the opposite.
      return this.#readState(target, !(await this.#capture(target, { cause, isLeft })));
    });
  }

  /** From here on, changes of the folder are the agent's, and so are the folders that the project gets. */
  async beginTurn(projectId: string, threadId: string, target?: DesignHistoryTarget): Promise<void> {
    // An older turn of the thread must go first and the new one be entered last. In between, the
    // folder's state is recorded, and while a turn holds the folder its revisions count as the
    // agent's.
    this.#atWork.delete(threadId);
    if (target) await this.state(target, 'user', true);
    // The list of folders can grow during the turn, when #capture meets a folder that was made
    // after it began.
    this.#atWork.set(threadId, { projectId, createdAt: Date.now(), folders: target ? [target] : [] });
  }

  /** What was changed until now is the agent's. */
  async endTurn(threadId: string): Promise<void> {
    const { folders = [] } = this.#atWork.get(threadId) ?? {};
    try {
      // The turn is still entered while the states are recorded, and is removed even if one fails.
      // For an unknown thread there is nothing to do.
      for (const target of folders) await this.state(target, 'agent');
    } finally {
      this.#atWork.delete(threadId);
    }
  }

  /** Names the folder's state as a step that was finished. */
  async checkpoint(target: DesignHistoryTarget, entry: string, label: string): Promise<WorkHistory> {
    if (!isPage(entry)) throw new Error('Checkpoint requires a screen');
    const plain = label.replaceAll(/\s+/g, ' ').trim();
    if (plain === '' || label.length > MAX_LABEL) throw new Error('Checkpoint requires a short step name');
    return this.#exclusive(target, async () => {
      if (await this.#isGitBacked(target)) return gitOwned(target);
      // A capture with a step either throws or ends on a revision equal to the folder, so the
      // state is read as unmodified.
      await this.#capture(target, { cause: 'agent', step: { entry, label: plain } });
      return this.#readState(target, false);
    });
  }

  restore(target: DesignHistoryTarget, revisionId: string): Promise<WorkHistory> {
    return this.#exclusive(target, async () => {
      if (await this.#isGitBacked(target)) return gitOwned(target);
      const { wanted, restored } = await this.#putBack(target, revisionId);
      // Reached only when everything was put back; after an error the cursors stay. The pages' own
      // cursors go because all pages now stand where the folder stands.
      this.#repo.clearPageCursors(target);
      this.#repo.setCursor(target, revisionId);
      // What is too large now can't be kept, and so stays. What was too large then and now may be the same.
      const large = new Set(restored.skippedFiles);
      // First the files that were too large then and are not too large now: they may be gone or
      // different, and there is no content to restore. Then those that the revision keeps but that
      // are too large now, and so were not replaced. A film that was too large both times is not
      // named.
      const missingFiles = [
        ...wanted.skippedFiles.filter((path) => !large.has(path)),
        ...Object.keys(wanted.files).filter((path) => large.has(path)),
      ];
      return { ...(await this.#readState(target, false)), ...(missingFiles.length > 0 && { missingFiles }) };
    });
  }

  async pageState(target: DesignHistoryTarget, path: string): Promise<PageHistory> {
    if (!isPage(path)) throw new Error('History requires a screen');
    return this.#exclusive(target, async () => {
      if (await this.#isGitBacked(target)) return gitOwnedPage(target, path);
      // The answer is not needed: whether the page is modified is found by comparing its own hash.
      await this.#capture(target, { cause: 'user' });
      return this.#readPageState(target, path);
    });
  }

  /** Every other page stays as it is. */
  async restoreFile(
    target: DesignHistoryTarget,
    revisionId: string,
    path: string,
  ): Promise<{ history: WorkHistory; page: PageHistory }> {
    if (!isPage(path)) throw new Error('That page is not part of this design.');
    return this.#exclusive(target, async () => {
      if (await this.#isGitBacked(target)) return { history: gitOwned(target), page: gitOwnedPage(target, path) };
      const { wanted, restored } = await this.#putBack(target, revisionId, path);
      // The page gets a cursor of its own because the folder as a whole may equal no revision now.
      this.#repo.setPageCursor(target, path, revisionId);
      // Whoever writes the page in this moment takes the next step from there.
      const isExact = await this.#capture(target, { cause: 'user', preferred: wanted, known: restored });
      return { history: await this.#readState(target, !isExact), page: await this.#readPageState(target, path) };
    });
  }

  /** How many steps are kept. */
  length(at: HistoryFolder): Promise<number> {
    return this.#repo.count(at);
  }

  /** `move` moves the folder on disk, and `undo` moves it back should its history not follow. */
  relocateFolder(
    { projectId, folder }: HistoryFolder,
    to: string,
    move: () => Promise<void>,
    undo: () => Promise<void>,
  ): Promise<void> {
    const [old, moved] = [
      { projectId, folder },
      { projectId, folder: to },
    ];
    // Holds both folders for the whole move, so that nothing is recorded under either name in the
    // meantime.
    return this.#exclusive(old, () =>
      this.#exclusive(moved, async () => {
        // Outside the try: if the move on disk fails, nothing has followed yet and there is
        // nothing to undo.
        await move();
        const [from, into] = [blobsOf(old), blobsOf(moved)];
        let hasMovedBlobs = false;
        try {
          // Also deletes the blobs left under the new name. It answers false where the old folder
          // had none, and then there is nothing to bring back either.
          hasMovedBlobs = await from.moveTo(into);
          await this.#repo.moveFolder(old, to);
        } catch (error) {
          // Undone in reverse order: first the blobs, then the folder.
          if (hasMovedBlobs) await into.moveTo(from);
          await undo();
          throw error;
        }
        // A tracker holds the blob store of its folder, so neither of the old ones fits any
        // longer.
        this.#trackers.delete(keyOf(old));
        this.#trackers.delete(keyOf(moved));
      }),
    );
  }

  /** Drops the history of folders that have been away for long, and of those whose project or conversation is gone. */
  async reconcile(now = Date.now()): Promise<void> {
    // Read before the notes in memory are cleared. These are filled again only with folders that
    // are away now, so one that came back loses its old date and starts afresh the next time.
    const known = this.#repo.awaySince();
    const away = this.#away;
    away.clear();
    const isOver = async (folder: HistoryFolder): Promise<boolean> => {
      const whereabouts = await this.#whereabouts(folder);
      if (whereabouts !== 'away') return whereabouts === 'gone';
      // A folder found missing for the first time is away since now. The difference is then 0, and
      // its history stays.
      const since = known[keyOf(folder)] ?? now;
      away.set(keyOf(folder), since);
      return now - since > KEPT_WHILE_AWAY_MS;
    };
    // Goes through the folders in batches, each starting after the last folder of the one before.
    // Dropping some on the way therefore skips none, and an empty batch ends the loop.
    let last: HistoryFolder = { projectId: '', folder: '' };
    for (;;) {
      const folders = await this.#repo.foldersAfter(last, FOLDERS_AT_ONCE);
      for (const folder of folders) {
        // Looked at again once nobody works on it: it may have come back.
        if (await isOver(folder))
          await this.#exclusive(folder, async () => {
            // The wait for the queue may have been long, so the disk is asked again before
            // anything is deleted.
            if (!(await isOver(folder))) return;
            await this.#drop(folder);
            // The check has just noted the folder as away. Without its history there is nothing
            // left to time.
            away.delete(keyOf(folder));
          });
      }
      const next = folders.at(-1);
      if (!next) break;
      last = next;
    }
    // Stored only after the whole pass. If it breaks off, the earlier dates are still in the
    // database.
    this.#repo.noteAway(away);
  }

  /** The user has removed the folder. */
  forgetFolder(at: HistoryFolder): Promise<void> {
    return this.#exclusive(at, () => this.#drop(at));
  }

  forgetProject(projectId: string): void {
    this.#repo.deleteProject(projectId);
    // The NUL after the id keeps "shop" from also matching the keys of "shop2".
    for (const noted of [this.#trackers, this.#away])
      for (const key of noted.keys()) if (key.startsWith(`${projectId}\0`)) noted.delete(key);
    // Not waited for. A failure is logged and does not reach the caller.
    rm(DesignHistoryBlobStore.projectDirectory(projectId), { recursive: true, force: true }).catch((error: unknown) =>
      Logger.dev('Design history project blob collection was skipped:', error),
    );
  }

  /** Answers whether the folder equals a revision now. */
  async #capture(
    target: DesignHistoryTarget,
    { cause, step, preferred, known, isLeft }: CaptureOptions,
  ): Promise<boolean> {
    let present: CheckpointSnapshot;
    try {
      present = known ?? (await this.#snapshot(target));
    } catch (error) {
      // A named step must not be lost in silence. Otherwise the history is shown without the
      // present state, and true keeps the folder from being called modified.
      if (step) throw error;
      Logger.dev('A design history capture was skipped:', error);
      return true;
    }
    const files: RevisionFiles = Object.fromEntries(
      Object.entries(present.files).map(([path, { hash, size, binary }]) => [path, { hash, size, binary }]),
    );
    const digest = digestOf(files);
    if (step && !Object.hasOwn(files, step.entry))
      throw new Error('Checkpoint screen is missing or cannot be captured');

    const cursorId = await this.#repo.cursorId(target);
    // The same state can occur more than once, as in one, two, one. The revision a page was just
    // taken from wins over the cursor's, so that the next step starts from there.
    const current =
      preferred?.digest === digest ? preferred : cursorId ? await this.#repo.get(target, cursorId) : undefined;
    // The revision at the cursor is tried before others with the same digest, so the cursor does
    // not jump between repeats. A step looks no further than that: if only an older revision is
    // equal, it gets a new one at the end instead of labelling the past.
    const match =
      current?.digest === digest ? current : step ? undefined : await this.#repo.findByDigest(target, digest);
    if (match) {
      if (step) this.#repo.labelCheckpoint(target, match.id, step.label, step.entry);
      if (match.id !== cursorId) this.#repo.setCursor(target, match.id);
      return true;
    }
    // A mixture of known states, such as after a page went back alone.
    if (!step && !isLeft && (await this.#isExplained(target, files))) return false;

    const latest = await this.#repo.latest(target);
    // The folder went back to an earlier state and was changed there: that state comes again, behind all others.
    const restored = current && latest && current.id !== latest.id ? behind(latest, current) : undefined;
    // With revisions 1 and 2, the cursor on 1 and a new state on disk, 3 becomes a copy of 1 and 4
    // the new state. Going back from 4 then leads to what was really there before it.
    const parent = restored ?? latest;
    // The first revision of this folder. If the folder was made after a turn of the same project
    // began, it joins that turn. This has to come before the cause is chosen below, so that the
    // first revision is already the agent's.
    if (!latest) {
      // Some disks don't know.
      const bornAt = lstatSync(target.absolute, { throwIfNoEntry: false })?.birthtimeMs || Infinity;
      for (const turn of this.#atWork.values())
        if (turn.projectId === target.projectId && bornAt >= beganOnDisk(turn)) turn.folders.push(target);
    }
    const revision = behind(parent, {
      projectId: target.projectId,
      folder: target.folder,
      cause: this.#isAtWork(target) ? 'agent' : cause,
      ...(step && { label: step.label, checkpointEntry: step.entry }),
      digest,
      files,
      skippedFiles: present.skippedFiles ?? [],
      unavailableFiles: present.unavailableFiles ?? [],
      fileCount: Object.keys(files).length,
      totalBytes: Object.values(files).reduce((sum, { size }) => sum + size, 0),
    });
    // The repeated state and the new one go into one call, as the second names the first as its
    // parent.
    this.#repo.append(restored ? [restored, revision] : [revision]);
    await this.#prune(target, revision.id);
    return true;
  }

  #isAtWork(target: DesignHistoryTarget): boolean {
    // Compared by key, for the same folder comes as a new object with each request.
    return this.#atWork.values().some(({ folders }) => folders.some((each) => keyOf(each) === keyOf(target)));
  }

  async #isExplained(target: DesignHistoryTarget, files: RevisionFiles): Promise<boolean> {
    const total = await this.#repo.count(target);
    // With no history yet, an empty folder would pass the test below and never get its first
    // revision.
    if (total === 0) return false;
    const known = new Map<string, { hashes: Set<string>; revisions: number }>();
    // Collects for each path the hashes it has had, and in how many revisions it occurs.
    for (const { path, hash, revisions } of await this.#repo.contents(target)) {
      const states = known.get(path) ?? { hashes: new Set(), revisions: 0 };
      states.hashes.add(hash);
      states.revisions += revisions;
      known.set(path, states);
    }
    // A mixture needs every file present to have a known content and every absent one to have been
    // absent before. Of three revisions, a page that is in two may be missing now; one that is in
    // all three may not, so its removal is recorded.
    return (
      Object.entries(files).every(([path, { hash }]) => known.get(path)?.hashes.has(hash)) &&
      [...known].every(([path, { revisions }]) => revisions < total || Object.hasOwn(files, path))
    );
  }

  async #prune(target: DesignHistoryTarget, cursorId: string): Promise<void> {
    // How many are over the limit: 201 revisions give 1. Half of the limit and the newest revision
    // are passed along to bound what may go.
    const surplus = (await this.#repo.count(target)) - MAX_REVISIONS;
    this.#repo.pruneOldest(target, surplus, MAX_REVISIONS / 2, cursorId);
    try {
      // Read after the old revisions are gone, so that contents only they used are no longer
      // listed and can be removed. A failure is only logged, as leftover blobs cost nothing but
      // space.
      const contents = await this.#repo.contents(target);
      await blobsOf(target).prune(new Set(contents.map(({ hash }) => hash)));
    } catch (error) {
      Logger.dev('Design history blob collection was skipped:', error);
    }
  }

  /** The folder, or one page of it, as it was in the revision. Its present state is kept first. */
  async #putBack(
    target: DesignHistoryTarget,
    revisionId: string,
    path?: string,
  ): Promise<{ wanted: DesignRevision; restored: CheckpointSnapshot }> {
    // Comes before mkdir below, which would otherwise create the path of a project whose folder is
    // out of reach.
    await requireProjectFolder(target.projectPath);
    // Taken before the snapshot, so that a save during the snapshot already counts as later.
    const comparedAt = Date.now();
    // Where the folder is gone there is no present state to keep. It is then made anew and
    // snapshotted empty.
    const found = (await isFolder(target.absolute)) ? await this.#snapshot(target) : undefined;
    if (found?.unavailableFiles)
      throw new Error('Nothing was restored, for the present state could not be kept. Is the disk full?');
    // Going back as a whole overwrites a mixture of known states, so that is recorded first. For a
    // single page the mixture is not made a step.
    if (found) await this.#capture(target, { cause: 'user', known: found, isLeft: path === undefined });
    // Read after the capture, which may have pruned this very revision. The error then comes
    // before anything on disk changes.
    const wanted = await this.#repo.get(target, revisionId);
    if (!wanted) throw new Error('That point in the history is gone.');
    await mkdir(target.absolute, { recursive: true });
    const present = found ?? (await this.#snapshot(target));
    const before: CheckpointSnapshot = {
      id: wanted.id,
      projectRoot: present.projectRoot,
      createdAt: wanted.createdAt,
      files: Object.fromEntries(Object.entries(wanted.files).map(([name, file]) => [name, { path: name, ...file }])),
    };
    // Files too large to keep on either side are not touched: the revision has no content for
    // them, or their present content could not be brought back.
    const leftOut = new Set([...wanted.skippedFiles, ...(present.skippedFiles ?? [])]);
    if (path !== undefined && leftOut.has(path))
      throw new Error(`${path} could not be restored: the history keeps no files of that size.`);
    // Files of both sides: those only in the revision are created, and those only on disk are
    // removed.
    const all = path === undefined ? [...Object.keys(before.files), ...Object.keys(present.files)] : [path];
    const paths = new Set(all.filter((each) => !leftOut.has(each)));
    const savedSince: string[] = [];
    await this.#tracker(target).restoreBefore(before, present, paths, {
      comparedAt,
      begin: async () => {},
      restored() {},
      refused(name, reason) {
        // A page saved meanwhile is set aside so that the others still go back. Any other reason
        // ends the restore.
        if (errorText(reason) !== CHANGED_SINCE) throw reason;
        savedSince.push(name);
      },
    });
    if (savedSince.length > 0)
      throw new Error(
        `${savedSince.join(', ')} was saved in this very moment and stays as it is. Restore again if it is to go back, too.`,
      );
    const filesIn = (state: CheckpointSnapshot, isRestored: boolean) =>
      Object.entries(state.files).filter(([name]) => paths.has(name) === isRestored);
    // What the folder should hold now: the affected paths from the revision, the rest from the
    // present. With a1 and b1 in the revision and a2 and b2 on disk, restoring page a gives a1 and
    // b2.
    const files = Object.fromEntries([...filesIn(present, false), ...filesIn(before, true)]);
    return { wanted, restored: { ...present, files } };
  }

  async #readState(target: DesignHistoryTarget, modified: boolean): Promise<WorkHistory> {
    const [revisions, cursorId, latest, contents] = await Promise.all([
      this.#repo.summaries(target, MAX_REVISIONS + 1),
      this.#repo.cursorId(target),
      this.#repo.latest(target),
      this.#repo.contents(target),
    ]);
    const cursorIndex = revisions.findIndex(({ id }) => id === cursorId);
    // Every page that occurs in the history, including those removed since. Whether one is still
    // there is read from the latest revision.
    const pages = [...new Set(contents.map(({ path }) => path))].filter(isDesignScreenEntry).sort();
    // A modified folder can be undone even on the first revision, since going back to that
    // revision is itself a step.
    return {
      directory: target.directory,
      gitBacked: false,
      revisions,
      cursorId,
      cursorIndex,
      modified,
      files: pages.map((path): WorkHistoryFile => ({
        path,
        name: designScreenName(path),
        changeCount: revisions.filter(({ changedPaths }) => changedPaths.includes(path)).length,
        present: latest !== undefined && Object.hasOwn(latest.files, path),
      })),
      canUndo: modified || cursorIndex > 0,
      canRedo: cursorIndex >= 0 && cursorIndex < revisions.length - 1,
    };
  }

  async #readPageState(target: DesignHistoryTarget, path: string): Promise<PageHistory> {
    const [states, present] = await Promise.all([
      this.#repo.fileStates(target, path, MAX_REVISIONS + 1),
      hashOfFile(join(target.absolute, path)),
    ]);
    // Revisions that left the page alone are folded into the step before them: the hashes a1, a2,
    // a2 give two steps, each under the first revision that had it.
    const line = states.filter((state, index) => index === 0 || state.hash !== states[index - 1]?.hash);
    const at = { directory: target.directory, path, gitBacked: false };
    // The page was in no revision, so there are no steps to offer, whether or not it is on disk
    // now.
    if (!line.some(({ hash }) => hash !== null)) {
      const modified = present !== null;
      return { ...at, revisions: [], cursorIndex: -1, modified, canUndo: false, canRedo: false };
    }
    // The page's own cursor counts before the folder's.
    const saved = (await this.#repo.pageCursor(target, path)) ?? (await this.#repo.cursorId(target));
    const sequence = states.find(({ id }) => id === saved)?.sequence ?? 0;
    // Finds the step that was in force at the saved revision. With steps at sequences 1 and 2 and
    // the cursor on 3, that is the second. A cursor that is not found gives sequence 0 and with it
    // index -1.
    const savedIndex = line.findLastIndex((state) => state.sequence <= sequence);
    // If the disk holds something else than the saved step, the latest step with the same content
    // is taken.
    const index = line[savedIndex]?.hash === present ? savedIndex : line.findLastIndex(({ hash }) => hash === present);
    // Content that matches no step stands behind the last one. With three steps the index is 3, so
    // undo leads to the third and there is no redo.
    const cursorIndex = index === -1 ? line.length : index;
    return {
      ...at,
      revisions: line.map((state) => pageRevision(state, path)),
      cursorIndex,
      modified: index === -1,
      canUndo: cursorIndex > 0,
      canRedo: cursorIndex < line.length - 1,
    };
  }

  /** A timeline that was begun goes on. Without a clear answer from git, the app keeps one. */
  async #isGitBacked(target: DesignHistoryTarget): Promise<boolean> {
    if (!target.gitMode || (await this.#repo.count(target)) > 0) return false;
    const git = (...args: string[]) => runGitProgram(target.projectPath, args, { timeoutMs: GIT_TIMEOUT_MS });
    const folder = relative(target.projectPath, target.absolute);
    const top = await git('rev-parse', '--show-toplevel');
    if (!hasSucceeded(top) || top.stdout.length === 0) return false;
    const ignored = await git('check-ignore', '-q', '--', folder);
    // check-ignore exits with 1 when the path is not ignored, with 0 when it is, and with other
    // codes on errors. Only a plain 1 goes on.
    if (ignored.end !== 'exit' || ignored.code !== 1) return false;
    // Fails if git tracks nothing below the folder; a folder that is merely not ignored is not
    // kept by git yet.
    const tracked = await git('ls-files', '--error-unmatch', '--', folder);
    return hasSucceeded(tracked) && tracked.stdout.length > 0;
  }

  /** A folder is there as long as its project, whose disk may only be away, is out of reach itself. */
  async #whereabouts({ projectId, folder }: HistoryFolder): Promise<'there' | 'away' | 'gone'> {
    const isThere = async (path: string) => ((await isFolder(path)) ? 'there' : 'away');
    try {
      if (isAbsolute(folder) && isInside(this.#configRoot, folder)) {
        // The first two parts of the path below the config root name the workspace. If that is
        // gone, so is what the history belonged to; if only the folder is missing, it counts as
        // away.
        const workspace = relative(this.#configRoot, folder).split(sep).slice(0, 2);
        return (await isFolder(join(this.#configRoot, ...workspace))) ? await isThere(folder) : 'gone';
      }
      const project = await this.#projects.getViaWorker(projectId);
      if (!project) return 'gone';
      // While the project itself can't be reached, the folder counts as there, so its time away
      // does not run.
      if (!hasFolderHere(project) || !(await isFolder(project.path))) return 'there';
      return await isThere(resolve(project.path, folder));
    } catch (error) {
      Logger.dev('Unreadable design history folder left intact:', error);
      // A failed look proves nothing, and any other answer could lead to the history being
      // deleted.
      return 'there';
    }
  }

  async #drop(at: HistoryFolder): Promise<void> {
    // Rows before blobs: if the second step fails, contents are left that nothing refers to, not
    // revisions without contents.
    await this.#repo.deleteFolder(at);
    await blobsOf(at).destroy();
    this.#trackers.delete(keyOf(at));
  }

  /** Where there is too much to be kept, the large files are left out: the pages are what has steps. */
  async #snapshot(target: DesignHistoryTarget): Promise<CheckpointSnapshot> {
    // A killed restore may have left some: they are no change.
    await removeAbandonedWrites(target.absolute, ['**']).catch(() => undefined);
    // The first try uses the folder's present tracker; the limit is lowered only after it fails.
    // If the default were 16 MiB, the next tries would allow 4 MiB, 1 MiB, 256 KiB and 64 KiB for
    // a file, and after that the error is thrown.
    for (let maxFileBytes = DEFAULT_LIMITS.maxFileBytes / 4; ; maxFileBytes /= 4) {
      try {
        return await this.#tracker(target).snapshot(target.absolute);
      } catch (error) {
        if (!(error instanceof CheckpointLimitError) || maxFileBytes < LEAST_FILE_BYTES) throw error;
        // The new tracker replaces the old one for later snapshots too, so the files left out stay
        // the same from one look to the next.
        this.#trackers.set(keyOf(target), new ChangeTrackingService(blobsOf(target), { limits: { maxFileBytes } }));
      }
    }
  }

  #tracker(at: HistoryFolder): ChangeTrackingService {
    const known = this.#trackers.get(keyOf(at)) ?? new ChangeTrackingService(blobsOf(at));
    this.#trackers.set(keyOf(at), known);
    return known;
  }

  #exclusive<T>(at: HistoryFolder, task: () => Promise<T>): Promise<T> {
    return this.#queue.run(keyOf(at), task);
  }
}

function blobsOf({ projectId, folder }: HistoryFolder): DesignHistoryBlobStore {
  return new DesignHistoryBlobStore(projectId, folder);
}

function keyOf({ projectId, folder }: HistoryFolder): string {
  // A path can't contain NUL, so the two parts stay distinct, and forgetProject can match the
  // first by its prefix.
  return `${projectId}\0${folder}`;
}

function isPage(path: string): boolean {
  // Only the plain spelling of a path passes: "./a.html" and "x/../a.html" are refused, as they
  // would miss the entry stored as "a.html".
  return isDesignScreenEntry(path) && !path.includes('\0') && posix.normalize(path) === path;
}

function digestOf(files: RevisionFiles): string {
  const digest = createHash('sha256');
  // Sorted, so that the order in which files were found does not matter. Only paths and hashes
  // count.
  for (const path of Object.keys(files).sort()) digest.update(`${path}\0${files[path]?.hash}\n`);
  return digest.digest('hex');
}

/** The state as the next step after another one. */
function behind(
  parent: DesignRevision | undefined,
  state: Omit<DesignRevision, 'id' | 'sequence' | 'parentId' | 'changedFiles' | 'changedPaths' | 'createdAt'>,
): DesignRevision {
  // Without a parent everything is compared with an empty folder, so the first revision, with
  // sequence 1, lists all its files as changed.
  const changedPaths = changedBetween(parent?.files ?? {}, state.files);
  return {
    ...state,
    id: randomUUID(),
    sequence: (parent?.sequence ?? 0) + 1,
    parentId: parent?.id ?? null,
    changedFiles: changedPaths.length,
    changedPaths,
    createdAt: Date.now(),
  };
}

function changedBetween(before: RevisionFiles, after: RevisionFiles): string[] {
  // Looks at own keys only, for a file may be named like something that every object inherits,
  // such as "constructor".
  const hashAt = (files: RevisionFiles, path: string) => (Object.hasOwn(files, path) ? files[path]?.hash : undefined);
  return [...new Set([...Object.keys(before), ...Object.keys(after)])]
    .filter((path) => hashAt(before, path) !== hashAt(after, path))
    .sort();
}

async function hashOfFile(path: string): Promise<string | null> {
  try {
    const hash = createHash('sha256');
    for await (const chunk of createReadStream(path)) hash.update(chunk);
    return hash.digest('hex');
  } catch {
    // A page that can't be read counts as absent, like one that does not exist.
    return null;
  }
}

function pageRevision(
  { id, sequence, createdAt, label, checkpointEntry, hash }: FileState,
  path: string,
): PageRevision {
  // A label belongs to the page that its step was named for; other pages show the same revision
  // without it.
  return {
    revisionId: id,
    sequence,
    ...(label !== undefined && checkpointEntry === path && { label }),
    createdAt,
    present: hash !== null,
  };
}

function gitOwned({ directory }: DesignHistoryTarget): WorkHistory {
  // An empty timeline with nothing to undo or redo: gitBacked tells the caller that the steps are
  // to be found in git.
  return {
    directory,
    gitBacked: true,
    revisions: [],
    cursorId: null,
    cursorIndex: -1,
    modified: false,
    files: [],
    canUndo: false,
    canRedo: false,
  };
}

function gitOwnedPage({ directory }: DesignHistoryTarget, path: string): PageHistory {
  return {
    directory,
    path,
    gitBacked: true,
    revisions: [],
    cursorIndex: -1,
    modified: false,
    canUndo: false,
    canRedo: false,
  };
}
