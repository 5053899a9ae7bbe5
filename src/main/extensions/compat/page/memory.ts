/**
 * Keeps named values in an IndexedDB store that outlives the worker or page. The database is
 * opened once, when the module loads, and both functions wait for that promise before their own
 * transaction. Neither rejects: a failed write is logged, a failed read gives undefined.
 */
const STORE = 'state';

/** Beside the extension's own storage, which it may clear. */
const database = new Promise<IDBDatabase>((resolve, reject) => {
  const opening = indexedDB.open('reroruv-compatibility', 1);
  // The store has no key path, so put needs the name as its second argument.
  opening.onupgradeneeded = () => opening.result.createObjectStore(STORE);
  opening.onsuccess = () => resolve(opening.result);
  opening.onerror = () => reject(opening.error ?? new Error('The state could not be opened'));
});

const settled = <Value>(request: IDBRequest<Value>): Promise<Value> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error('The state could not be reached'));
  });

/** For the next run of the browser. */
export async function keep(name: string, value: unknown): Promise<void> {
  try {
    await settled((await database).transaction(STORE, 'readwrite').objectStore(STORE).put(value, name));
  } catch (error) {
    console.warn(error);
  }
}

export async function kept(name: string): Promise<unknown> {
  try {
    // A name that was never kept gives undefined too, so callers can't tell it from a failure.
    return await settled((await database).transaction(STORE).objectStore(STORE).get(name) as IDBRequest<unknown>);
  } catch {
    return undefined;
  }
}
