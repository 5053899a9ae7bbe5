import { vi } from 'vitest';

/** Gives a test without a window the storage of one. It refuses texts that are longer than `most`. */
export function stubLocalStorage(most = Infinity): void {
  const items: Record<string, string> = {};
  const storage = {
    getItem: (key: string) => items[key] ?? null,
    setItem: (key: string, value: string) => {
      if (value.length > most) throw new DOMException('It is full', 'QuotaExceededError');
      items[key] = value;
    },
    removeItem: (key: string) => delete items[key],
  };
  vi.stubGlobal('addEventListener', () => {});
  // Its keys are listed as those of an object.
  vi.stubGlobal('localStorage', new Proxy(items, { get: (_, name) => Reflect.get(storage, name) }));
}
