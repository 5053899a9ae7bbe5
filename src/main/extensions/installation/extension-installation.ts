/*
 * Queues installs, runs a few at a time, and puts each finished copy in place of the former one. A
 * job goes from the queue to the running set, and its end settles the caller's promise and starts
 * the next. The copy is made in a staging folder first; only then is the id marked as busy while
 * the old version is unloaded, the files are swapped and the record is written. Uninstalling uses
 * the same marks, so that one extension's files are changed by one piece of work at a time.
 */
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isExtensionId, webstoreExtensionIdFromInput } from '../../../lib/browser/browser-webstore.ts';
import { errorText } from '../../../lib/error-text.ts';
import { missingExtensionCapabilities } from '../../../lib/extensions/permissions.ts';
import type {
  BrowserExtensionRecord,
  BrowserExtensionView,
  ExtensionInstallInput,
  ExtensionInstallPhase,
  ExtensionInstallProgress,
} from '../../../lib/types/extension.ts';
import { Logger } from '../../base/logger.ts';
import { temporaryBeside } from '../../base/stored-files.ts';
import { listBrowserProfiles } from '../../browser/jars/browser-profiles.ts';
import { compatibilityCode } from '../compatibility-code.ts';
import {
  BROWSER_EXTENSION_SOURCE_DIR,
  extensionDirectory,
  extensionDownloadRoot,
  extensionStagingRoot,
} from '../copy/store-layout.ts';
import type { BrowserExtensionService } from '../extension-service.ts';
import { downloadWebStoreRelease, type WebStoreRelease } from '../packages/web-store.ts';
import { MAX_EXTENSIONS } from '../registry/extension-registry.ts';
import type { PreparedExtensionSource, PrepareProgress } from './build-copy.ts';
import { resolveExtensionFolder } from './extension-folder.ts';
import { prepareExtensionSource } from './prepare-extension.ts';
import { swapExtensionSource } from './source-swap.ts';

const MAX_RUNNING = 2;
const REPORT_INTERVAL_MS = 200;
/** The engine loads no others. */
const MANIFEST_V3 = 3;

/**
 * One call of install, from the queue until its promise is settled.
 */
interface InstallJob {
  readonly input: ExtensionInstallInput;
  /**
   * Sent along with each report. webstoreId is null for a folder, and also for store input in
   * which no id was found; #install refuses the latter.
   */
  readonly context: Pick<ExtensionInstallProgress, 'installId' | 'label' | 'webstoreId'>;
  /**
   * Settled by #run, or rejected by refuseWaiting when the job never started.
   */
  readonly done: PromiseWithResolvers<BrowserExtensionView>;
  /** What was last reported, and when. */
  last?: { readonly phase: ExtensionInstallPhase; readonly at: number };
}

type Report = (phase: ExtensionInstallPhase, detail: string, receivedBytes?: number, totalBytes?: number) => void;

/** Installs extensions, two at a time. */
export class ExtensionInstallation {
  /** Extensions whose files are being replaced or removed. */
  readonly busyIds = new Set<string>();
  readonly #extensions: BrowserExtensionService;
  /**
   * Oldest first. A job is in here or in #running, and isChanging looks at both.
   */
  readonly #waiting: InstallJob[] = [];
  readonly #running = new Set<InstallJob>();

  constructor(extensions: BrowserExtensionService) {
    this.#extensions = extensions;
  }

  /**
   * Not async: what it refuses at the door is thrown at once, and later failures arrive through
   * the promise.
   */
  install(input: ExtensionInstallInput): Promise<BrowserExtensionView> {
    const jobs = [...this.#waiting, ...this.#running];
    const webstoreId = input.source === 'webstore' ? webstoreExtensionIdFromInput(input.value) : null;
    if (this.#extensions.disposed) throw new Error('The browser is shutting down');
    // Only queued and running jobs count, so an installId may be used again once its job has
    // ended.
    if (jobs.some(({ context }) => context.installId === input.installId))
      throw new Error('That install is already running');
    // A folder's id is known only when its copy is made, so this check covers store installs
    // alone. whileBusy refuses the rest later.
    if (webstoreId !== null && this.isChanging(webstoreId))
      throw new Error('That extension is already being installed or updated');
    const context = { installId: input.installId, label: input.value || 'extension', webstoreId };
    const job: InstallJob = { input, context, done: Promise.withResolvers() };
    this.#waiting.push(job);
    // A job that finds a free place reports this as well, and goes on to 'resolving' within the
    // same call.
    this.#report(job, 'queued', `Waiting for the ${this.#running.size === 1 ? 'install' : 'installs'} already running`);
    this.#startWaiting();
    return job.done.promise;
  }

  /** Whether an extension is being installed, updated or removed. */
  isChanging(extensionId: string): boolean {
    return (
      this.busyIds.has(extensionId) ||
      [...this.#waiting, ...this.#running].some(({ context }) => context.webstoreId === extensionId)
    );
  }

  refuseWaiting(): void {
    // splice empties the queue, so a running job that ends later finds nothing more to start.
    // Running jobs are left to finish.
    for (const { done } of this.#waiting.splice(0))
      done.reject(new Error('The browser closed before the install started'));
  }

  async uninstall(extensionId: string): Promise<void> {
    if (!isExtensionId(extensionId)) throw new TypeError('Browser extension ID is invalid');
    if (this.isChanging(extensionId)) throw new Error('That extension is being installed or updated');
    const { registry, runtime, updates } = this.#extensions;
    const record = registry.get(extensionId);
    // Removing what is not installed counts as done.
    if (!record) return;
    // The order matters: the extension is unloaded before its files go, and its record goes after
    // them. If the files cannot be deleted, the extension is still listed, and whileBusy has the
    // jars reconciled.
    const failures = await this.whileBusy(extensionId, async () => {
      await runtime?.settled();
      await runtime?.unloadEverywhere(extensionId);
      await this.removeFiles(extensionId);
      await registry.remove(extensionId);
      updates.forget(extensionId);
      this.#extensions.publish();
      // Failed erasures come back as texts instead of being thrown, since a throw would send
      // whileBusy to reload an extension that is already gone.
      return this.#eraseStored(extensionId);
    });
    if (failures.length > 0)
      throw new Error(`${record.name} is gone, but not all that it had stored: ${failures.join(' ')}`);
  }

  /** In every jar, also where it ran once only. Answers what has failed. */
  async #eraseStored(extensionId: string): Promise<string[]> {
    const { environment, web } = this.#extensions.environment.browser;
    // Collected for each jar, so that one that fails does not keep the others from being erased.
    const failures: string[] = [];
    // One after the other: each may start a process.
    for (const { partition } of await listBrowserProfiles(environment.profilesFolder))
      await web
        .session(partition)
        .extensions.erase(extensionId)
        .catch((error: unknown) => failures.push(errorText(error)));
    return failures;
  }

  /** Its files are in nobody else's hands meanwhile. When the work fails, the extension runs again where it did. */
  async whileBusy<T>(extensionId: string, work: () => Promise<T>): Promise<T> {
    // Nothing is awaited between this check and the mark below, so two callers cannot both get
    // through.
    if (this.busyIds.has(extensionId)) throw new Error('That extension is already being installed or updated');
    this.busyIds.add(extensionId);
    try {
      return await work();
    } catch (error) {
      // Released before the jars are reconciled, so that the extension no longer counts as
      // changing while it is loaded again. The second delete, in finally, then finds nothing.
      this.busyIds.delete(extensionId);
      await this.#extensions.runtime
        ?.reconcileLiveJars()
        .catch((failure: unknown) => Logger.error('Browser extensions could not be reloaded:', failure));
      // The caller gets the failure of the work itself; one from reloading is only logged.
      throw error;
    } finally {
      this.busyIds.delete(extensionId);
    }
  }

  /** Fetches a release and makes its copy, which `use` moves to where it belongs. Leaves nothing else behind. */
  async withPreparedCopy<T>(
    source: { readonly release: WebStoreRelease } | { readonly folder: string },
    use: (prepared: PreparedExtensionSource, finished: string) => Promise<T>,
    report: Report = () => {},
  ): Promise<T> {
    const { configRoot } = this.#extensions.environment;
    const staging = temporaryBeside(join(extensionStagingRoot(configRoot), 'copy'));
    const finished = join(staging, BROWSER_EXTENSION_SOURCE_DIR);
    const release = 'release' in source ? source.release : null;
    // Null for a folder, which is not downloaded. Both temporary paths are settled before the try,
    // so that finally can remove them wherever the work stopped.
    const crxPath = release && temporaryBeside(join(extensionDownloadRoot(configRoot), release.id));
    try {
      if (release && crxPath) {
        await mkdir(extensionDownloadRoot(configRoot), { recursive: true });
        const detail = `Downloading version ${release.version}`;
        report('downloading', detail, 0, release.size);
        await downloadWebStoreRelease(release, crxPath, ({ receivedBytes, totalBytes }) =>
          report('downloading', detail, receivedBytes, totalBytes),
        );
      }
      const request = {
        destinationDir: finished,
        crxPath,
        folderPath: 'folder' in source ? source.folder : null,
        expectedId: release?.id ?? null,
        compatibility: await compatibilityCode(),
      };
      const pass = ({ phase, detail, receivedBytes, totalBytes }: PrepareProgress): void =>
        report(phase, detail, receivedBytes, totalBytes);
      // The await is needed: without it, finally would delete the staging folder while `use` is
      // still moving the copy out of it.
      return await use(await prepareExtensionSource(request, pass), finished);
    } finally {
      // allSettled keeps a failed cleanup from taking the place of the result or of the first
      // error. After a successful move, force lets the removal pass over what is no longer there.
      await Promise.allSettled([
        rm(staging, { recursive: true, force: true }),
        ...(crxPath ? [rm(crxPath, { force: true })] : []),
      ]);
    }
  }

  async removeFiles(extensionId: string): Promise<void> {
    const folder = extensionDirectory(this.#extensions.environment.configRoot, extensionId);
    await rm(folder, { recursive: true, force: true });
    this.#extensions.activities.forgetIcons();
  }

  #startWaiting(): void {
    while (this.#running.size < MAX_RUNNING) {
      const job = this.#waiting.shift();
      if (!job) return;
      // Added before the job starts, so that the loop's condition counts it. With one running and
      // three waiting, one more starts and two stay in the queue.
      this.#running.add(job);
      // Not awaited, as the loop must go on to fill the next place. #run catches the job's failure
      // and hands it to the job's promise.
      void this.#run(job);
    }
  }

  async #run(job: InstallJob): Promise<void> {
    try {
      job.done.resolve(await this.#install(job));
    } catch (error) {
      this.#report(job, 'failed', errorText(error));
      job.done.reject(error);
    } finally {
      // Has to leave the set before the queue is looked at, or the finished job would still hold
      // its place and the next one would not start.
      this.#running.delete(job);
      this.#startWaiting();
    }
  }

  async #install(job: InstallJob): Promise<BrowserExtensionView> {
    const { environment, ready, registry } = this.#extensions;
    const { input, context } = job;
    const report: Report = (...line) => this.#report(job, ...line);
    report('resolving', 'Finding the extension');
    // Before the registry has been read, an installed extension would pass for a new one, and the
    // user's choices for it would be lost.
    await ready;
    if (input.source === 'webstore' && context.webstoreId === null)
      throw new Error('That is not a Chrome Web Store id or link');
    // Store input without an id was refused above, so a null id means a folder here.
    const source = context.webstoreId
      ? { release: await environment.store.release(context.webstoreId) }
      : { folder: await resolveExtensionFolder(environment.configRoot, input.value) };
    return this.withPreparedCopy(
      source,
      async (prepared, finished) => {
        const { id } = prepared;
        if (!isExtensionId(id)) throw new Error('The extension did not produce a usable identity');
        // Stands before the swap, so that a copy that cannot run does not push out a working
        // version.
        assertLoadable(prepared);
        const known = registry.get(id);
        // The registry would forget the oldest.
        if (!known && registry.list().length >= MAX_EXTENSIONS)
          throw new Error(`There is room for ${MAX_EXTENSIONS} extensions. Remove one first.`);
        report('registering', 'Installing');
        // Spread after the known record, so name, version and permissions come from the new copy,
        // while site rules and the install date stay. An enabled extension in boxes a and b that
        // is installed for b and c ends up in a, b and c; a disabled one only in b and c.
        const parts = recordParts(prepared);
        // One that runs elsewhere is offered to be installed here as well, and keeps all that the user chose for it.
        const record: BrowserExtensionRecord = {
          blockedHosts: [],
          allowedHosts: [],
          installedAt: Date.now(),
          ...known,
          ...parts,
          id,
          source: input.source,
          webstoreId: context.webstoreId,
          pinned: known?.pinned === true && parts.hasButton,
          enabled: true,
          boxes: [...new Set([...(known?.enabled ? known.boxes : []), ...input.boxes])],
        };
        // Only the swap happens under the mark. Downloading and building are over by now, and a
        // former version was not unloaded for them.
        await this.whileBusy(id, () => this.replaceCopy(record, finished));
        report('done', `Installed ${prepared.name}`);
        return this.reload(record);
      },
      report,
    );
  }

  /** The extension runs nowhere while its files change; when that fails, the former version stays. */
  async replaceCopy(record: BrowserExtensionRecord, finished: string): Promise<void> {
    // Does not mark the id itself: #install calls it inside whileBusy, which also has the jars
    // reconciled when something here throws.
    const { environment, registry, runtime, activities, updates } = this.#extensions;
    await runtime?.settled();
    await runtime?.unloadEverywhere(record.id);
    // Writing the record is handed over as a callback, so that it is part of the swap and not a
    // step after it.
    await swapExtensionSource(environment.configRoot, record.id, finished, () => registry.upsert(record));
    activities.forgetIcons();
    updates.forget(record.id);
  }

  /** Loads a new copy wherever it belongs. */
  async reload(record: BrowserExtensionRecord): Promise<BrowserExtensionView> {
    await this.#extensions.runtime?.reconcileLiveJars();
    this.#extensions.publish();
    // The registry's record goes first, since it may have changed during the loading. The one
    // passed in serves when the id is no longer listed.
    return this.#extensions.toView(this.#extensions.registry.get(record.id) ?? record);
  }

  #report(job: InstallJob, phase: ExtensionInstallPhase, detail: string, receivedBytes = 0, totalBytes = 0): void {
    const at = performance.now();
    // After a report at 1000 ms, one of the same phase at 1150 ms is dropped and one at 1200 ms
    // goes out. Dropped lines are not sent later, so nothing may depend on seeing the last one of
    // a phase. A new phase passes at once.
    if (job.last?.phase === phase && at - job.last.at < REPORT_INTERVAL_MS) return;
    job.last = { phase, at };
    if (phase === 'failed') Logger.dev('Browser extension install failed:', job.context.label, detail);
    this.#extensions.environment.browser.send('browser:extensionInstallProgress', {
      ...job.context,
      phase,
      detail,
      receivedBytes,
      totalBytes,
    });
  }
}

export function assertLoadable({ manifestVersion, name }: PreparedExtensionSource): void {
  if (manifestVersion !== MANIFEST_V3)
    throw new Error(`${name} is a Manifest V${manifestVersion} extension, which this browser no longer runs`);
}

/** What a record takes over from the copy. */
export function recordParts(
  prepared: PreparedExtensionSource,
): Omit<
  BrowserExtensionRecord,
  'id' | 'source' | 'webstoreId' | 'blockedHosts' | 'allowedHosts' | 'pinned' | 'enabled' | 'boxes' | 'installedAt'
> {
  // The fields left out of the return type are the user's choices and the facts of the install,
  // which the caller has to supply.
  const { name, version, description, popupPath, optionsPath, hasButton, iconDataUrl, declaredPermissions } = prepared;
  // manifestVersion is written as the constant and not read from the copy, so assertLoadable has
  // to come first, as it does in #install.
  return {
    name,
    version,
    description,
    popupPath,
    optionsPath,
    hasButton,
    iconDataUrl,
    declaredPermissions,
    ruleResources: prepared.ruleResources,
    manifestVersion: MANIFEST_V3,
    missingCapabilities: missingExtensionCapabilities(prepared),
    warnings: [
      ...(prepared.skippedLinks > 0 ? [`${prepared.skippedLinks} symbolic links in the folder were skipped`] : []),
      ...(prepared.popupMissing ? ['Its popup page is missing from the package, so it has no popup to open.'] : []),
    ],
    injected: prepared.injected,
    sourceHash: prepared.sourceHash,
  };
}
