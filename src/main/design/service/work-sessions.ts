/*
 * Opens and lists the work of a thread, and tells from a tab's address which work it shows. `open`
 * settles the kind, finds the folder, has it served in a tab and then notes both, which is what
 * `stateFor` later reads. `observeShownFolder` goes the other way, from an address to the served
 * folder and on to a mark for the tab. The preview targets link the two: they hold which folder a
 * thread had on which port, so that an address can be served again after a restart.
 */
import { realpath } from 'node:fs/promises';
import { relative } from 'node:path';
import { webOrigin } from '../../../lib/browser/addresses.ts';
import { DEFAULT_WORK_ROOTS, isOrLiesBelow } from '../../../lib/design/work-roots.ts';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { CompositionMark, TabMark } from '../../../lib/types/browser/browser.ts';
import type { OpenedWork, ProjectWork, WorkBoardState, WorkFolderEntry } from '../../../lib/types/design.ts';
import { AUTHORED_WORK_KINDS, type AuthoredWorkKind, type Thread } from '../../../lib/types/thread.ts';
import { isInside } from '../../base/contained-path.ts';
import { Logger } from '../../base/logger.ts';
import { NO_TAB_MARK } from '../../browser/configuration/tab-marks.ts';
import { openDesignPreview } from '../preview/design-preview.ts';
import type { ShownWork } from '../records/design-repo.ts';
import { holdsWorkOfKind, readCompositionManifest } from '../roots/work-folders.ts';
import { listAuthoredWork } from '../roots/work-listing.ts';
import {
  type AuthoredWorkPlacement,
  type AuthoredWorkScope,
  NoWorkRoot,
  type WorkOwner,
} from '../roots/work-places.ts';
import type { Studio } from '../studio.ts';
import type { PreviewTargetRegistry } from './preview-target-registry.ts';

interface OpenRequest {
  projectId: string;
  threadId: string;
  directory: string;
  entry: string | null;
  /** Brings the tab in front of the user. */
  reveal: boolean;
  /** Leaves the thread's own work as it is. */
  forcedKind?: AuthoredWorkKind | undefined;
}

/** What a thread designs or films: its folder, its board, and the tabs that show it. */
export class WorkSessions {
  readonly #studio: Studio;
  readonly #targets: PreviewTargetRegistry;

  constructor(studio: Studio, targets: PreviewTargetRegistry) {
    this.#studio = studio;
    this.#targets = targets;
  }

  /** Where a folder is, also one that the user has moved since its name was noted. */
  async place(owner: WorkOwner, kind: AuthoredWorkKind, directory: string): Promise<AuthoredWorkPlacement> {
    const { places, designs } = this.#studio;
    const place = await places.find(owner, kind, directory);
    // Compared by the displayed name, the form in which the records note a folder and its moves.
    const current = designs.resolveDirectory(owner.projectId, place.display);
    if (current === place.display) return place;
    const { root, relative: name } = place;
    // After `home` has become `landing`, the old name leads to `landing` until something is made
    // in `home` again. Work of either kind counts there, not just of the kind asked for.
    const held = await Promise.all(AUTHORED_WORK_KINDS.map((each) => holdsWorkOfKind(root.path, name, each)));
    if (!held.includes(true)) return places.find(owner, kind, current);
    // New work under the old name of a moved folder is work of its own.
    designs.endRedirect(owner.projectId, place.display);
    return place;
  }

  async resolveKind(threadId: string): Promise<AuthoredWorkKind> {
    const current = await this.#studio.designs.forThreadViaWorker(threadId);
    // The thread's own row goes before the work it showed last. It is read after the query has
    // answered, so a kind noted in the meantime counts.
    const thread = this.#thread(threadId);
    return thread?.authoredWorkKind ?? current?.kind ?? 'design';
  }

  async open({ projectId, threadId, directory, entry, reveal, forcedKind }: OpenRequest): Promise<OpenedWork> {
    const kind = forcedKind ?? (await this.resolveKind(threadId));
    const place = await this.place({ projectId, threadId }, kind, directory);
    const shown = await this.#serve({ projectId, threadId }, kind, place, entry, reveal);
    // Comes after serving, so work that cannot be served does not replace what the thread had. The
    // entry noted is the one asked for; the answer carries the one that was opened.
    if (!forcedKind) await this.recordPreview({ projectId, threadId, directory: place.display, entry, kind });
    if (!shown.tabId) throw new Error('The work opened without a browser tab to show it in.');
    return { directory: place.display, entry: shown.entry, url: shown.url, tabId: shown.tabId };
  }

  /** After a thread has shown a folder, by the user's hand or its agent's. */
  async recordPreview(work: ShownWork): Promise<void> {
    this.#studio.designs.upsert(work);
    await this.rememberThreadKind(work.projectId, work.threadId, work.kind);
  }

  /** The thread's row is what its marks, its experts and later turns go by. Never rejects. */
  async rememberThreadKind(projectId: string, threadId: string, kind: AuthoredWorkKind): Promise<void> {
    const { threadManager, broadcast } = this.#studio.core;
    try {
      // The broadcast stands in the same `try`, so a failure of either is logged and the caller
      // goes on.
      const { authoredWorkKinds } = await threadManager.recordAuthoredWorkKind(projectId, threadId, kind);
      broadcast('design:threadKindChanged', projectId, threadId, kind, authoredWorkKinds ?? [kind]);
    } catch (error) {
      Logger.dev('Authored-work kind row update failed:', error);
    }
  }

  async stateFor(projectId: string, threadId: string): Promise<WorkBoardState> {
    const { designs, workRoots } = this.#studio;
    const root = await this.#rootOf({ projectId, threadId });
    // A thread without a place for work gets an empty state with the default folder, where other
    // failures of the lookup reject.
    if (!root) {
      const folder = DEFAULT_WORK_ROOTS.design;
      const empty = { active: false, current: null, items: [], defaultDirectory: folder, root: folder };
      return { projectId, threadId, kind: 'design', ...empty };
    }
    const current = await designs.forThreadViaWorker(threadId);
    const thread = this.#thread(threadId);
    const kind = thread?.authoredWorkKind ?? current?.kind ?? 'design';
    // One kind is asked for, so the first list is the whole answer.
    const [items = []] = await this.#list({ projectId, threadId }, root, [kind]);
    const saveFolder = workRoots.currentWorkRoot(kind, projectId);
    // A thread is active as soon as it has shown work or its row has a kind. The default directory
    // is the current work, else the first one listed, else the save folder, which need not exist
    // yet.
    return {
      projectId,
      threadId,
      kind,
      active: current !== null || thread?.authoredWorkKind !== undefined,
      current,
      items,
      defaultDirectory: current?.directory ?? items[0]?.directory ?? saveFolder,
      root: saveFolder,
    };
  }

  async projectWork(projectId: string, threadId?: string): Promise<ProjectWork> {
    const owner = { projectId, threadId };
    const root = await this.#rootOf(owner);
    // The lists come back in the order of the kinds asked for. Without a root both are empty,
    // while the save folders are still answered.
    const [design = [], video = []] = root ? await this.#list(owner, root, ['design', 'video']) : [];
    const { workRoots, designs } = this.#studio;
    // Many conversations have a folder of one name.
    const current = root && !root.appOwned ? await designs.currentViaWorker(projectId) : {};
    return { projectId, design, video, roots: workRoots.currentWorkRoots(projectId), current };
  }

  /** What a tab shows, by its address. Also serves the folder again that a tab of the last run had. */
  async observeShownFolder(projectId: string, threadId: string, url: string): Promise<TabMark> {
    const origin = webOrigin(url);
    // May start a server, so the address has to be a web origin before it is tried.
    const folder = origin && (await this.#folderBehind(projectId, threadId, origin));
    if (!folder) return NO_TAB_MARK;
    const { places, registry, workRoots, designs } = this.#studio;
    const root = await places.authoredWorkRoot({ projectId, threadId });
    // The root is resolved because a link in the project's path would otherwise make `relative`
    // compare two spellings of one place.
    const top = await realpath(root.path);
    if (!isInside(top, folder)) return NO_TAB_MARK;
    const name = toPosixPath(relative(top, folder));
    // What is registered for the folder decides first. Otherwise it is the kind whose save folder
    // holds it, and former save folders count as well.
    const kind =
      (await registry.kindFor(projectId, name)) ??
      AUTHORED_WORK_KINDS.find((each) =>
        workRoots.projectWorkRootPaths(projectId, each).some((path) => isOrLiesBelow(path, name)),
      );
    if (!kind) return NO_TAB_MARK;
    // A tab opened before a move may still give the old name; the mark carries the present one.
    const directory = designs.resolveDirectory(projectId, name);
    if (kind === 'design') return { design: { directory, origin }, composition: null };
    const manifest = await readCompositionManifest(folder);
    // Without a manifest there is no duration or size to put into the mark.
    if (!manifest) return NO_TAB_MARK;
    const { duration, fps, width, height } = manifest;
    const composition: CompositionMark = { directory, origin, duration, fps, width, height };
    return { design: null, composition };
  }

  /** Serves the folder again that a tab of the last run shows. Answers the page's address, which is another one when its port is taken. */
  async serveAgain(projectId: string, threadId: string, url: string): Promise<string | undefined> {
    const { port: text, pathname, search, hash } = new URL(url);
    const port = Number(text);
    // Asked for this thread, so another thread with the same address gets no server from it.
    const folder = this.#targets.folderAt(port, { projectId, threadId });
    // A folder that cannot be served gives undefined, not an error, as the address may come from a
    // run long past.
    const server = folder && (await this.#studio.core.directoryPreviews.open(folder, { port }).catch(() => undefined));
    // Path, query and hash are set on the new server's address: `/index.html?a` stays the same
    // even if the port has changed.
    return server && new URL(pathname + search + hash, server.url).href;
  }

  async #folderBehind(projectId: string, threadId: string, origin: string): Promise<string | undefined> {
    const { directoryPreviews } = this.#studio.core;
    const served = directoryPreviews.rootForOrigin(origin);
    if (served === undefined) {
      // The origin is asked for again instead of using the new address. If the port was taken, the
      // server has another origin, and this one still leads to no folder.
      await this.serveAgain(projectId, threadId, origin);
      return directoryPreviews.rootForOrigin(origin);
    }
    // Remembered just when the port is not yet known for this folder and thread, so looking at the
    // same tab again writes nothing new.
    const port = Number(new URL(origin).port);
    // Not only a design: any page of the project may stand in a tab.
    if (this.#targets.folderAt(port, { projectId, threadId }) !== served)
      this.#targets.rememberServer({ projectId, threadId, directory: served }, { root: served, port });
    return served;
  }

  async #serve(
    { projectId, threadId }: { projectId: string; threadId: string },
    kind: AuthoredWorkKind,
    place: AuthoredWorkPlacement,
    entry: string | null,
    reveal: boolean,
  ): Promise<{ entry: string | null; url: string; tabId: string | null }> {
    const { core, browser, workRoots, compositions } = this.#studio;
    // Shared by both kinds. The relative directory finds the files below the root, and `display`
    // is the name that records and users see.
    const request = {
      projectId,
      threadId,
      projectPath: place.root.path,
      directory: place.relative,
      display: place.display,
      defaultRoot: workRoots.currentWorkRoot(kind, projectId),
      entry,
      attention: 'background' as const,
      reveal,
    };
    if (kind === 'design')
      return openDesignPreview(
        { previews: core.directoryPreviews, browser, targets: this.#targets },
        { ...request, tab: 'screen' },
      );
    // The opener for films is optional in the studio, so its absence is told before anything is
    // opened.
    if (!compositions.open) throw new Error('Films cannot be shown yet: the video studio is not there');
    return compositions.open({ ...request, mode: 'board' });
  }

  /** The kinds' folders, with the threads that made them. */
  async #list(
    owner: WorkOwner,
    root: AuthoredWorkScope,
    kinds: readonly AuthoredWorkKind[],
  ): Promise<WorkFolderEntry[][]> {
    // Origins are kept by project and folder name. In folders the app owns one name may belong to
    // several conversations, so no creator is given there.
    const creators = root.appOwned
      ? new Map<string, string>()
      : await this.#studio.designs.originsViaWorker(owner.projectId);
    const lists: WorkFolderEntry[][] = [];
    // Keeps one list for each kind, in the order given, even when it is empty; callers take them
    // by position.
    for (const kind of kinds) {
      const entries = await listAuthoredWork(this.#studio, owner, kind);
      lists.push(entries.map((entry) => ({ ...entry, creatorThreadId: creators.get(entry.directory) ?? null })));
    }
    return lists;
  }

  async #rootOf(owner: WorkOwner): Promise<AuthoredWorkScope | undefined> {
    // Just the lack of a root becomes undefined. Other failures reach the caller, who could
    // otherwise take a failed lookup for a project without work.
    return this.#studio.places.authoredWorkRoot(owner).catch((error: unknown) => {
      if (error instanceof NoWorkRoot) return undefined;
      throw error;
    });
  }

  #thread(threadId: string): Thread | undefined {
    return this.#studio.core.threadManager.findThread(threadId);
  }
}
