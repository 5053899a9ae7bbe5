/*
 * Asks the update service for an extension's current package and downloads it. `release` and
 * `update` share one request, whose XML answer becomes a release with address, hash and size. The
 * download takes that release, streams it to a file while hashing and counting, and compares both
 * at the end. A failure at any point of the download removes the destination.
 */
import { createHash } from 'node:crypto';
import { open, rm } from 'node:fs/promises';
import { explainFetchFailure, fetchBounded } from '../../base/fetch-bounded.ts';
import { BROWSER_UA } from '../../base/remote-image.ts';
import { isNewerExtensionVersion } from './extension-version.ts';

const UPDATE_CHECK_URL = 'https://clients2.google.com/service/update2/crx';
const MAX_PACKAGE_BYTES = 256 * 1024 * 1024;
const MAX_ANSWER_BYTES = 1024 * 1024;
const ANSWER_TIMEOUT_MS = 30_000;
const DOWNLOAD_TIMEOUT_MS = 15 * 60_000;
const PROGRESS_INTERVAL_MS = 200;
/**
 * Lowercase only, as the computed digest is compared as text.
 */
const SHA256 = /^[0-9a-f]{64}$/;
const TOO_LARGE = 'That package is larger than an extension can be';
const REFERENCES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

export interface WebStoreRelease {
  id: string;
  version: string;
  url: string;
  /** Null when the store names none. */
  sha256: string | null;
  /** 0 when the store names none. */
  size: number;
}

export interface DownloadProgress {
  receivedBytes: number;
  /** 0 when unknown. */
  totalBytes: number;
}

/** The Chrome Web Store, or what stands in for it. */
export class WebStore {
  readonly #address: string;
  readonly #productVersion: () => Promise<string>;

  /** The store offers what runs in the product version, which is the engine's. */
  constructor(
    productVersion: () => Promise<string>,
    address = process.env['RERORUV_WEB_STORE_URL'] || UPDATE_CHECK_URL,
  ) {
    this.#productVersion = productVersion;
    this.#address = address;
  }

  async release(extensionId: string): Promise<WebStoreRelease> {
    const release = await this.#ask(extensionId);
    if (!release) throw new Error('The Web Store offers no package of that extension');
    return release;
  }

  /** Null unless the store has a newer one. */
  async update(extensionId: string, installedVersion: string): Promise<WebStoreRelease | null> {
    // The installed version goes along in the request, yet the answer is compared again here. An
    // equal, older or unreadable version gives null.
    const release = await this.#ask(extensionId, installedVersion);
    return release && isNewerExtensionVersion(release.version, installedVersion) ? release : null;
  }

  async #ask(extensionId: string, installedVersion?: string): Promise<WebStoreRelease | null> {
    const installed = installedVersion ? `&v=${encodeURIComponent(installedVersion)}` : '';
    // The value of `x` is a query of its own and is encoded as a whole: `id=abc&v=1.0&uc` becomes
    // `id%3Dabc%26v%3D1.0%26uc`. Otherwise its parts would be read as parameters of the outer
    // address.
    const query = [
      'response=updatecheck',
      `prodversion=${encodeURIComponent(await this.#productVersion())}`,
      'acceptformat=crx3',
      `x=${encodeURIComponent(`id=${extensionId}${installed}&uc`)}`,
    ];
    const { status, body } = await fetchBounded(`${this.#address}?${query.join('&')}`, {
      maxBytes: MAX_ANSWER_BYTES,
      timeoutMs: ANSWER_TIMEOUT_MS,
      headers: { 'user-agent': BROWSER_UA },
    });
    if (status < 200 || status > 299) throw new Error(`The Web Store answered with HTTP ${status}`);
    return readUpdateAnswer(body.toString('utf8'), extensionId);
  }
}

/** Null when the store has no update. */
export function readUpdateAnswer(answer: string, extensionId: string): WebStoreRelease | null {
  const app = attributesOf(answer, 'app');
  if (!app) throw new Error('The Web Store did not answer for that extension id');
  // An answer without an `appid` is taken as meant for the id that was asked for.
  if ((app.get('appid') ?? extensionId) !== extensionId)
    throw new Error('The Web Store answered for a different extension id');
  const update = attributesOf(answer, 'updatecheck');
  if (!update) throw new Error('The Web Store answer carried no update details');
  const status = update.get('status') ?? 'unknown';
  if (status === 'noupdate') return null;
  if (status !== 'ok') throw new Error(`The Web Store refused that extension (${status})`);
  const url = update.get('codebase');
  if (!url) throw new Error('The Web Store answer carried no address for the package');
  // A missing size is 0 and a text becomes NaN; both end as 0, which means unknown. Only a number
  // above 268,435,456 is refused, before anything is downloaded.
  const size = Number(update.get('size') ?? 0);
  if (Number.isFinite(size) && size > MAX_PACKAGE_BYTES) throw new Error(TOO_LARGE);
  const sha256 = update.get('hash_sha256') ?? '';
  return {
    id: extensionId,
    version: update.get('version') ?? '0',
    url,
    sha256: SHA256.test(sha256) ? sha256 : null,
    size: Number.isFinite(size) && size > 0 ? size : 0,
  };
}

/** Leaves the proven file at the destination, or nothing. */
export async function downloadWebStoreRelease(
  release: WebStoreRelease,
  destination: string,
  onProgress: (progress: DownloadProgress) => void = () => {},
): Promise<void> {
  try {
    await download(release, destination, onProgress);
  } catch (error) {
    // Also removes a file that was there before, even if the request failed before writing began.
    // A failed removal is ignored, so that the first error is the one reported.
    await rm(destination, { force: true }).catch(() => {});
    throw explainFetchFailure(error);
  }
}

async function download(
  release: WebStoreRelease,
  destination: string,
  onProgress: (progress: DownloadProgress) => void,
): Promise<void> {
  const response = await fetch(release.url, {
    headers: { 'user-agent': BROWSER_UA },
    signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(`The package download answered with HTTP ${response.status}`);
  if (!response.body) throw new Error('The package download carried no bytes');
  // The size from the store comes first, then the response's own length. It only feeds the
  // progress reports, where 0 stands for unknown.
  const announced = release.size || Number(response.headers.get('content-length') ?? 0);
  const totalBytes = Number.isFinite(announced) ? announced : 0;
  const hash = createHash('sha256');
  let receivedBytes = 0;
  // Makes the first chunk report at once, whatever the clock says.
  let reportedAt = -Infinity;
  // The block closes the file before the checks below, and also when a chunk throws, so the caller
  // removes a file that is no longer open.
  {
    await using file = await open(destination, 'w');
    for await (const chunk of response.body) {
      receivedBytes += chunk.length;
      // Checked before the write, as the announced size may be missing or wrong.
      if (receivedBytes > MAX_PACKAGE_BYTES) throw new Error(TOO_LARGE);
      hash.update(chunk);
      // Writing through an open handle goes on from its current position, so the chunks follow one
      // another.
      await file.writeFile(chunk);
      if (performance.now() - reportedAt < PROGRESS_INTERVAL_MS) continue;
      reportedAt = performance.now();
      onProgress({ receivedBytes, totalBytes });
    }
  }
  // Compared only when the release has a hash.
  if (release.sha256 && hash.digest('hex') !== release.sha256)
    throw new Error('The downloaded package did not match the hash the Web Store declared');
  if (release.size > 0 && receivedBytes !== release.size)
    throw new Error('The downloaded package was shorter than the Web Store said it would be');
  // Sent after the checks, so it means success. It also covers chunks that the interval held back,
  // and its total is the real count, so progress ends complete even when the size was unknown.
  onProgress({ receivedBytes, totalBytes: receivedBytes });
}

/** Of the first such element; undefined when it has none. */
function attributesOf(answer: string, element: string): ReadonlyMap<string, string> | undefined {
  // The blank after the name keeps `app` from matching a longer element name. A tag without
  // attributes counts as missing.
  const tag = new RegExp(`<${element}\\s([^>]*)>`).exec(answer)?.[1] ?? '';
  // Only values in double quotes are read. References are replaced in a single pass, so `&amp;lt;`
  // becomes `&lt;` and not `<`.
  const attributes = [...tag.matchAll(/([\w:-]+)\s*=\s*"([^"]*)"/g)].map(
    ([, name = '', value = '']) =>
      [name, value.replace(/&(amp|lt|gt|quot|apos);/g, (_whole, kind: string) => REFERENCES[kind] ?? '')] as const,
  );
  return attributes.length > 0 ? new Map(attributes) : undefined;
}
