import { expect, test } from 'vitest';
import { settingsForNew } from './settings-for-new.ts';
import { Store } from './store.ts';
import type { Workspace } from './workspace.ts';

test('a new thread takes over the model used last, not its account, which may be hidden by now', () => {
  const model = { harnessId: 'codex', providerId: 'openai', modelId: 'large' };
  const used = { id: 't', projectId: 'p', lastActivity: 1, settings: { ...model, accountId: 'private' } };
  const workspace = {
    settings: { config: new Store(null) },
    threads: { all: new Store(new Map([['t', used]])) },
    harnesses: { rows: new Store(null) },
    catalogs: { list: new Store([]) },
  } as unknown as Workspace;
  expect(settingsForNew(workspace, 'p')).toEqual(model);
});
