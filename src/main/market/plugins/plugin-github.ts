/*
 * Reads repository data from GitHub's API and file contents from its raw host, through the reader
 * it is given. The results keep two cases apart: a 404 means that something is not there, while
 * other failures throw, so callers do not mistake an outage for a missing file. A body that was
 * cut off is not returned as content. `file` and `files` use the ref as it stands, so `HEAD` is
 * replaced only where `resolved` is called.
 */
import { APP_NAME } from '../../../lib/brand.ts';
import type { PluginSource } from '../../../lib/types/tools/plugin.ts';
import { assertRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { textOf } from '../../../lib/wire-readers.ts';
import type { BoundedResponse } from '../../base/fetch-bounded.ts';
import {
  encodePath,
  GITHUB_API,
  githubRefusal,
  GITHUB_RAW,
  GITHUB_WEB,
  succeeded,
  treeEntries,
  type TreeEntry,
  type WebReader,
} from '../web-reader.ts';

const TIMEOUT_MS = 20_000;
const MAX_JSON_BYTES = 12 * 1024 * 1024;
const ICON_TIMEOUT_MS = 10_000;
const MAX_ICON_BYTES = 262_144;
const ICON_ORIGINS = [GITHUB_RAW, GITHUB_WEB, 'https://avatars.githubusercontent.com'];
const ICON_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif', 'image/svg+xml'];
const USER_AGENT = { 'User-Agent': `${APP_NAME}/agent-plugins` };

/** Reads marketplaces and packages from GitHub, each within a time and a size. */
export class PluginGitHub {
  readonly #read: WebReader;
  /**
   * Holds promises rather than names, so calls that come at the same time share one request.
   */
  readonly #defaultBranches = new Map<string, Promise<string>>();

  constructor(read: WebReader) {
    this.#read = read;
  }

  /** The source with its repository's default branch in place of `HEAD`. */
  async resolved(source: PluginSource): Promise<PluginSource> {
    if (source.ref !== 'HEAD') return source;
    // A branch that was found is kept as long as this object lives. A failed lookup is taken out
    // again, or every later call would get the same old error.
    const branch = this.#defaultBranches.getOrInsertComputed(source.repository, (repository) =>
      this.#defaultBranch(repository).catch((error: unknown) => {
        this.#defaultBranches.delete(repository);
        throw error;
      }),
    );
    return { ...source, ref: await branch };
  }

  /** `path` is relative to the source's folder. */
  async file(source: PluginSource, path: string, maxBytes?: number): Promise<Buffer> {
    const content = await this.fileIfThere(source, path, maxBytes);
    if (!content) throw new Error(`The plugin has no file ${path}`);
    return content;
  }

  async fileIfThere(source: PluginSource, path: string, maxBytes = MAX_JSON_BYTES): Promise<Buffer | undefined> {
    const response = await this.#get(fileAddress(source, path), 'text/plain', maxBytes);
    // A 503 throws, whereas a 404 passes on to the next line and gives undefined.
    if (isUnanswered(response)) throw new Error(`Plugin file could not be downloaded (${response.status})`);
    return succeeded(response) ? whole(response) : undefined;
  }

  /** The files below the source's folder, by their paths in it. */
  async files({ repository, ref, path }: PluginSource): Promise<TreeEntry[]> {
    // Encoding keeps a branch such as `feature/x` in one part of the address, as `feature%2Fx`.
    const tree = await this.#json(`/repos/${repository}/git/trees/${encodeURIComponent(ref)}?recursive=1`);
    // A partial list would lead to a package with files missing and no sign of it.
    if (tree['truncated'] === true) throw new Error('The plugin’s repository is too large to be listed');
    // The slash at the end keeps `plugins/re` from also matching `plugins/release/icon.svg`. An
    // empty path gives an empty prefix and so the whole repository.
    const prefix = path && `${path}/`;
    return treeEntries(tree)
      .filter((entry) => entry.type === 'blob' && entry.path.startsWith(prefix))
      .map((entry) => ({ ...entry, path: entry.path.slice(prefix.length) }));
  }

  /** A data address; null for anything but a small picture on GitHub. */
  async icon(source: PluginSource, iconUrl: string): Promise<string | null> {
    const path = iconUrl.replace(/^\.\//, '').replace(/^\//, '');
    if (path.split('/').includes('..')) return null;
    // Only a full HTTPS address is taken as it is. Anything else is a path in the plugin's folder,
    // so `./icon.svg` is read beside its readme.
    const address = iconUrl.startsWith('https://') ? iconUrl : fileAddress(await this.resolved(source), path);
    // Checked before the request, so a manifest cannot make the app contact a host outside the
    // list.
    if (!ICON_ORIGINS.includes(new URL(address).origin)) return null;
    const limits = { timeoutMs: ICON_TIMEOUT_MS, maxBytes: MAX_ICON_BYTES, wholeOnly: true };
    const response = await this.#read(address, { headers: USER_AGENT, ...limits });
    // Thrown rather than returned as null, because the plugin service remembers null but asks
    // again after an error.
    if (isUnanswered(response)) throw new Error(`The icon could not be downloaded (${response.status})`);
    // Drops parameters and case, so `Image/PNG; q=1` becomes `image/png`. A missing header gives
    // an empty type, which is not in the list.
    const type = response.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase() ?? '';
    if (!succeeded(response) || response.truncated || !ICON_TYPES.includes(type)) return null;
    return `data:${type};base64,${response.body.toString('base64')}`;
  }

  async #defaultBranch(repository: string): Promise<string> {
    const branch = textOf(await this.#json(`/repos/${repository}`), 'default_branch');
    if (!branch) throw new Error('Could not resolve the GitHub repository default branch');
    return branch;
  }

  async #json(path: string): Promise<UnknownRecord> {
    const response = await this.#get(GITHUB_API + path, 'application/vnd.github+json', MAX_JSON_BYTES);
    if (!succeeded(response)) throw githubRefusal(response);
    return assertRecord(JSON.parse(whole(response).toString('utf8')), 'GitHub’s answer');
  }

  #get(url: string, accept: string, maxBytes: number): Promise<BoundedResponse> {
    const headers = { ...USER_AGENT, Accept: accept };
    return this.#read(url, { headers, timeoutMs: TIMEOUT_MS, maxBytes, wholeOnly: true });
  }
}

function fileAddress({ repository, ref, path }: PluginSource, file: string): string {
  // The ref is encoded as a single part of the address. Without a folder the file follows
  // directly, which avoids a double slash.
  return `${GITHUB_RAW}/${repository}/${encodeURIComponent(ref)}/${encodePath(path ? `${path}/${file}` : file)}`;
}

/** Whether there is such a file is not known then. */
const isUnanswered = (response: BoundedResponse): boolean => !succeeded(response) && response.status !== 404;

function whole({ body, truncated }: BoundedResponse): Buffer {
  // The start of a script or a JSON text could pass for the whole, so a cut-off body is an error
  // and not a shorter result.
  if (truncated) throw new Error('Plugin response exceeds the download size limit');
  return body;
}
