import { vi } from 'vitest';

/** Gives a test without a window the storage of one. */
export function stubLocalStorage(items: Record<string, string> = {}): void {
  const storage = {
    getItem: (key: string) => items[key] ?? null,
    setItem: (key: string, value: string) => (items[key] = value),
    removeItem: (key: string) => delete items[key],
  };
  vi.stubGlobal('addEventListener', () => {});
  // Its keys are listed as those of an object.
  vi.stubGlobal('localStorage', new Proxy(items, { get: (_, name) => Reflect.get(storage, name) }));
}
