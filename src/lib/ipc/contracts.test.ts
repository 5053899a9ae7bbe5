/*
 * Puts the channel records of requests, events and page messages into one list and checks what the
 * compiler does not: that no name occurs twice among them, that names keep one form, and that the
 * values are empty at run time.
 */
import { expect, it } from 'vitest';
import { bridgeInvokes } from './bridge-channels.ts';
import { invokeContracts } from './contracts.ts';
import { appEvents, pageSends } from './events.ts';

it('lists every channel once, as a domain and a verb, with nothing behind the name', () => {
  const channels = [...invokeContracts, bridgeInvokes, appEvents, pageSends].flatMap((contract) =>
    Object.entries(contract),
  );
  const names = channels.map(([name]) => name);
  // `indexOf` finds the first place of a name, so a repeated one is left over here and the failure
  // shows which it is.
  expect(names.filter((name, index) => names.indexOf(name) !== index)).toEqual([]);
  // Needs at least one colon and allows more: "app:toast:dismiss" passes, while "toast" or
  // "App:toast" would be listed.
  expect(names.filter((name) => !/^[a-z][A-Za-z-]*(:[a-z][A-Za-z]*)+$/.test(name))).toEqual([]);
  expect(channels.filter(([, value]) => Object.keys(value).length > 0)).toEqual([]);
});
