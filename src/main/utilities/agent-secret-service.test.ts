import { expect, test } from 'vitest';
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
