/*
 * Answers three channels that turn what a user drops, pastes or links into file paths. Each
 * request is checked first, then resolved to a storage folder for its scope, and then a helper
 * copies, fetches, moves or writes the file. Whatever path results goes through `known`, which
 * registers it before the page gets it back. Only a selection that comes without a scope stays
 * where it lies; dropped bytes without one have no folder to go to and are answered with null.
 */
import { randomUUID } from 'node:crypto';
import { extname, join } from 'node:path';
import { MAX_PATHLESS_ATTACHMENT_BYTES } from '../../lib/ipc/bridge-channels.ts';
import type { AttachmentScope } from '../../lib/ipc/page-api.ts';
import { INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { isRecord, validateBoundedString, validateEntityId } from '../../lib/validation.ts';
import { retainRemoteMediaAttachment, retainTemporaryAttachment } from '../editor/attachment-retention.ts';
import { adoptDraftAttachments } from '../editor/draft-attachment-adoption.ts';
import { replaceFile } from '../base/replace-file.ts';
import type { PrivilegedIpcValidator } from '../ipc/privileged-ipc-validator.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { validateAttachmentStorageScope } from '../ipc/validation/save-request.ts';
import { makeScratchFolder } from '../base/scratch-folder.ts';

interface AttachmentHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  /** What these channels answer, pages may read afterwards. */
  privilegedIpc: Pick<PrivilegedIpcValidator, 'registerUserSelectedFile'>;
  attachmentStorageDirectory(scope: AttachmentScope): Promise<string>;
}

/** Where the composer of a chat that does not exist yet keeps its files. */
const DRAFT_SCOPE: AttachmentScope = { kind: 'chat', projectId: INBOX_PROJECT_ID, threadId: 'draft' };
/**
 * A dot and 1 to 16 ASCII letters or digits: `.PNG` passes, while `.a_b` does not and leaves the
 * stored file without an extension.
 */
const EXTENSION = /^\.[a-z\d]{1,16}$/i;

/** Files that are dropped, pasted or dragged into a conversation. */
export function registerAttachmentHandlers({
  ipc,
  privilegedIpc,
  attachmentStorageDirectory,
}: AttachmentHandlerContext): void {
  // Waits for the registration before it hands out the path, so a page never holds an answer that
  // is not registered yet. If registering fails, the whole request fails.
  const known = async (path: string): Promise<string> => {
    await privilegedIpc.registerUserSelectedFile(path);
    return path;
  };

  ipc.handle('file:registerSelection', async (_event, selection, value) => {
    const scope = value === undefined || value === null ? undefined : validateAttachmentStorageScope(value);
    const directory = scope && (await attachmentStorageDirectory(scope));
    if (typeof selection === 'string') {
      if (selection === '') return null;
      // With a folder, the path that retaining returns is registered, not the one the page sent.
      return known(directory ? await retainTemporaryAttachment(selection, directory) : selection);
    }
    return directory && isRecord(selection) ? known(await saveDroppedBytes(selection, directory)) : null;
  });

  ipc.handle('attachment:retainRemote', async (_event, scope, source) => {
    const directory = await attachmentStorageDirectory(validateAttachmentStorageScope(scope));
    if (typeof source !== 'string' || source === '') throw new TypeError('Attachment link must be a non-empty string');
    return known(await retainRemoteMediaAttachment(source, directory));
  });

  ipc.handle('attachment:adoptDraft', async (_event, value) => {
    const threadId = validateEntityId(value, 'Thread ID');
    // Both scopes differ in their thread ID alone, so the draft's folder and the thread's own
    // folder come from the same function.
    const [draft, own] = await Promise.all([DRAFT_SCOPE, { ...DRAFT_SCOPE, threadId }].map(attachmentStorageDirectory));
    const moves = draft && own ? await adoptDraftAttachments(draft, own) : [];
    // Registers the new places one after another before the page learns of them; an empty list of
    // moves passes straight through.
    for (const { to } of moves) await known(to);
    return moves;
  });
}

/** From a browser, which gives no path. The given name serves for nothing but its extension. */
async function saveDroppedBytes({ filename, bytes }: Record<string, unknown>, directory: string): Promise<string> {
  const name = validateBoundedString(filename, 'Dropped attachment filename', 1, 255);
  if (!(bytes instanceof Uint8Array)) throw new TypeError('Dropped attachment bytes must be binary data');
  if (bytes.length === 0 || bytes.length > MAX_PATHLESS_ATTACHMENT_BYTES)
    throw new TypeError('Dropped browser attachment must be between 1 byte and 32 MB');
  // Trimming comes first, since a trailing space would spoil the match: `Photo.PNG ` ends up as
  // `.png`, `a.tar.gz` as `.gz`, and `notes` gets no extension.
  const extension = extname(name.trim());
  await makeScratchFolder(directory);
  // The random part keeps two drops of the same name apart, and nothing but a checked extension
  // from the page reaches the path.
  const path = join(directory, `dropped-${randomUUID()}${EXTENSION.test(extension) ? extension.toLowerCase() : ''}`);
  await replaceFile(path, bytes, { mode: 0o600, exclusive: true });
  return path;
}
