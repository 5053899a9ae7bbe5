/*
 * Copies files and folders between two machines by reading a piece on one and writing it on the
 * other. There are two ways in: copySelection() builds chosen entries under a temporary name and
 * then gives them a free one, while review() lists a whole folder and execute() later copies it
 * into a new one. Requests go through workspace(), which runs them here or hands them to the other
 * machine. #exclusively() lets one copy run at a time. A record is written before the copying and
 * taken away after it, so that tidy() or the next start can find leftovers.
 */
import { randomUUID } from 'node:crypto';
import { isAbsolute, parse, posix } from 'node:path';
import { errorText } from '../../../lib/error-text.ts';
import { systemFailuresInWords } from '../../../lib/failure-words.ts';
import type {
  WorkspaceFileInfo,
  WorkspaceOperations,
  WorkspaceRequest,
} from '../../../lib/vantles/service-protocol.ts';
import { BuildOutput, hasMakersMark } from '../../git/build-output.ts';
import type { JsonStoreStorage } from '../../storage/json-store.ts';
import type { TransferReview, TransferReviewInput } from '../../../lib/types/vantle.ts';
import { LOCAL_VANTLE_ID } from '../../../lib/vantles/vantle.ts';
import { WorkspaceService } from '../service/workspace/workspace-operations.ts';
import { isMissingThere } from './files-there.ts';
import { readWorkspaceAnswer } from './service-answers.ts';
import { UnfinishedCopies } from './unfinished-copies.ts';
import type { VantleService } from './vantle-service.ts';

const MAX_ENTRIES = 20_000;
const MAX_BYTES = 20 * 1024 ** 3;
const MAX_SELECTION = 256;
const MAX_REVIEWS = 8;
const REVIEW_MS = 600_000;
/** What the app keeps in a project only for a while. */
const SCRATCH = '.tdl/tmp';

/** A folder of this computer or of a Vantle. */
export interface TransferRoot {
  vantleId: string;
  /** An absolute path there. */
  root: string;
}

interface PendingReview {
  review: TransferReview;
  /** By path. */
  entries: ReadonlyMap<string, WorkspaceFileInfo>;
}

type StaysBehind = Pick<TransferReview, 'madeAnew' | 'outerLinks'>;

/**
 * Running sums for a whole selection, so that the limits hold for the chosen entries together and
 * not for each one.
 */
interface Budget {
  entries: number;
  bytes: number;
}

/** Copies files between any two machines, in pieces that pass through the app. */
export class VantleTransfers {
  readonly #service: Pick<VantleService, 'workspace'>;
  readonly #local = new WorkspaceService();
  readonly #reviews = new Map<string, PendingReview>();
  /** What is copied now. */
  #current: string | undefined;
  readonly #unfinished: UnfinishedCopies;
  /** The name under which an entry is copied now. */
  #staged: string | undefined;
  #appEnds = false;

  constructor(service: Pick<VantleService, 'workspace'>, storage: JsonStoreStorage) {
    this.#service = service;
    this.#unfinished = new UnfinishedCopies(storage);
  }

  /** What would be cut off in the middle, should the app end. */
  tasks(): string[] {
    return this.#current === undefined ? [] : [`Copy ${this.#current}`];
  }

  /** A copy that this breaks off fails where nobody hears of it any more: the next start tells. */
  appEnds(): void {
    this.#appEnds = true;
  }

  /** Does something in a folder of any machine. */
  async workspace<O extends keyof WorkspaceOperations>(
    vantleId: string,
    input: WorkspaceRequest & { operation: O },
  ): Promise<WorkspaceOperations[O]['answer']> {
    if (vantleId !== LOCAL_VANTLE_ID) return this.#service.workspace(vantleId, input);
    const { root } = input;
    if (!isAbsolute(root) || root === parse(root).root || /[\0\r\n]/.test(root))
      throw new Error('Use an absolute workspace directory.');
    if (input.operation !== 'reserve' && !('path' in input))
      throw new Error('This operation requires a remote Vantle.');
    return readWorkspaceAnswer(input.operation, await this.#local.run(input));
  }

  /** Copies entries into a folder of the target, under names that are free there. */
  async copySelection(
    source: TransferRoot,
    target: TransferRoot,
    paths: readonly string[],
    directory: string,
  ): Promise<WorkspaceFileInfo[]> {
    if (paths.length === 0 || paths.length > MAX_SELECTION)
      throw new Error(`Choose between 1 and ${MAX_SELECTION} entries to copy.`);
    return this.#exclusively(paths[0] ?? '', 'Another file transfer is already running.', async () => {
      const budget = { entries: 0, bytes: 0 };
      const copied: WorkspaceFileInfo[] = [];
      // One entry after the other: when the third fails, the first two stay in place, and the call
      // rejects without naming them.
      for (const path of paths) {
        requireOutside(source, path, target, directory);
        // Asked anew for each entry, after the one before it has landed. Two chosen files `a/x`
        // and `b/x` thus become `x` and `x (2)`.
        const destination = await this.#availableName(target, path, directory);
        await this.#copyWhole(source, path, target, destination, budget);
        copied.push(await this.#stat(target, destination));
      }
      return copied;
    });
  }

  /** Lists all that a transfer of the whole source would copy, into a folder that must be new. */
  async review(input: TransferReviewInput): Promise<TransferReview> {
    const source = { vantleId: input.sourceVantleId, root: input.sourceRoot };
    const target = { vantleId: input.targetVantleId, root: input.targetRoot };
    // The relative path is empty for `/a` and `/a/` alike. A target inside the source passes.
    if (source.vantleId === target.vantleId && posix.relative(source.root, target.root) === '')
      throw new Error('Choose a different destination.');
    // With eight waiting, all are dropped, and execute() then refuses their ids as expired.
    if (this.#reviews.size >= MAX_REVIEWS) this.#reviews.clear();
    const stays: StaysBehind = { madeAnew: [], outerLinks: [] };
    const entries = await Array.fromAsync(this.#entriesOf(source, stays));
    if (await this.#exists(target, ''))
      throw new Error('The destination already exists. Choose a new directory to preserve its files.');
    const review = {
      ...input,
      ...stays,
      id: randomUUID(),
      files: entries.filter(({ kind }) => kind !== 'directory').length,
      bytes: bytesOf(entries),
      expiresAt: Date.now() + REVIEW_MS,
    };
    this.#reviews.set(review.id, { review, entries: new Map(entries.map((entry) => [entry.path, entry])) });
    return review;
  }

  /** Each review is carried out once, whether it succeeds or not. */
  async execute(id: string): Promise<TransferReview> {
    const pending = this.#reviews.get(id);
    if (!pending || pending.review.expiresAt < Date.now()) throw new Error('Transfer review expired. Review it again.');
    return this.#exclusively(pending.review.sourceRoot, 'A transfer is already running.', async () => {
      // Deleted only once this copy has its turn: a refusal because another one runs leaves the
      // review usable.
      this.#reviews.delete(id);
      const { review, entries } = pending;
      const source = { vantleId: review.sourceVantleId, root: review.sourceRoot };
      const target = { vantleId: review.targetVantleId, root: review.targetRoot };
      // Looked at anew: what was made since the review belongs to the folder, too. The copy may lie in there, and does not.
      const present = await Array.fromAsync(this.#entriesOf(source));
      // Comes before the record and outside the try: if this fails, nothing is recorded, and
      // nobody is told to delete the folder.
      await this.workspace(target.vantleId, { operation: 'reserve', root: target.root });
      // An empty path stands for the whole root, which tidy() leaves alone.
      const copy = { ...target, path: '' };
      await this.#unfinished.begin(copy);
      try {
        for (const entry of present) {
          const reviewed = entries.get(entry.path);
          if (entry.kind === 'file' && reviewed && !isUnchanged(reviewed, entry))
            throw new Error(`Source changed since review: ${entry.path}. Destination contains a partial transfer.`);
          await this.#transferEntry(source, target, entry);
        }
      } catch (error) {
        // While the app runs, the error tells the user what to delete, and the record is not
        // needed. When the app ends, the record is what remains to tell of the part.
        if (!this.#appEnds) await this.#unfinished.end(copy);
        // It would pass for the whole folder, and stands in the way of the next try.
        throw new Error(
          `${systemFailuresInWords(errorText(error))} Delete ${target.root}, which holds only a part, or choose another folder.`,
          { cause: error },
        );
      }
      await this.#unfinished.end(copy);
      return review;
    });
  }

  /**
   * Refuses a second copy instead of making it wait. Nothing is awaited between the check and the
   * assignment, so two calls cannot both pass.
   */
  async #exclusively<T>(source: string, refusal: string, work: () => Promise<T>): Promise<T> {
    if (this.#current !== undefined) throw new Error(refusal);
    // `/home/src/` gives `src`: empty parts are skipped, and both kinds of slash divide.
    this.#current = source.split(/[\\/]/).findLast(Boolean) ?? source;
    try {
      return await work();
    } finally {
      this.#current = undefined;
    }
  }

  /** A part of it would pass for the whole, and a lost connection leaves nobody to take it away. */
  async #copyWhole(
    source: TransferRoot,
    path: string,
    target: TransferRoot,
    destination: string,
    budget: Budget,
  ): Promise<void> {
    // Lies beside the destination, for example as `src (2).ID.next`, so the final name appears
    // only with the last step.
    const staged = `${destination}.${randomUUID()}.next`;
    const { vantleId, root } = target;
    const copy = { vantleId, root, path: staged };
    // Set before the record exists, so that a tidy() called in between does not remove the copy
    // that is being made.
    this.#staged = staged;
    await this.#unfinished.begin(copy);
    try {
      const kind = await this.#copyEntry(source, path, target, staged, budget);
      // Neither takes the place of what was put there meanwhile.
      if (kind === 'file')
        await this.workspace(vantleId, { operation: 'publishFile', root, path: destination, staged });
      else await this.workspace(vantleId, { operation: 'move', root, path: staged, to: destination });
    } catch (error) {
      // Must be cleared first, or tidy() would pass over the very copy that failed.
      this.#staged = undefined;
      // A removal that fails here does not hide the first error, and the record stays for a later
      // try.
      await this.tidy(vantleId);
      throw error;
    }
    await this.#unfinished.end(copy);
  }

  /** Takes away what failed copies left on a machine, which may be out of reach when they fail. */
  async tidy(vantleId: string): Promise<void> {
    for (const copy of await this.#unfinished.list()) {
      const { root, path } = copy;
      // An empty path is the folder of a reviewed copy, whose removal is left to the user.
      if (copy.vantleId !== vantleId || path === '' || path === this.#staged) continue;
      try {
        await this.workspace(vantleId, { operation: 'remove', root, path });
      } catch (error) {
        // What is already missing counts as removed; after another failure the record stays.
        if (!isMissingThere(error)) continue;
      }
      await this.#unfinished.end(copy);
    }
  }

  /**
   * Works through a folder by calling itself with the same budget. The answer tells #copyWhole()
   * how to put the result in place.
   */
  async #copyEntry(
    source: TransferRoot,
    path: string,
    target: TransferRoot,
    destination: string,
    budget: Budget,
  ): Promise<'file' | 'directory'> {
    // Counted before anything is asked of the source: entry 20,000 still passes, and entry 20,001
    // ends the copy.
    budget.entries += 1;
    if (budget.entries > MAX_ENTRIES) throw new Error('The copy exceeds 20,000 entries.');
    const entry = await this.#stat(source, path);
    if (entry.kind === 'symlink') throw new Error('Copying symbolic links is not supported in the file tree.');
    if (entry.kind === 'directory') {
      const { vantleId, root } = target;
      await this.workspace(vantleId, { operation: 'mkdir', root, path: destination, exclusive: true });
      for await (const child of this.#children(source, path))
        await this.#copyEntry(source, child.path, target, `${destination}/${posix.basename(child.path)}`, budget);
      return 'directory';
    }
    budget.bytes += entry.size;
    if (budget.bytes > MAX_BYTES) throw new Error('The copy exceeds 20 GiB.');
    if ((await this.#copyBytes(source, entry, target, destination)) !== 'same')
      throw new Error('A source file changed while being copied. Retry the copy.');
    return 'file';
  }

  /**
   * Relies on the order of #entriesOf(), which names a folder before its contents. A link is made
   * anew with the same target, not followed.
   */
  async #transferEntry(source: TransferRoot, target: TransferRoot, entry: WorkspaceFileInfo): Promise<void> {
    const { path, kind, target: link = '' } = entry;
    const { vantleId, root } = target;
    if (kind === 'directory') await this.workspace(vantleId, { operation: 'mkdir', root, path });
    else if (kind === 'symlink') await this.workspace(vantleId, { operation: 'symlink', root, path, target: link });
    else {
      const became = await this.#copyBytes(source, entry, target, path);
      if (became === 'resized') throw new Error(`Source changed during transfer: ${path}.`);
      if (became === 'changed')
        throw new Error(`Source changed during transfer: ${path}. Destination contains a partial transfer.`);
    }
  }

  /** Answers what became of the source meanwhile. */
  async #copyBytes(
    source: TransferRoot,
    { path, size, modifiedAt, mode }: WorkspaceFileInfo,
    target: TransferRoot,
    destination: string,
  ): Promise<'same' | 'resized' | 'changed'> {
    const { vantleId, root } = target;
    // A file that nobody may write would take no second piece.
    const whileWriting = mode | 0o200;
    // With pieces of 65,536 bytes, for example, a file of 140,000 would be written at 0, 65,536
    // and 131,072, the last piece being 8,928 long.
    let offset = 0;
    let length: number;
    do {
      const chunk = await this.workspace(source.vantleId, { operation: 'read', root: source.root, path, offset });
      // A source that grows or shrinks is noticed at the next piece, before that piece is written.
      if (chunk.size !== size) return 'resized';
      length = Buffer.byteLength(chunk.data, 'base64');
      // An empty file yields no bytes but must still be created, hence one write at offset 0. Only
      // this first write is exclusive, as the later ones go on with the same file.
      if (length > 0 || offset === 0)
        await this.workspace(vantleId, {
          operation: 'write',
          root,
          path: destination,
          offset,
          data: chunk.data,
          mode: whileWriting,
          ...(offset === 0 && { exclusive: true }),
        });
      offset += length;
    } while (length > 0 && offset < size);
    // 0o555 was written as 0o755 and gets its own mode now; 0o644 has the write bit already and
    // needs no further request.
    if (whileWriting !== mode)
      await this.workspace(vantleId, { operation: 'replace', root, path: destination, staged: destination, mode });
    // An edit that keeps the size shows in the time. If the reads ended early, the offset falls
    // short, and the source is not looked at again.
    const isWhole = offset === size && isUnchanged({ size, modifiedAt }, await this.#stat(source, path));
    return isWhole ? 'same' : 'changed';
  }

  /** All that a copy of the whole folder holds, folders before what lies in them. */
  async *#entriesOf(source: TransferRoot, stays?: StaysBehind): AsyncGenerator<WorkspaceFileInfo> {
    const output = new BuildOutput(source.root, { list: () => [], read: () => undefined });
    let entries = 0;
    let bytes = 0;
    const folders = [await this.#stat(source, '')];
    // The list grows while the loop runs, which goes level by level: `src`, `src/large`,
    // `src/deep`, `src/deep/empty`.
    for (const folder of folders) {
      // Collected before the folder is yielded, because the names in it can decide that it stays
      // behind.
      const children: WorkspaceFileInfo[] = [];
      for await (const child of this.#children(source, folder.path)) {
        if (child.path === SCRATCH) continue;
        if (entries + children.length >= MAX_ENTRIES)
          throw new Error('Transfer exceeds 20,000 entries. Choose a smaller directory.');
        children.push(child);
      }
      const names = children.map(({ path }) => posix.basename(path));
      output.noteNames(folder.path, names);
      // The root itself is not yielded, as execute() has it made by `reserve`.
      if (folder.path !== '') {
        const isMade = output.isMadeByName(folder.path) || hasMakersMark(names);
        // Git is asked only about folders that look made, which spares a request for the rest.
        if (isMade && !(await this.#isVersioned(source, folder.path))) {
          // Its subfolders never reach the list, so the whole tree below it stays behind.
          stays?.madeAnew.push(folder.path);
          continue;
        }
        yield folder;
      }
      for (const child of children) {
        if (child.kind === 'symlink' && leavesRoot(child)) {
          stays?.outerLinks.push(child.path);
          continue;
        }
        entries += 1;
        if (child.kind === 'directory') {
          folders.push(child);
          continue;
        }
        if (child.kind === 'file') bytes += child.size;
        if (bytes > MAX_BYTES) throw new Error('Transfer exceeds 20 GiB. Choose a smaller directory.');
        yield child;
      }
    }
  }

  /** The next commit in the copy would delete what git knows and finds missing. */
  async #isVersioned({ vantleId, root }: TransferRoot, path: string): Promise<boolean> {
    return (await this.workspace(vantleId, { operation: 'git', action: 'versioned', root, path })).text !== '';
  }

  /**
   * Asks page by page, handing back the mark `after` until an answer carries none. A caller that
   * stops early asks for no further page.
   */
  async *#children({ vantleId, root }: TransferRoot, path: string): AsyncGenerator<WorkspaceFileInfo> {
    let after: string | undefined;
    do {
      const page = await this.workspace(vantleId, {
        operation: 'list',
        root,
        path,
        ...(after !== undefined && { after }),
      });
      yield* page.files;
      after = page.after;
    } while (after !== undefined);
  }

  /** The entry's own name, or with a number behind it. */
  async #availableName(target: TransferRoot, path: string, directory: string): Promise<string> {
    const name = path.split('/').at(-1) ?? '';
    if (name === '' || name === '.' || name === '..') throw new Error('Invalid copy source.');
    // The first try has no number: `a.txt`, then `a.txt (2)`, then `a.txt (3)`. The number goes
    // behind the extension.
    for (let number = 1; ; number += 1) {
      const destination = posix.join(directory, number === 1 ? name : `${name} (${number})`);
      if (!(await this.#exists(target, destination))) return destination;
    }
  }

  /**
   * Only an error that says the entry is missing means no. Others are passed on, or a lost
   * connection would make a taken name look free.
   */
  async #exists(target: TransferRoot, path: string): Promise<boolean> {
    try {
      await this.#stat(target, path);
      return true;
    } catch (error) {
      if (isMissingThere(error)) return false;
      throw error;
    }
  }

  async #stat({ vantleId, root }: TransferRoot, path: string): Promise<WorkspaceFileInfo> {
    return (await this.workspace(vantleId, { operation: 'stat', root, path })).file;
  }
}

/** A folder that is copied into itself would find its own copy there, and copy that as well. */
function requireOutside(source: TransferRoot, path: string, target: TransferRoot, directory: string): void {
  if (source.vantleId !== target.vantleId) return;
  // For the source `/a/src`, the target `/a/src/deep` gives `deep` and is refused, as is `/a/src`
  // itself with an empty way; `/a` gives `..` and passes. Because of the slash in the check, a
  // folder named `..x` within the source counts as inside.
  const way = posix.relative(posix.join(source.root, path), posix.join(target.root, directory));
  if (way !== '..' && !way.startsWith('../')) throw new Error('A folder cannot be copied into itself.');
}

function leavesRoot({ path, target = '' }: WorkspaceFileInfo): boolean {
  // Followed from the link's own folder: `web/link` to `../src` ends at `src` and stays inside,
  // while `out` to `../secret` leaves. An absolute target counts as leaving even when it points
  // into the source.
  const end = posix.join(posix.dirname(path), target);
  return target === '' || isAbsolute(target) || end === '..' || end.startsWith('../');
}

function isUnchanged(
  before: Pick<WorkspaceFileInfo, 'size' | 'modifiedAt'>,
  now: Pick<WorkspaceFileInfo, 'size' | 'modifiedAt'>,
): boolean {
  return before.size === now.size && before.modifiedAt === now.modifiedAt;
}

function bytesOf(entries: readonly WorkspaceFileInfo[]): number {
  return entries.reduce((sum, { kind, size }) => (kind === 'file' ? sum + size : sum), 0);
}
