import {
  boxIdFromPartition,
  browserJarFor,
  browserPartitionFor,
  partitionOf,
} from '../../../lib/browser/partitions.ts';
import { TAB_ENDINGS } from '../../../lib/browser/tab-endings.ts';
import type { BrowserJar, TabCloseReason } from '../../../lib/types/browser/browser.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../../lib/types/thread.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import { listBrowserProfiles, removeBrowserProfiles, type BrowserProfile } from './browser-profiles.ts';

/** Empties and removes jars, and knows which of them have a page. */
export class BrowserJars {
  /** Whoever holds pages that are no tabs adds what answers their jars. */
  readonly pageHolders: (() => readonly BrowserJar[])[] = [];
  readonly #browser: BrowserService;

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  liveJars(): BrowserJar[] {
    const owners = [...this.#browser.tabs.all(), ...this.pageHolders.flatMap((list) => list())];
    const jars = owners.map(({ projectId, boxId }) => browserJarFor(projectId, boxId));
    return [...new Map(jars.map((jar) => [partitionOf(jar), jar])).values()];
  }

  jarHasLivePage(jar: BrowserJar): boolean {
    return this.liveJars().some((live) => partitionOf(live) === partitionOf(jar));
  }

  /** What a clearing of the whole context covers, as box ids. A project's never covers a box, which others use as well. */
  projectJars(projectId: string): (string | null)[] {
    if (projectId !== GLOBAL_BROWSER_PROJECT_ID) return [null];
    const { sessions, environment } = this.#browser;
    const inUse = sessions.configured.flatMap((partition) => boxIdFromPartition(partition) ?? []);
    const listed = environment.library.getGlobalBrowserContextMenuBoxes().map(({ id }) => id);
    return [null, ...new Set([...inUse, ...listed])];
  }

  async clearBoxData(projectId: string, boxId: string): Promise<void> {
    const { hooks, siteData } = this.#browser;
    await hooks.erasingJar.run({ projectId, boxId }, false);
    await siteData.clearJars([{ projectId, boxId }]);
    await hooks.preparingJar.run({ projectId, boxId });
  }

  async forgetBox(projectId: string, boxId: string): Promise<void> {
    const { tabs, permissions } = this.#browser;
    const jar = browserJarFor(projectId, boxId);
    if (jar.boxId === null) throw new Error('The default box cannot be deleted');
    tabs.requestRelease(
      tabs.all().filter((tab) => tab.partition === partitionOf(jar)),
      'deleted',
    );
    const profiles = await this.#endJar(jar);
    const removed = await removeBrowserProfiles(profiles);
    await permissions.forget(partitionOf(jar));
    if (removed.length < profiles.length) throw new Error('The data of this box could not be removed');
  }

  /** Boxes that its tabs used stay as they are. */
  async forgetProject(projectId: string): Promise<BrowserProfile[]> {
    this.releaseProject(projectId, 'deleted');
    const profiles = await this.#endJar({ projectId, boxId: null });
    await this.#browser.permissions.clearProjectPermissionMemory(projectId);
    const removed = await removeBrowserProfiles(profiles);
    if (removed.length > 0) Logger.info('Removed the browser profiles of a deleted project', { projectId, removed });
    return removed;
  }

  releaseProject(projectId: string, reason: TabCloseReason): void {
    this.#browser.tabs.releaseOwnedBy((owner) => owner.projectId === projectId, reason);
    if (TAB_ENDINGS[reason].stopsDownloads) void this.#browser.hooks.projectDropped.run(projectId);
  }

  /** Answers its folders, into which nothing writes any more. */
  async #endJar(jar: BrowserJar): Promise<BrowserProfile[]> {
    const { hooks, sessions, environment } = this.#browser;
    const partition = browserPartitionFor(jar.projectId, jar.boxId);
    await hooks.erasingJar.run(jar, true);
    await sessions
      .close(partition)
      .catch((error: unknown) =>
        Logger.error(`Browser profile "${partition}" could not be emptied before removal:`, error),
      );
    return (await listBrowserProfiles(environment.profilesFolder)).filter((profile) => profile.partition === partition);
  }
}
