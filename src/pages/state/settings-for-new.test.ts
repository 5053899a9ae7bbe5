/*
 * Checks how settingsForNew picks model and rights for a new thread, with workspaces reduced to
 * the four stores that it reads. The first test covers taking over from earlier threads, the
 * second the first offer when there are none, the third the case where the remembered provider is
 * gone.
 */
import { expect, test } from 'vitest';
import { ASSISTANT_SPACE_ID } from '../../lib/types/thread.ts';
import { settingsForNew } from './settings-for-new.ts';
import type { BaseUrlProvider } from '../../lib/types/providers/base-url-provider.ts';
import { providersOf } from '../providers/providers.ts';
import { Store } from './store.ts';
import type { Workspace } from './workspace.ts';

test('a new thread takes over the model that the user used last, not its account, and rights only within a project', () => {
  const model = { harnessId: 'codex', providerId: 'openai', modelId: 'large' };
  const settings = { ...model, accountId: 'hidden-by-now', permissionLevel: 'full_access' };
  const used = ['p', ASSISTANT_SPACE_ID].map((projectId) => ({ id: projectId, projectId, lastActivity: 1, settings }));
  // Newer than the user's threads and in the same project, so their small model would win if
  // threads begun by agents or schedules were counted.
  const byAgents = [{ coordinatorThreadId: 'p' }, { assistantTaskId: 'nightly' }].map((begun, index) => ({
    id: `by agents ${index}`,
    projectId: 'p',
    lastActivity: 2,
    settings: { ...settings, modelId: 'small', permissionLevel: 'auto_review' },
    ...begun,
  }));
  // With no rows and no catalogs nothing counts as gone, so the settings of the threads stay
  // usable.
  const workspace = {
    settings: { config: new Store(null) },
    threads: { all: new Store(new Map([...used, ...byAgents].map((thread) => [thread.id, thread]))) },
    harnesses: { rows: new Store(null) },
    catalogs: { list: new Store([]) },
  } as unknown as Workspace;
  expect(settingsForNew(workspace, 'p')).toEqual({ ...model, permissionLevel: 'full_access' });
  // No thread belongs to this project, so the model comes from elsewhere and the rights stay
  // behind.
  expect(settingsForNew(workspace, 'another')).toEqual(model);
  // Here the last thread is of the same space, yet the assistant still gets no rights.
  expect(settingsForNew(workspace, ASSISTANT_SPACE_ID)).toEqual(model);
});

test('a first thread takes an added provider, which has its key, before the models of an agent that nobody is signed in to', () => {
  const models = [{ id: 'large' }];
  // The offer that needs the sign-in comes first, so taking simply the first with models would
  // fail the test.
  const offers = ['openai', 'tdl-company'].map((id) => ({ id, harnessId: 'codex', models }));
  const row = { id: 'codex', status: 'available', signIn: { state: 'unauthenticated' } };
  const workspace = {
    settings: { config: new Store(null) },
    threads: { all: new Store(new Map()) },
    harnesses: { rows: new Store([row]) },
    catalogs: { list: new Store(offers) },
  } as unknown as Workspace;
  expect(settingsForNew(workspace, 'p')).toMatchObject({ harnessId: 'codex', providerId: 'tdl-company' });
});

test('a new thread leaves the model of a provider that was deleted for an agent that can begin, but for no other sign-in', () => {
  const gone = { harnessId: 'pi', providerId: 'tdl-company', modelId: 'large' };
  const row = { id: 'pi', status: 'available', signIn: { state: 'unknown', accounts: [] } };
  const begun = (state: string, providers: unknown[] = []) => {
    // Default and last thread both name the lost provider, so once it is gone only the first offer
    // remains.
    const workspace = {
      settings: { config: new Store({ agentDefaults: { syncFromThreadChanges: false, seniorEngineer: gone } }) },
      threads: { all: new Store(new Map([['t', { id: 't', projectId: 'p', lastActivity: 1, settings: gone }]])) },
      harnesses: { rows: new Store([row, { id: 'codex', status: 'available', signIn: { state, accounts: [] } }]) },
      catalogs: { list: new Store([{ id: 'openai', harnessId: 'codex', models: [{ id: 'small' }] }]) },
    } as unknown as Workspace;
    // Even the empty list matters: while no list is known, an added provider counts as perhaps
    // still there.
    providersOf(workspace).list.set({ value: providers as BaseUrlProvider[] });
    return settingsForNew(workspace, 'p')?.harnessId;
  };
  // Signed in, the other agent is ready and takes over. Signed out, it could not begin either, so
  // the old choice is kept.
  expect([begun('authenticated'), begun('unauthenticated')]).toEqual(['codex', 'pi']);
  // Its agent may just be slow to tell what it offers.
  expect(begun('authenticated', [{ harnessId: 'pi', id: 'tdl-company', enabled: true }])).toBe('pi');
});
