/*
 * Keeps the folders in which each project saves its designs and videos, present and former, in
 * memory and as one JSON row per project in `db_meta`. `load` fills the memory, and the lookups
 * then answer from it without touching the database, falling back to the default roots for a
 * project without a record. A save writes the row first and the memory second. Former roots are
 * kept so that work saved before a change of folder can still be found and protected.
 */
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { DEFAULT_WORK_ROOTS, isOrLiesBelow, normalizeWorkRoot, parentFolder } from '../../../lib/design/work-roots.ts';
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import type { WorkRoots } from '../../../lib/types/design.ts';
import { AUTHORED_WORK_KINDS, type AuthoredWorkKind } from '../../../lib/types/thread.ts';
import { isRecord } from '../../../lib/validation.ts';
import { usesThreadWorkspaceMount } from '../../../lib/workspace/thread-roles.ts';
import type { Database } from '../../database/database.ts';

/**
 * This is also the shape of the stored JSON. `readProjectRoots` checks it field by field, so a
 * change here has to be made there too, or existing rows count as unreadable.
 */
interface ProjectRoots {
  roots: WorkRoots;
  /** Those used before, oldest first. */
  previous: Record<AuthoredWorkKind, string[]>;
}

type RootsDatabase = Pick<Database, 'run' | 'queryViaWorker' | 'executeViaWorker'>;

const PROJECT_ROOT_PREFIX = 'authored-work-roots:';
const SCRATCH_ROOT = '.tdl/work';
const PLURALS: Record<AuthoredWorkKind, string> = { design: 'designs', video: 'compositions' };

/** Where each project saves its designs and videos, and where it once did. */
export class WorkRootStore {
  readonly #database: RootsDatabase;
  /**
   * Saves of one project run one after another, since each builds on the record that the last one
   * left.
   */
  readonly #saves = new KeyedQueue();
  readonly #projects = new Map<string, ProjectRoots>();
  /** Their work may lie anywhere. */
  readonly #unreadable = new Set<string>();
  #isLoaded = false;

  constructor(database: RootsDatabase) {
    this.#database = database;
  }

  /** Once; a failure is tried again by the next caller. */
  async load(): Promise<void> {
    if (this.#isLoaded) return;
    const read = await this.#database.queryViaWorker<{ key: string; value: string }>(
      'SELECT key, value FROM db_meta WHERE substr(key, 1, ?) = ?',
      [PROJECT_ROOT_PREFIX.length, PROJECT_ROOT_PREFIX],
    );
    if (!read.ok) throw new Error('Could not load project save paths');
    for (const { key, value } of read.rows) {
      const projectId = key.slice(PROJECT_ROOT_PREFIX.length);
      const roots = readProjectRoots(value);
      // An entry already in memory wins: a save that finished while the query ran is newer than
      // the row read here.
      if (roots) this.#projects.set(projectId, this.#projects.get(projectId) ?? roots);
      else this.#unreadable.add(projectId);
    }
    this.#isLoaded = true;
  }

  currentWorkRoots(projectId?: string): WorkRoots {
    // The copy keeps callers from changing the stored record or the shared defaults. Before
    // `load`, and for a project whose row is unreadable, the answer is the defaults.
    return { ...(this.#record(projectId)?.roots ?? DEFAULT_WORK_ROOTS) };
  }

  currentWorkRoot(kind: AuthoredWorkKind, projectId?: string): string {
    return this.currentWorkRoots(projectId)[kind];
  }

  /** The present root of the kind, then the former ones. */
  projectWorkRootPaths(projectId: string, kind: AuthoredWorkKind): string[] {
    // Going from A to B and back to A leaves A among the former roots as well; the set lists it
    // once, giving A, B.
    return [...new Set([this.currentWorkRoot(kind, projectId), ...(this.#record(projectId)?.previous[kind] ?? [])])];
  }

  /** All of these, and the usual folder: work of the kind lies one level below one of them. */
  allWorkRootPaths(projectId: string, kind: AuthoredWorkKind): string[] {
    return [...new Set([DEFAULT_WORK_ROOTS[kind], ...this.projectWorkRootPaths(projectId, kind)])];
  }

  /** The caller has checked the root. */
  saveProjectWorkRoot(projectId: string, kind: AuthoredWorkKind, root: string): Promise<void> {
    return this.#saves.run(projectId, async () => {
      if (usesThreadWorkspaceMount(projectId))
        throw new Error('A conversation workspace writes its work into the folder it runs in');
      // Read inside the queued job, so that it sees the outcome of a save that was waiting ahead
      // of it.
      const { roots, previous } = this.#record(projectId) ?? {
        roots: DEFAULT_WORK_ROOTS,
        previous: { design: [], video: [] },
      };
      // The root being replaced joins the former ones, and the other kind stays as it was.
      // Starting at `.tdl/designs`, saving `art` and then `new` leaves `.tdl/designs`, `art` as
      // former roots.
      const changed: ProjectRoots = {
        roots: { ...roots, [kind]: root },
        previous: { ...previous, [kind]: [...new Set([...previous[kind], roots[kind]])] },
      };
      const write = await this.#database.executeViaWorker(
        'INSERT INTO db_meta (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value',
        [PROJECT_ROOT_PREFIX + projectId, JSON.stringify(changed)],
      );
      // Memory changes only after the write has succeeded, so a failed save leaves the old root in
      // force.
      if (!write.ok) throw new Error(write.error || 'Could not save project work folder');
      this.#projects.set(projectId, changed);
      // The new row has replaced the one that couldn't be read.
      this.#unreadable.delete(projectId);
    });
  }

  /** Every pair of roots whose folders the clean-up keeps. Fails as long as they are unknown. */
  protectedWorkRoots(): WorkRoots[] {
    if (!this.#isLoaded) throw new Error('The folders that projects save designs and videos in are not known');
    // Each present or former root of a kind is paired with the other kind's present root. With
    // designs in A, formerly B, and videos in V, the project yields A/V three times and B/V once;
    // repeats are left in. Projects with unreadable rows add nothing here, so a caller has to ask
    // `isUnreadable` about them.
    return [
      { ...DEFAULT_WORK_ROOTS },
      ...[...this.#projects].flatMap(([projectId, { roots }]) => [
        { ...roots },
        ...AUTHORED_WORK_KINDS.flatMap((kind) =>
          this.projectWorkRootPaths(projectId, kind).map((path) => ({ ...roots, [kind]: path })),
        ),
      ]),
    ];
  }

  /** Its stored roots can't be read, so nobody knows where its work lies. */
  isUnreadable(projectId: string): boolean {
    return this.#unreadable.has(projectId);
  }

  forgetProjectWorkRoots(projectId: string): void {
    this.#database.run('DELETE FROM db_meta WHERE key = ?', PROJECT_ROOT_PREFIX + projectId);
    this.#projects.delete(projectId);
    this.#unreadable.delete(projectId);
  }

  #record(projectId: string | undefined): ProjectRoots | undefined {
    return projectId === undefined ? undefined : this.#projects.get(projectId);
  }
}

/** What an agent is told that showed a folder which the user won't find among the designs or videos. */
export function workFolderNote(
  kind: AuthoredWorkKind,
  directory: string,
  roots: readonly string[],
  root: string,
): string {
  // This has to come before the general check, whose advice to move the folder would be wrong for
  // a clip meant for the conversation.
  if (kind === 'video' && isOrLiesBelow(SCRATCH_ROOT, directory))
    return `This folder is the app's scratch tree, which is where a clip delivered into the conversation belongs: it is served so it can be watched, exported once and rendered inline with the artifact capability, and it is not a composition the board lists. A film the user will keep and edit is a different deliverable: write it as \`${root}/<name>/\` and it appears on the board.`;
  const parent = parentFolder(directory);
  // An empty note means there is nothing to tell. With `.tdl/designs` as a root,
  // `.tdl/designs/home` passes, while `.tdl/designs/a/b` gets the note because its parent is
  // `.tdl/designs/a`.
  if (parent !== '' && roots.includes(parent)) return '';
  return `${PLURALS[kind]} live one folder under \`${root}\`, as \`${root}/<name>/\`, and the board lists those folders only: this folder is not one of them, so the user will not find the work here. Move it under \`${root}\` and preview it again.`;
}

function readProjectRoots(stored: string): ProjectRoots | undefined {
  const value = parseRecord(stored);
  if (!value || !isRecord(value.roots) || !isRecord(value.previous)) return undefined;
  const { roots, previous } = value;
  const design = isNormal(roots.design) ? roots.design : undefined;
  const video = isNormal(roots.video) ? roots.video : undefined;
  // A bad present root or a missing list of former ones rejects the whole record, which marks the
  // project unreadable. A single bad former root is merely dropped below.
  if (!design || !video || !Array.isArray(previous.design) || !Array.isArray(previous.video)) return undefined;
  return {
    roots: { design, video },
    previous: { design: previous.design.filter(isNormal), video: previous.video.filter(isNormal) },
  };
}

function isNormal(root: unknown): root is string {
  // Only text that normalizing leaves unchanged passes, so stored roots can be compared as plain
  // strings.
  return typeof root === 'string' && normalizeWorkRoot(root) === root;
}
