/*
 * Gives attachments a place where they stay readable. A local file goes through
 * retainTemporaryAttachment, which hands back its path unchanged unless it lies under a temporary
 * root, and otherwise copies it. A web link goes through checkAttachableMediaUrl, then a download
 * bounded in size and time, then a check of the media type, before anything is written. Both ways
 * put the file into a new folder with a random name, so that equal file names don't collide, and
 * let only the owner read it.
 */
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { chmod, copyFile, realpath, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join, posix, win32 } from 'node:path';
import { sniffImageMagic } from '../../lib/formats/image-bytes.ts';
import { isBlockedFetchHost, isLocalDevelopmentUrl } from '../../lib/local-development-url.ts';
import { extensionForMimeType } from '../../lib/formats/mime-types.ts';
import { canonicalPath, isInside } from '../base/contained-path.ts';
import { fetchBounded } from '../base/fetch-bounded.ts';
import { replaceFile } from '../base/replace-file.ts';
import { makeScratchFolder, projectOfScratch } from '../base/scratch-folder.ts';
import { writeWhole } from '../base/stored-files.ts';

export const MAX_ATTACHABLE_MEDIA_URL_LENGTH = 4_096;
/**
 * The refusal in retainRemoteMediaAttachment names this limit as 32 MB in its text, so the two
 * must change together.
 */
const MAX_MEDIA_BYTES = 32 * 1024 * 1024;
const FETCH_TIMEOUT_MS = 60_000;
/** The per-user temporary folder of macOS, which its processes don't always know of. */
const MAC_USER_TEMPORARY = /^(?:\/private)?\/var\/folders\/[^/]+\/[^/]+\/T(?:\/|$)/;

/** The running process's own when absent. */
export interface TemporaryRootContext {
  platform?: NodeJS.Platform;
  environment?: NodeJS.ProcessEnv;
  osTemporaryDirectory?: string;
}

/** Folders whose files may be gone before an agent reads them. */
export function temporaryRoots({
  platform = process.platform,
  environment = process.env,
  osTemporaryDirectory = tmpdir(),
}: TemporaryRootContext = {}): string[] {
  const { TMPDIR, TMP, TEMP, LOCALAPPDATA, SystemRoot, XDG_RUNTIME_DIR } = environment;
  const shared = [osTemporaryDirectory, TMPDIR, TMP, TEMP];
  const own =
    platform === 'win32'
      ? [LOCALAPPDATA, SystemRoot].map((folder) => folder && win32.join(folder, 'Temp'))
      : [
          '/tmp',
          '/var/tmp',
          ...(platform === 'linux' ? [XDG_RUNTIME_DIR] : []),
          ...(platform === 'darwin' ? ['/private/tmp', '/private/var/tmp'] : []),
        ];
  // Unset and blank values must go: an empty root would be resolved to the working directory, and
  // everything below that would count as temporary.
  return [...new Set([...shared, ...own].filter((root): root is string => Boolean(root?.trim())))];
}

export function isTemporaryAttachmentPath(path: string, context: TemporaryRootContext = {}): boolean {
  const { platform = process.platform } = context;
  // The rules of the given platform apply, not those of the running one, so Windows paths can be
  // judged anywhere.
  const paths = platform === 'win32' ? win32 : posix;
  // For the root /tmp, /tmp/a.png gives "a.png" and lies inside, while /home/a.png gives
  // "../home/a.png" and doesn't. The separator is part of the test so that a file called "..a"
  // still counts as inside. On Windows a path on another drive comes back absolute.
  const lies = (root: string): boolean => {
    const way = paths.relative(root, path);
    return way !== '..' && !way.startsWith(`..${paths.sep}`) && !paths.isAbsolute(way);
  };
  return (
    temporaryRoots(context).some(lies) || (platform === 'darwin' && MAC_USER_TEMPORARY.test(posix.normalize(path)))
  );
}

/** The path to use for an attachment: its own, or that of a copy that stays. */
export async function retainTemporaryAttachment(
  sourcePath: string,
  destinationDirectory: string,
  context: TemporaryRootContext = {},
): Promise<string> {
  // Rejects when the file is gone. Links are resolved because a lasting path may lead to a
  // temporary file.
  const source = await realpath(sourcePath);
  if (!isTemporaryAttachmentPath(sourcePath, context) && !isTemporaryAttachmentPath(source, context)) return sourcePath;
  // A project may lie on a disk for temporary files. An agent that is to change its table must not get a copy.
  const project = projectOfScratch(destinationDirectory);
  if (project !== undefined && isInside(await canonicalPath(project), source)) return sourcePath;
  // Comes after the early returns, so a folder that isn't temporary is still handed back as it is.
  if (!(await stat(source)).isFile()) throw new TypeError('Attachment source must be a file');
  const folder = join(destinationDirectory, randomUUID());
  await makeScratchFolder(folder);
  const retained = join(folder, basename(source));
  // The copy takes shape under the name that writeWhole provides. COPYFILE_EXCL makes it fail
  // rather than overwrite, and the mode is set whatever the source had.
  await writeWhole(retained, async (temporary) => {
    await copyFile(source, temporary, constants.COPYFILE_EXCL);
    await chmod(temporary, 0o600);
  });
  return retained;
}

export type MediaUrlCheck = { ok: true; url: string } | { ok: false; reason: string };

/** Whether the app may fetch what lies behind a link that was dragged out of a page. */
export function checkAttachableMediaUrl(raw: string): MediaUrlCheck {
  const refuse = (reason: string): MediaUrlCheck => ({ ok: false, reason });
  const text = raw.trim();
  if (text === '') return refuse('the link is empty');
  if (text.length > MAX_ATTACHABLE_MEDIA_URL_LENGTH)
    return refuse(`the link is longer than ${MAX_ATTACHABLE_MEDIA_URL_LENGTH} characters`);
  const url = URL.parse(text);
  if (!url) return refuse('the link is not a web address');
  if (url.protocol !== 'http:' && url.protocol !== 'https:')
    return refuse(`only an http or https link can be attached, and this one uses "${url.protocol}"`);
  if (url.username || url.password) return refuse('the link carries credentials');
  // Local hosts are exempt from both checks below: they may use plain http and skip the test for
  // blocked hosts.
  const isLocal = isLocalDevelopmentUrl(url.href);
  if (url.protocol === 'http:' && !isLocal)
    return refuse('plain http is only accepted for a host on this machine or the local network');
  if (!isLocal && isBlockedFetchHost(url))
    return refuse('the link points at an address that only this machine can reach');
  // The normalized address is returned, so the caller fetches exactly what was checked here.
  return { ok: true, url: url.href };
}

/** Saves a picture, a video or a sound from the web. */
export async function retainRemoteMediaAttachment(link: string, destinationDirectory: string): Promise<string> {
  const checked = checkAttachableMediaUrl(link);
  if (!checked.ok) throw new Error(`This link cannot be attached: ${checked.reason}.`);
  // Taken from the link as given, before any redirect: a local link may lead on to local
  // addresses, a web link may not.
  const fromHere = isLocalDevelopmentUrl(checked.url);
  const { status, headers, body, truncated, url } = await fetchBounded(checked.url, {
    maxBytes: MAX_MEDIA_BYTES,
    timeoutMs: FETCH_TIMEOUT_MS,
    wholeOnly: true,
    // A page on the web must not lead the app to what only this machine can reach.
    admit: (address) => checkAttachableMediaUrl(address).ok && (fromHere || !isLocalDevelopmentUrl(address)),
  });
  if (status < 200 || status > 299) throw new Error(`This link cannot be attached: its server answered ${status}.`);
  if (truncated) throw new Error('This link cannot be attached: the file is larger than 32 MB.');
  // "Image/PNG; charset=x" becomes "image/png". With any other kind of type, or none, the bytes
  // themselves decide.
  const declared = (headers.get('content-type') ?? '').split(';', 1)[0]?.trim().toLowerCase() ?? '';
  const type = /^(?:image|video|audio)\//.test(declared) ? declared : sniffImageMagic(body);
  if (!type || body.length === 0)
    throw new Error('This link cannot be attached: it leads to no image, video or sound.');
  const name = decodeName(new URL(url).pathname) || 'media';
  // Without a known extension this is empty, every name ends with it, and the name stays as it is.
  const extension = extensionForMimeType(type) ?? '';
  const target = join(
    destinationDirectory,
    randomUUID(),
    name.toLowerCase().endsWith(extension) ? name : `${name}${extension}`,
  );
  await makeScratchFolder(join(target, '..'));
  await replaceFile(target, body, { mode: 0o600, exclusive: true });
  return target;
}

function decodeName(path: string): string {
  const last = path.split('/').at(-1) ?? '';
  let name = last;
  try {
    name = decodeURIComponent(last);
  } catch {
    /* the name as it stands */
  }
  // Runs after decoding, so an encoded slash is caught too: "..%2Fcat.png" becomes "../cat.png",
  // then "..-cat.png", then "-cat.png". The result is a single path segment without leading dots;
  // if it is empty, the caller uses "media".
  return name
    .replace(/[\p{Cc}\\/:*?"<>|]+/gu, '-')
    .replace(/^\.+/, '')
    .slice(0, 100);
}
