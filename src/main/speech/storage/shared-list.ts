/*
 * Builds a JSON store for a single file that holds a version number and one array under a caller's
 * key. Anything read that is no version 1 record with an array there counts as an empty list.
 */
import { basename, dirname } from 'node:path';
import { isRecord } from '../../../lib/validation.ts';
import { writeJson } from '../../base/stored-files.ts';
import { JsonStore, type JsonStoreOptions } from '../../storage/json-store.ts';

/** A file with one list under `key`, which all instances of the app change. */
export function sharedList<T>(path: string, key: string, damaged: JsonStoreOptions<T[]>['damaged']): JsonStore<T[]> {
  const file = { root: dirname(path), resolve: () => path };
  return new JsonStore<T[]>(
    { ...file, write: (_path, list) => writeJson(path, { version: 1, [key]: list }) },
    {
      path: basename(path),
      // Only the outer shape is checked; elements pass through as T.
      parse: (stored) =>
        isRecord(stored) && stored['version'] === 1 && Array.isArray(stored[key]) ? (stored[key] as T[]) : [],
      empty: () => [],
      damaged,
    },
  );
}
