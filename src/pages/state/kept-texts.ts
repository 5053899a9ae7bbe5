/** Keeps what somebody typed in one of the browser's storages, until it is where it belongs. */
export function keepText(storage: Storage, key: string, text: string): void {
  try {
    storage.setItem(key, text);
  } catch {
    // It is too long to be kept, and an older one must not come back in its place.
    storage.removeItem(key);
  }
}

export const keysFrom = (storage: Storage, prefix: string): string[] =>
  Object.keys(storage).filter((key) => key.startsWith(prefix));
