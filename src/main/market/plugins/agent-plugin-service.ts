/*
 * Lists what the marketplaces offer and installs, updates and uninstalls plugins. Listings are put
 * together on each call from the marketplaces' candidates, the installed records and the
 * bookmarks. An install reads the package, turns it into utilities and matches them with those the
 * plugin already owns; then it downloads into a new folder, saves secrets, writes the registry and
 * the record, and last removes what the previous version left. A failure before the registry is
 * written therefore leaves the previous version in place. Changes are queued by plugin id, while
 * reads do not wait for them.
 */
import { randomBytes } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { posix } from 'node:path';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { errorText } from '../../../lib/error-text.ts';
import {
  MAX_PLUGIN_PAGE,
  type InstalledPlugin,
  type PluginCandidate,
  type PluginDetail,
  type PluginEntry,
  type PluginMarketplace,
  type PluginView,
  type UpdatedPlugin,
} from '../../../lib/types/tools/plugin.ts';
import type { Utility } from '../../../lib/types/utility.ts';
import { slugOf } from '../../../lib/slug.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { SecretsService } from '../../secrets/secrets-service.ts';
import type { MarketRegistry } from '../market-registry.ts';
import { keepAside, managedHash } from '../skills/skill-copies.ts';
import type { WebReader } from '../web-reader.ts';
import { PluginGitHub } from './plugin-github.ts';
import { PluginMarketplaces, type MarketplaceRequest, type PluginStorage } from './plugin-marketplaces.ts';
import { PluginPackage } from './plugin-package.ts';
import { pluginUtilities, type PluginUtility } from './plugin-utilities.ts';
import { StoredList } from './stored-list.ts';

const PACKAGES = 'plugins/packages';
const MAX_README_BYTES = 512 * 1024;
const MAX_BOOKMARKS = 500;
const MAX_CACHED_ICONS = 200;

interface PluginServices {
  storage: PluginStorage;
  registry: MarketRegistry;
  vault: Pick<SecretsService, 'save' | 'remove'>;
  read: WebReader;
}

/** Plugins from the marketplaces of Codex and Claude Code; an installed one is a folder and the utilities it brought. */
export class AgentPluginService {
  readonly #services: PluginServices;
  readonly #github: PluginGitHub;
  readonly #marketplaces: PluginMarketplaces;
  readonly #installed: StoredList<InstalledPlugin>;
  readonly #bookmarks: StoredList<string>;
  /**
   * Null is a remembered answer, namely that the plugin has no usable icon; a missing key means
   * that nothing is known yet.
   */
  readonly #icons = new Map<string, string | null>();
  /**
   * Install, update and uninstall read the record inside the queued task, not before it. Otherwise
   * a second install of the same plugin could start from a record that the first is about to
   * replace.
   */
  readonly #changes = new KeyedQueue();

  constructor(services: PluginServices) {
    const { storage, read } = (this.#services = services);
    this.#github = new PluginGitHub(read);
    this.#marketplaces = new PluginMarketplaces(storage, this.#github);
    this.#installed = new StoredList(storage, 'plugins/installed.json', 'plugins', isInstalledPlugin);
    this.#bookmarks = new StoredList(storage, 'plugins/bookmarks.json', 'ids', (id) => typeof id === 'string');
  }

  listMarketplaces(): Promise<PluginMarketplace[]> {
    return this.#marketplaces.list();
  }

  addMarketplace(request: MarketplaceRequest): Promise<PluginMarketplace> {
    return this.#marketplaces.add(request);
  }

  async removeMarketplace(id: string): Promise<void> {
    // Entries are built from the marketplaces' plugins, so without its marketplace an installed
    // plugin would vanish from the list and could not be updated.
    if ((await this.listInstalled()).some(({ marketplaceId }) => marketplaceId === id))
      throw new Error('Uninstall this marketplace’s plugins before removing the marketplace');
    await this.#marketplaces.remove(id);
  }

  async listEntries(query = '', offset = 0, limit = 40, view: PluginView = 'discover'): Promise<PluginEntry[]> {
    // Despite its name this is one phrase: the entry's joined fields must contain it as it stands.
    // An empty query matches every entry.
    const words = query.trim().toLowerCase();
    const start = Math.max(0, offset);
    // Sorting comes before the cut, so pages follow each other without overlap as long as the
    // entries stay the same. A limit of 0 gives one entry, and one above `MAX_PLUGIN_PAGE` is
    // lowered to it.
    return (await this.#entries())
      .map(({ entry }) => entry)
      .filter((entry) => view === 'discover' || (view === 'bookmarks' ? entry.bookmarked : entry.installed))
      .filter(({ displayName, description, publisher, name, id }) =>
        [displayName, description, publisher ?? '', name, id].join(' ').toLowerCase().includes(words),
      )
      .sort((left, right) => left.displayName.localeCompare(right.displayName))
      .slice(start, start + Math.min(Math.max(limit, 1), MAX_PLUGIN_PAGE));
  }

  async getDetail(id: string): Promise<PluginDetail> {
    const { entry, declared } = await this.#find(id);
    // Returns before any request for the package, since an unsupported source has no place of its
    // own to read from.
    if (!entry.supported) return { entry, readme: null, skills: [], mcpServers: [] };
    // Resolved once, so that the readme and the contents are read from the same branch.
    const source = await this.#github.resolved(entry.source);
    const brought = async () => {
      const files = await PluginPackage.open(this.#github, source, declared);
      // The folder `.` means that the package itself is the skill. It has no base name to show, so
      // the plugin's name stands in.
      const skills = files.skillFolders().map((folder) => (folder === '.' ? entry.name : posix.basename(folder)));
      return { skills, mcpServers: (await files.servers()).map(({ name }) => name) };
    };
    // The two reads fail independently: without a readable readme the field is null, and
    // unreadable contents leave empty lists with the reason in `unread`.
    const [readme, contents] = await Promise.all([
      this.#github.file(source, 'README.md', MAX_README_BYTES).then(String, () => null),
      brought().catch((error: unknown) => ({ skills: [], mcpServers: [], unread: errorText(error) })),
    ]);
    return { entry, readme, ...contents };
  }

  async getIcon(id: string): Promise<string | null> {
    const cached = this.#icons.get(id);
    if (cached !== undefined) return cached;
    // Null means there is no picture to show and is cached below; a thrown error becomes undefined
    // and is not.
    const icon = await this.#find(id)
      .then(({ entry }) => (entry.iconUrl ? this.#github.icon(entry.source, entry.iconUrl) : null))
      .catch(() => undefined);
    // It may come the next time.
    if (icon === undefined) return null;
    // A map iterates in insertion order, so the first key is the one stored longest ago. Reading
    // an icon does not move it back.
    const [oldest] = this.#icons.keys();
    if (oldest && this.#icons.size >= MAX_CACHED_ICONS) this.#icons.delete(oldest);
    this.#icons.set(id, icon);
    return icon;
  }

  setBookmarked(id: string, bookmarked: boolean): Promise<void> {
    // The set keeps an id that is already there at its old place. Past `MAX_BOOKMARKS` the front
    // is cut, so the 501st bookmark pushes out the oldest.
    return this.#bookmarks.change((ids) =>
      bookmarked ? [...new Set([...ids, id])].slice(-MAX_BOOKMARKS) : ids.filter((each) => each !== id),
    );
  }

  listInstalled(): Promise<InstalledPlugin[]> {
    return this.#installed.read();
  }

  install(id: string): Promise<InstalledPlugin> {
    // Installing a plugin that is already installed passes its record on and so works as an
    // update, without reporting what was put aside.
    return this.#changes.run(id, async () => (await this.#install(id, await this.#record(id))).plugin);
  }

  update(id: string): Promise<UpdatedPlugin> {
    return this.#changes.run(id, async () => {
      const previous = await this.#record(id);
      if (!previous) throw new Error('Plugin is not installed');
      const { plugin, kept } = await this.#install(id, previous);
      return { ...plugin, kept };
    });
  }

  uninstall(id: string): Promise<void> {
    return this.#changes.run(id, async () => {
      const plugin = await this.#record(id);
      if (!plugin) return;
      // The record goes last: if a removal fails, the plugin still counts as installed and the
      // uninstall can be repeated. A utility that is already gone does not stop it.
      await this.#discard(plugin.utilityIds, plugin.installPath);
      await this.#installed.change((plugins) => plugins.filter((each) => each.id !== id));
    });
  }

  /**
   * Does the work for both a first install and an update; `previous` is undefined for the first.
   * Must run inside the queue for this id.
   */
  async #install(id: string, previous: InstalledPlugin | undefined) {
    const { storage, registry, vault } = this.#services;
    const { entry, candidate, declared } = await this.#find(id);
    if (entry.unsupportedReason) throw new Error(entry.unsupportedReason);
    const files = await PluginPackage.open(this.#github, entry.source, declared);
    // Every install gets a folder of its own, so the old version's files stay usable until the new
    // record is written. Ten random bytes give the 20 hex digits that `#discard` and `destination`
    // look for.
    const relative = `${PACKAGES}/${randomBytes(10).toString('hex')}`;
    const folder = { relative, absolute: storage.resolve(relative) };
    const secrets = new Map<string, string>();
    // Also fills `secrets` with the plain values by their references. Nothing is in the vault yet,
    // so an error up to the download leaves nothing to undo there.
    const brought = await pluginUtilities(candidate, files, folder, secrets);
    if (brought.length === 0) throw new Error('This plugin has no skill and no MCP server that agents could use here');
    // Comes before the download, so that a package the registry would refuse never reaches the
    // disk.
    registry.validateMany(brought);

    // Only ids from the previous record count as owned. A utility of the same name that the user
    // made is left alone, and a first install owns nothing.
    const owned = (await registry.list()).filter((utility) => previous?.utilityIds.includes(utility.id));
    const { kept, added } = matchUtilities(brought, owned);
    let created: Utility[];
    try {
      await files.download(folder.absolute);
      // Calculated here only to learn which credentials are new and need their value saved. The
      // entries themselves are written further down, from their state at that moment.
      const renewed = kept.map(({ known, utility }) => renewal(known, utility));
      // A value in the package for a variable the user already has a credential for is in neither
      // list, so it is not saved.
      for (const { secretRef } of [...added, ...renewed].flatMap(({ credentials }) => credentials)) {
        const value = secrets.get(secretRef);
        if (value) await vault.save(value, secretRef);
      }
      // Last in the block on purpose: no later step can fail and leave new entries whose folder
      // and secrets the catch has removed.
      created = added.length > 0 ? await registry.createMany(added) : [];
    } catch (error) {
      // Settles all removals, so a failing one neither stops the others nor hides the error that
      // led here.
      await Promise.allSettled([this.#discard([], relative), ...[...secrets.keys()].map((ref) => vault.remove(ref))]);
      throw error;
    }
    // Has to run before the entries are renewed, because renewing overwrites the configuration in
    // which the user's edits are found.
    const changed = previous ? await this.#keepChanged(previous) : [];
    // Its credentials and sign-in may have changed during the download.
    const renewed = await Promise.all(
      kept.map(({ known, utility }) => registry.change(known.id, (current) => renewal(current, utility))),
    );
    const utilities = [...renewed, ...created];

    const now = Date.now();
    // The hashes are taken from the entries as the registry returned them, which is the state the
    // next update compares with. `installedAt` is carried over from the first install.
    const plugin: InstalledPlugin = {
      id,
      name: entry.displayName,
      marketplaceId: entry.marketplaceId,
      version: candidate.version,
      source: files.source,
      installPath: folder.absolute,
      utilityIds: utilities.map((utility) => utility.id),
      installedHashes: Object.fromEntries(utilities.map((utility) => [utility.id, managedHash(utility)])),
      installedAt: previous?.installedAt ?? now,
      updatedAt: now,
    };
    await this.#installed.change((plugins) =>
      previous ? plugins.map((each) => (each.id === id ? plugin : each)) : [...plugins, plugin],
    );
    // Cleans up only after the new record is stored. An empty list still leads to `#discard`,
    // which then removes just the old folder.
    const dropped = previous?.utilityIds.filter((each) => !plugin.utilityIds.includes(each));
    if (previous && dropped) await this.#discard(dropped, previous.installPath);
    return { plugin, kept: changed };
  }

  /** Puts aside what the person changed in an installed plugin, before another version takes its place. */
  async #keepChanged({ utilityIds, installedHashes, updatedAt }: InstalledPlugin): Promise<string[]> {
    const kept: string[] = [];
    for (const utility of await this.#services.registry.list()) {
      const { id, name, kind, config } = utility;
      // Earlier versions of the app kept no hashes.
      const isAsItCame = installedHashes
        ? managedHash(utility) === installedHashes[id]
        : utility.updatedAt <= updatedAt;
      // The loop runs over the whole registry, so entries of others must be skipped by id. In the
      // comparison by time, an entry written at 500 under a record of 600 is as it came; one
      // written at 700 is put aside.
      if (!utilityIds.includes(id) || isAsItCame) continue;
      const text =
        kind === 'skill'
          ? { text: config.instructions }
          : { text: JSON.stringify(config, null, 2), file: 'server.json' };
      kept.push(await keepAside(this.#services, slugOf(name), text));
    }
    return kept;
  }

  /** No folder is ever removed but one that an install named. */
  async #discard(utilityIds: readonly string[], installPath: string): Promise<void> {
    const { registry, storage } = this.#services;
    for (const utilityId of utilityIds) await registry.remove(utilityId);
    // Callers pass an absolute path in the system's form or a relative one with slashes, so both
    // separators are split.
    const name = installPath.split(/[/\\]/).at(-1) ?? '';
    // The path is rebuilt from the last part alone, below the packages folder. A damaged record
    // whose path ends in `Documents` fails the pattern and removes nothing. A folder that is
    // already gone is no error.
    if (/^[0-9a-f]{20}$/.test(name)) await rm(storage.resolve(`${PACKAGES}/${name}`), { recursive: true, force: true });
  }

  async #record(id: string): Promise<InstalledPlugin | undefined> {
    return (await this.listInstalled()).find((plugin) => plugin.id === id);
  }

  /**
   * Needs the plugin to be in a marketplace still, which is why uninstalling goes by `#record`
   * instead.
   */
  async #find(id: string) {
    const found = (await this.#entries()).find(({ entry }) => entry.id === id);
    if (!found) throw new Error('Plugin is no longer in this marketplace');
    return found;
  }

  async #entries() {
    const [plugins, installed, bookmarks] = await Promise.all([
      this.#marketplaces.plugins(),
      this.listInstalled(),
      this.#bookmarks.read(),
    ]);
    return plugins.map(({ candidate, declared, marketplace }) => {
      const record = installed.find(({ id }) => id === candidate.id);
      // Its version may come from the record, so the untouched candidate is returned beside it:
      // `#install` records the candidate's version and `isNewer` compares that one.
      const entry: PluginEntry = {
        ...candidate,
        version: record?.availableVersion ?? candidate.version,
        platform: marketplace.platform,
        marketplaceId: marketplace.id,
        installed: record !== undefined,
        updateAvailable: record !== undefined && isNewer(candidate, record),
        bookmarked: bookmarks.includes(candidate.id),
        supported: candidate.unsupportedReason === undefined,
      };
      return { entry, candidate, declared };
    });
  }
}

function isNewer({ version, source }: PluginCandidate, installed: InstalledPlugin): boolean {
  // Any difference counts, so going from `2` back to `1` is offered too. Without a version the
  // refs are compared, where a changed commit tells of an update but `HEAD` says nothing.
  return version ? version !== installed.version : source.ref !== 'HEAD' && source.ref !== installed.source.ref;
}

/** A utility that stays in an update keeps its id, and with it the user's choices. */
function matchUtilities(brought: readonly PluginUtility[], owned: readonly Utility[]) {
  // Each owned utility can be matched once, so two alike in name and destination are not both
  // mapped to the same entry. What stays unmatched is not returned; `#install` finds it by
  // comparing ids and removes it.
  const left = new Set(owned);
  const added: PluginUtility[] = [];
  const kept: { known: Utility; utility: PluginUtility }[] = [];
  for (const utility of brought) {
    const known = [...left].find((each) => each.name === utility.name && destination(each) === destination(utility));
    if (known) kept.push({ known, utility });
    else added.push(utility);
    if (known) left.delete(known);
  }
  return { kept, added };
}

/** What comes with the new version, beside the credentials and the sign-in that are there. */
function renewal({ config, credentials }: Utility, utility: PluginUtility) {
  // Spread after the new configuration below, so the existing sign-in wins over whatever the
  // package brings.
  const oauth = 'oauth' in config ? { oauth: config.oauth } : undefined;
  const variables = credentials.map(({ environmentVariable }) => environmentVariable);
  // Credentials are told apart by their variable: with `API_KEY` present and a package that brings
  // `API_KEY` and `ZONE_KEY`, only `ZONE_KEY` is added.
  const fresh = utility.credentials.filter(({ environmentVariable }) => !variables.includes(environmentVariable));
  return {
    description: utility.description,
    config: { ...utility.config, ...oauth },
    credentials: [...credentials, ...fresh],
  };
}

/** Who gets a utility's credentials; a server that moved is another utility. */
function destination({ kind, config }: PluginUtility): string {
  if (!('transport' in config)) return kind;
  // Only the origin counts, so a new path on the same host keeps the credentials, while another
  // host, scheme or port does not.
  if (config.transport !== 'stdio') return URL.parse(config.url ?? '')?.origin ?? '';
  // A command inside the package contains the folder name, which differs with every install.
  // Without taking it out, such a server would never match its earlier self.
  return (config.command ?? '').replace(/[0-9a-f]{20}/, '');
}

/**
 * Checks the fields without which a record cannot be used. `installedHashes` is left out, as older
 * records lack it.
 */
function isInstalledPlugin(value: unknown): value is InstalledPlugin {
  if (!isRecord(value)) return false;
  const { id, installPath, utilityIds, source } = value;
  return typeof id === 'string' && typeof installPath === 'string' && Array.isArray(utilityIds) && isRecord(source);
}
