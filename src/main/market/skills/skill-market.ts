/*
 * Answers what the market shows about skills and which version a source publishes now. Listings,
 * search results and details are parsed from market responses, and a detail from a GitHub source
 * is completed with the stars and `SKILL.md` text read from the repository. Details that were read
 * in full are remembered for five minutes and served from memory unless the caller asks for a
 * fresh one. Version lookups bypass that memory and yield either a git tree hash or a digest from
 * the publisher's index. Every request goes through the injected reader under one time limit and
 * one size limit.
 */
import { posix } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { APP_NAME } from '../../../lib/brand.ts';
import { errorText } from '../../../lib/error-text.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import {
  skillMarketIdentity,
  skillSourceType,
  type SkillMarketIdentity,
} from '../../../lib/skills/skill-market-identity.ts';
import type { SkillMarketDetail, SkillMarketEntry, SkillMarketListing } from '../../../lib/types/tools/skill-market.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, textOf } from '../../../lib/wire-readers.ts';
import type { BoundedResponse } from '../../base/fetch-bounded.ts';
import {
  encodePath,
  GITHUB_API,
  GITHUB_RAW,
  githubRefusal,
  GITHUB_WEB,
  jsonRecord,
  SKILL_MARKET,
  succeeded,
  treeEntries,
  type TreeEntry,
  type WebReader,
} from '../web-reader.ts';
import { embeddedLeaderboard, jsonLdSkill, marketEntry, skillDetailMetadata } from './market-pages.ts';

const TIMEOUT_MS = 20_000;
const MAX_BYTES = 16 * 1024 * 1024;
const DETAIL_LIFETIME_MS = 5 * 60_000;
const MAX_CACHED_DETAILS = 100;
const LISTING_PATHS: Record<SkillMarketListing, string> = { popular: '/', trending: '/trending', hot: '/hot' };
const WELL_KNOWN_PATHS = ['.well-known/agent-skills', '.well-known/skills'];

/** Changes whenever a skill's published files do. */
export interface UpstreamVersion {
  /** The git tree of the skill's folder, or the digest of a domain's index. */
  hash: string;
  /** Where `SKILL.md` lies in the repository. */
  skillPath: string | null;
}

interface UpstreamQuery {
  source: string;
  skillId: string;
  /**
   * With a path that has a folder, that folder is asked for directly; otherwise the whole tree is
   * searched.
   */
  skillPath?: string | null;
  githubToken?: string | null;
}

type RepositoryFacts = Pick<SkillMarketDetail, 'repositoryUrl' | 'githubStars' | 'skillMarkdown' | 'unread'>;

/** What the market, GitHub and the publishers' own domains say about skills. Only reads. */
export class SkillMarket {
  readonly #read: WebReader;
  /**
   * Keyed by identity id. A `Map` iterates in insertion order, which the eviction in `#loadDetail`
   * relies on.
   */
  readonly #details = new Map<string, { detail: SkillMarketDetail; at: number }>();
  readonly #loading = new SingleFlight<SkillMarketDetail>();

  constructor(read: WebReader) {
    this.#read = read;
  }

  async list(listing: SkillMarketListing): Promise<SkillMarketEntry[]> {
    return embeddedLeaderboard(await this.#fetchSkillMarketPage(LISTING_PATHS[listing]));
  }

  /** Among all skills; a listing holds only the first few hundred. */
  async search(query: string): Promise<SkillMarketEntry[]> {
    const answer = parseJson(await this.#fetchSkillMarketPage(`/api/search?q=${encodeURIComponent(query)}&limit=50`));
    const found = isRecord(answer) ? listOf(answer, 'skills') : undefined;
    if (!found) throw new Error('Skills market returned an invalid search result');
    // `raw` is spread last, so its own `skillId` wins over the one derived from `id`:
    // `acme/tools/pdf` gives `pdf` only where the record has none. Records that `marketEntry`
    // cannot use are dropped instead of failing the search.
    return found
      .filter(isRecord)
      .flatMap((raw) => marketEntry({ skillId: textOf(raw, 'id')?.split('/').at(-1), ...raw }) ?? []);
  }

  async #fetchSkillMarketPage(pathname: string): Promise<string> {
    const response = await this.#get(SKILL_MARKET + pathname, { Accept: 'text/html' });
    if (!succeeded(response)) throw new Error(`Skills market request failed (${response.status})`);
    return response.body.toString('utf8');
  }

  /** `fresh` is for the update check, to which a remembered document would hide a change. */
  async loadSkillMarketDetail(rawId: unknown, { fresh = false } = {}): Promise<SkillMarketDetail> {
    const identity = skillMarketIdentity(rawId);
    // A fresh read skips the lookup, but its result still replaces the remembered one.
    const cached = fresh ? undefined : this.#details.get(identity.id);
    if (cached && Date.now() - cached.at < DETAIL_LIFETIME_MS) return structuredClone(cached.detail);
    // Callers get a clone, so changing their detail cannot alter the remembered object.
    return structuredClone(await this.#loading.run(identity.id, () => this.#loadDetail(identity)));
  }

  /** Undefined when the source has the skill no more. */
  async fetchUpstreamSkillVersion(query: UpstreamQuery): Promise<UpstreamVersion | undefined> {
    if (skillSourceType(query.source) === 'well-known') return this.#fetchWellKnownDigest(query);
    // The folder lookup finds nothing when no usable path was recorded or the folder has moved;
    // the search then also supplies the new path.
    return (await this.#fetchFolderSha(query)) ?? this.#discoverSkill(query);
  }

  async #loadDetail({ id, source, skillId, segments }: SkillMarketIdentity): Promise<SkillMarketDetail> {
    // A failed market page rejects the whole load, whereas a failed GitHub read arrives as
    // `unread` and leaves the rest of the detail usable.
    const [html, repository] = await Promise.all([
      this.#fetchSkillMarketPage(`/${encodePath(segments.join('/'))}`),
      this.#githubSkillMetadata(source, skillId),
    ]);
    const page = jsonLdSkill(html);
    if (!page) throw new Error('Skills market returned an invalid skill page');
    // Later spreads win, so `skillId` is only the starting value for `name`, and the repository
    // facts override equal keys from the page.
    const detail = { id, source, skillId, name: skillId, ...page, ...skillDetailMetadata(html), ...repository };
    // A detail with `unread` is not remembered, so the next request tries GitHub again instead of
    // repeating the failure for five minutes.
    if (detail.unread !== undefined) return detail;
    const [oldest] = this.#details.keys();
    // With 100 details held, a new id drops the key inserted first. Replacing a held id needs no
    // room and keeps its place in the order.
    if (oldest && !this.#details.has(id) && this.#details.size >= MAX_CACHED_DETAILS) this.#details.delete(oldest);
    this.#details.set(id, { detail, at: Date.now() });
    return detail;
  }

  async #githubSkillMetadata(source: string, skillId: string): Promise<RepositoryFacts> {
    if (skillSourceType(source) !== 'github') return { repositoryUrl: null, githubStars: null, skillMarkdown: '' };
    const repositoryUrl = `${GITHUB_WEB}/${source}`;
    try {
      // A 404 comes back as undefined: the repository then defaults to an empty record, and the
      // tree yields no entries.
      const [repository = {}, tree] = await Promise.all([
        this.#github(`/repos/${source}`),
        this.#github(`/repos/${source}/git/trees/HEAD?recursive=1`),
      ]);
      const branch = textOf(repository, 'default_branch') ?? 'HEAD';
      const file = treeEntries(tree).find((entry) => isDocumentOf(skillId, entry));
      const document = file && (await this.#get(`${GITHUB_RAW}/${source}/${encodePath(`${branch}/${file.path}`)}`));
      // No matching file gives empty markdown without `unread`; a file that is listed but refused
      // throws, and the catch below turns that into `unread`.
      if (document && !succeeded(document)) throw githubRefusal(document);
      return {
        repositoryUrl,
        githubStars: numberOf(repository, 'stargazers_count') ?? null,
        skillMarkdown: document?.body.toString('utf8') ?? '',
      };
    } catch (error) {
      return { repositoryUrl, githubStars: null, skillMarkdown: '', unread: errorText(error) };
    }
  }

  async #fetchFolderSha({ source, skillPath, githubToken }: UpstreamQuery): Promise<UpstreamVersion | undefined> {
    // A `SKILL.md` at the root has no folder of its own to name in the tree request, so it is left
    // to the search.
    if (!skillPath?.includes('/')) return undefined;
    const folder = encodePath(posix.dirname(skillPath));
    const hash = textOf((await this.#github(`/repos/${source}/git/trees/HEAD:${folder}`, githubToken)) ?? {}, 'sha');
    return hash ? { hash, skillPath } : undefined;
  }

  async #discoverSkill({ source, skillId, githubToken }: UpstreamQuery): Promise<UpstreamVersion | undefined> {
    const entries = treeEntries(await this.#github(`/repos/${source}/git/trees/HEAD?recursive=1`, githubToken));
    // The shallowest match wins: `skills/pdf/SKILL.md` has three segments and beats
    // `plugins/a/skills/pdf/SKILL.md` with five.
    const [document] = entries
      .filter((entry) => entry.type === 'blob' && isDocumentOf(skillId, entry))
      .toSorted((left, right) => left.path.split('/').length - right.path.split('/').length);
    // The hash is that of the folder, not of the document, so a change to any file beside
    // `SKILL.md` counts as a new version.
    const folder =
      document && entries.find(({ type, path }) => type === 'tree' && path === posix.dirname(document.path));
    return folder && { hash: folder.sha, skillPath: document.path };
  }

  async #fetchWellKnownDigest({ source, skillId }: UpstreamQuery): Promise<UpstreamVersion | undefined> {
    for (const path of WELL_KNOWN_PATHS) {
      const address = `https://${source}/${path}/index.json`;
      // A failed request counts as no index, so the second location is still tried.
      const index = await this.#get(address, { Accept: 'application/json' }).then(jsonRecord, () => undefined);
      const hash = (listOf(index ?? {}, 'skills') ?? [])
        .filter(isRecord)
        .map((skill) => skill['name'] === skillId && textOf(skill, 'digest'))
        .find(Boolean);
      if (hash) return { hash, skillPath: null };
    }
    return undefined;
  }

  /** Undefined when GitHub has no such thing. */
  async #github(path: string, token?: string | null): Promise<UnknownRecord | undefined> {
    const authorization = token ? { Authorization: `Bearer ${token}` } : undefined;
    const response = await this.#get(GITHUB_API + path, { Accept: 'application/vnd.github+json', ...authorization });
    // Only a 404 means absence; other refusals throw, so a rate limit is not mistaken for a
    // removed skill.
    if (!succeeded(response) && response.status !== 404) throw githubRefusal(response);
    return jsonRecord(response);
  }

  async #get(url: string, headers: Record<string, string> = {}): Promise<BoundedResponse> {
    return this.#read(url, {
      headers: { 'User-Agent': `${APP_NAME}/desktop`, ...headers },
      timeoutMs: TIMEOUT_MS,
      maxBytes: MAX_BYTES,
    });
  }
}

function isDocumentOf(skillId: string, { path }: TreeEntry): boolean {
  // The added leading slash lets a top-level `pdf/SKILL.md` match `pdf`, while `my-pdf/SKILL.md`
  // does not.
  return `/${path}`.endsWith(`/${skillId}/SKILL.md`);
}
