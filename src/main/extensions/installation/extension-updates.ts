/*
 * Finds newer Web Store versions of installed extensions, and replaces a copy when asked to. A
 * check only records what is on offer, in maps keyed by extension id. An update downloads the
 * release, compares its permissions with the installed ones, and either swaps the copy in or
 * records what still needs agreement and leaves the old copy. Reopening a lost page takes the same
 * path as a repair. Checks and updates wait until the service is ready, and read the registry
 * again after the network has answered.
 */
import { errorText } from '../../../lib/error-text.ts';
import { addedPermissionLines } from '../../../lib/extensions/permission-words.ts';
import type { BrowserExtensionRecord, BrowserExtensionView } from '../../../lib/types/extension.ts';
import { Logger } from '../../base/logger.ts';
import { DARK_READER_EXTENSION_ID } from '../activity/dark-reader-tabs.ts';
import { extensionPageFileExists, optionsPathOf, popupPathOf, readManifestObject } from '../copy/manifest.ts';
import { extensionSourceDirectory } from '../copy/store-layout.ts';
import type { BrowserExtensionService } from '../extension-service.ts';
import type { WebStoreRelease } from '../packages/web-store.ts';
import { assertLoadable, recordParts } from './extension-installation.ts';

const EXTENSION_UPDATE_CHECK_INTERVAL_MS = 6 * 60 * 60_000;
const CHECKS_AT_ONCE = 2;

/** Looks for newer versions in the Web Store, and puts them in when the user asks for it. */
export class ExtensionUpdates {
  /** The newer version, by extension. */
  readonly available = new Map<string, string>();
  /** What that version may do beyond the installed one, by extension. */
  readonly asks = new Map<string, readonly string[]>();
  readonly #extensions: BrowserExtensionService;
  /** Since the start. */
  readonly #repaired = new Set<string>();
  /**
   * The check that is running, or undefined between checks.
   */
  #check: Promise<string | null> | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(extensions: BrowserExtensionService) {
    this.#extensions = extensions;
  }

  /**
   * The first check runs at once, not after six hours. The timer is unreferenced, so it does not
   * keep the process alive.
   */
  start(): void {
    void this.checkForUpdates();
    this.#timer = setInterval(() => void this.checkForUpdates(), EXTENSION_UPDATE_CHECK_INTERVAL_MS).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  /** Loads nothing. One look at a time; never fails, but answers why an extension could not be looked up. */
  checkForUpdates(): Promise<string | null> {
    // Callers that come during a check share its promise. It is cleared at the end, even after a
    // failure, so that the next call looks again.
    this.#check ??= this.#checkAll()
      .catch((error: unknown) => {
        Logger.dev('Browser extension update checks could not finish:', error);
        return errorText(error);
      })
      .finally(() => (this.#check = undefined));
    return this.#check;
  }

  forget(extensionId: string): void {
    this.available.delete(extensionId);
    this.asks.delete(extensionId);
  }

  /**
   * A repair puts the current version in again, and keeps all that the user chose. A version that may do more waits until
   * the user has agreed.
   */
  async updateFromWebStore(
    extensionId: string,
    { repair = false, agreed = [] }: { repair?: boolean; agreed?: readonly string[] } = {},
  ): Promise<BrowserExtensionView> {
    const { installation, environment, ready, registry } = this.#extensions;
    await ready;
    const record = this.#extensions.installed(extensionId);
    const { webstoreId, version, source } = record;
    // An extension from a folder has no release to compare with or to fetch.
    if (source !== 'webstore' || webstoreId === null)
      throw new Error('Only extensions installed from the Web Store can be updated here');
    if (installation.isChanging(extensionId)) throw new Error('That extension is already being installed or updated');
    const updated = await installation.whileBusy(extensionId, async () => {
      // A repair wants a release even when nothing is newer. Without one, the update has nothing
      // to put in, and any offer noted earlier is dropped.
      const release = repair
        ? await environment.store.release(webstoreId)
        : await environment.store.update(webstoreId, version);
      if (release) return this.#install(record, release, agreed);
      this.forget(extensionId);
      return undefined;
    });
    // Either nothing was newer, or the user has yet to agree. Both may have changed the maps, so
    // the pages are told, and the view still shows the installed version.
    if (!updated) {
      this.#extensions.publish();
      return this.#extensions.toView(registry.get(extensionId) ?? record);
    }
    const view = await installation.reload(updated);
    // The counterpart of the switching off in #install, left until the new copy has been reloaded.
    if (extensionId === DARK_READER_EXTENSION_ID && updated.enabled) await this.#extensions.darkReader.power(true);
    return view;
  }

  /** Before a page of the extension is opened. A copy that has lost it comes from the Web Store again. */
  async ensureExtensionPagesAvailable(extensionId: string, page: 'popup' | 'options'): Promise<void> {
    await this.#extensions.ready;
    const { source } = this.#extensions.installed(extensionId);
    const folder = extensionSourceDirectory(this.#extensions.environment.configRoot, extensionId);
    const manifest = await readManifestObject(folder);
    const path = page === 'popup' ? popupPathOf(manifest) : optionsPathOf(manifest);
    if (path === null || (await extensionPageFileExists(folder, path))) return;
    if (source !== 'webstore') throw new Error('The extension package is missing its settings or popup page');
    // Some packages never had the page that they declare.
    if (this.#repaired.has(extensionId)) return;
    // Noted only after the update resolves, so a failed download can be tried again on the next
    // opening.
    await this.updateFromWebStore(extensionId, { repair: true });
    this.#repaired.add(extensionId);
  }

  #install(
    before: BrowserExtensionRecord,
    release: WebStoreRelease,
    agreed: readonly string[],
  ): Promise<BrowserExtensionRecord | undefined> {
    const { installation, registry, darkReader } = this.#extensions;
    return installation.withPreparedCopy({ release }, async (prepared, finished) => {
      // A 2.0 package offered as 3.0 stops here, as does one with another extension's id.
      if (prepared.id !== before.id || prepared.version !== release.version)
        throw new Error('The downloaded package did not match the Web Store update');
      assertLoadable(prepared);
      const asked = addedPermissionLines(before.declaredPermissions, prepared.declaredPermissions);
      // One line that was not agreed to is enough to hold the version back. With history asked and
      // nothing agreed, the offer and its lines are stored and the old copy stays.
      if (asked.some((line) => !agreed.includes(line))) {
        this.available.set(before.id, release.version);
        this.asks.set(before.id, asked);
        return undefined;
      }
      // Read again, since the download took time. An extension removed meanwhile gives undefined,
      // which also differs from the old version and throws.
      const current = registry.get(before.id);
      if (current?.version !== before.version)
        throw new Error('The installed extension changed before its update could be applied');
      // Comes after the checks above, so a package that they refuse leaves it running.
      if (before.id === DARK_READER_EXTENSION_ID) await darkReader.power(false);
      const parts = recordParts(prepared);
      // The package's parts overwrite the current record, and the user's other choices stay. A pin
      // is lost if the new version has no button.
      const updated = { ...current, ...parts, pinned: current.pinned && parts.hasButton };
      await installation.replaceCopy(updated, finished);
      return updated;
    });
  }

  async #checkAll(): Promise<string | null> {
    await this.#extensions.ready;
    const { registry } = this.#extensions;
    // The filter makes a new array, so the workers can empty it without touching the registry.
    const waiting = registry.list().filter(({ source, webstoreId }) => source === 'webstore' && webstoreId !== null);
    let isNews = false;
    let failure: string | null = null;
    const work = async (): Promise<void> => {
      // Both workers take from one queue, and shift is synchronous, so no record is looked up
      // twice. With three records, whoever finishes first takes the third.
      for (let record = waiting.shift(); record && !this.#extensions.disposed; record = waiting.shift())
        try {
          // The await has to stand first: with isNews in front, the first news would skip all
          // later lookups.
          isNews = (await this.#checkOne(record)) || isNews;
        } catch (error) {
          Logger.dev('Browser extension update check failed:', record.id, error);
          // The first failure is the answer; later ones are only logged, and the queue goes on.
          failure ??= `${record.name} could not be looked up. ${errorText(error)}`;
        }
    };
    await Promise.all(Array.from({ length: CHECKS_AT_ONCE }, work));
    if (isNews) this.#extensions.publish();
    return failure;
  }

  /** Answers whether the pages are to learn something. */
  async #checkOne({ id, version, webstoreId }: BrowserExtensionRecord): Promise<boolean> {
    const { environment, installation, registry, disposed } = this.#extensions;
    if (webstoreId === null || installation.isChanging(id)) return false;
    const newer = (await environment.store.update(webstoreId, version))?.version;
    // The answer is about the version asked for, so it is worthless once that was replaced or
    // removed.
    const isStale = disposed || registry.get(id)?.version !== version || installation.isChanging(id);
    // Also true when nothing is newer and nothing was noted, so a quiet round publishes nothing.
    if (isStale || newer === this.available.get(id)) return false;
    // The noted permission lines belong to the earlier offer. When 3.0 follows 2.0, they must not
    // be shown for it.
    this.forget(id);
    if (newer !== undefined) this.available.set(id, newer);
    return true;
  }
}
