import { isExtensionId, webstoreExtensionIdFromInput } from '../../lib/browser/browser-webstore.ts';
import { extensionJarIdFor, extensionRunsInJar } from '../../lib/extensions/jars.ts';
import type { BrowserPopupWindow } from '../../lib/types/browser/browser-windows.ts';
import type { BrowserJar } from '../../lib/types/browser/browser.ts';
import type {
  BrowserExtensionView,
  ExtensionActivity,
  ExtensionActivityEntry,
  ExtensionInstallProgress,
  ExtensionSource,
} from '../../lib/types/extension.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import { FirstReading } from '../state/first-reading.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

const STORE_HOSTS = new Set(['chromewebstore.google.com', 'chrome.google.com']);

export const extensionNewsOf = perWorkspace((workspace) => new ExtensionNews(workspace));

/** What is installed, what the extensions show on their buttons, and the windows that they have opened. */
class ExtensionNews {
  /** Null until it was read. */
  readonly list = new Store<readonly BrowserExtensionView[] | null>(null);
  /** By jar, extension and tab. */
  readonly activities = new Store<ReadonlyMap<string, ExtensionActivity>>(new Map());
  readonly installs = new Store<readonly ExtensionInstallProgress[]>([]);
  readonly windows = new Store<readonly BrowserPopupWindow[]>([]);
  /** The window that was opened or chosen last. */
  readonly chosenId = new Store<string | null>(null);
  readonly reading: FirstReading;
  readonly #workspace: Workspace;

  constructor(workspace: Workspace) {
    const { api, notices } = (this.#workspace = workspace);
    api.on('browser:extensions', (list) => this.list.set(list));
    api.on('browser:extensionActivity', (entry) => this.#note(entry));
    api.on('browser:extensionInstallProgress', (progress) => this.#follow(progress));
    api.on('browser:popupWindows', (windows) => this.#take(windows));
    this.reading = new FirstReading(notices, async () => {
      this.list.set(await api.invoke('browser:listExtensions'));
      for (const entry of await api.invoke('browser:listExtensionActivity')) this.#note(entry);
      this.#take(await api.invoke('browser:listPopupWindows'));
    });
  }

  /** In a jar, those that run there. */
  runningIn(list: readonly BrowserExtensionView[] | null, { projectId, boxId }: BrowserJar): BrowserExtensionView[] {
    const jar = extensionJarIdFor(projectId, boxId);
    return (list ?? []).filter((extension) => extension.enabled && extensionRunsInJar(extension, jar));
  }

  /** What is set for the tab goes over what holds everywhere. */
  activityOf({ projectId, boxId }: BrowserJar, extensionId: string, tabId: string): ExtensionActivity | undefined {
    const jar = extensionJarIdFor(projectId, boxId);
    const activities = this.activities.get();
    const everywhere = activities.get(keyOf(jar, extensionId, null));
    const here = activities.get(keyOf(jar, extensionId, tabId));
    return everywhere || here ? { updatedAt: 0, ...everywhere, ...here } : undefined;
  }

  /** Settles when it is installed, or has failed with a notice. */
  install(source: ExtensionSource, value: string, jar?: BrowserJar): Promise<BrowserExtensionView | undefined> {
    return this.#workspace.notices.attempt(() => this.add(source, value, jar));
  }

  /** The same for forms: fails with the reason. Without a jar it runs in the global browser. */
  async add(source: ExtensionSource, value: string, jar?: BrowserJar): Promise<BrowserExtensionView> {
    const { api, notices } = this.#workspace;
    const { projectId, boxId } = jar ?? { projectId: GLOBAL_BROWSER_PROJECT_ID, boxId: null };
    const installId = crypto.randomUUID();
    const input = { installId, source, value, boxes: [boxId ?? ''] };
    const installed = await api.invoke('browser:installExtension', projectId, input).finally(() => {
      this.installs.update((installs) => installs.filter((each) => each.installId !== installId));
    });
    // Beside a page nothing else shows it.
    if (jar)
      notices.add({ kind: 'info', message: `${installed.name} is installed. Pages have it once they load anew.` });
    return installed;
  }

  async installFolder(jar?: BrowserJar): Promise<BrowserExtensionView | undefined> {
    const { api, notices } = this.#workspace;
    const folder = await notices.attempt(() => api.invoke('browser:pickExtensionFolder'));
    return folder ? this.install('folder', folder, jar) : undefined;
  }

  /** Presses its button for a tab. */
  async press(tabId: string, extensionId: string): Promise<void> {
    const { api, notices } = this.#workspace;
    const opened = await notices.attempt(() => api.invoke('browser:openExtensionPopup', tabId, extensionId));
    if (opened) this.chosenId.set(opened);
  }

  #note({ boxId, extensionId, tabId, activity, reset }: ExtensionActivityEntry): void {
    this.activities.update((now) => {
      const own = `${boxId}\0${extensionId}\0`;
      const next = new Map(reset ? [...now].filter(([key]) => !key.startsWith(own)) : now);
      if (activity) next.set(keyOf(boxId, extensionId, tabId), activity);
      else next.delete(keyOf(boxId, extensionId, tabId));
      return next;
    });
  }

  #follow(progress: ExtensionInstallProgress): void {
    const hasEnded = progress.phase === 'done' || progress.phase === 'failed';
    this.installs.update((installs) => [
      ...installs.filter(({ installId }) => installId !== progress.installId),
      ...(hasEnded ? [] : [progress]),
    ]);
  }

  #take(all: readonly BrowserPopupWindow[]): void {
    const windows = all.filter(({ extension }) => extension);
    const before = new Map(this.windows.get().map(({ id, activation }) => [id, activation]));
    const newest = windows.findLast(({ id, activation }) => activation > (before.get(id) ?? -1));
    this.windows.set(windows);
    if (newest) this.chosenId.set(newest.id);
  }
}

/** The extension whose page in the store an address is. */
export function offeredIn(address: string): string | null {
  const url = URL.parse(address);
  const id = url && STORE_HOSTS.has(url.hostname) ? webstoreExtensionIdFromInput(url.pathname) : null;
  return isExtensionId(id) ? id : null;
}

/** Its own name is known only at the end: until then the folder's, or what its address in the store says. */
export function nameOfInstall({ label, webstoreId }: ExtensionInstallProgress): string {
  const parts = label
    .replace(/[?#].*/, '')
    .split(/[\\/]/)
    .filter(Boolean);
  const name = webstoreId === null ? parts.at(-1) : parts.at(-2);
  return name && name !== 'detail' ? name : (webstoreId ?? label);
}

/** In words of few letters: `37 %` while its size is known. */
export function progressText({ phase, receivedBytes, totalBytes }: ExtensionInstallProgress): string {
  if (phase === 'queued') return 'Waiting';
  if (phase !== 'downloading') return 'Installing';
  return totalBytes > 0 ? `Downloading, ${Math.round((receivedBytes / totalBytes) * 100)} %` : 'Downloading';
}

const keyOf = (jar: string, extensionId: string, tabId: string | null): string =>
  `${jar}\0${extensionId}\0${tabId ?? ''}`;
