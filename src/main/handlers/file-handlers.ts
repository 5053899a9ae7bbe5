/*
 * Registers the channels through which pages read, write, save and reveal local files, store
 * pasted text and name their blob downloads. The reading channels go through readScoped, which
 * resolves the path with privilegedIpc before the file is touched and turns a failure into null,
 * whereas the writing and saving channels let their errors reach the page. savePastedText and
 * saveCopy register the file they wrote with that same validator as one the user selected. For
 * saveCopy, resolveSaveCopySource turns an address into either a local path or a remote file, and
 * writeRemoteCopy fetches the remote kind piece by piece.
 */
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, lstat, open } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join, resolve } from 'node:path';
import { errorCode } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import type { AttachmentScope } from '../../lib/ipc/page-api.ts';
import { mimeTypeForPath } from '../../lib/formats/mime-types.ts';
import { requireString } from '../../lib/validation.ts';
import type { Shell } from '../../shell/index.ts';
import { replaceFileWith } from '../base/replace-file.ts';
import { atomicWrite } from '../base/stored-files.ts';
import { whyNotShown } from './why-not-shown.ts';
import { documentMimeForExtension } from '../drivers/document-attachment-meta.ts';
import { dialogParent } from '../editor/dialog-parent.ts';
import { findShownFile, type ShownFile } from '../editor/shown-file.ts';
import type { ProjectFilesService, RemoteFile } from '../editor/project-files-service.ts';
import type { BackgroundIo } from '../system/background-io.ts';
import { Logger } from '../base/logger.ts';
import { readPlainFile } from '../base/read-plain-file.ts';
import { ScopedPathError } from '../ipc/privileged-ipc-validator.ts';
import type { PrivilegedIpcValidator } from '../ipc/privileged-ipc-validator.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import {
  validateAttachmentStorageScope,
  validatePlainFileName,
  validateSaveCopyInput,
} from '../ipc/validation/save-request.ts';
import { readAloudText } from './read-aloud-text.ts';
import { makeScratchFolder } from '../base/scratch-folder.ts';

export interface FileHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  shell: Pick<Shell, 'dialogs' | 'windows'>;
  privilegedIpc: Pick<PrivilegedIpcValidator, 'registerUserSelectedFile' | 'resolveScopedPath'>;
  projectFilesService: ProjectFilesService;
  backgroundIo: BackgroundIo;
  attachmentStorageDirectory(scope: AttachmentScope): Promise<string>;
  /** Shows a file selected in the file manager. */
  revealInFileManager: (path: string) => void | Promise<void>;
  /**
   * Filled by download:nameLocalBlob; the object belongs to the caller, so other code holding it
   * can look the names up.
   */
  localDownloads: LocalDownloadNames;
}

/**
 * Fits the names that savePastedText makes, since randomUUID gives lower-case hex digits and
 * hyphens. Change the two together, or a composer could no longer rewrite its own file.
 */
const PASTED_TEXT_NAME = /^pasted-[0-9a-f-]+\.txt$/;
/**
 * A SHA-256 digest as 64 lower-case hex digits; the same digest in capitals is refused.
 */
const REVISION = /^[0-9a-f]{64}$/;
const MAX_LOCAL_DOWNLOADS = 256;

/** The names that pages gave to what they offer for download under an address of their own. */
export class LocalDownloadNames {
  /**
   * A Map keeps its keys in the order of insertion, and remember relies on that to find the oldest
   * one.
   */
  readonly #names = new Map<string, string>();

  /**
   * Deleting before setting moves an address that is named again to the end of the order, so it
   * counts as new. A null name just forgets the address.
   */
  remember(url: string, name: string | null): void {
    this.#names.delete(url);
    if (name !== null) this.#names.set(url, name);
    // The first key is the oldest. One call adds at most one entry, so dropping one is enough: the
    // 257th address makes the size 257, and the first goes.
    const [oldest] = this.#names.keys();
    if (this.#names.size > MAX_LOCAL_DOWNLOADS && oldest !== undefined) this.#names.delete(oldest);
  }

  get(url: string): string | undefined {
    return this.#names.get(url);
  }
}

/** Local files as pages read, write, save and reveal them: only where the user's own choice or a project lets them. */
export function registerFileHandlers(context: FileHandlerContext): void {
  const { ipc, projectFilesService, privilegedIpc, backgroundIo } = context;
  // The catch stands after both steps, so a refused path and a failed read end alike: the page
  // gets null and the reason goes to report. The read callback gets the resolved path, not the one
  // the page sent.
  const readScoped = <Answer>(
    path: unknown,
    refusal: string,
    read: (path: string) => Answer | Promise<Answer>,
    report: (refusal: string, error: unknown) => void = Logger.error,
  ): Promise<Answer | null> =>
    privilegedIpc
      .resolveScopedPath(path)
      .then(read)
      .catch((error: unknown) => {
        // A file that is simply not there is an ordinary answer, so it gives null without a line
        // in the log.
        if (!isMissing(error)) report(refusal, error);
        return null;
      });

  ipc.handle('file:read', (_event, path) =>
    readScoped(
      path,
      'file:read rejected out-of-scope path:',
      async (file) => new Uint8Array(await readPlainFile(file)),
    ),
  );
  ipc.handle('file:readText', (_event, path) =>
    readScoped(path, 'file:readText rejected or failed:', (file) => projectFilesService.readAbsoluteText(file)),
  );
  // Only the bare type goes into the address: "text/plain; charset=utf-8" would become
  // "text/plain". Failures are logged as information here, unlike the default of readScoped.
  ipc.handle('file:readAsDataUrl', (_event, path) =>
    readScoped(
      path,
      'file:readAsDataUrl refused an unscoped path:',
      async (file) =>
        `data:${mimeTypeForPath(file).split(';')[0]};base64,${(await readPlainFile(file)).toString('base64')}`,
      // Pictures of a conversation may come from anywhere; most of them are simply not shown.
      (refusal, error) => Logger.info(refusal, errorText(error)),
    ),
  );
  ipc.handle('file:readDocumentPreview', (_event, path) =>
    readScoped(path, 'file:readDocumentPreview rejected out-of-scope path:', async (url) => {
      // The extension loses its dot and its capitals before the lookup, so "Report.PDF" is looked
      // up as "pdf".
      const mime = documentMimeForExtension(extname(url).slice(1).toLowerCase());
      // An extension without a known document type gives null at once, without starting background
      // work.
      return mime === undefined
        ? null
        : ((await backgroundIo({
            kind: 'document',
            preview: true,
            attachment: { mime, url, filename: basename(url) },
          })) ?? null);
    }),
  );
  ipc.handle('file:whyNotShown', (_event, path) =>
    readScoped(path, 'file:whyNotShown rejected or failed:', whyNotShown),
  );
  ipc.handle('speech:playgroundReadText', (_event, path) =>
    readScoped(path, 'speech:playgroundReadText rejected or failed:', (file) => readAloudText(file, backgroundIo)),
  );
  // This does not use readScoped, so a refused path or a failed write rejects the page's call
  // instead of looking like a null answer. The revision is checked first, before the path is
  // resolved, and goes on to the service with the text.
  ipc.handle('file:writeText', async (_event, path, content, revision) => {
    if (typeof revision !== 'string' || !REVISION.test(revision))
      throw new TypeError('File revision must be a SHA-256 digest');
    const file = await privilegedIpc.resolveScopedPath(path);
    return projectFilesService.writeAbsoluteText(file, requireString(content, 'File content', true), revision);
  });

  const { revealInFileManager } = context;
  // The callback answers true after the reveal, and readScoped gives null for a refusal or
  // failure, which becomes false here. The page thus gets a boolean in both cases.
  ipc.handle(
    'shell:revealPath',
    async (_event, path) =>
      (await readScoped(path, 'shell:revealPath rejected out-of-scope path:', async (file) => {
        await revealInFileManager(file);
        return true;
      })) ?? false,
  );
  // Takes a path without asking resolveScopedPath, so it has conditions of its own: an absolute
  // string of at most 16,384 characters, with no NUL character, that is not itself a symbolic
  // link. Whatever does not fit answers false rather than throwing.
  ipc.handle('shell:revealExternalPath', async (_event, path) => {
    if (typeof path !== 'string' || path.length > 16_384 || path.includes('\0') || !isAbsolute(path)) return false;
    try {
      // lstat looks at the entry itself and does not follow it, so a link is noticed here; stat
      // would describe its target. A missing path throws ENOENT, which ends as false without being
      // logged.
      if ((await lstat(path)).isSymbolicLink()) return false;
      await revealInFileManager(path);
      return true;
    } catch (error) {
      if (!isMissing(error)) Logger.error('shell:revealExternalPath failed:', error);
      return false;
    }
  });

  ipc.handle('attachment:saveText', (_event, scope, text, existingPath) =>
    savePastedText(context, scope, text, existingPath),
  );
  ipc.handle('dialog:saveCopy', (_event, request) => saveCopy(context, request));
  // A null or undefined name removes the remembered one; any other value must pass
  // validatePlainFileName first. The address must start with "blob:" and have at most 2,048
  // characters.
  ipc.handle('download:nameLocalBlob', (_event, url, name) => {
    if (typeof url !== 'string' || !url.startsWith('blob:') || url.length > 2048)
      throw new TypeError('A blob URL is required.');
    context.localDownloads.remember(url, name == null ? null : validatePlainFileName(name));
  });
}

/** Writes a long pasted text to a file of its own; a composer may rewrite its own file and no other. */
async function savePastedText(
  context: FileHandlerContext,
  scope: unknown,
  text: unknown,
  existingPath: unknown,
): Promise<string> {
  // The scope and the text are checked before the folder is made, so a bad request of that kind
  // leaves nothing on disk.
  const storageScope = validateAttachmentStorageScope(scope);
  // Text of blanks alone is refused, but trim serves just this test: accepted text is written with
  // its outer blanks.
  if (typeof text !== 'string' || text.trim() === '') throw new TypeError('Text attachment must be a non-empty string');
  // Resolved to an absolute, normalized path because it is compared as a string with the parent of
  // existingPath below.
  const directory = resolve(await context.attachmentStorageDirectory(storageScope));
  await makeScratchFolder(directory);
  let target = join(directory, `pasted-${randomUUID()}.txt`);
  if (existingPath != null) {
    if (typeof existingPath !== 'string') throw new TypeError('Existing text attachment path must be a string');
    target = resolve(existingPath);
    // The parent must be exactly this directory, so a subfolder fails, and resolve has already
    // worked out any "..". The slice then leaves the file name: with directory /a/b, the target
    // /a/b/pasted-1f.txt is tested as "pasted-1f.txt".
    if (dirname(target) !== directory || !PASTED_TEXT_NAME.test(target.slice(directory.length + 1))) {
      throw new Error('Existing text attachment path is outside this composer');
    }
  }
  await atomicWrite(target, text);
  // Comes after the write, so a path whose write failed is not registered.
  await context.privilegedIpc.registerUserSelectedFile(target);
  return target;
}

/**
 * The source is found before the dialog opens, so a file that cannot be had fails before the user
 * picks a place. Closing the dialog without a choice gives null, which is not an error. The
 * destination is registered once the copy is complete.
 */
async function saveCopy(
  { shell, privilegedIpc, projectFilesService }: FileHandlerContext,
  value: unknown,
): Promise<string | null> {
  const { url, suggestedName } = validateSaveCopyInput(value);
  const source = await resolveSaveCopySource(projectFilesService, privilegedIpc, url);
  if (!source) throw new Error('This file is not available to save.');
  const destination = await shell.dialogs.showSave({
    title: 'Save File',
    defaultPath: suggestedName,
    ...dialogParent(shell.windows),
  });
  if (!destination) return null;
  // The file that the user replaces with it stays until the new one is whole.
  await replaceFileWith(destination, (temporary) =>
    'path' in source ? copyFile(source.path, temporary) : writeRemoteCopy(source.remote, temporary),
  );
  await privilegedIpc.registerUserSelectedFile(destination);
  return destination;
}

/**
 * The host of the address chooses the way: "standalone" carries a path in its query, which must
 * pass the scope check, while "project" and "thread" are looked up by their path segments. An
 * address that does not parse, has another host or has broken escapes gives undefined, and
 * saveCopy reports it as not available.
 */
async function resolveSaveCopySource(
  files: ProjectFilesService,
  privilegedIpc: FileHandlerContext['privilegedIpc'],
  address: string,
): Promise<ShownFile | undefined> {
  const url = URL.parse(address);
  if (url?.host === 'standalone') return { path: await privilegedIpc.resolveScopedPath(url.searchParams.get('path')) };
  const names = url && decodeSegments(url.pathname);
  return names && (url.host === 'project' || url.host === 'thread') ? findShownFile(files, url, names) : undefined;
}

async function writeRemoteCopy(remote: RemoteFile, destination: string): Promise<void> {
  // O_TRUNC empties a file that already exists there, so no old bytes remain after a shorter copy.
  const handle = await open(destination, constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC);
  try {
    // The offset moves by what actually arrived, not by a fixed step: a size of 10 read as 4, 4
    // and 2 bytes asks at offsets 0, 4 and 8, then stops.
    for (let offset = 0; offset < remote.size;) {
      const bytes = await remote.read(offset);
      // An empty piece before the end would leave the offset where it is and the loop would not
      // finish, so it counts as a failure.
      if (bytes.length === 0) throw new Error('The file changed while it was being copied.');
      // writeFile on an open handle goes on from the current position, so the pieces follow one
      // another.
      await handle.writeFile(bytes);
      offset += bytes.length;
    }
  } finally {
    await handle.close();
  }
}

/**
 * Splitting comes before decoding, so an escaped slash stays inside its name: "/a//b%2Fc" gives
 * "a" and "b/c", with the empty segment dropped. A malformed escape makes decodeURIComponent
 * throw, which gives undefined.
 */
function decodeSegments(path: string): string[] | undefined {
  try {
    return path.split('/').filter(Boolean).map(decodeURIComponent);
  } catch {
    return undefined;
  }
}

/**
 * A ScopedPathError is judged by its reason alone; other errors count as missing when their code
 * is ENOENT.
 */
function isMissing(error: unknown): boolean {
  if (error instanceof ScopedPathError) return error.reason === 'missing';
  return errorCode(error) === 'ENOENT';
}
