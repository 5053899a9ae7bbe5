/*
 * Gives the page's code a browser and a connection to the app without a real window. Storage calls
 * end up in the journal, under keys that tell areas apart, and delays run on the timers passed in;
 * the rest are stubs with fixed answers. Messages wait in one queue for each direction before they
 * reach the page's own functions or listeners.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import type { FakeShell } from '../../src/shell/fake.ts';
import type { timersOf } from './played-time.ts';

/** The few things of a browser that the page's state uses. What is stored there outlives the app, for the next with its profile. */
export function browserOf(
  { pid, profile, journal }: typeof computer,
  { setTimeout, clearTimeout }: ReturnType<typeof timersOf>,
) {
  const { pageStorage } = journal;
  // The area is a prefix in one shared store. Session entries carry the pid, so an app with
  // another pid does not see them.
  const stored = (area: string) =>
    new Proxy(
      {
        getItem: (key: string) => pageStorage[area + key] ?? null,
        setItem: (key: string, text: string) => journal.keepForPage(area + key, text),
        removeItem: (key: string) => delete pageStorage[area + key],
      },
      {
        ownKeys: () => Object.keys(pageStorage).flatMap((key) => (key.startsWith(area) ? key.slice(area.length) : [])),
        // Object.keys leaves out a key that is not reported as enumerable, and a proxy must call a
        // key configurable that its target lacks.
        getOwnPropertyDescriptor: () => ({ enumerable: true, configurable: true }),
      },
    );
  const element = {
    dataset: {},
    style: { setProperty() {}, removeProperty() {} },
    classList: { toggle() {} },
    setAttribute() {},
  };
  return {
    localStorage: stored(`local ${profile}/`),
    sessionStorage: stored(`session ${pid}/`),
    requestIdleCallback: (run: () => void) => setTimeout(run, 50),
    requestAnimationFrame: (draw: () => void) => setTimeout(draw, 16),
    cancelAnimationFrame: clearTimeout,
    addEventListener() {},
    innerHeight: 700,
    getComputedStyle: () => ({ getPropertyValue: () => '' }),
    matchMedia: () => ({ matches: false, addEventListener() {} }),
    document: { documentElement: element, addEventListener() {} },
  };
}

const ways = { there: Promise.resolve(), back: Promise.resolve() };

/** A message takes a few milliseconds each way, and none overtakes another, nor one of the page before. */
export function lineTo(
  page: ReturnType<FakeShell['windows']['create']>['contents']['page'],
  arrived: (channel: string, ...args: unknown[]) => void,
): PageApi {
  // Each delay starts when the message before has arrived: delays of 5, 3 and 4 ms, sent together,
  // arrive after 5, 8 and 12.
  const travel = (way: keyof typeof ways): Promise<void> => {
    const ms = 1 + Math.random() * 12;
    return (ways[way] = ways[way].then(() => pause(ms)));
  };
  return {
    ...page,
    send: (...message: Parameters<typeof page.send>) => void travel('there').then(() => page.send(...message)),
    on: (channel: string, listener: (...args: unknown[]) => void) =>
      page.on(channel, (...args) => void travel('back').then(() => listener(...args))),
    async invoke(...message: Parameters<typeof page.invoke>) {
      await travel('there');
      arrived(...message);
      try {
        // Awaited here so that the way back begins once the answer is known. A failure travels
        // back as well.
        return await page.invoke(...message);
      } finally {
        await travel('back');
      }
    },
  } as unknown as PageApi;
}
