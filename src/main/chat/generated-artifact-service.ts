/*
 * Turns the pictures that assistant messages name or embed into file parts with local `file:`
 * addresses, and copies those that lie outside the thread's own folders. `synchronize` is the main
 * path: it works out the folders, rechecks the picture parts already there, adds the pictures that
 * the answers name, and last gives the newest answer what a scan of the artifact folder finds.
 * `materialize` serves these steps and decides between using a file in place and copying it. The
 * set `known` runs through them in that order and keeps a path from being added again unless it
 * was redrawn. `artifactsFor` reads the finished parts back as a list. The work folder's name and
 * the settling time live in storage, so they outlast the process.
 */
import { createHash } from 'node:crypto';
import { opendir, readFile, stat } from 'node:fs/promises';
import { basename, extname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { pathToFileURL } from 'node:url';
import { mimeTypeForPath } from '../../lib/formats/mime-types.ts';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { featureSlugFromTitle, freeSlug, slugOf } from '../../lib/slug.ts';
import type { AgentMessage, AgentPart, FilePart } from '../../lib/types/agent-message.ts';
import type { GeneratedArtifact } from '../../lib/types/generated-artifact.ts';
import { GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isFile } from '../base/stored-files.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { isInside } from '../base/contained-path.ts';
import { replaceFile } from '../base/replace-file.ts';
import { candidatesFromMessage, dataImage, IMAGE_EXTENSIONS, isImagePart, pathOfSource } from './image-references.ts';
import type { ImageCandidate } from './image-references.ts';
import { threadWorkspaceDirectory } from '../threads/thread-workspaces.ts';
import { collectSuppliedPaths } from './user-supplied-paths.ts';
import { makeScratchFolder } from '../base/scratch-folder.ts';

/** File systems take their times from a clock that ticks only so often. */
const FILE_CLOCK_LAG_MS = 20;
/**
 * The root has depth 0, so files are found up to four folders below it.
 */
const MAX_SCAN_DEPTH = 4;
/**
 * Checked before each entry, ahead of any sorting. A subfolder can push the list past it, which
 * the final `slice` trims.
 */
const MAX_SCAN_FILES = 200;
/**
 * Matched by exact name at every depth, not just at the root.
 */
const SKIPPED_DIRECTORIES = new Set(['node_modules', '.git', 'tmp']);
/** A larger one could not be shown. */
const MAX_IMAGE_BYTES = 32 * 1024 * 1024;
/**
 * A copy's name ends in 12 hex digits and an extension, so its hash falls within this tail. Other
 * paths may share a tail, which `imagePart` settles by counting.
 */
const ID_TAIL = 24;

/**
 * The folders and limits of one thread. For a chat the first three paths are one and the same
 * folder; for a project `artifactRoot` lies below `projectPath`.
 */
export interface ArtifactContext {
  scope: 'chat' | 'project';
  projectPath: string;
  /** Where relative paths begin. */
  sourceRoot: string;
  /**
   * New copies are written here, and this is the folder that is scanned.
   */
  artifactRoot: string;
  /**
   * Pictures here are used in place, but nothing new is written to them and they are not scanned.
   * Empty for a project.
   */
  legacyArtifactRoots: string[];
  /** The user has not opened the file system to the chat, so it gets no files from elsewhere through a picture's name either. */
  isConfined: boolean;
}

export interface MaterializedImage {
  /** Also what makes two pictures the same. */
  path: string;
  url: string;
  mime: string;
  filename: string;
}

/**
 * Bounds the folder scan alone; pictures that an answer names are added whatever their age in
 * relation to it.
 */
export interface SynchronizeOptions {
  /** For the newest messages alone: older pictures belong to answers that are not among them. */
  since?: number;
}

type ArtifactStorage = Pick<StorageEngine, 'resolve' | 'readRaw' | 'writeRaw' | 'listDirectories'>;

/** Brings the pictures that agents make into the conversation, and keeps them where the app can show them. */
export class GeneratedArtifactService {
  readonly #storage: ArtifactStorage;
  /**
   * Keyed by project. Choosing a name reads the names of all its threads and then writes one, so
   * two threads doing this at once could take the same name.
   */
  readonly #naming = new KeyedQueue();

  constructor(storage: ArtifactStorage) {
    this.#storage = storage;
  }

  /**
   * Asking for a project's context may write: the first call for a thread stores the name of its
   * work folder.
   */
  async #contextFor(thread: Thread, projectPath: string): Promise<ArtifactContext> {
    const isChat = thread.projectId === INBOX_PROJECT_ID || thread.projectId === GLOBAL_BROWSER_PROJECT_ID;
    const workspace = isChat ? threadWorkspaceDirectory(thread) : undefined;
    // A chat without a workspace directory is treated like a project too.
    if (workspace === undefined) {
      const artifactRoot = join(projectPath, await this.projectArtifactDirectory(thread));
      return {
        scope: 'project',
        projectPath,
        sourceRoot: projectPath,
        artifactRoot,
        legacyArtifactRoots: [],
        isConfined: false,
      };
    }
    const root = this.#storage.resolve(workspace);
    const legacyArtifactRoots = ['chats-artifacts', 'chat-artifacts'].map((folder) =>
      this.#storage.resolve(`${folder}/${thread.id}`),
    );
    // Without settings, or without a `fileSystemMode` in them, a chat is confined.
    return {
      scope: 'chat',
      projectPath: root,
      sourceRoot: root,
      artifactRoot: root,
      legacyArtifactRoots,
      isConfined: !thread.settings?.fileSystemMode,
    };
  }

  /**
   * Relative to the project. It keeps its name when the thread gets another title: the pictures in it belong to stored answers.
   * Many titles have the same letters for a name, or none.
   */
  projectArtifactDirectory({ projectId, id, title }: Pick<Thread, 'projectId' | 'id' | 'title'>): Promise<string> {
    const threads = `projects/${projectId}/threads`;
    // A missing, empty or blank file counts as no name, so the thread is given one.
    const nameOf = async (thread: string) =>
      (await this.#storage.readRaw(`${threads}/${thread}/work-folder`))?.trim() || undefined;
    return this.#naming.run(projectId, async () => {
      let name = await nameOf(id);
      if (!name) {
        // Threads without a name put `undefined` into the set, which matches no slug.
        const names = new Set(await Promise.all((await this.#storage.listDirectories(threads)).map(nameOf)));
        name = freeSlug(featureSlugFromTitle(title), (slug) => names.has(slug));
        await this.#storage.writeRaw(`${threads}/${id}/work-folder`, name);
      }
      return `.tdl/work/${featureSlugFromTitle(name)}`;
    });
  }

  /** A picture that lies in the thread's folder by now is given to no further answer: its own may have been deleted. */
  async settlePictures(thread: Pick<Thread, 'projectId' | 'id'>): Promise<void> {
    // Milliseconds as decimal text, which `synchronize` turns back with `Number` and compares with
    // file times.
    await this.#storage.writeRaw(settledAtOf(thread), String(Date.now()));
  }

  /** The answers with their pictures. The given messages stay as they are. */
  async synchronize(
    thread: Thread,
    projectPath: string,
    messages: readonly AgentMessage[],
    { since }: SynchronizeOptions = {},
  ): Promise<{ messages: AgentMessage[]; changed: boolean }> {
    // Each copy has its own `parts` array, which may be replaced or pushed to, but the part
    // objects are shared with the given messages. The comparison at the end relies on that.
    const copies = messages.map((message) => ({ ...message, parts: [...message.parts] }));
    // Inline artifacts get no pictures here, yet they stay in `copies` and so in the order of
    // turns.
    const answers = copies.filter(({ role, inlineArtifact }) => role === 'assistant' && !inlineArtifact);
    const last = answers.at(-1);
    // Returns before the context is made, so a thread without answers gets no work folder name.
    if (!last) return { messages: [...messages], changed: false };
    const context = await this.#contextFor(thread, projectPath);
    const admit = admission(context, copies);
    const known = new Set<string>();
    const candidates = new Map(answers.map((answer) => [answer, candidatesFromMessage(answer)]));

    // All answers are refreshed before anything is added. Otherwise an early answer that names a
    // picture would get it a second time, though a later one shows it already.
    for (const answer of answers)
      answer.parts = await this.#refreshParts(answer, candidates.get(answer) ?? [], context, known);
    // Admission comes before `materialize`, so a refused picture is never copied into the
    // conversation's folder.
    const add = async (answer: AgentMessage, candidate: ImageCandidate): Promise<void> => {
      const image = (await admit(candidate, answer)) ? await this.materialize(candidate, context, answer) : null;
      if (!image || (known.has(image.path) && !(await isDrawnAnew(image, answer, copies)))) return;
      known.add(image.path);
      answer.parts.push(imagePart(answer, image));
    };
    // One after the other, because each `add` reads what the last one wrote to `known` and
    // `parts`. Side by side, two could add the same picture.
    for (const answer of answers) {
      for (const candidate of candidates.get(answer) ?? []) await add(answer, candidate);
    }
    // A `since` of 0 is kept. Where no settling time is stored, 0 lets every scanned picture
    // through.
    const from = since ?? Number((await this.#storage.readRaw(settledAtOf(thread))) ?? 0);
    // No answer names these files, so they go to the newest one. With a settling time of 5000, a
    // file of 5000 is added and one of 4999 is not.
    for (const { path, modifiedAt } of await this.#scanImages(context.artifactRoot)) {
      if (!known.has(path) && modifiedAt >= from) await add(last, { source: path });
    }
    // Whoever stores them tells by this what is new: the rest may have been changed or deleted since it was read.
    const shown = copies.map((copy, index) => {
      const message = messages[index];
      // An untouched part is the same object as before and a moved one is a new object, so equal
      // length and identity prove that nothing changed. The given message is then returned itself,
      // and `changed` follows from that.
      const isSame =
        message?.parts.length === copy.parts.length && copy.parts.every((part, at) => part === message.parts[at]);
      return isSame ? message : copy;
    });
    return { messages: shown, changed: shown.some((message, index) => message !== messages[index]) };
  }

  /** Newest first. */
  async artifactsFor(
    thread: Thread,
    projectPath: string,
    messages: readonly AgentMessage[],
  ): Promise<GeneratedArtifact[]> {
    const { scope, projectPath: root } = await this.#contextFor(thread, projectPath);
    const artifacts = messages
      .filter(({ role }) => role === 'assistant')
      .flatMap((message) =>
        message.parts.filter(isImagePart).flatMap((part): GeneratedArtifact[] => {
          // Embedded pictures and addresses of other schemes have no path, and a relative path
          // can't be made a `file:` address without knowing its root. All of these are left out.
          const path = pathOfSource(part.url);
          if (!path || !isAbsolute(path)) return [];
          return [
            {
              id: `${message.id}:${path}`,
              kind: 'image',
              filename: part.filename ?? basename(path),
              mime: part.mime || imageType(path),
              path,
              url: pathToFileURL(path).href,
              messageId: message.id,
              createdAt: message.createdAt,
              scope,
              ...(isInside(root, path) && { relativePath: relative(root, path) }),
            },
          ];
        }),
      );
    // A `Map` keeps the last value for a key. Reversing first makes the earliest part win when a
    // message shows one path twice.
    const distinct = [...new Map(artifacts.toReversed().map((artifact) => [artifact.id, artifact])).values()];
    return distinct.toSorted(
      (left, right) => right.createdAt - left.createdAt || left.filename.localeCompare(right.filename),
    );
  }

  /** A local file for a picture: the picture itself where the app can show it, else a copy. Null when there is none. */
  async materialize(
    candidate: ImageCandidate,
    context: ArtifactContext,
    message: Pick<AgentMessage, 'id'>,
  ): Promise<MaterializedImage | null> {
    const embedded = dataImage(candidate.source);
    // A stated type counts only if it is an image type; otherwise the data or the file's extension
    // decides.
    const given = candidate.mime?.startsWith('image/') ? candidate.mime : undefined;
    if (embedded) {
      // The bytes are the identity, so one picture embedded twice under the same name shares one
      // copy.
      const digest = createHash('sha256').update(embedded.bytes).digest('hex');
      return this.#copy(candidate, context, message, {
        mime: given ?? embedded.mime,
        identity: `data:${digest}`,
        read: async () => embedded.bytes,
      });
    }
    const source = pathOfSource(candidate.source);
    if (!source) return null;
    // An absolute source stays as it is; a relative one begins at `sourceRoot`.
    const path = resolve(context.sourceRoot, source);
    const entry = await stat(path).catch(() => undefined);
    // Missing files, folders and files above 33,554,432 bytes give nothing. A file of exactly that
    // size passes.
    if (!entry?.isFile() || entry.size > MAX_IMAGE_BYTES) return null;
    const mime = given ?? imageType(path);
    // In a project the whole project folder counts as a home, so its own pictures are shown where
    // they lie.
    const homes = [
      context.artifactRoot,
      ...context.legacyArtifactRoots,
      ...(context.scope === 'project' ? [context.projectPath] : []),
    ];
    if (homes.some((home) => isInside(home, path))) return imageAt(path, mime, candidate.filename ?? basename(path));
    return this.#copy(candidate, context, message, { mime, identity: path, path, read: () => readFile(path) });
  }

  /** Newest first. */
  async #scanImages(directory: string, depth = 0): Promise<{ path: string; modifiedAt: number }[]> {
    const images: { path: string; modifiedAt: number }[] = [];
    // A folder that does not exist yet, or can't be opened, counts as empty.
    const entries = await opendir(directory).catch(() => []);
    for await (const entry of entries) {
      if (images.length >= MAX_SCAN_FILES) break;
      const path = join(directory, entry.name);
      // A symbolic link is neither a directory nor a file to these checks, so links are not
      // followed and the walk can't run in circles.
      if (entry.isDirectory() && depth < MAX_SCAN_DEPTH && !SKIPPED_DIRECTORIES.has(entry.name))
        images.push(...(await this.#scanImages(path, depth + 1)));
      if (!entry.isFile() || !isImageName(entry.name)) continue;
      // A file deleted between listing and `stat` is left out instead of failing the scan.
      const modifiedAt = await stat(path).then(
        ({ mtimeMs }) => mtimeMs,
        () => undefined,
      );
      if (modifiedAt !== undefined) images.push({ path, modifiedAt });
    }
    // With 199 pictures found and 200 more from a subfolder, the newest 200 of the 399 remain.
    return images.toSorted((left, right) => right.modifiedAt - left.modifiedAt).slice(0, MAX_SCAN_FILES);
  }

  /** What an answer shows already: moved where it can be served, and without what was never made for the reader. */
  async #refreshParts(
    answer: AgentMessage,
    candidates: readonly ImageCandidate[],
    context: ArtifactContext,
    known: Set<string>,
  ): Promise<AgentPart[]> {
    // Absolute paths of what the answer names, so that they can be compared with the paths of its
    // parts.
    const named = new Set(
      candidates.flatMap(({ source }) => {
        const path = pathOfSource(source);
        return path ? resolve(context.sourceRoot, path) : [];
      }),
    );
    const parts: AgentPart[] = [];
    for (const part of answer.parts) {
      if (!isImagePart(part)) {
        parts.push(part);
        continue;
      }
      // A part dropped here does not enter `known`, so it does not block the same path later.
      if (isStaleProjectImage(part, context) || isOrphanedProjectImage(part, context, answer, named)) continue;
      const image = await this.materialize(
        { source: part.url, mime: part.mime, filename: part.filename },
        context,
        answer,
      );
      if (image) known.add(image.path);
      // A part whose picture can't be found stays as it is. A different filename alone is no move,
      // and a moved part keeps its id.
      const isMoved = image !== null && (image.url !== part.url || image.mime !== part.mime);
      parts.push(isMoved ? { ...part, url: image.url, mime: image.mime, filename: image.filename } : part);
    }
    return parts;
  }

  /** One source always has the same copy, which is written once. */
  async #copy(
    { filename, source }: ImageCandidate,
    { artifactRoot }: ArtifactContext,
    message: Pick<AgentMessage, 'id'>,
    { mime, identity, path, read }: { mime: string; identity: string; path?: string; read: () => Promise<Buffer> },
  ): Promise<MaterializedImage | null> {
    // Checked before reading, so a source that is not an image leaves no file behind.
    if (!mime.startsWith('image/')) return null;
    const name = filename ?? (path === undefined ? '' : basename(source));
    // Where the name gives no slug, as for embedded data without a filename, the end of the
    // message id stands in.
    const stem =
      slugOf(name.slice(0, name.length - extname(name).length)) || `generated-${slugOf(message.id).slice(-10)}`;
    // The hash of the identity keeps files of the same name from different folders apart.
    const copy = join(
      artifactRoot,
      `${stem}-${createHash('sha1').update(identity).digest('hex').slice(0, 12)}${extensionFor(mime, path)}`,
    );
    // A copy that exists is used without reading its source again.
    if (!(await isFile(copy))) {
      // The folder has to exist before the write. The mode lets only the file's owner read and
      // write it.
      await makeScratchFolder(artifactRoot);
      await replaceFile(copy, await read(), { mode: 0o600 });
    }
    return imageAt(copy, mime, filename ?? basename(copy));
  }
}

/**
 * Shared by `settlePictures` and `synchronize`, which must use the same key.
 */
const settledAtOf = ({ projectId, id }: Pick<Thread, 'projectId' | 'id'>): string =>
  `projects/${projectId}/threads/${id}/pictures-settled-at`;

/** Whether a picture from elsewhere may come into the conversation's own folder. */
function admission(
  { isConfined, artifactRoot, legacyArtifactRoots, sourceRoot }: ArtifactContext,
  messages: readonly AgentMessage[],
): (candidate: ImageCandidate, answer: AgentMessage) => Promise<boolean> {
  // Collected when first needed, then shared by all later checks of the same `synchronize` call.
  let supplied: Promise<Set<string>> | undefined;
  return async ({ source, madeSince }, answer) => {
    const named = pathOfSource(source);
    // Without a path there is no file to guard; `materialize` takes embedded data and turns other
    // addresses away.
    if (named === undefined) return true;
    const path = resolve(sourceRoot, named);
    // This holds for unconfined threads too: a picture older than the tool call that printed its
    // name was not made by it.
    if (madeSince !== undefined && !(await isWrittenSince(path, madeSince))) return false;
    if (!isConfined) return true;
    if ([artifactRoot, ...legacyArtifactRoots].some((root) => isInside(root, path))) return true;
    supplied ??= collectSuppliedPaths(messages, sourceRoot).then((paths) => new Set(paths));
    if ((await supplied).has(path)) return true;
    // The last resort for a confined chat: the file must have been written since the user message
    // that precedes the answer. Without such a message it is refused.
    const asked = messages.findLast(({ role, createdAt }) => role === 'user' && createdAt <= answer.createdAt);
    return asked !== undefined && (await isWrittenSince(path, asked.createdAt));
  };
}

/**
 * The lag is allowed for: with a time of 1000, a file of 980 counts as written since and one of
 * 979 does not. A missing file never does.
 */
const isWrittenSince = (path: string, time: number): Promise<boolean> =>
  stat(path).then(
    ({ mtimeMs }) => mtimeMs >= time - FILE_CLOCK_LAG_MS,
    () => false,
  );

/** Whether the turn of this answer has written another picture in the place of one that earlier answers show. */
async function isDrawnAnew(
  { path, url }: MaterializedImage,
  answer: AgentMessage,
  messages: readonly AgentMessage[],
): Promise<boolean> {
  const isAsk = ({ role }: AgentMessage) => role === 'user';
  // Found by identity, so `answer` must be an object from `messages` itself.
  const place = messages.indexOf(answer);
  const from = messages.slice(0, place).findLastIndex(isAsk);
  const to = messages.findIndex((message, index) => index > place && isAsk(message));
  const [ask, next] = [messages[from], messages[to]];
  // The messages between two user messages. For user, assistant, assistant, user and the answer at
  // 2, `from` is 0, `to` is 3 and the turn is 1 and 2. In the last turn `to` is -1, `next` is
  // undefined and the turn runs to the end.
  const turn = messages.slice(from + 1, next ? to : undefined);
  if (!ask || turn.some(({ parts }) => parts.some((part) => isImagePart(part) && part.url === url))) return false;
  // With user messages at 1000 and 5000, a file of 3000 belongs to this turn. One of 6000 was
  // written after the next message, so this answer does not get it.
  return (await isWrittenSince(path, ask.createdAt)) && !(next && (await isWrittenSince(path, next.createdAt)));
}

function imagePart(message: AgentMessage, { path, url, mime, filename }: MaterializedImage): FilePart {
  // `isOrphanedProjectImage` recognizes parts added here by this prefix, so the two must agree.
  const id = `${message.id}:generated-image:${path.slice(-ID_TAIL)}`;
  const taken = new Set(message.parts.map((part) => part.id));
  let free = id;
  // The first part with a taken id gets `-2`, the next `-3`.
  for (let count = 2; taken.has(free); count += 1) free = `${id}-${count}`;
  return { id: free, messageID: message.id, type: 'file', mime, url, filename };
}

/** Scratch output that is no longer served. */
function isStaleProjectImage({ url }: FilePart, { scope, projectPath, artifactRoot }: ArtifactContext): boolean {
  const source = pathOfSource(url);
  if (scope !== 'project' || source === undefined) return false;
  const path = resolve(projectPath, source);
  // For a thread whose folder is `.tdl/work/login`, a picture in `.tdl/work/other` is stale and
  // one in `.tdl/work/login` is not.
  return isInside(join(projectPath, '.tdl'), path) && !isInside(artifactRoot, path);
}

/** A file of the project that the answer no longer names. Where the project has moved since, its words name the old place. */
function isOrphanedProjectImage(
  { id, url }: FilePart,
  { scope, projectPath, artifactRoot }: ArtifactContext,
  message: AgentMessage,
  named: ReadonlySet<string>,
): boolean {
  const path = pathOfSource(url);
  // Only parts that `imagePart` made can be orphaned; a part with another kind of id is kept even
  // if no text names it.
  if (
    scope !== 'project' ||
    !id.startsWith(`${message.id}:generated-image:`) ||
    path === undefined ||
    !isAbsolute(path)
  )
    return false;
  if (!isInside(projectPath, path) || isInside(artifactRoot, path)) return false;
  // The leading separator makes whole folder names match: `/img/a.png` fits `/old/app/img/a.png`,
  // but not `/old/myimg/a.png`.
  const place = sep + relative(projectPath, path);
  return !named.values().some((each) => each.endsWith(place));
}

function imageAt(path: string, mime: string, filename: string): MaterializedImage {
  return { path, url: pathToFileURL(path).href, mime, filename };
}

function imageType(path: string): string {
  // Drops parameters such as a charset, so that types can be compared as plain text.
  return mimeTypeForPath(path).split(';', 1)[0] ?? '';
}

function isImageName(name: string): boolean {
  return (IMAGE_EXTENSIONS as readonly string[]).includes(extname(name).slice(1).toLowerCase());
}

function extensionFor(mime: string, path?: string): string {
  // A file keeps its own image extension in lower case. Otherwise the first known extension of the
  // same type is taken, and `png` where none fits.
  if (path !== undefined && isImageName(path)) return extname(path).toLowerCase();
  const extension = IMAGE_EXTENSIONS.find((known) => imageType(`x.${known}`) === mime);
  return `.${extension ?? 'png'}`;
}
