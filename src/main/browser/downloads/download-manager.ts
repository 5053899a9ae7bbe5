/*
 * Takes in the transfers that the sessions begin, keeps a row for each, and carries the rows
 * across pauses, failures and restarts. A new transfer arrives in `#handleDownload`, is tied to
 * its entry by `#track`, and from then on its news passes through `#change`, which tells the
 * window and the extensions and schedules a write. An interrupted transfer leaves its bytes in a
 * staged file, from which `resume` goes on, while `retry` asks the session anew and waits for
 * `#handleDownload` to match the transfer to the old row. `hydrate` restores the rows of earlier
 * runs, and `prepareForQuit` has to finish before the sessions end.
 */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { withTimeout } from '../../../lib/async/timing.ts';
import { MAX_BROWSER_URL_LENGTH, safeBasename } from '../../../lib/browser/addresses.ts';
import { partitionOf } from '../../../lib/browser/partitions.ts';
import { AGENT_TAB_PREFIX } from '../../../lib/browser/tab-id.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { BrowserDownload } from '../../../lib/types/browser/browser-chrome.ts';
import type { BrowserJar } from '../../../lib/types/browser/browser.ts';
import type { Download, View, WebSession } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import {
  fileSizeOf,
  freeDownloadPath,
  removeFileQuietly,
  restoreStagedDownload,
  stagedDownloadPath,
  stagePartialDownload,
  stillFreePath,
  userDownloadsFolder,
} from './download-files.ts';
import {
  BrowserDownloadStore,
  completedWith,
  errorForRecoveredRun,
  interruptedAt,
  MAX_MIME_TYPE_LENGTH,
  percentOf,
  type BrowserDownloadRecord,
  type DownloadOrigin,
} from './download-records.ts';
import {
  extensionDownloadItem,
  type ExtensionDownloadCommand,
  type ExtensionDownloadEvent,
} from './extension-downloads.ts';

/**
 * Not a hard limit: running and resumable downloads are never trimmed, so the list can grow beyond
 * it.
 */
const MAX_LISTED = 50;
const PROGRESS_INTERVAL_MS = 150;
const WRITE_DELAY_MS = 1_000;
/**
 * How long a start over may wait for its transfer before the row falls back to its former state.
 */
const ADOPTION_TIMEOUT_MS = 30_000;
/**
 * A transfer that does not answer the pause must not hold up the quit for longer than this.
 */
const QUIT_PAUSE_TIMEOUT_MS = 2_000;
const QUIT_PAUSE_SETTLE_MS = 200;

/**
 * Spread over a row when a run begins, so that the error, the speed and the resumable mark of the
 * last run go.
 */
const RUNNING = { state: 'progressing', paused: false, speedBytes: 0, resumable: false, error: '' } as const;
/**
 * The count goes back to zero as well, because a cancelled download keeps no bytes.
 */
const CANCELLED = { ...RUNNING, state: 'cancelled', receivedBytes: 0, progress: 0 } as const;

/**
 * The part that the window sees is `download`; the rest stays in the main process. Entries are
 * compared by identity, so one that goes on must remain the same object.
 */
interface TrackedDownload extends DownloadOrigin {
  /** Replaced as a whole by each change. */
  download: BrowserDownload;
  /**
   * Null for the project's own jar, and for a download whose box has been deleted.
   */
  boxId: string | null;
  /** The transfer, while one runs. */
  item?: Download | undefined;
  updatedAt: number;
  /**
   * Zero until the first news goes out.
   */
  lastEmittedAt: number;
  /**
   * Given with the first event. Without it no extension knows of the download, and its removal is
   * not told either.
   */
  extensionId?: number;
}

/** A start over whose transfer has not come yet. */
interface PendingAdoption {
  readonly entry: TrackedDownload;
  readonly timer: NodeJS.Timeout;
}

/** Every download of every jar. A target file is written only when it is whole; kept bytes wait beside it. */
export class BrowserDownloadManager {
  /** Set by whoever runs extensions. */
  extensionObserver: ((event: ExtensionDownloadEvent) => void) | undefined;
  /** Whether an extension of the jar takes downloads over, which would pull a dialog away under the user. */
  downloadWatcher: ((jar: BrowserJar) => boolean) | undefined;
  readonly #browser: BrowserService;
  readonly #store: BrowserDownloadStore;
  /**
   * The insertion order is the order of the list. A start over sets the same key again and so
   * keeps its place.
   */
  readonly #entries = new Map<string, TrackedDownload>();
  /**
   * By jar and address. A second request for the same key takes the place of the first, whose
   * timer then finds another entry there and leaves it alone.
   */
  readonly #adoptions = new Map<string, PendingAdoption>();
  /**
   * Removed here but not yet in a successful write. The store needs them to tell a removed record
   * from one that another instance has added.
   */
  #removedIds = new Set<string>();
  #lastExtensionId = 0;
  /**
   * Set while a write is owed.
   */
  #timer: NodeJS.Timeout | undefined;
  /**
   * The end of the chain of writes; each new one waits for it, so two never overlap.
   */
  #written: Promise<void> = Promise.resolve();

  constructor(browser: BrowserService) {
    this.#browser = browser;
    this.#store = new BrowserDownloadStore(browser.environment.storage);
    browser.hooks.jarConfigured.add((session, jar) =>
      session.onDownload((item, view) => this.#handleDownload(item, jar, view)),
    );
    browser.hooks.projectDropped.add((projectId) => this.#forgetProject(projectId));
    // An erasure that is not forever leaves the downloads as they are, since their jar lives on.
    browser.hooks.erasingJar.add((jar, forever) => forever && this.#leaveJar(jar));
  }

  get folder(): string {
    return this.#browser.environment.downloadsFolder ?? userDownloadsFolder();
  }

  /**
   * Leaves out what another living instance is downloading. The rest is recovered side by side,
   * yet enters the map sorted by start time, because `Promise.all` keeps the order.
   */
  async hydrate(): Promise<void> {
    const records = (await this.#store.load())
      .filter((record) => !this.#runsElsewhere(record))
      .toSorted((one, other) => one.startedAt - other.startedAt);
    for (const entry of await Promise.all(records.map(recover))) this.#entries.set(entry.download.id, entry);
    // Writes only when the recovery changed a state, for example when a download listed as running
    // turned out to be whole.
    if (records.some(({ id, state }) => this.#entries.get(id)?.download.state !== state)) await this.#persist();
  }

  /** Oldest first. */
  list(projectId: string): BrowserDownload[] {
    return this.#all().filter((download) => download.projectId === projectId);
  }

  inFlight(): BrowserDownload[] {
    return this.#all().filter(({ state }) => state === 'progressing');
  }

  async pause(id: string): Promise<void> {
    const entry = this.#entries.get(id);
    // The row is not touched here; `paused` reaches it through the progress news of the transfer.
    if (entry?.item && !entry.item.paused) await entry.item.pause();
  }

  async resume(id: string): Promise<void> {
    const entry = this.#entries.get(id);
    // A live transfer goes on by itself. One that runs unpaused falls through and does nothing, as
    // `RUNNING` has cleared `resumable`.
    if (entry?.item?.paused) await entry.item.resume();
    else if (entry?.download.resumable) {
      await this.#assertNotElsewhere(id);
      await this.#resumeFromDisk(entry);
    }
  }

  /** From nothing, into the same file. */
  async retry(id: string): Promise<void> {
    await this.#assertNotElsewhere(id);
    // Read after the wait, in which the row may have gone. Nothing below waits, so a second retry
    // finds the row progressing and stops.
    const entry = this.#entries.get(id);
    if (!entry || entry.download.state === 'progressing') return;
    // Where the redirects ended, if any are known. The same address is part of the key under which
    // the new transfer is recognised.
    const url = entry.urlChain.at(-1) ?? entry.download.url;
    const key = adoptionKey(jarOf(entry), url);
    // What the row returns to if no transfer comes: its former state, but with no progress, since
    // the kept bytes are deleted below.
    const previous = { ...entry.download, receivedBytes: 0, progress: 0, paused: false, resumable: false };
    // Does nothing to a row that has been cancelled, removed or given its transfer in the
    // meantime. The key is cleared only if it still belongs to this entry.
    const abandon = (): void => {
      if (this.#adoptions.get(key)?.entry === entry) this.#takeAdoption(key);
      if (this.#isWaiting(entry))
        this.#change(entry, { ...previous, error: 'The download could not be started again.' });
    };
    const timer = setTimeout(abandon, ADOPTION_TIMEOUT_MS).unref();
    // The time of an earlier request, cancelled since, must not run out on this one.
    if (this.#adoptions.get(key)?.entry === entry) this.#takeAdoption(key);
    // This and the change to `RUNNING` must come before the session is asked: `#handleDownload`
    // looks the key up, and it cancels a transfer whose row is not waiting.
    this.#adoptions.set(key, { entry, timer });
    this.#dropKeptBytes(entry);
    this.#change(entry, { ...RUNNING, receivedBytes: 0, totalBytes: 0, progress: 0, startedAt: Date.now() });
    this.#sessionOf(entry).download(url);
  }

  cancel(id: string): void {
    const entry = this.#entries.get(id);
    if (!entry || entry.download.state === 'completed') return;
    // The row changes in `onDone`, once the transfer reports that it was cancelled. Without a
    // transfer it has to change here, and one that a retry still brings is then turned away.
    if (entry.item) return entry.item.cancel();
    this.#dropKeptBytes(entry);
    this.#change(entry, CANCELLED);
  }

  async open(id: string): Promise<void> {
    const download = this.#entries.get(id)?.download;
    // Until a download is completed, its target path may hold a file of the user.
    if (download?.state === 'completed') await this.#browser.environment.openWithSystem(download.savePath);
  }

  async reveal(id: string): Promise<void> {
    const entry = this.#entries.get(id);
    // The staged file comes first, because an unfinished download has nothing at its target.
    if (entry?.download.savePath)
      await this.#browser.environment.showInFolder(entry.stagedPath || entry.download.savePath);
  }

  /** From the list; a finished file stays, and a running transfer goes on unseen. */
  remove(id: string): void {
    const entry = this.#entries.get(id);
    if (!entry) return;
    // A running transfer still owns its bytes. Should it be interrupted later,
    // `#settleInterrupted` finds the row gone and deletes what was kept.
    if (!entry.item) this.#dropKeptBytes(entry);
    this.#entries.delete(id);
    this.#removedIds.add(id);
    this.#browser.send('browser:downloadRemoved', id);
    this.#tellExtensions('onErased', entry);
    this.#schedulePersist();
  }

  cancelProjectDownloads(projectId: string): void {
    for (const { id, state } of this.list(projectId)) if (state === 'progressing') this.cancel(id);
  }

  /**
   * Takes the finished rows too, but not their files.
   */
  #forgetProject(projectId: string): void {
    for (const { id } of this.list(projectId)) this.#stopAndRemove(id);
  }

  /** An extension reaches the downloads of its own jar only. It cancels one to fetch the file itself, so no row stays. */
  async applyExtensionCommand({ method, id: extensionId }: ExtensionDownloadCommand, jar: BrowserJar): Promise<void> {
    const entry = this.#entries.values().find((each) => each.extensionId === extensionId);
    // The numbers are counted across all jars, so an extension could name a download of another
    // one. Comparing partitions stops that.
    if (!entry || partitionOf(jarOf(entry)) !== partitionOf(jar)) return;
    const { id } = entry.download;
    if (method === 'cancel') this.#stopAndRemove(id);
    else if (method === 'erase') this.remove(id);
    else await this[method](id);
  }

  /** Before the sessions end, which delete what their transfers have gathered. */
  async prepareForQuit(): Promise<void> {
    // All at once, so the time limits do not add up over the downloads.
    await Promise.all([...this.#entries.values()].map((entry) => this.#keepForNextStart(entry)));
    // Brings a pending write forward instead of waiting for its timer; the line below also waits
    // for one already under way.
    if (this.#timer) void this.#persist();
    await this.#written;
  }

  async #keepForNextStart(entry: TrackedDownload): Promise<void> {
    const { item } = entry;
    if (!item) return;
    // Read before the pause below, to tell what the user paused from what only the quit stopped.
    const { paused } = item;
    await withTimeout(item.pause(), QUIT_PAUSE_TIMEOUT_MS, 'The download did not pause').catch((error: unknown) =>
      Logger.dev('A browser download could not be paused:', error),
    );
    await wait(QUIT_PAUSE_SETTLE_MS);
    // It may have ended meanwhile.
    if (entry.item !== item) return;
    // Cut loose before the bytes are moved: the callbacks in `#track` ignore a transfer that is no
    // longer the entry's, so its end cannot overwrite the row.
    entry.item = undefined;
    await this.#keepBytes(entry, item);
    this.#change(entry, { ...interruptedAt(item.receivedBytes, entry.download, entry), paused });
  }

  #handleDownload(item: Download, sessionJar: BrowserJar, view: View | undefined): void {
    const restarted = this.#takeAdoption(adoptionKey(sessionJar, item.url));
    // The user cancelled or removed the row while its start over was on the way.
    if (restarted && !this.#isWaiting(restarted)) return item.cancel();
    const tab = view && this.#browser.tabs.tabForView(view);
    // A start over keeps the jar of its row. Otherwise the tab decides, and a download without a
    // tab falls to the jar of the session.
    const { projectId, boxId } = restarted ? jarOf(restarted) : (tab ?? sessionJar);
    const promised = this.#promisedPaths(restarted);
    const defaultPath = freeDownloadPath(this.folder, item.suggestedName, promised);
    // A start over goes back to its former target, or to a numbered name beside it if something
    // lies there now. A new download is saved unasked only where an extension watches.
    if (restarted?.download.savePath) item.saveTo(stillFreePath(restarted.download.savePath, promised));
    else if (this.downloadWatcher?.({ projectId, boxId })) item.saveTo(defaultPath);
    else item.askWhereToSave({ title: 'Save downloaded file', defaultPath });

    // The spreads stand last on purpose: once a path is chosen, `factsOf` replaces the suggested
    // name, so 'report.pdf' may be listed as 'report (1).pdf'.
    const download: BrowserDownload = {
      id: restarted?.download.id ?? randomUUID(),
      tabId: tab?.tabId ?? '',
      projectId,
      fileName: safeBasename(item.suggestedName),
      url: cutText(item.url, MAX_BROWSER_URL_LENGTH),
      mimeType: cutText(item.mimeType, MAX_MIME_TYPE_LENGTH),
      receivedBytes: 0,
      totalBytes: 0,
      progress: 0,
      savePath: '',
      startedAt: Date.now(),
      ...RUNNING,
      ...factsOf(item),
    };
    const { urlChain, lastModified, eTag } = item;
    const fresh = { download, boxId, urlChain, stagedPath: '', lastModified, eTag, updatedAt: 0, lastEmittedAt: 0 };
    // Written into the old object for a start over, so that checks by identity still hold and the
    // entry keeps its `extensionId`.
    const entry: TrackedDownload = Object.assign(restarted ?? {}, fresh);
    this.#entries.set(download.id, entry);
    this.#track(entry, item);
    this.#tellExtensions('onCreated', entry);
    this.#tellExtensions('onDeterminingFilename', entry);
    // Changes nothing in the row, but sends it to the window and schedules its write.
    this.#change(entry, {});
    // A tab that was opened for the file alone never gets a page, and would fetch it again with each start.
    if (tab && !tab.view.navigation.url && !tab.tabId.startsWith(AGENT_TAB_PREFIX))
      this.#browser.tabs.requestRelease([tab]);
  }

  async #resumeFromDisk(entry: TrackedDownload): Promise<void> {
    const { download, stagedPath, urlChain, eTag, lastModified } = entry;
    const kept = await fileSizeOf(stagedPath);
    // Every change makes a new `download` object, so the same one means that nobody cancelled,
    // resumed or removed the row while the file was measured.
    if (entry.download !== download || !this.#holds(entry)) return;
    // The staged file is gone or empty, so there is nothing to continue from.
    if (kept === 0) return this.retry(download.id);
    const { totalBytes, mimeType, url } = download;
    const savePath = stillFreePath(download.savePath, this.#promisedPaths(entry));
    // The transfer goes on in the staged file itself. The validators go with it, since the rest
    // fits only if the server's file is still the same.
    const item = this.#sessionOf(entry).continueDownload({
      savePath,
      partialPath: stagedPath,
      totalBytes,
      urlChain: urlChain.length > 0 ? urlChain : [url],
      mimeType,
      eTag,
      lastModified,
    });
    // Tied to the entry before it runs, so that no news of it is lost.
    this.#track(entry, item);
    this.#change(entry, { ...RUNNING, savePath, fileName: basename(savePath) });
    await item.resume();
  }

  #track(entry: TrackedDownload, item: Download): void {
    entry.item = item;
    // Nothing counts as promised here, so the download leaves its target only for a file that
    // already lies there.
    item.freePath = (savePath) => stillFreePath(savePath, new Set());
    item.onProgress(() => {
      // A transfer that was cut loose or replaced must not change the row.
      if (entry.item !== item) return;
      // A server that sends the file anew sends new validators with it.
      Object.assign(entry, { eTag: item.eTag, lastModified: item.lastModified });
      // A pause or a new target is more than mere progress and is sent without regard to the
      // interval.
      const { paused, savePath } = entry.download;
      this.#change(entry, factsOf(item), paused === item.paused && savePath === item.savePath);
    });
    item.onDone((outcome) => {
      if (entry.item !== item) return;
      // Cleared first, because `#settleInterrupted` goes on only for an entry without a transfer.
      // The trim waits for it, as only then is it known whether the row can be resumed.
      entry.item = undefined;
      if (outcome === 'interrupted') return void this.#settleInterrupted(entry, item).then(() => this.#trim());
      entry.stagedPath = '';
      this.#change(
        entry,
        outcome === 'cancelled'
          ? CANCELLED
          : { ...factsOf(item), ...completedWith(item.receivedBytes || item.totalBytes) },
      );
      this.#trim();
    });
  }

  async #settleInterrupted(entry: TrackedDownload, item: Download): Promise<void> {
    const kept = await this.#keepBytes(entry, item);
    // The row was cancelled or removed while its bytes were being moved, so nobody will ask for
    // them again.
    if (!this.#isWaiting(entry)) return this.#dropKeptBytes(entry);
    const stopped = interruptedAt(kept, entry.download, entry);
    const why = item.failure || 'The download was interrupted.';
    // With 3 of 10 bytes kept and an ETag the user is told to resume; with the same bytes and no
    // validator, to start over; with 0 bytes, that nothing was kept.
    const next = stopped.resumable
      ? 'Resume it to continue.'
      : kept > 0
        ? 'Its server cannot continue it, so it has to start over.'
        : 'Nothing was kept, so it has to start over.';
    const error = `${why} ${next}`;
    this.#change(entry, { ...stopped, paused: false, error });
  }

  /** Answers how many they are. */
  async #keepBytes(entry: TrackedDownload, { partialPath, savePath }: Download): Promise<number> {
    // The staged name is made from the target, so a transfer whose target is not chosen yet keeps
    // nothing.
    entry.stagedPath =
      savePath && (await stagePartialDownload(partialPath, stagedDownloadPath(savePath, entry.download.id)));
    // Measured on disk and not taken from the transfer, whose count may differ from what was
    // written.
    return fileSizeOf(entry.stagedPath);
  }

  #dropKeptBytes(entry: TrackedDownload): void {
    if (entry.stagedPath) void removeFileQuietly(entry.stagedPath);
    entry.stagedPath = '';
  }

  /** A resume or a start over would bring the deleted box's folder back. */
  #leaveJar(jar: BrowserJar): void {
    for (const entry of this.#entries.values()) {
      if (partitionOf(jarOf(entry)) !== partitionOf(jar)) continue;
      // Comes before the box is forgotten, and also ends a start over whose transfer has not come
      // yet.
      if (entry.download.state === 'progressing') this.cancel(entry.download.id);
      // A later start over then runs in the project's own jar.
      entry.boxId = null;
    }
    this.#schedulePersist();
  }

  #stopAndRemove(id: string): void {
    // Fetched before the removal, after which the entry cannot be found. The cancel comes last, so
    // that its outcome meets a row that is gone and sends no more news.
    const item = this.#entries.get(id)?.item;
    this.remove(id);
    item?.cancel();
  }

  #runsElsewhere({ state, pid }: BrowserDownloadRecord): boolean {
    // A record whose process has died is not running anywhere, so this instance may recover it.
    return state === 'progressing' && pid !== process.pid && this.#browser.environment.isInstanceAlive(pid);
  }

  /** Where other downloads will put their files. */
  #promisedPaths(except: TrackedDownload | undefined): Set<string> {
    // The download itself is left out, or its own target would count as taken and it would get a
    // new number each time.
    const others = this.inFlight().filter(({ id }) => id !== except?.download.id);
    return new Set(others.map(({ savePath }) => savePath));
  }

  /** Two instances that list a stopped download would write into one file. */
  async #assertNotElsewhere(id: string): Promise<void> {
    // Loaded afresh, since the other instance may have begun after this one read the list.
    const record = (await this.#store.load()).find((each) => each.id === id);
    if (record && this.#runsElsewhere(record)) throw new Error('Another window of Reroruv is downloading this file.');
  }

  #takeAdoption(key: string): TrackedDownload | undefined {
    const pending = this.#adoptions.get(key);
    // Stops the timer along with the entry, so a transfer that has arrived is not given up later.
    clearTimeout(pending?.timer);
    this.#adoptions.delete(key);
    return pending?.entry;
  }

  /**
   * Goes from the oldest row and stops as soon as 50 are left: of 52 finished downloads the first
   * two go.
   */
  #trim(): void {
    // With one that can be resumed, the bytes would go that it has kept.
    for (const { id, state, resumable } of this.#all())
      if (this.#entries.size > MAX_LISTED && state !== 'progressing' && !resumable) this.remove(id);
  }

  #all(): BrowserDownload[] {
    // A copy, so callers may remove entries while they go through it.
    return Array.from(this.#entries.values(), ({ download }) => download);
  }

  #holds(entry: TrackedDownload): boolean {
    return this.#entries.get(entry.download.id) === entry;
  }

  /** Listed as running, and without a transfer: the user has neither cancelled nor removed it. */
  #isWaiting(entry: TrackedDownload): boolean {
    return this.#holds(entry) && entry.download.state === 'progressing' && !entry.item;
  }

  #sessionOf({ download, boxId }: TrackedDownload): WebSession {
    return this.#browser.sessions.sessionForProject(download.projectId, boxId);
  }

  /** News of mere progress is dropped when it follows other news too closely. */
  #change(entry: TrackedDownload, change: Partial<BrowserDownload>, isMereProgress = false): void {
    // Late news of a removed download ends here and cannot bring its row back.
    if (!this.#holds(entry)) return;
    entry.download = { ...entry.download, ...change };
    entry.updatedAt = Date.now();
    this.#schedulePersist();
    // Only the sending is skipped; the row has changed and will be written. After news at 1000 ms,
    // progress at 1100 is held back and progress at 1150 is sent with all that came before.
    if (isMereProgress && entry.updatedAt - entry.lastEmittedAt < PROGRESS_INTERVAL_MS) return;
    entry.lastEmittedAt = entry.updatedAt;
    this.#browser.send('browser:download', entry.download);
    this.#tellExtensions('onChanged', entry);
  }

  #tellExtensions(name: ExtensionDownloadEvent['name'], entry: TrackedDownload): void {
    if (!this.extensionObserver || (name === 'onErased' && entry.extensionId === undefined)) return;
    // Numbered on the first event, in one sequence for all jars, and the same from then on.
    const id = (entry.extensionId ??= ++this.#lastExtensionId);
    this.extensionObserver({ name, ...jarOf(entry), id, item: extensionDownloadItem(entry.download, id) });
  }

  #schedulePersist(): void {
    // A timer that runs is left alone, so steady progress cannot put the write off: it comes a
    // second after the first unsaved change.
    this.#timer ??= setTimeout(() => void this.#persist(), WRITE_DELAY_MS).unref();
  }

  /** Never rejects. */
  #persist(): Promise<void> {
    clearTimeout(this.#timer);
    // Cleared before the write, so that a change made during it sets a new timer.
    this.#timer = undefined;
    return (this.#written = this.#written.then(async () => {
      // A copy, because more rows may be removed during the save. Only the ids in it are struck
      // off afterwards; after a failure all stay for the next write.
      const removedIds = new Set(this.#removedIds);
      try {
        await this.#store.save(Array.from(this.#entries.values(), recordOf), removedIds);
        this.#removedIds = this.#removedIds.difference(removedIds);
      } catch (error) {
        Logger.error('Browser download records could not be written:', error);
      }
    }));
  }
}

const jarOf = ({ download: { projectId }, boxId }: TrackedDownload): BrowserJar => ({ projectId, boxId });
/**
 * Built on the partition, so that jars which share their storage share the key.
 */
const adoptionKey = (jar: BrowserJar, url: string): string => `${partitionOf(jar)} ${url}`;

/**
 * Leaves out what the transfer does not know yet, so that spreading the result over a row keeps
 * the path, the count and the total it had.
 */
function factsOf({ savePath, receivedBytes, totalBytes, bytesPerSecond, paused }: Download): Partial<BrowserDownload> {
  return {
    ...(savePath && { savePath, fileName: basename(savePath) }),
    // A continued transfer counts nothing until its first new bytes.
    ...(receivedBytes > 0 && { receivedBytes, progress: percentOf(receivedBytes, totalBytes) }),
    ...(totalBytes > 0 && { totalBytes }),
    speedBytes: bytesPerSecond,
    paused,
  };
}

function recordOf({
  download,
  boxId,
  urlChain,
  stagedPath,
  lastModified,
  eTag,
  updatedAt,
}: TrackedDownload): BrowserDownloadRecord {
  // Both hold only for the current run: the speed starts at zero, and `recover` works out anew
  // whether the rest can be resumed.
  const { speedBytes: _speed, resumable: _resumable, progress, ...stored } = download;
  const chain = urlChain.filter((url) => url.length <= MAX_BROWSER_URL_LENGTH);
  // Marks the row as this instance's, which is how others tell that a running download is not
  // theirs.
  const { pid } = process;
  return {
    ...stored,
    progress: Math.round(progress),
    urlChain: chain,
    stagedPath,
    lastModified,
    eTag,
    boxId,
    pid,
    updatedAt,
  };
}

/** Only the staged file counts: whatever lies at the target of an unfinished download is the user's own. */
async function recover(record: BrowserDownloadRecord): Promise<TrackedDownload> {
  const { boxId, pid: _pid, urlChain, stagedPath, lastModified, eTag, updatedAt, ...stored } = record;
  const download = { ...stored, speedBytes: 0, resumable: false };
  const entry = { download, boxId, urlChain, stagedPath, lastModified, eTag, updatedAt, lastEmittedAt: 0 };
  if (record.state === 'completed' || record.state === 'cancelled') return entry;
  const kept = await fileSizeOf(stagedPath);
  const savePath = stillFreePath(record.savePath, new Set());
  // All bytes came, but the file was never put in place. An unknown total of 0 does not count as a
  // match, and if the move fails the row is treated as interrupted.
  if (kept > 0 && kept === record.totalBytes && (await restoreStagedDownload(stagedPath, savePath))) {
    const placed = { savePath, fileName: basename(savePath) };
    return { ...entry, stagedPath: '', download: { ...download, ...placed, ...completedWith(kept) } };
  }
  const stopped = interruptedAt(kept, record, record);
  // The old error stays only while it is still true: its bytes are there, or there never were any.
  // If 3 bytes were recorded and the staged file is gone, a new one is made.
  const keepsError = record.state === 'interrupted' && record.error !== '' && (kept > 0 || record.receivedBytes === 0);
  const error = keepsError ? record.error : errorForRecoveredRun(record, stopped.resumable, kept);
  return { ...entry, download: { ...download, ...stopped, error } };
}
