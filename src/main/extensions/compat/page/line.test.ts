import { expect, test } from 'vitest';
import { Exchange, Line } from './line.ts';

test('what an extension asked before the bridge page was there is answered, too, and each call once, in their order', async () => {
  const line = new Line(() => undefined, true);
  expect(() => line.call('panel.options', { path: () => 'It holds up no later one.' })).toThrow('could not be cloned');
  const early = line.call('menus.create', { id: 'early' });
  // It is gone before anybody listens.
  await new Promise((resolve) => setTimeout(resolve, 20));
  const heard: unknown[] = [];
  const exchange = new Exchange(({ args }) => heard.push(...args));
  const late = line.call('menus.create', { id: 'late' });
  await new Promise((resolve) => setTimeout(resolve, 20));
  exchange.open();
  // On its way before the line has heard of that.
  const latest = line.call('menus.create', { id: 'latest' });
  expect(await Promise.all([early, late, latest])).toEqual([1, 2, 3]);
  // An item that was made after all others were removed would go with them otherwise.
  expect(heard).toEqual([{ id: 'early' }, { id: 'late' }, { id: 'latest' }]);
});
