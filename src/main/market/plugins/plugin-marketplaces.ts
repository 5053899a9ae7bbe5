/*
 * Keeps the user's plugin marketplaces in two places: a stored list with a short record of each,
 * and one catalog file per marketplace with the manifest as it was read from GitHub. Adding reads
 * the manifest, then writes the catalog and the list entry under the same id; removing undoes
 * both. Listing plugins goes from the list to the catalog files and never to the network. Parsed
 * catalogs stay in memory for as long as their file's text is the same.
 */
import { createHash } from 'node:crypto';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { PLUGIN_PLATFORMS, type PluginMarketplace, type PluginPlatform } from '../../../lib/types/tools/plugin.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import {
  catalogPlugins,
  marketplaceAddress,
  marketplaceName,
  type CatalogPlugin,
  type PluginCatalog,
} from './marketplace-manifest.ts';
import type { PluginGitHub } from './plugin-github.ts';
import { StoredList } from './stored-list.ts';

const SEED_MARKER = 'plugins/seeded.json';
const CLAUDE_MANIFEST = '.claude-plugin/marketplace.json';
/**
 * Tried in this order, and the first manifest that can be read wins. A Codex marketplace may thus
 * fall back on the Claude manifest, but not the other way round.
 */
const MANIFEST_PATHS: Record<PluginPlatform, string[]> = {
  codex: ['.agents/plugins/marketplace.json', CLAUDE_MANIFEST],
  claude: [CLAUDE_MANIFEST],
};

export interface MarketplaceRequest {
  url: string;
  platform: PluginPlatform;
}

const DEFAULT_MARKETPLACES: readonly MarketplaceRequest[] = [
  { url: 'openai/plugins', platform: 'codex' },
  { url: 'anthropics/claude-plugins-official', platform: 'claude' },
];

export type PluginStorage = Pick<
  StorageEngine,
  'root' | 'resolve' | 'write' | 'exists' | 'readRaw' | 'writeRaw' | 'removeRaw'
>;

/** The marketplaces that the user has, each with its manifest as last read. */
export class PluginMarketplaces {
  readonly #storage: PluginStorage;
  readonly #github: PluginGitHub;
  readonly #list: StoredList<PluginMarketplace>;
  /**
   * By marketplace id. The text is the catalog file's content that the plugins were parsed from,
   * and tells whether they still hold.
   */
  readonly #parsed = new Map<string, { text: string; plugins: CatalogPlugin[] }>();

  constructor(storage: PluginStorage, github: PluginGitHub) {
    this.#storage = storage;
    this.#github = github;
    this.#list = new StoredList(storage, 'plugins/marketplaces.json', 'marketplaces', isMarketplace);
  }

  /** Adds the default ones until all have been there once; after that, one that the user removes stays away. */
  async list(): Promise<PluginMarketplace[]> {
    if (!(await this.#storage.exists(SEED_MARKER))) {
      const known = new Set((await this.#list.read()).map(({ id }) => id));
      // The id is made from the short url here but from the resolved repository in add. A default
      // must therefore be written as its plain repository name, or it would look missing although
      // it is stored.
      const missing = DEFAULT_MARKETPLACES.filter(({ platform, url }) => !known.has(marketplaceId(platform, url)));
      // With allSettled, a default that can't be fetched doesn't fail the listing. The marker is
      // then not written, so the next call tries again those that are still missing.
      const outcomes = await Promise.allSettled(missing.map((request) => this.add(request)));
      if (outcomes.every(({ status }) => status === 'fulfilled'))
        await this.#storage.write(SEED_MARKER, { completedAt: Date.now() });
    }
    return this.#list.read();
  }

  /** One that is there already is read anew. */
  async add({ url, platform }: MarketplaceRequest): Promise<PluginMarketplace> {
    const catalog = await this.#readCatalog(url, platform);
    const { plugins } = catalog.payload;
    if (!Array.isArray(plugins)) throw new Error('Marketplace manifest has no plugins list');
    const marketplace: PluginMarketplace = {
      id: marketplaceId(platform, catalog.repository),
      name: marketplaceName(catalog),
      url: `${catalog.repository}@${catalog.ref}`,
      platform,
      pluginCount: plugins.length,
      refreshedAt: Date.now(),
    };
    // The catalog is written before the new list is returned, so if that write fails, no entry is
    // stored that lacks its catalog. An entry with the same id is taken out first: a second add
    // replaces it and moves it to the end.
    await this.#list.change(async (list) => {
      await this.#storage.writeRaw(catalogPath(marketplace.id), JSON.stringify(catalog));
      return [...list.filter(({ id }) => id !== marketplace.id), marketplace];
    });
    return marketplace;
  }

  async remove(id: string): Promise<void> {
    // The list goes first: if removing the file fails, what remains is a catalog that no entry
    // points to, not an entry without its catalog.
    await this.#list.change((list) => list.filter((marketplace) => marketplace.id !== id));
    await this.#storage.removeRaw(catalogPath(id));
    this.#parsed.delete(id);
  }

  /** Every package of every marketplace. A damaged catalog hides only its own. */
  async plugins(): Promise<(CatalogPlugin & { marketplace: PluginMarketplace })[]> {
    const lists = (await this.#list.read()).map(async (marketplace) => {
      const text = (await this.#storage.readRaw(catalogPath(marketplace.id))) ?? '';
      let parsed = this.#parsed.get(marketplace.id);
      // The file is read on each call, but parsed again only when its text differs from that of
      // the last parse. A marketplace that was added anew is thus noticed without clearing
      // anything.
      if (parsed?.text !== text) {
        const catalog = parseJson(text);
        parsed = { text, plugins: isCatalog(catalog) ? catalogPlugins(marketplace, catalog) : [] };
        this.#parsed.set(marketplace.id, parsed);
      }
      // The marketplace comes from the list just read, not from the cache, so a new refreshedAt
      // shows even when the catalog's text is unchanged.
      return parsed.plugins.map((plugin) => ({ ...plugin, marketplace }));
    });
    return (await Promise.all(lists)).flat();
  }

  async #readCatalog(url: string, platform: PluginPlatform): Promise<PluginCatalog> {
    const source = await this.#github.resolved(marketplaceAddress(url));
    for (const manifestPath of MANIFEST_PATHS[platform]) {
      const content = await this.#github.fileIfThere(source, manifestPath);
      const payload = content && parseJson(content.toString('utf8'));
      // JSON that is no object, such as an array, becomes an empty payload. It ends the search
      // here, and add then refuses it for having no plugins list.
      if (payload !== undefined)
        return {
          repository: source.repository,
          ref: source.ref,
          manifestPath,
          payload: isRecord(payload) ? payload : {},
        };
    }
    throw new Error('No compatible Codex or Claude Code marketplace manifest was found');
  }
}

/**
 * The platform is part of the hash, so one repository can be there once for each platform. Letter
 * case is not: OpenAI/Plugins and openai/plugins get the same 16 hex digits.
 */
function marketplaceId(platform: PluginPlatform, repository: string): string {
  return createHash('sha256').update(`${platform}:${repository.toLowerCase()}`).digest('hex').slice(0, 16);
}

/**
 * An id to be removed can come from a caller, so it is encoded to stay a single file name: a/b
 * becomes a%2Fb.
 */
function catalogPath(id: string): string {
  return `plugins/catalogs/${encodeURIComponent(id)}.json`;
}

function isMarketplace(value: unknown): value is PluginMarketplace {
  return (
    isRecord(value) && typeof value['id'] === 'string' && PLUGIN_PLATFORMS.some((each) => each === value['platform'])
  );
}

function isCatalog(value: unknown): value is PluginCatalog {
  if (!isRecord(value)) return false;
  return isRecord(value['payload']) && typeof value['repository'] === 'string' && typeof value['ref'] === 'string';
}
