/*
 * Finds the newest stable or nightly release of a repository and reads the update feed that was
 * published with it. Both ways first ask the releases interface for a tag, then load this
 * platform's feed from that release's downloads and check it before handing it out. Having nothing
 * to offer is told apart from failure by `NothingPublishedError`. Nothing is kept between calls
 * except the addresses and the feed name worked out in the constructor.
 */
import { parse } from 'yaml';
import { isRecord } from '../../lib/validation.ts';
import { fetchBounded } from '../base/fetch-bounded.ts';
import { isPlainFileName, toUpdateInfo, type UpdateInfo } from './update-files.ts';
import { compareVersions } from './versions.ts';

/**
 * Bounds feeds and answers of the interface alike.
 */
const MAX_ANSWER_BYTES = 8 * 1024 * 1024;
const TIMEOUT_MS = 30_000;
/**
 * Only one page is asked for, so a nightly that lies behind 30 other releases is not found.
 */
const NEWEST = 30;

/** The list was read, and offers nothing. */
export class NothingPublishedError extends Error {
  constructor() {
    super('No release has been published yet');
  }
}

/** The published versions of the app. */
export class GitHubReleases {
  readonly #page: string;
  readonly #api: string;
  readonly #feedName: string;

  /** The page is the repository's list of releases. */
  constructor(page: string, platform: NodeJS.Platform = process.platform, arch: string = process.arch) {
    this.#page = page;
    const { origin, hostname, pathname } = new URL(page);
    const repository = pathname.replace(/\/releases\/?$/, '');
    this.#api = `${hostname === 'github.com' ? 'https://api.github.com' : `${origin}/api/v3`}/repos${repository}`;
    this.#feedName = feedName(platform, arch);
  }

  /** The address below which each release's files lie, by its tag. */
  get downloads(): string {
    // Built on the page as given, so the page must end in `/releases` without a slash for the
    // addresses to come out right.
    return `${this.#page}/download`;
  }

  async newestStable(): Promise<UpdateInfo> {
    // GitHub leaves drafts and prereleases out of this answer.
    const release = await this.#ask('releases/latest');
    return this.#readFeed(isRecord(release) ? release.tag_name : undefined);
  }

  async newestNightly(): Promise<UpdateInfo> {
    const releases = await this.#ask(`releases?per_page=${NEWEST}`);
    const tags = (Array.isArray(releases) ? releases : []).flatMap((release: unknown) =>
      isRecord(release) && typeof release.tag_name === 'string' && release.tag_name.includes('-nightly')
        ? [release.tag_name]
        : [],
    );
    // The comparison has its arguments swapped to put the highest version first, and the leading
    // `v` of a tag is no part of the version. Without any nightly the first element is undefined,
    // which `#readFeed` turns into `NothingPublishedError`.
    return this.#readFeed(tags.toSorted((a, b) => compareVersions(b.replace(/^v/, ''), a.replace(/^v/, '')))[0]);
  }

  /** The release as GitHub describes it; null when there is none of this tag. */
  async describe(tag: string, timeoutMs: number): Promise<unknown> {
    const { status, body } = await fetchBounded(`${this.#api}/releases/tags/${encodeURIComponent(tag)}`, {
      headers: { accept: 'application/vnd.github+json' },
      maxBytes: MAX_ANSWER_BYTES,
      timeoutMs,
    });
    // A missing tag is an ordinary answer here, whereas `#ask` takes a 404 to mean that nothing is
    // published.
    if (status === 404) return null;
    if (status < 200 || status >= 300) throw new Error(`GitHub releases responded ${status}`);
    return JSON.parse(body.toString());
  }

  async #ask(path: string): Promise<unknown> {
    const { status, body } = await fetchBounded(`${this.#api}/${path}`, {
      headers: { accept: 'application/vnd.github+json' },
      maxBytes: MAX_ANSWER_BYTES,
      timeoutMs: TIMEOUT_MS,
    });
    if (status === 404) throw new NothingPublishedError();
    if (status < 200 || status >= 300) throw new Error(`The list of releases could not be read (${status})`);
    return JSON.parse(body.toString());
  }

  /**
   * Takes an unknown value because the tag comes unchecked from the answer; whatever is not a
   * string counts as nothing published.
   */
  async #readFeed(tag: unknown): Promise<UpdateInfo> {
    if (typeof tag !== 'string') throw new NothingPublishedError();
    const address = `${this.downloads}/${encodeURIComponent(tag)}/${this.#feedName}`;
    const { status, body } = await fetchBounded(address, { maxBytes: MAX_ANSWER_BYTES, timeoutMs: TIMEOUT_MS });
    // The release exists by now, so even a 404 is an error of that release: it has no feed for
    // this platform.
    if (status < 200 || status >= 300)
      throw new Error(`The release ${tag} is not complete: ${this.#feedName} (${status})`);
    const info = toUpdateInfo(parse(body.toString()));
    if (!info) throw new Error(`The release ${tag} lists no file that could be checked`);
    // File names from the feed end up in download addresses and in paths of the cache folder. One
    // that is not a plain name therefore rejects the whole release, not just its entry.
    const astray = info.files.find(({ url }) => !isPlainFileName(url));
    if (astray) throw new Error(`The release ${tag} names a file that is none of its own: ${astray.url}`);
    return info;
  }
}

/**
 * The names under which electron-builder publishes its feeds. The architecture counts only on
 * Linux, where everything but arm64 shares `latest-linux.yml`; platforms other than macOS and
 * Windows are treated as Linux.
 */
function feedName(platform: NodeJS.Platform, arch: string): string {
  if (platform === 'darwin') return 'latest-mac.yml';
  if (platform === 'win32') return 'latest.yml';
  return arch === 'arm64' ? 'latest-linux-arm64.yml' : 'latest-linux.yml';
}
