/*
 * Stores one JSON file for each switched-off provider, in a folder per harness, through the
 * storage engine it is given. Reading one record and listing a folder share the same private
 * reader, which takes a missing, corrupt or malformed file for no record. They differ in other
 * failures: a single read passes them on, while a listing logs them and leaves that record out.
 * Nothing is cached, so each call sees the files as they are.
 */
import { validateProviderId } from '../../../../lib/providers/base-url-provider-rules.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { readNumber, readRecord, readString } from '../../../../lib/formats/payload.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { Logger } from '../../../base/logger.ts';
import { CorruptFileError } from '../../../base/stored-files.ts';
import type { StorageEngine } from '../../../storage/storage-engine.ts';

const VERSION = 1;
const FOLDER = 'disabled-providers';

export type ParkingStorage = Pick<StorageEngine, 'read' | 'write' | 'remove' | 'list' | 'exists'>;

/**
 * The stored shape apart from the version. The key itself is not here, just the reference by which
 * it can be resolved, absent if none was kept.
 */
export interface DisabledProviderRecord {
  harnessId: string;
  providerId: string;
  name: string;
  disabledAt: number;
  /** As it would stand in the harness's file, without its key. */
  entry: UnknownRecord;
  apiKeyRef?: string | undefined;
}

function logUnreadable(path: string, error: unknown): undefined {
  Logger.error('Disabled provider record could not be read; ignoring it', { path, error: errorText(error) });
}

/** Keeps the switched-off providers of a harness whose own file has no such switch. */
export class DisabledProviderStore {
  readonly #storage: ParkingStorage;

  constructor(storage: ParkingStorage) {
    this.#storage = storage;
  }

  async list(harnessId: string): Promise<DisabledProviderRecord[]> {
    const folder = `${FOLDER}/${harnessId}`;
    // The folder first appears with a saved record, so its absence means an empty list.
    const names = (await this.#storage.exists(folder)) ? await this.#storage.list(folder) : [];
    const ids = names.flatMap((name) => /^(.+)\.json$/.exec(name)?.[1] ?? []);
    const records = await Promise.all(
      ids.map((id) => {
        const path = `${folder}/${id}.json`;
        // One alone must not hide all the others.
        return this.#read(path, harnessId, id).catch((error: unknown) => logUnreadable(path, error));
      }),
    );
    return records.filter((record) => record !== undefined);
  }

  async read(harnessId: string, providerId: string): Promise<DisabledProviderRecord | undefined> {
    return this.#read(pathOf(harnessId, providerId), harnessId, providerId);
  }

  /**
   * Replaces an earlier record of the same provider and stamps it anew; callers can't pass the
   * time themselves.
   */
  async save(record: Omit<DisabledProviderRecord, 'disabledAt'>): Promise<void> {
    const path = pathOf(record.harnessId, record.providerId);
    await this.#storage.write(path, { version: VERSION, ...record, disabledAt: Date.now() });
  }

  async remove(harnessId: string, providerId: string): Promise<void> {
    await this.#storage.remove(pathOf(harnessId, providerId));
  }

  async #read(path: string, harnessId: string, providerId: string): Promise<DisabledProviderRecord | undefined> {
    const value = await this.#storage.read(path).catch((error: unknown) => {
      // Taken for missing, it would be written anew without its key.
      if (!(error instanceof CorruptFileError)) throw error;
      logUnreadable(path, error);
      return null;
    });
    if (value === null) return undefined;
    const entry = readRecord(value, 'entry');
    // The ids inside must match those of the path: a copy of lab.json named other.json still says
    // lab and is ignored, so it can't appear as a second provider.
    if (!entry || readString(value, 'harnessId') !== harnessId || readString(value, 'providerId') !== providerId) {
      Logger.error('Disabled provider record is malformed; ignoring it', { path });
      return undefined;
    }
    return {
      harnessId,
      providerId,
      name: readString(value, 'name') ?? providerId,
      disabledAt: readNumber(value, 'disabledAt'),
      entry,
      apiKeyRef: readString(value, 'apiKeyRef') ?? undefined,
    };
  }
}

/**
 * For the harness pi and the provider lab this gives disabled-providers/pi/lab.json. The id is
 * validated because it becomes part of a path.
 */
const pathOf = (harnessId: string, providerId: string): string =>
  `${FOLDER}/${harnessId}/${validateProviderId(providerId)}.json`;
