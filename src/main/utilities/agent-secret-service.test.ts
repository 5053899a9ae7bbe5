/*
 * Exercises the secret service on a test registry with its own storage, vault and keychain. The
 * cases cover parallel storing, finding a value again from the user's words, the notice about
 * secrets that are locked away, and the retry of a failed mask load.
 */
import { expect, test, vi } from 'vitest';
import { followNotices } from '../storage/unheard-notices.ts';
import { AgentSecretService } from './agent-secret-service.ts';
import { TestRegistry } from './registry/test-registry.ts';

test('a utility keeps every credential that agents ask for at the same time', async () => {
  using place = new TestRegistry();
  const { registry, storage, vault } = place;
  const { id: utilityId } = await registry.create({
    kind: 'skill',
    name: 'Tickets',
    description: '',
    config: { instructions: 'Ask' },
  });
  const service = new AgentSecretService(storage, vault, registry);
  const names = ['ONE_KEY', 'TWO_KEY'];
  // Both calls read the utility before either has changed it, so a list built from that early read
  // would lose one credential.
  await Promise.all(
    names.map((name) =>
      service.store({ secretId: name, environmentVariable: name, label: name, value: name, threadId: name, utilityId }),
    ),
  );
  const held = (await registry.get(utilityId))?.credentials ?? [];
  expect(new Set(held.map(({ environmentVariable }) => environmentVariable))).toEqual(new Set(names));
});

// “Live shop” matches two words of `Shop, live` and one of the others, so `live` wins. “You have
// it already” names no utility, and two hold different values for `SHOP_URL`, so nothing is found.
// The printer is named but holds `PRINTER_URL` alone, which also gives nothing.
test.for<[instruction: string, found: string | undefined]>([
  ['the same as in the staging utility', 'staging'],
  ['where the Live shop has it', 'live'],
  ['you have it already', undefined],
  ['use OLD_URL', 'old'],
  ['use TEST_URL', undefined],
  ['as the printer has it', undefined],
])('a stored value is found by the user’s words, and never guessed by its name: “%s”', async ([instruction, found]) => {
  using place = new TestRegistry();
  const { registry, storage, vault } = place;
  const service = new AgentSecretService(storage, vault, registry);
  const keep = (value: string, environmentVariable: string, more: { threadId: string; utilityId?: string }) =>
    service.store({ secretId: '1', label: 'Address', value, environmentVariable, ...more });
  for (const value of ['live', 'staging', 'printer']) {
    const name = `Shop, ${value}`;
    const { id } = await registry.create({ kind: 'skill', name, description: '', config: { instructions: 'Ask' } });
    await keep(value, value === 'printer' ? 'PRINTER_URL' : 'SHOP_URL', { threadId: 'one', utilityId: id });
  }
  // Belongs to a thread, not a utility, so “use OLD_URL” has to find it through the other thread's
  // registry.
  await keep('old', 'OLD_URL', { threadId: 'one' });
  const asked = { secretId: '2', label: 'Address', environmentVariable: 'SHOP_URL', threadId: 'two' };
  expect((await service.reuse({ ...asked, instruction }))?.value).toBe(found);
});

test('the user hears, once, which secrets an agent has to work without', async () => {
  using place = new TestRegistry();
  const heard: string[] = [];
  followNotices(({ message }) => heard.push(message) > 0);
  // No utilities are passed; thread secrets work without them.
  const service = new AgentSecretService(place.storage, place.vault);
  await service.store({ secretId: '1', environmentVariable: 'SHOP_KEY', label: 'Key', value: 'k', threadId: 't' });
  await service.materializeSecretFiles('t');
  expect(heard).toEqual([]);
  // From here the name is still registered but its value can't be read.
  place.keychain.locked = true;
  await service.materializeSecretFiles('t');
  // The same secrets are missing again, so no second notice may follow.
  await service.materializeSecretFiles('t');
  expect(heard).toEqual([expect.stringContaining('without SHOP_KEY')]);
});

test('a conversation whose secrets could not be read for once is read the next time', async () => {
  using place = new TestRegistry();
  const service = new AgentSecretService(place.storage, place.vault);
  const read = vi.fn(async () => ({})).mockRejectedValueOnce(new Error('Too many open files'));
  await expect(service.loadSecretMasks('t', read)).rejects.toThrow('Too many');
  // The first pass reads again after the failure, the second uses the remembered load: two calls
  // in total.
  for (let at = 0; at < 2; at++) await service.loadSecretMasks('t', read);
  expect(read).toHaveBeenCalledTimes(2);
});
