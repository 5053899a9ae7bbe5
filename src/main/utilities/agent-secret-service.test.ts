import { expect, test } from 'vitest';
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
  await Promise.all(
    names.map((name) =>
      service.store({ secretId: name, environmentVariable: name, label: name, value: name, threadId: name, utilityId }),
    ),
  );
  const held = (await registry.get(utilityId))?.credentials ?? [];
  expect(new Set(held.map(({ environmentVariable }) => environmentVariable))).toEqual(new Set(names));
});

test('the user hears, once, which secrets an agent has to work without', async () => {
  using place = new TestRegistry();
  const heard: string[] = [];
  followNotices(({ message }) => heard.push(message) > 0);
  const service = new AgentSecretService(place.storage, place.vault);
  await service.store({ secretId: '1', environmentVariable: 'SHOP_KEY', label: 'Key', value: 'k', threadId: 't' });
  await service.materializeSecretFiles('t');
  expect(heard).toEqual([]);
  place.keychain.locked = true;
  await service.materializeSecretFiles('t');
  await service.materializeSecretFiles('t');
  expect(heard).toEqual([expect.stringContaining('without SHOP_KEY')]);
});
