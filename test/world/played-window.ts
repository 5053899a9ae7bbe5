import { setTimeout as pause } from 'node:timers/promises';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import type { FakeShell } from '../../src/shell/fake.ts';
import { processExists } from '../../src/main/base/process-exists.ts';
import { chance, type Journal } from './journal.ts';

/** The few things of a browser that the page's state uses. What is stored there outlives the app, for the next with its profile. */
export function standInForBrowser(journal: Journal): void {
  const profile = takeProfile(journal);
  const stored = (area: string) =>
    new Proxy(
      {
        getItem: (key: string) => journal.read().pageStorage[area + key] ?? null,
        setItem: (key: string, text: string) => journal.change(({ pageStorage }) => (pageStorage[area + key] = text)),
        removeItem: (key: string) => journal.change(({ pageStorage }) => delete pageStorage[area + key]),
      },
      {
        ownKeys: () =>
          Object.keys(journal.read().pageStorage).flatMap((key) =>
            key.startsWith(area) ? key.slice(area.length) : [],
          ),
        getOwnPropertyDescriptor: () => ({ enumerable: true, configurable: true }),
      },
    );
  const element = {
    dataset: {},
    style: { setProperty() {}, removeProperty() {} },
    classList: { toggle() {} },
    setAttribute() {},
  };
  const browser = {
    localStorage: stored(`local ${profile}/`),
    sessionStorage: stored(`session ${process.pid}/`),
    requestAnimationFrame: (draw: () => void) => setTimeout(draw, 16),
    cancelAnimationFrame: clearTimeout,
    addEventListener() {},
    getComputedStyle: () => ({ getPropertyValue: () => '' }),
    matchMedia: () => ({ matches: false, addEventListener() {} }),
    document: { documentElement: element, addEventListener() {} },
  };
  for (const [name, value] of Object.entries(browser))
    Object.defineProperty(globalThis, name, { value, configurable: true });
}

/** The first that no living app uses. */
function takeProfile(journal: Journal): number {
  journal.reload();
  const free = journal.read().profiles.findIndex((pid) => !processExists(pid));
  const profile = free < 0 ? journal.read().profiles.length : free;
  journal.change(({ profiles }) => (profiles[profile] = process.pid));
  return profile;
}

/** What another window of the app had on its way, and only its own browser knows of, comes back there. */
export function isKeptElsewhere(journal: Journal, word: string): boolean {
  const { pageStorage, profiles } = journal.read();
  return Object.entries(pageStorage).some(([key, text]) => {
    const [, profile] = /^local (\d+)\/sent-drafts\//.exec(key) ?? [];
    return profile !== undefined && profiles[Number(profile)] !== process.pid && text.includes(word);
  });
}

const ways = { there: Promise.resolve(), back: Promise.resolve() };

/** A message takes a few milliseconds each way, and none overtakes another, nor one of the page before. */
export function lineTo(page: ReturnType<FakeShell['windows']['create']>['contents']['page']): PageApi {
  const travel = (way: keyof typeof ways, channel: string): Promise<void> => {
    const ms = 1 + chance(`${channel} ${Date.now()}`) * 12;
    return (ways[way] = ways[way].then(() => pause(ms)));
  };
  return {
    ...page,
    send: (...message: Parameters<typeof page.send>) =>
      void travel('there', message[0]).then(() => page.send(...message)),
    on: (channel: string, listener: (...args: unknown[]) => void) =>
      page.on(channel, (...args) => void travel('back', channel).then(() => listener(...args))),
    async invoke(...message: Parameters<typeof page.invoke>) {
      await travel('there', message[0]);
      try {
        return await page.invoke(...message);
      } finally {
        await travel('back', message[0]);
      }
    },
  } as unknown as PageApi;
}
