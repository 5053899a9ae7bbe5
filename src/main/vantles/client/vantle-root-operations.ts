/*
 * Takes an operation that a page asks for by channel name, finds the checkout of the thread on its
 * Vantle, and carries the operation out there. Each request is validated first, then the thread is
 * awaited, looked up and compared with the Vantle that the page shows, and its checkout is bound
 * to it if the path is new. Imports and pastes go through the transfers, saving and previews have
 * paths of their own, and the remaining channels are passed on to the service as they are. Thread
 * settings can change during these awaits, so the code reads them again before it writes to a
 * thread.
 */
import { open } from 'node:fs/promises';
import { basename, dirname, posix } from 'node:path';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../lib/types/scope.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { validateBoundedString, validateEntityId } from '../../../lib/validation.ts';
import { parseRemoteScopeKey } from '../../../lib/vantles/remote-scope-key.ts';
import { isRootChannel } from '../../../lib/vantles/root-channels.ts';
import type { SyncPeersInput, WorkspaceFileInfo } from '../../../lib/vantles/service-protocol.ts';
import { isRemoteVantleId, LOCAL_VANTLE_ID } from '../../../lib/vantles/vantle.ts';
import { hasFolderHere } from '../../../lib/workspace/project-folder.ts';
import { writeWhole } from '../../base/stored-files.ts';
import type { VantlePreview } from './previews/vantle-preview.ts';
import type { VantleService } from './vantle-service.ts';
import { checkoutBranch, type PlacedThread, type Projects, resolveVantleThreadRoot } from './vantle-thread-root.ts';
import type { TransferRoot, VantleTransfers } from './vantle-transfers.ts';

const MAX_ARGUMENTS = 16;
const MAX_SOURCES = 256;
const MAX_PATH = 4_096;
/**
 * Bounds the list in which #peersOf looks for checkouts; a thread beyond it is not offered as a
 * peer.
 */
const MAX_THREADS = 256;
/**
 * Requests on these channels carry the project's other checkouts along. The rest are spared the
 * lookups that this takes.
 */
const PEER_CHANNELS = new Set(['git:syncPeers', 'git:syncWith']);
/**
 * After one of these succeeds, #noteBranch compares the checkout's branch with the one stored in
 * the thread.
 */
const BRANCH_CHANNELS = new Set([
  'git:initialize',
  'git:checkout',
  'git:createBranch',
  'git:createTrackingBranch',
  'git:reset',
  'git:deleteCommit',
  'git:preparePrResolve',
  'git:finishPrResolve',
]);
/** They throw away what lies there, and whoever asks has seen only what lay there then. */
const LOSING_CHANNELS = new Set([
  'git:discard',
  'git:restoreFiles',
  'git:reset',
  'git:abortMerge',
  'git:abortRebase',
  'git:rebaseAction',
  'git:acceptConflictSide',
  'git:deleteBranch',
]);
/** Longer than a slow line takes to answer. */
const TUNNEL_MS = 15_000;

/**
 * The title serves as a fallback name for a peer checkout, and the branch is what #noteBranch
 * compares.
 */
type RemoteThread = PlacedThread & Pick<Thread, 'title' | 'branch'>;

export interface VantleRootOperationsParts {
  service: VantleService;
  transfers: Pick<VantleTransfers, 'copySelection' | 'tidy'>;
  previews: Pick<VantlePreview, 'open'>;
  projects: Projects;
  threads: {
    getThread(projectId: string, threadId: string): Promise<RemoteThread | undefined>;
    listThreads(projectId: string, options: { limit: number }): Promise<RemoteThread[]>;
    /**
     * Takes the complete settings, so a caller has to spread the current ones into them or it
     * drops the user's other choices.
     */
    bindVantleCheckout(projectId: string, threadId: string, settings: ThreadSettings): Promise<unknown>;
    setBranch(projectId: string, threadId: string, branch: string): Promise<unknown>;
  };
  /**
   * Has to settle before the thread is looked up, since a page may ask about a thread that is not
   * stored yet.
   */
  threadCreation: { awaitReady(threadId: string): Promise<void> };
  projectFiles: {
    resolveMountRoot(projectId: string, scopeBucketId?: string, threadId?: string): Promise<string>;
    resolveForTrash(projectId: string, path: string, scopeBucketId?: string, threadId?: string): Promise<string>;
  };
  /** By the scope's id. */
  scopeNames(projectId: string): Promise<ReadonlyMap<string, string>>;
  /** Refuses what a page may not hand over. */
  authorizePath(path: string): Promise<string>;
  /** Null when the person cancelled. */
  chooseDestination(name: string): Promise<string | null>;
  /** Tells of a copy to this computer that takes long. */
  whileCopying(name: string, copy: () => Promise<void>): Promise<void>;
  moveToTrash(path: string): Promise<unknown>;
}

interface CopiedEntry {
  name: string;
  path: string;
  kind: 'file' | 'directory';
}

/** Where a remote thread's operation acts. */
interface Place {
  projectId: string;
  /**
   * #paste tells a Place from a plain TransferRoot by the presence of this field, so a local side
   * must not carry it.
   */
  threadId: string;
  vantleId: string;
  root: string;
}

/** Carries out what pages do with the files and the repository of a thread that works on a Vantle. */
export class VantleRootOperations {
  readonly #parts: VantleRootOperationsParts;

  constructor(parts: VantleRootOperationsParts) {
    this.#parts = parts;
  }

  /** `args` are the channel's own, without the project; `expectedVantleId` is the one that the page shows. */
  async run(
    project: unknown,
    thread: unknown,
    channel: unknown,
    args: unknown,
    expectedVantleId?: unknown,
  ): Promise<unknown> {
    // Everything that comes from the page is unknown until checked here. The channel must be one
    // of the listed root channels, so no other name reaches the service through the default branch
    // below.
    if (typeof channel !== 'string' || !Array.isArray(args) || args.length > MAX_ARGUMENTS || !isRootChannel(channel))
      throw new TypeError('Invalid Vantle root operation.');
    const projectId = validateEntityId(project, 'Project ID');
    const threadId = validateEntityId(thread, 'Thread ID');
    // Taken before the place is resolved, so that waiting for the thread and reaching its machine
    // both count as elapsed time.
    const askedAt = Date.now();
    const place = await this.#placeOf(projectId, threadId, expectedVantleId);
    // Comes after the place is known and before anything is sent. If resolving took 60 seconds, a
    // discard is refused, while a listing still goes ahead because it loses nothing.
    if (LOSING_CHANNELS.has(channel) && Date.now() - askedAt > TUNNEL_MS)
      throw new Error(
        'The Vantle was out of reach for a while, and others may have worked there since. Nothing was changed. Look at what is there now, then try again.',
      );
    // Array.isArray narrows an unknown value to any[]; this type brings back the need to check
    // each argument before use.
    const values: unknown[] = args;
    switch (channel) {
      case 'projectFiles:importPaths':
        return this.#import(place, values);
      case 'projectFiles:dropPaths':
        return (await this.#import(place, values)).map((entry) => ({ entry }));
      case 'projectFiles:paste':
        // Gets no place, because a paste names both of its sides in its arguments. The thread and
        // the Vantle that the page shows have been checked by now all the same.
        return this.#paste(values);
      case 'projectFiles:saveAs':
        return this.#saveAs(place, values[0]);
      case 'directoryPreview:open':
        return this.#preview(place, values[0]);
      default:
        return this.#atCheckout(place, channel, values);
    }
  }

  /**
   * Sends one operation to the service for the checkout. #paste also comes through here to delete
   * a moved source, so that deletion gets the same context as one requested by a page.
   */
  async #atCheckout(place: Place, channel: string, args: readonly unknown[]): Promise<unknown> {
    const { projectId, vantleId, root } = place;
    const project = await this.#parts.projects.getProject(projectId);
    // The local repository goes along only if the project has a folder on this computer, and the
    // peers only for the channels that need them.
    const answer = await this.#parts.service.rootOperation(vantleId, {
      root,
      projectId,
      channel,
      args,
      ...(hasFolderHere(project) && { localRepository: project.path }),
      ...(PEER_CHANNELS.has(channel) && { peers: await this.#peersOf(place) }),
    });
    // The machine is within reach.
    void this.#parts.transfers.tidy(vantleId);
    // Reached only if the operation succeeded, and awaited, so the stored branch is up to date by
    // the time the page has its answer.
    if (BRANCH_CHANNELS.has(channel)) await this.#noteBranch(place);
    return answer;
  }

  /**
   * Turns the ids into a place to act at. It throws if the thread is missing or has moved to a
   * Vantle other than the expected one.
   */
  async #placeOf(projectId: string, threadId: string, expectedVantleId: unknown): Promise<Place> {
    const { threads, threadCreation, service, projects } = this.#parts;
    // Null counts as no expectation, just like undefined, and then the comparison below is
    // skipped.
    const expected = expectedVantleId ?? undefined;
    if (expected !== undefined && typeof expected !== 'string') throw new TypeError('Invalid Vantle identity.');
    await threadCreation.awaitReady(threadId);
    const thread = await threads.getThread(projectId, threadId);
    if (!thread) throw new Error('The Vantle thread is unavailable.');
    const { settings } = thread;
    // Checked before the root is resolved, so a page with an outdated view causes no work on the
    // machine.
    if (expected !== undefined && expected !== settings?.vantleId)
      throw new Error(
        'This operation belongs to the previously selected Vantle. Switch back before saving or retrying it.',
      );
    const { vantleId, root } = await resolveVantleThreadRoot(service, thread, projects);
    // Writes only when the path differs from the stored one, so repeated operations in a settled
    // checkout leave the thread alone.
    if (settings && settings.vantlePath !== root) await this.#bindCheckout({ projectId, threadId, vantleId, root });
    return { projectId, threadId, vantleId, root };
  }

  /** From now on every panel works in the same checkout. The user may have changed the thread while it was cloned. */
  async #bindCheckout({ projectId, threadId, vantleId, root }: Place): Promise<void> {
    const { threads } = this.#parts;
    // Reads the settings anew, because those that #placeOf holds date from before the root was
    // resolved.
    const settings = (await threads.getThread(projectId, threadId))?.settings;
    // If the thread has been switched to another Vantle meanwhile, nothing is stored, as the path
    // belongs to the machine it was resolved on.
    if (settings?.vantleId === vantleId)
      await threads.bindVantleCheckout(projectId, threadId, { ...settings, vantlePath: root });
  }

  /** One side of a copy: a checkout on a Vantle, or a folder of this computer. */
  async #sideOf(projectId: string, scope: unknown, thread: unknown): Promise<TransferRoot | Place> {
    const key = parseRemoteScopeKey(scope);
    // A thread given explicitly wins over the one in the key.
    const threadId = textOf(thread) ?? key?.threadId;
    if (threadId !== undefined) {
      const settings = (await this.#parts.threads.getThread(projectId, threadId))?.settings;
      // A key demands a remote side and the Vantle it names. Without a key, the thread's own
      // settings decide, and no particular Vantle is expected.
      if (key !== undefined || isRemoteVantleId(settings?.vantleId))
        return this.#placeOf(projectId, threadId, key?.vantleId);
    }
    const root = await this.#parts.projectFiles.resolveMountRoot(projectId, textOf(scope), threadId);
    return { vantleId: LOCAL_VANTLE_ID, root };
  }

  /**
   * Copies the sources one after another, each authorized just before its copy. A refusal ends the
   * loop, and the sources before it have already been copied.
   */
  async #import(target: Place, [sources, directory]: readonly unknown[]): Promise<CopiedEntry[]> {
    if (!isTextList(sources) || sources.length > MAX_SOURCES) throw new Error('Invalid upload sources.');
    // May be empty, which means the top of the checkout.
    const folder = validateBoundedString(directory, 'Destination directory', 0, MAX_PATH);
    const copied: CopiedEntry[] = [];
    for (const source of sources) {
      const path = await this.#parts.authorizePath(source);
      // A selection is relative to a root, so the source's parent serves as one: '/x/art' becomes
      // the root '/x' with the selection ['art'].
      const parent = { vantleId: LOCAL_VANTLE_ID, root: dirname(path) };
      copied.push(
        ...(await this.#parts.transfers.copySelection(parent, target, [basename(path)], folder)).map(entryOf),
      );
    }
    return copied;
  }

  async #paste(args: readonly unknown[]): Promise<CopiedEntry> {
    // The order is fixed by what pages send; both scopes come before both threads.
    const [fromProject, fromPath, toProject, toDirectory, mode, fromScope, toScope, fromThread, toThread] = args;
    const sourceId = validateEntityId(fromProject, 'Source project');
    const targetId = validateEntityId(toProject, 'Destination project');
    if (mode !== 'copy' && mode !== 'move') throw new Error('Invalid copy mode.');
    // At least one character, so the top of a source can't be pasted as a whole, whereas the
    // destination may be the top.
    const path = validateBoundedString(fromPath, 'Source path', 1, MAX_PATH);
    const directory = validateBoundedString(toDirectory, 'Destination directory', 0, MAX_PATH);
    const source = await this.#sideOf(sourceId, fromScope, fromThread);
    const target = await this.#sideOf(targetId, toScope, toThread);
    const [copied] = await this.#parts.transfers.copySelection(source, target, [path], directory);
    // Stops a move before its second half, so the source stays if nothing arrived.
    if (!copied) throw new Error('No file was copied.');
    if (mode === 'move') {
      const { projectFiles, moveToTrash } = this.#parts;
      // The original goes only after the copy is done. In a checkout it is deleted through the
      // service, and on this computer it goes to the trash.
      if ('threadId' in source) await this.#atCheckout(source, 'projectFiles:delete', [path]);
      else await moveToTrash(await projectFiles.resolveForTrash(sourceId, path, textOf(fromScope), textOf(fromThread)));
    }
    return entryOf(copied);
  }

  /** Byte by byte, as the file need not be text. */
  async #saveAs({ vantleId, root }: Place, value: unknown): Promise<string | null> {
    const path = validateBoundedString(value, 'File path', 1, MAX_PATH);
    // Paths in a checkout use forward slashes whatever platform this computer runs, hence the
    // posix variant.
    const name = posix.basename(path);
    const destination = await this.#parts.chooseDestination(name);
    if (destination === null) return null;
    // The download writes to the temporary path that writeWhole hands it, not to the destination
    // itself.
    await this.#parts.whileCopying(name, () =>
      writeWhole(destination, (temporary) => this.#download(vantleId, root, path, temporary)),
    );
    return destination;
  }

  async #download(vantleId: string, root: string, path: string, destination: string): Promise<void> {
    // The flag 'wx' makes opening fail if the path already exists, and 'await using' closes the
    // file also when a read throws.
    await using file = await open(destination, 'wx');
    // The size is unknown before the first answer, so 1 merely lets the loop begin. An empty file
    // then reports 0, which ends the loop and leaves an empty copy.
    for (let offset = 0, size = 1; offset < size;) {
      const piece = await this.#parts.service.workspace(vantleId, { operation: 'read', root, path, offset });
      const bytes = Buffer.from(piece.data, 'base64');
      // Taken from each answer, so a file that grows during the copy is followed to its new end.
      ({ size } = piece);
      // An empty piece before the end would leave the offset where it is and repeat the same read
      // forever.
      if (bytes.length === 0 && offset < size) throw new Error('The file changed while it was being copied.');
      // On an open handle this continues at the current position, so the pieces line up one behind
      // the other.
      await file.writeFile(bytes);
      offset += bytes.length;
    }
  }

  async #preview(
    { vantleId, root }: Place,
    value: unknown,
  ): Promise<{ url: string; directory: string; entryFile: string | null }> {
    const { service, previews } = this.#parts;
    // A missing or empty path stands for the checkout itself.
    const path = textOf(value) ?? '';
    const { file } = await service.workspace(vantleId, { operation: 'stat', root, path });
    if (file.kind === 'symlink') throw new Error('Choose a file or directory inside the Vantle checkout.');
    const entryFile = file.kind === 'file' ? posix.basename(file.path) : null;
    // The directory of 'art/a.png' is 'art'. For 'a.png' posix.dirname gives '.', which is turned
    // into the empty string that means the top.
    const directory = entryFile === null ? file.path : posix.dirname(file.path).replace(/^\.$/, '');
    const url = await previews.open(vantleId, directory === '' ? root : `${root}/${directory}`);
    // A name such as 'a#b.html' has to be encoded, or the browser would cut it at the '#'. For a
    // directory nothing is appended, and the URL stays as opened.
    return { url: url + encodeURIComponent(entryFile ?? ''), directory, entryFile };
  }

  /** The project's checkouts on the same Vantle. */
  async #peersOf({ projectId, threadId, vantleId }: Place): Promise<SyncPeersInput> {
    const { threads, scopeNames } = this.#parts;
    const [names, asking, all] = await Promise.all([
      scopeNames(projectId),
      threads.getThread(projectId, threadId),
      threads.listThreads(projectId, { limit: MAX_THREADS }),
    ]);
    // Keyed by scope, so threads that share one yield a single checkout, and the last of them
    // listed sets its name and root.
    const checkouts = new Map<string, SyncPeersInput['checkouts'][number]>();
    for (const { settings, scopeBucketId, title } of all) {
      // Without a path the thread has no bound checkout yet, so there is nothing to sync with.
      if (settings?.vantleId !== vantleId || !settings.vantlePath) continue;
      // An empty id falls back to the default scope too, which '??' would not do.
      const id = scopeBucketId || DEFAULT_SCOPE_BUCKET_ID;
      const name = names.get(id) ?? (id === DEFAULT_SCOPE_BUCKET_ID ? 'Project root' : title);
      checkouts.set(id, { id, name, root: settings.vantlePath });
    }
    return { currentScope: asking?.scopeBucketId || DEFAULT_SCOPE_BUCKET_ID, checkouts: [...checkouts.values()] };
  }

  /** The thread's row would go on to show the branch that its checkout has left. */
  async #noteBranch({ projectId, threadId, vantleId, root }: Place): Promise<void> {
    const { threads, service } = this.#parts;
    const branch = await checkoutBranch(service, vantleId, root);
    const thread = await threads.getThread(projectId, threadId);
    // Skips the write when no branch could be told, the thread has gone meanwhile, or the branch
    // is the stored one already.
    if (branch !== undefined && thread && thread.branch !== branch)
      await threads.setBranch(projectId, threadId, branch);
  }
}

/**
 * Whatever is not a directory is reported as a file, symlinks included, since a copied entry knows
 * just two kinds.
 */
function entryOf({ path, kind }: WorkspaceFileInfo): CopiedEntry {
  return { name: posix.basename(path), path, kind: kind === 'directory' ? 'directory' : 'file' };
}

/**
 * Treats an empty string like a missing value, so that callers can chain a fallback with '??'.
 */
function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/**
 * An empty list passes, and an import of it copies nothing and answers with an empty list.
 */
function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((each) => typeof each === 'string');
}
