import { partitionOf } from '../../../lib/browser/partitions.ts';
import { extensionJarIdFor } from '../../../lib/extensions/jars.ts';
import { activityFromPatch, type ExtensionActionPatch, type ExtensionMailbox } from '../../../lib/extensions/wire.ts';
import type { BrowserJar } from '../../../lib/types/browser/browser.ts';
import type { ExtensionActivity, ExtensionActivityEntry } from '../../../lib/types/extension.ts';
import { Logger } from '../../base/logger.ts';
import { actionIconRelativePath, readIconDataUrl } from '../copy/manifest.ts';
import { extensionSourceDirectory } from '../copy/store-layout.ts';
import type { BrowserExtensionService } from '../extension-service.ts';

/** What the extensions show on their buttons, for the pages to draw. */
export class ExtensionActivities {
  readonly #extensions: BrowserExtensionService;
  /** What the pages know, by jar, extension and tab. */
  readonly #published = new Map<string, ExtensionActivityEntry>();
  /** By jar and extension: an icon that is slow to read must not bring an older state back. */
  readonly #publishing = new Map<string, Promise<void>>();
  readonly #latest = new Map<string, ExtensionMailbox>();
  readonly #icons = new Map<string, Promise<string | null>>();

  constructor(extensions: BrowserExtensionService) {
    this.#extensions = extensions;
  }

  /** For a page that begins to listen. */
  list(): ExtensionActivityEntry[] {
    return [...this.#published.values()];
  }

  /** Each snapshot is whole, so one that was overtaken is never published. */
  publishSnapshot(jar: BrowserJar, extensionId: string, mail: ExtensionMailbox): Promise<void> {
    const key = keyOf(jar, extensionId);
    this.#latest.set(key, mail);
    const published = (this.#publishing.get(key) ?? Promise.resolve())
      .then(() => (this.#latest.get(key) === mail ? this.#publish(jar, extensionId, mail) : undefined))
      .catch((error: unknown) => Logger.dev('Browser extension activity could not be published:', extensionId, error));
    this.#publishing.set(key, published);
    return published;
  }

  /** The extension starts anew or is gone: the pages drop all that they knew of it in this jar. */
  reset(jar: BrowserJar, extensionId: string): void {
    const key = keyOf(jar, extensionId);
    this.#latest.delete(key);
    for (const each of this.#published.keys()) if (each.startsWith(`${key}\0`)) this.#published.delete(each);
    this.#send(jar, { extensionId, tabId: null, activity: null, reset: true });
  }

  /** Its files have changed. */
  forgetIcons(): void {
    this.#icons.clear();
  }

  async #publish(jar: BrowserJar, extensionId: string, { actions, at }: ExtensionMailbox): Promise<void> {
    await this.#publishEntry(jar, extensionId, null, actions.global, at);
    const { tabs } = this.#extensions.environment.browser;
    const open = tabs.all().filter((tab) => tab.partition === partitionOf(jar));
    const numbers = await Promise.all(open.map((tab) => tab.view.extensionTabId().catch(() => -1)));
    for (const [index, { tabId }] of open.entries())
      await this.#publishEntry(jar, extensionId, tabId, actions.tabs[String(numbers[index])] ?? {}, at);
  }

  async #publishEntry(
    jar: BrowserJar,
    extensionId: string,
    tabId: string | null,
    patch: ExtensionActionPatch,
    at: number,
  ): Promise<void> {
    const activity = activityFromPatch(await this.#drawable(extensionId, patch), at);
    const key = `${keyOf(jar, extensionId)}\0${tabId ?? ''}`;
    if (looksOf(this.#published.get(key)?.activity) === looksOf(activity)) return;
    const entry = this.#send(jar, { extensionId, tabId, activity, reset: false });
    if (activity) this.#published.set(key, entry);
    else this.#published.delete(key);
  }

  /** The window's page can load no file of an extension. */
  async #drawable(extensionId: string, patch: ExtensionActionPatch): Promise<ExtensionActionPatch> {
    const address = patch['iconUrl'];
    if (typeof address !== 'string' || address.startsWith('data:image/')) return patch;
    const path = actionIconRelativePath(address, extensionId);
    const folder = extensionSourceDirectory(this.#extensions.environment.configRoot, extensionId);
    const icon = path && this.#icons.getOrInsertComputed(`${extensionId}/${path}`, () => readIconDataUrl(folder, path));
    return { ...patch, iconUrl: (await icon) || null };
  }

  #send({ projectId, boxId }: BrowserJar, change: Omit<ExtensionActivityEntry, 'boxId'>): ExtensionActivityEntry {
    const entry = { boxId: extensionJarIdFor(projectId, boxId), ...change };
    this.#extensions.environment.browser.send('browser:extensionActivity', entry);
    return entry;
  }
}

const looksOf = (activity: ExtensionActivity | null | undefined): string =>
  activity ? JSON.stringify({ ...activity, updatedAt: 0 }) : '';

const keyOf = (jar: BrowserJar, extensionId: string): string => `${partitionOf(jar)}\0${extensionId}`;
