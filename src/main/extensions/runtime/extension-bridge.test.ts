/*
 * Runs the bridge against pages held in memory, ending one by a crash and the next by disposal,
 * and counts how many get opened.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { HiddenPage, SessionExtensions } from '../../../shell/index.ts';
import { BrowserExtensionBridge } from './extension-bridge.ts';

test('the bridge of an extension that has crashed starts anew, and whoever asks meanwhile is answered', async () => {
  const endings: ((how: 'closed' | 'crashed') => void)[] = [];
  const openHiddenPage = async (): Promise<HiddenPage> => {
    const { promise, resolve } = Promise.withResolvers<'closed' | 'crashed'>();
    // `push` returns the new length, so the first page answers 'number' with 1 and its successor
    // with 2.
    const number = endings.push(resolve);
    const answers: Record<string, unknown> = { 'typeof __tdlBridgeNext': 'function', number };
    const evaluate = async (source: string) => (source === '__tdlBridgeNext()' ? promise : answers[source]);
    return { ended: promise, evaluate, close: () => resolve('closed') };
  };
  const session = { openHiddenPage, onRestarted: () => () => {} } as unknown as SessionExtensions;
  const bridge = new BrowserExtensionBridge({ session, extensionId: 'a', greetings: () => [], hear: () => {} });
  expect(await bridge.ask('number')).toBe(1);
  endings[0]?.('crashed');
  // Lets the crash reach the bridge, which then holds the promise of the next page; asked any
  // sooner, the first page would still answer 1.
  await nextTurn();
  expect(await bridge.ask('number')).toBe(2);
  bridge.dispose();
  await nextTurn();
  expect(endings).toHaveLength(2);
});
