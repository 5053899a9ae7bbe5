/*
 * Downloads the image, sound or film behind a link into a folder and reports what was saved. The
 * link is checked, redirects are followed by hand with the same check for each target, and the
 * type is settled before any file is opened. The body then goes into a `.part` file, which is
 * moved to its final name once complete. That partial file also reserves the name against saves
 * that run at the same time. Link rules, size limits and some of the errors come from the caller's
 * policy.
 */
import { existsSync } from 'node:fs';
import { mkdir, open, readdir, rm, type FileHandle } from 'node:fs/promises';
import { join } from 'node:path';
import type { MediaCraft } from '../../../lib/design/crafts.ts';
import { errorCode } from '../../../lib/error-code.ts';
import { errorText } from '../../../lib/error-text.ts';
import { isBlockedFetchHost } from '../../../lib/local-development-url.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import { explainFetchFailure } from '../../base/fetch-bounded.ts';
import { Logger } from '../../base/logger.ts';
import { moveToNew } from '../../base/replace-file.ts';
import { isPublicHttpsUrl } from '../../base/public-address.ts';
import { resolveRemoteMediaType, type DesignMediaType } from './media-types.ts';

export const MAX_DESIGN_MEDIA_SOURCE_LENGTH = 4_096;
/** On the file until the whole of it has arrived. */
const PART_SUFFIX = '.part';
/**
 * Hops are counted from 0 to 5, so one save sends at most six requests.
 */
const MAX_REDIRECTS = 5;
/** Also for reading the answer: a film of the largest size on a slow line. */
const HOP_TIMEOUT_MS = 10 * 60_000;
const MAX_NAME_ATTEMPTS = 999;
const ACCEPT = 'image/*,video/*,audio/*;q=0.9,*/*;q=0.8';

export type SourceCheck = { ok: true; url: URL } | { ok: false; reason: string };

/**
 * What the caller decides about a save. The two error methods only build the error; it is thrown
 * here.
 */
export interface RemoteMediaPolicy {
  /** Asked about the source and about every address it redirects to. */
  checkSource(raw: string): SourceCheck;
  maxBytes(type: DesignMediaType): number;
  overLimitError(type: DesignMediaType, maxBytes: number): Error;
  /**
   * Gets the final path, not that of the partial file.
   */
  notWritableError(destination: string, cause: unknown): Error;
}

export interface SavedRemoteMedia {
  filename: string;
  path: string;
  kind: MediaCraft;
  mime: string;
  /**
   * Counted while writing, not taken from a header.
   */
  bytes: number;
  /** Where the redirects ended. */
  source: string;
}

interface RemoteMediaRequest {
  directory: string;
  source: string;
  /** For the file, without its extension. */
  name?: string | undefined;
  policy: RemoteMediaPolicy;
  fetch?: typeof fetch | undefined;
}

/**
 * A response after hasBody has ruled out a null body.
 */
type Incoming = Response & { readonly body: NonNullable<Response['body']> };

/** Only public addresses: the link is a model's text, and this machine's own services would answer it. */
export function checkDesignMediaSource(raw: string): SourceCheck {
  const source = raw.trim();
  const refuse = (reason: string): SourceCheck => ({ ok: false, reason });
  if (source === '') return refuse('source is empty');
  if (source.length > MAX_DESIGN_MEDIA_SOURCE_LENGTH)
    return refuse(`source is longer than ${MAX_DESIGN_MEDIA_SOURCE_LENGTH} characters`);
  const url = URL.parse(source);
  if (!url) return refuse('source is not a URL');
  if (url.protocol !== 'https:') return refuse(`source must be an https URL, and this one uses "${url.protocol}"`);
  if (url.username !== '' || url.password !== '') return refuse('source must not carry credentials');
  if (isBlockedFetchHost(url))
    return refuse('source must be a public host, and this one is on this machine or the local network');
  // A name such as `intranet` has no dot and would be resolved within the local network. The colon
  // lets IPv6 hosts pass this step.
  if (!/[.:]/.test(url.hostname))
    return refuse('source host must be a public name, and this one is a single label with no domain');
  return { ok: true, url };
}

/** Saves what a link leads to as a new file of a folder. Under its final name the file is whole or absent. */
export async function saveRemoteMedia(request: RemoteMediaRequest): Promise<SavedRemoteMedia> {
  const { directory, name, policy } = request;
  const checked = policy.checkSource(request.source);
  if (!checked.ok) throw new Error(`The media source is unusable: ${checked.reason}.`);
  await mkdir(directory, { recursive: true });
  const { response, url } = await openSource(checked.url, policy, request.fetch ?? fetchPublic);
  if (!response.ok) {
    // An unread body would hold on to the connection, so it is cancelled before each early exit.
    await response.body?.cancel();
    throw new Error(`The source answered with HTTP ${response.status}.`);
  }
  if (!hasBody(response)) throw new Error('The source returned no body.');
  // Uses the address after the redirects, since its ending may have to decide the type.
  const resolved = resolveRemoteMediaType(response.headers.get('content-type'), url.href);
  if (!resolved.ok) {
    await response.body.cancel();
    throw new Error(`The source is not an image, video or audio file: ${resolved.reason}.`);
  }
  const { type } = resolved;
  try {
    const { filename, path, file } = await reserveFile(directory, { name, source: url.href, type }, policy);
    const part = path + PART_SUFFIX;
    try {
      const bytes = await writeBody(response.body, file, type, policy);
      // writeBody has closed the file by now. The move must fail where a file has meanwhile
      // appeared under the final name, and not replace it.
      await moveToNew(part, path);
      return { filename, path, kind: type.kind, mime: type.mime, bytes, source: url.href };
    } catch (error) {
      // A failure to remove the file is swallowed, so that the caller learns of the error that
      // came first.
      await rm(part, { force: true }).catch(() => undefined);
      throw explainFetchFailure(error);
    }
  } catch (error) {
    // Matters when reserveFile failed and nobody has begun to read. Cancelling rejects on a locked
    // or broken stream, hence the test and the catch.
    if (!response.body.locked) await response.body.cancel().catch(() => undefined);
    // Without the query: it may sign whoever holds the link in.
    Logger.dev('Remote media save failed', checked.url.origin + checked.url.pathname, errorText(error));
    throw error;
  }
}

type NameHints = Omit<Parameters<typeof designMediaFileName>[0], 'taken'>;

/** Opens the partial file of a name that nobody else has, a save that runs beside this one included. */
async function reserveFile(
  directory: string,
  hints: NameHints,
  policy: RemoteMediaPolicy,
): Promise<{ filename: string; path: string; file: FileHandle }> {
  // A partial file counts as its final name: `sea.png.part` takes `sea.png`. An unreadable folder
  // counts as empty here, as opening the file below is what really decides.
  const taken = new Set((await readdir(directory).catch(() => [])).map(withoutPartSuffix));
  for (;;) {
    const filename = designMediaFileName({ ...hints, taken });
    const path = join(directory, filename);
    // Without this the next round would propose the same name again, and the loop would not end.
    taken.add(filename);
    let file: FileHandle;
    try {
      // The flag `wx` fails if the file exists, so of two saves that want one name just one can
      // create the partial file.
      file = await open(path + PART_SUFFIX, 'wx');
    } catch (cause) {
      if (errorCode(cause) === 'EEXIST') continue;
      throw policy.notWritableError(path, cause);
    }
    // Has to come after the partial file was created. From then on no other save through this
    // function can finish under the name, so the answer stays true among them.
    if (!existsSync(path)) return { filename, path, file };
    // Another save ended under this name since the folder was read.
    await file.close();
    await rm(path + PART_SUFFIX, { force: true });
  }
}

/**
 * Prefers the given name, then the one in the link, then `asset`. If `hero.png` is taken, the
 * second attempt gives `hero-2.png`.
 */
export function designMediaFileName({
  name = '',
  source,
  type: { extension },
  taken,
}: {
  name?: string | undefined;
  source: string;
  type: DesignMediaType;
  taken: ReadonlySet<string>;
}): string {
  const base = plainName(name) || plainName(nameFromLink(source)) || 'asset';
  for (let attempt = 1; attempt <= MAX_NAME_ATTEMPTS; attempt += 1) {
    const candidate = `${base}${attempt === 1 ? '' : `-${attempt}`}.${extension}`;
    if (!taken.has(candidate)) return candidate;
  }
  // Not compared with `taken`, but reserveFile asks again if this name exists too.
  return `${base}-${Date.now()}.${extension}`;
}

/** It becomes part of an address in a page, so only letters that need no escaping stay. */
function plainName(name: string): string {
  // ` My hero (1)` becomes `-My-hero-1-` and then `My-hero-1`. Dots at the start go as well, so
  // the result is never `..` or a hidden file. A name of signs alone ends up empty, which sends
  // the caller on to its next choice.
  return cutText(name.replaceAll(/[^\p{L}\p{N}._-]+/gu, '-').replaceAll(/^[-.]+|[-.]+$/g, ''), 80);
}

function nameFromLink(source: string): string {
  const last = URL.parse(source)?.pathname.split('/').findLast(Boolean) ?? '';
  try {
    // Throws on a broken escape such as `100%`; the link then offers no name.
    return decodeURIComponent(last).replace(/\.[a-z\d]+$/i, '');
  } catch {
    return '';
  }
}

const withoutPartSuffix = (name: string): string =>
  name.endsWith(PART_SUFFIX) ? name.slice(0, -PART_SUFFIX.length) : name;

/** A name says nothing of where it leads. */
const fetchPublic: typeof fetch = async (input, init) => {
  if (!(await isPublicHttpsUrl(input instanceof Request ? input.url : String(input))))
    throw new Error('The source leads to this machine or the local network.');
  return fetch(input, init);
};

async function openSource(
  start: URL,
  policy: RemoteMediaPolicy,
  send: typeof fetch,
): Promise<{ response: Response; url: URL }> {
  let url = start;
  for (let hop = 0; hop <= MAX_REDIRECTS; hop += 1) {
    // With `manual` the redirect is handed back here, so its target can be checked before it is
    // requested.
    const response = await send(url, {
      headers: { accept: ACCEPT },
      redirect: 'manual',
      signal: AbortSignal.timeout(HOP_TIMEOUT_MS),
    }).catch((error: unknown) => {
      throw explainFetchFailure(error);
    });
    if (response.status < 300 || response.status > 399) return { response, url };
    await response.body?.cancel();
    const location = response.headers.get('location');
    if (location === null) throw new Error(`The source redirected with HTTP ${response.status} and no location.`);
    // A relative location counts from the current address. One that cannot be parsed goes to the
    // check as it is, which then words the refusal.
    const next = policy.checkSource(URL.parse(location, url)?.href ?? location);
    if (!next.ok) throw new Error(`The source redirected to a URL that cannot be fetched: ${next.reason}.`);
    ({ url } = next);
  }
  throw new Error(`The source redirected more than ${MAX_REDIRECTS} times.`);
}

function hasBody(response: Response): response is Incoming {
  return response.body !== null;
}

async function writeBody(
  body: Incoming['body'],
  file: FileHandle,
  type: DesignMediaType,
  policy: RemoteMediaPolicy,
): Promise<number> {
  const maxBytes = policy.maxBytes(type);
  let bytes = 0;
  try {
    // Leaving the loop ends the transfer.
    for await (const chunk of body) {
      // Added up before writing, so the chunk that passes the limit never reaches the disk.
      bytes += chunk.length;
      if (bytes > maxBytes) throw policy.overLimitError(type, maxBytes);
      // On an open handle this writes on from the current position, so the chunks follow each
      // other.
      await file.writeFile(chunk);
    }
  } finally {
    // Also after an error, since the caller moves or removes the file next.
    await file.close();
  }
  return bytes;
}
