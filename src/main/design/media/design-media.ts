/*
 * Saves media from a link into a design folder by giving the general download a policy: which
 * sources pass, how large a file may be and how failures are worded. It also checks the file name
 * an agent proposes, which callers do before they start a download.
 */
import {
  checkDesignMediaSource,
  saveRemoteMedia,
  type RemoteMediaPolicy,
  type SavedRemoteMedia,
} from './remote-media.ts';

const DESIGN_MEDIA_POLICY: RemoteMediaPolicy = {
  checkSource: checkDesignMediaSource,
  maxBytes: ({ maxBytes }) => maxBytes,
  // The limit is told in units of 1,048,576 bytes, rounded: 26,214,400 bytes read as 25 MB.
  overLimitError: ({ kind }, maxBytes) =>
    new Error(`The source is larger than the ${Math.round(maxBytes / 1_048_576)} MB ceiling for ${kind} files.`),
  notWritableError: (destination, cause) => new Error(`The design folder is not writable: ${destination}`, { cause }),
};

interface DesignMediaRequest {
  /** Absolute. */
  directory: string;
  source: string;
  name?: string | undefined;
  fetch?: typeof fetch | undefined;
}

export function saveDesignMedia(request: DesignMediaRequest): Promise<SavedRemoteMedia> {
  return saveRemoteMedia({ ...request, policy: DESIGN_MEDIA_POLICY });
}

const MAX_NAME_LENGTH = 48;

/** The name that an agent gives a file; undefined leaves it to the link. A path is refused, not shortened. */
export function requestedFileName(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  if (typeof value !== 'string') throw new TypeError('name must be a string');
  const name = value.trim();
  if (name.length > MAX_NAME_LENGTH) throw new TypeError('name is too long');
  if (/[/\\]/.test(name))
    throw new TypeError('name must be a file name without a path, since the folder names the folder');
  // A name of nothing but spaces counts as not given.
  return name || undefined;
}
