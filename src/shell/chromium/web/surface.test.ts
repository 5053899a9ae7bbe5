import { expect, onTestFinished, test, vi } from 'vitest';
import { Signal } from '../../signal.ts';
import type { AppWindow } from '../../windows.ts';
import type { Jar } from './jar.ts';
import { Surface } from './surface.ts';
import type { ViewLink } from './view-link.ts';

test('no older picture covers a newer one, and the page is asked for as it is when none comes or after many in a row', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let hear = (_frame: object): void => {};
  const told: string[] = [];
  let isRefused = false;
  const session = {
    on: (_event: string, listener: typeof hear) => (hear = listener),
    tell: (command: string) => told.push(command),
    send: async (command: string) => {
      told.push(command);
      if (isRefused) throw new Error('Not attached to an active page');
    },
  };
  const drawn: string[] = [];
  const layers = {
    screen: { width: 800, height: 600, scale: 1, visible: true, dark: false },
    place: () => {},
    draw: ({ bytes }: { bytes: Buffer }) => drawn.push(bytes.toString()),
  };
  const [attached, sessionOpened, ended] = [new Signal<object>(), new Signal(), new Signal()];
  const link = { attached, sessionOpened, ended, page: { session }, isClosed: false };
  const jar = { services: { layersOf: () => layers }, setScale: () => {} };
  const surface = new Surface(1, link as unknown as ViewLink, jar as unknown as Jar);
  link.attached.emit({ session });
  surface.show({} as AppWindow, { x: 0, y: 0, width: 100, height: 100 });
  const send = (text: string, timestamp: number) =>
    hear({ data: Buffer.from(text).toString('base64'), metadata: { timestamp }, sessionId: 1 });
  const streams = () => told.splice(0).filter((command) => /s[a-z]+Screencast$/.test(command));

  const anew = ['Page.stopScreencast', 'Page.startScreencast'];
  expect(streams()).toEqual(['Page.startScreencast']);
  vi.advanceTimersByTime(600);
  expect(streams()).toEqual(anew);
  vi.advanceTimersByTime(800);
  expect(streams()).toEqual([]);
  vi.advanceTimersByTime(200);
  expect(streams()).toEqual(anew);
  vi.setSystemTime(100_400);
  for (const [text, at] of [
    ['one', 100.1],
    ['three', 100.3],
    ['two', 100.2],
    ['four', 100.4],
  ] as const)
    send(text, at);
  expect(drawn).toEqual(['one', 'three', 'four']);
  vi.advanceTimersByTime(500);
  expect(streams()).toEqual(anew);
  send('five', 101);
  vi.advanceTimersByTime(1_000);
  expect([drawn.at(-1), streams()]).toEqual(['five', []]);
  // The newest of many may be the first to come.
  for (const at of [101.8, 101.5, 101.6]) send(`${at}`, at);
  vi.advanceTimersByTime(500);
  expect([drawn.at(-1), streams()]).toEqual(['101.8', anew]);
  send('rests', 102.4);
  vi.advanceTimersByTime(1_000);
  expect(streams()).toEqual([]);
  // Made at once, though a busy machine sends each by itself.
  for (const at of [103.4, 103.5, 103.6]) {
    send('late', at);
    vi.advanceTimersByTime(600);
  }
  expect(streams()).toEqual(anew);
  // The engine refuses the stream, and the last picture of the former one comes late.
  isRefused = true;
  await vi.advanceTimersByTimeAsync(600);
  send('former', 105);
  isRefused = false;
  streams();
  await vi.advanceTimersByTimeAsync(450);
  expect(streams()).toEqual(anew);
  send('whole', 106);
  await vi.advanceTimersByTimeAsync(1_000);
  streams();
  surface.show({} as AppWindow, { x: 0, y: 0, width: 200, height: 100 });
  send('of the old size', 107);
  await vi.advanceTimersByTimeAsync(450);
  expect(streams()).toEqual(anew);
  // The clock was set back.
  send('six', 50);
  expect(drawn.at(-1)).toBe('six');
});
