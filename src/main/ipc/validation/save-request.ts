/*
 * Checks requests to save a file, either from text sent along or from a served URL, and the scope
 * in which attachments are stored. Both kinds of save request share the rule for file names, and
 * each result is built anew from the checked fields. The first thing found wrong throws a
 * TypeError, and nothing is written or read here.
 */
import { isRecord, validateEntityId } from '../../../lib/validation.ts';
import type { AttachmentScope } from '../../../lib/ipc/page-api.ts';
import type { SaveCopyRequest, SaveFileRequest } from '../../../lib/types/save-request.ts';

/**
 * 16 MiB, or 16,777,216 bytes; contents of exactly that size still pass.
 */
const MAX_SAVED_BYTES = 16 * 1024 * 1024;
/**
 * Both kinds of slash are listed whatever the platform, so a name with a backslash is refused on
 * systems where it would be legal.
 */
const PATH_CHARACTERS = /[\\/\0\r\n]/;

export function validateSaveFileInput(value: unknown): SaveFileRequest {
  if (!isRecord(value)) throw new TypeError('A save request is required.');
  const suggestedName = validatePlainFileName(value.suggestedName);
  const { contents } = value;
  if (typeof contents !== 'string') throw new TypeError('File contents must be text');
  // Measured in UTF-8 bytes and not by string length, since a character such as é takes two bytes
  // once encoded.
  if (Buffer.byteLength(contents) > MAX_SAVED_BYTES) throw new TypeError('The file is too large to save.');
  return {
    suggestedName,
    contents,
    ...(value.filters !== undefined && { filters: validateSaveFileFilters(value.filters) }),
  };
}

export function validateSaveCopyInput(value: unknown): SaveCopyRequest {
  if (!isRecord(value)) throw new TypeError('A save request is required.');
  const { url } = value;
  // The limit of 4096 covers the whole URL, scheme included.
  if (typeof url !== 'string' || !url.startsWith('appfile://') || url.length > 4096)
    throw new TypeError('A served file URL is required.');
  return { url, suggestedName: validatePlainFileName(value.suggestedName) };
}

export function validatePlainFileName(value: unknown): string {
  // Nothing is trimmed or replaced: a name is returned exactly as given or refused.
  if (typeof value !== 'string' || value === '' || value.length > 255 || PATH_CHARACTERS.test(value)) {
    throw new TypeError('Choose a plain file name without a path.');
  }
  return value;
}

export function validateAttachmentStorageScope(value: unknown): AttachmentScope {
  if (!isRecord(value) || (value.kind !== 'project' && value.kind !== 'chat'))
    throw new TypeError('Attachment storage scope is invalid');
  return {
    kind: value.kind,
    projectId: validateEntityId(value.projectId, 'Project ID'),
    threadId: validateEntityId(value.threadId, 'Thread ID'),
  };
}

function validateSaveFileFilters(value: unknown): SaveFileRequest['filters'] {
  // An absent list was already skipped by the caller, so an empty one is an error here and not
  // another way to say "no filters".
  if (!Array.isArray(value) || value.length < 1 || value.length > 8) throw new TypeError('Invalid file filters.');
  return value.map((filter: unknown) => {
    if (!isRecord(filter) || typeof filter.name !== 'string' || filter.name.trim() === '')
      throw new TypeError('Invalid file filter.');
    const { extensions } = filter;
    // The length needs its own test because `every` is true for an empty array.
    if (
      !Array.isArray(extensions) ||
      extensions.length === 0 ||
      !extensions.every((extension) => typeof extension === 'string' && extension !== '')
    ) {
      throw new TypeError('Invalid file filter extensions.');
    }
    // The name is returned with its blanks; the trim above only served to find names made of
    // nothing else.
    return { name: filter.name, extensions: extensions.map(String) };
  });
}
