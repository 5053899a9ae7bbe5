import { expect, test } from 'vitest';
import { Exchange, Line } from './line.ts';

test('what an extension asked before the bridge page was there is answered, too, and each call once', async () => {
  const line = new Line(() => undefined, true);
  const early = line.call('menus.create', { id: 'early' });
  // It is gone before anybody listens.
  await new Promise((resolve) => setTimeout(resolve, 20));
  const heard: unknown[] = [];
  const exchange = new Exchange(({ args }) => heard.push(...args));
  await line.call('menus.create', { id: 'late' });
  exchange.open();
  expect(await early).toBe(2);
  expect(heard).toEqual([{ id: 'late' }, { id: 'early' }]);
});
