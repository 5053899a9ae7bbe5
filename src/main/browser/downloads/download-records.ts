/*
 * Reads, merges and trims the stored list of downloads, and works out what a finished, stopped or
 * recovered download reports. On load, the stored JSON is checked entry by entry, trimmed to the
 * cap and sorted by last update. On save, the given records are merged by id into what the file
 * holds, with `updatedAt` deciding between two versions. The functions at the end touch no stored
 * state: they only compute a percentage, a set of changed fields or an error text.
 */
import { MAX_BROWSER_URL_LENGTH } from '../../../lib/browser/addresses.ts';
import { APP_NAME } from '../../../lib/brand.ts';
import { BROWSER_DOWNLOAD_STATES, type BrowserDownload } from '../../../lib/types/browser/browser-chrome.ts';
import { isRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import { wholeNumber } from '../library/stored-fields.ts';
import { isBoxId } from '../validation/ids.ts';

const STORE_VERSION = 1;
const MAX_PERSISTED_DOWNLOADS = 200;
const MAX_PATH_LENGTH = 4_096;
export const MAX_MIME_TYPE_LENGTH = 256;

/** What is needed to ask for the rest of a file. */
export interface DownloadOrigin {
  urlChain: readonly string[];
  /** Where the kept bytes lie; empty without any. */
  stagedPath: string;
  lastModified: string;
  eTag: string;
}

export interface BrowserDownloadRecord extends Omit<BrowserDownload, 'speedBytes' | 'resumable'>, DownloadOrigin {
  /** Whose sign-ins it came with. */
  boxId: string | null;
  /** The instance that runs it, while it is progressing; 0 in records of earlier versions. */
  pid: number;
  updatedAt: number;
}

export class BrowserDownloadStore {
  readonly #file: JsonStore<{ version: number; downloads: BrowserDownloadRecord[] }>;

  constructor(storage: JsonStoreStorage) {
    const parse = (value: unknown) => ({
      version: STORE_VERSION,
      downloads:
        isRecord(value) && Array.isArray(value['downloads'])
          ? value['downloads'].flatMap((entry) => readRecord(entry) ?? [])
          : [],
    });
    this.#file = new JsonStore(storage, {
      path: 'browser/downloads.json',
      parse,
      empty: () => parse(null),
      damaged: 'aside',
    });
  }

  /** Newest first. Never rejects. */
  async load(): Promise<BrowserDownloadRecord[]> {
    try {
      // Trimming keeps the order of the file, so the sort has to follow it.
      return newestFirst(boundDownloadRecords((await this.#file.read()).downloads));
    } catch (error) {
      Logger.error('Browser download records could not be read:', error);
      return [];
    }
  }

  /** What other instances have stored stays; a removed id goes from both sides. */
  async save(records: readonly BrowserDownloadRecord[], removedIds: ReadonlySet<string>): Promise<void> {
    await this.#file.update(({ version, downloads }) => {
      const merged = new Map(downloads.map((record) => [record.id, record]));
      // The later `updatedAt` wins, and on a tie the record handed in does: a stored 500 survives
      // an incoming 400 but gives way to an incoming 500. An id not stored yet counts as 0.
      for (const record of records)
        if ((merged.get(record.id)?.updatedAt ?? 0) <= record.updatedAt) merged.set(record.id, record);
      // Removed ids go before the trim, so they take no place under the cap.
      return { version, downloads: boundDownloadRecords([...merged.values()].filter(({ id }) => !removedIds.has(id))) };
    });
  }
}

const textWithin = (value: unknown, max: number): string | undefined =>
  typeof value === 'string' && value.length <= max ? value : undefined;

/**
 * Drops the whole record when a field it can't do without is unusable; the others fall back to a
 * neutral value, as `startedAt` does to `updatedAt`.
 */
function readRecord(value: unknown): BrowserDownloadRecord | null {
  if (!isRecord(value)) return null;
  // Overlong text counts as missing and isn't cut, since a shortened path or address would point
  // elsewhere. For `id`, `projectId` and `url`, the empty result rejects the record.
  const text = (name: string, max: number): string => textWithin(value[name], max) ?? '';
  const [id, projectId, url] = [text('id', 64), text('projectId', 240), text('url', MAX_BROWSER_URL_LENGTH)];
  // Read without the fallback to empty text: an empty name is accepted, while a missing or
  // overlong one rejects the record.
  const fileName = textWithin(value['fileName'], 512);
  const state = BROWSER_DOWNLOAD_STATES.find((each) => each === value['state']);
  const [receivedBytes, totalBytes, updatedAt] = ['receivedBytes', 'totalBytes', 'updatedAt'].map((name) =>
    wholeNumber(value[name]),
  );
  if (!id || !projectId || !url || !state || fileName === undefined) return null;
  if (receivedBytes === undefined || totalBytes === undefined || updatedAt === undefined) return null;
  const chain: unknown[] = Array.isArray(value['urlChain']) ? value['urlChain'] : [];
  return {
    id,
    tabId: text('tabId', 240),
    projectId,
    fileName,
    url,
    urlChain: chain.flatMap((address) => textWithin(address, MAX_BROWSER_URL_LENGTH) || []),
    mimeType: text('mimeType', MAX_MIME_TYPE_LENGTH),
    receivedBytes,
    totalBytes,
    progress: wholeNumber(value['progress']) ?? 0,
    state,
    paused: value['paused'] === true,
    savePath: text('savePath', MAX_PATH_LENGTH),
    stagedPath: text('stagedPath', MAX_PATH_LENGTH),
    lastModified: text('lastModified', 128),
    eTag: text('eTag', 1_024),
    error: text('error', 512),
    boxId: isBoxId(value['boxId']) ? value['boxId'] : null,
    pid: wholeNumber(value['pid']) ?? 0,
    startedAt: wholeNumber(value['startedAt']) ?? updatedAt,
    updatedAt,
  };
}

const newestFirst = (records: readonly BrowserDownloadRecord[]): BrowserDownloadRecord[] =>
  records.toSorted((one, other) => other.updatedAt - one.updatedAt);

/** Keeps the order, and never drops a running download for one that has stopped. */
export function boundDownloadRecords(
  records: readonly BrowserDownloadRecord[],
  max = MAX_PERSISTED_DOWNLOADS,
): BrowserDownloadRecord[] {
  // Sorting is stable, so the second sort keeps newest first within each rank. With `max` 2, a
  // progressing record updated at 1 and completed ones at 5 and 9, the progressing one and the 9
  // stay.
  const rank = ({ state }: BrowserDownloadRecord): number => (state === 'progressing' ? 0 : 1);
  const taken = new Set(
    newestFirst(records)
      .toSorted((one, other) => rank(one) - rank(other))
      .slice(0, max),
  );
  return records.filter((record) => taken.has(record));
}

/**
 * A total of 0 gives 0 and avoids the division; 150 of 100 bytes gives 100.
 */
export const percentOf = (received: number, total: number): number =>
  total > 0 ? Math.min(100, (received / total) * 100) : 0;

export const completedWith = (receivedBytes: number) =>
  ({
    state: 'completed',
    paused: false,
    receivedBytes,
    speedBytes: 0,
    progress: 100,
    resumable: false,
    error: '',
  }) as const;

/** A download that has stopped with `offset` bytes kept. Without a validator, the rest might belong to another file. */
export function interruptedAt(
  offset: number,
  { totalBytes, savePath }: Pick<BrowserDownload, 'totalBytes' | 'savePath'>,
  { eTag, lastModified }: DownloadOrigin,
) {
  // With 40 of 100 bytes kept, a save path and an ETag, progress is 40 and it can resume. With a
  // total of 0 it can't, because the total is below any kept offset.
  return {
    state: 'interrupted',
    receivedBytes: offset,
    speedBytes: 0,
    progress: percentOf(offset, totalBytes),
    resumable: offset > 0 && totalBytes >= offset && savePath !== '' && (eTag !== '' || lastModified !== ''),
  } as const;
}

/** `kept` counts the bytes that are still there. */
export function errorForRecoveredRun(
  { paused }: Pick<BrowserDownload, 'paused'>,
  resumable: boolean,
  kept: number,
): string {
  // Only a download that wasn't paused blames the closing, as a paused one had stopped before.
  // Paused and resumable gives no error at all.
  const stopped = `The download stopped when ${APP_NAME} closed`;
  if (resumable) return paused ? '' : `${stopped}. Resume it to continue.`;
  if (kept > 0) return `${paused ? '' : `${stopped}. `}Its server sends it only as a whole, so it has to start over.`;
  return paused
    ? 'Its partial file is gone, so it has to start over.'
    : `${stopped} and its partial file is gone, so it has to start over.`;
}
