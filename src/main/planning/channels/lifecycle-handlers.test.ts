/*
 * Exercises the engineering lifecycle channels: choosing, starting, cancelling and inheriting
 * stages, and what these do to a thread's settings. `start` wires the handlers to a real thread
 * manager and lifecycle engine over one test database, and its helpers drive them through the
 * channel names. Only the configuration, the project lookup and the stopping of turns are stubbed,
 * so most expectations read the thread back from the manager.
 */
import { expect, test, vi } from 'vitest';
import type { EngineeringLifecycleStage } from '../../../lib/types/planning/lifecycle.ts';
import type { CreateThreadInput, ThreadModelSelection } from '../../../lib/types/thread.ts';
import type { IpcEvent } from '../../../shell/index.ts';
import { createHandlerFunctions } from '../../core/handler-context.ts';
import { testDatabase } from '../../database/test-database.ts';
import { EngineeringLifecycleEngine } from '../../threads/engineering-lifecycle-engine.ts';
import { ThreadCreationCoordinator } from '../../threads/thread-creation-coordinator.ts';
import { UNFOLLOWED } from '../../threads/test-threads.ts';
import { ThreadManager } from '../../threads/thread-manager.ts';
import { registerEngineeringLifecycleHandlers } from './lifecycle-handlers.ts';

/**
 * Both role models differ from the 'own' that threads are created with, so the settings show
 * whether a role's model was applied.
 */
const seniorEngineer: ThreadModelSelection = { harnessId: 'codex', providerId: 'openai', modelId: 'big' };
const auditor: ThreadModelSelection = { harnessId: 'pi', providerId: 'local', modelId: 'careful' };

/**
 * The option ends up in the configured agent defaults, where it decides whether a first stage
 * replaces the thread's model.
 */
async function start({ syncFromThreadChanges = false } = {}) {
  const database = await testDatabase();
  // The helpers below work in project 'p', which needs its row before threads are created in it.
  database.run(
    "INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES ('p', 'p', '/p', 9, 0, 0)",
  );
  const log = { dev: () => {}, info: () => {}, error: () => {} };
  const threadManager = new ThreadManager(database, { ...UNFOLLOWED, configRoot: '/nowhere', log });
  const threadCreation = new ThreadCreationCoordinator(log);
  const handlers = new Map<string, (event: IpcEvent, ...args: unknown[]) => unknown>();
  const stopTurn = vi.fn<() => Promise<void>>(async () => undefined);
  // Built on the same manager and creation coordinator that the handlers get, so that both see the
  // same threads.
  const { waitForThreadReady } = createHandlerFunctions({
    threadManager,
    threadCreation,
    projectManager: { getProject: async () => null },
    scopeRoots: { resolveCompatibilityRoot: async () => null },
    threadAttachmentDirectory: () => '',
  });
  registerEngineeringLifecycleHandlers({
    ipc: {
      handle: (channel, handler) => void handlers.set(channel, (...args) => Reflect.apply(handler, undefined, args)),
    },
    threadManager,
    threadCreation,
    waitForThreadReady,
    storage: { getConfig: async () => ({ agentDefaults: { syncFromThreadChanges, seniorEngineer, auditor } }) },
    lifecycle: new EngineeringLifecycleEngine(database),
    stopTurn,
  });
  // Adds the channel prefix and the project ID; tests pass only the action, the thread and what
  // follows.
  const invoke = async (action: string, ...args: unknown[]) =>
    handlers.get(`engineeringLifecycle:${action}`)?.({} as IpcEvent, 'p', ...args);
  // `input` is spread last, so settings passed in replace the default object as a whole and must
  // name a `modelId` themselves.
  const create = (id: string, input: Partial<CreateThreadInput> = {}) =>
    threadManager.createThread({
      id,
      projectId: 'p',
      providerId: 'x',
      title: id,
      settings: { modelId: 'own' },
      ...input,
    });
  // Called with a thread alone, it sends an empty list, which switches the stages off.
  const choose = (thread: string, ...stages: EngineeringLifecycleStage[]) => invoke('select', thread, { stages });
  return { database, threadManager, stopTurn, invoke, create, choose };
}

test('the first chosen stage makes an engineering thread with the models of its roles', async () => {
  const { invoke, create, choose, threadManager } = await start();
  expect(await invoke('get', 'gone')).toBeNull();
  await create('t', { settings: { modelId: 'own', accountId: 'of-another-harness', permissionLevel: 'auto_review' } });
  expect(await invoke('get', 't')).toBeNull();
  await choose('t');
  // An empty choice leaves an ordinary thread as it was.
  expect(await threadManager.getThread('p', 't')).toMatchObject({ engineering: false, settings: { modelId: 'own' } });
  await choose('t', 'spec');
  const thread = await threadManager.getThread('p', 't');
  expect(thread).toMatchObject({ engineering: true });
  // The senior engineer's model replaces the thread's own, and the account goes with it, since it
  // belonged to the former harness. The permission level does not depend on the model and stays;
  // the auditor is added as `loopAuditor`.
  expect(thread?.settings).toEqual({ ...seniorEngineer, permissionLevel: 'auto_review', loopAuditor: auditor });
  await threadManager.updateSettings('p', 't', { modelId: 'mine' });
  await choose('t', 'prd', 'spec');
  // The role models are applied with the first stage only. A model that the user has set since
  // then survives a later change of stages.
  expect((await threadManager.getThread('p', 't'))?.settings).toEqual({ modelId: 'mine' });
});

test('a stage leaves a thread its agent where the model for all is only the one that was chosen last', async () => {
  const { create, choose, threadManager } = await start({ syncFromThreadChanges: true });
  await create('t');
  await choose('t', 'spec');
  // The thread keeps 'own' here, but the auditor is still added, as that does not touch the
  // thread's own agent.
  expect((await threadManager.getThread('p', 't'))?.settings).toEqual({ modelId: 'own', loopAuditor: auditor });
});

test('a thread that is audited independently can only switch stages off', async () => {
  const { database, create, choose } = await start();
  await create('t');
  // Sets the flag directly in the database, so the test needs no independent audit to be set up.
  database.run("UPDATE threads SET independent_audit = 1 WHERE id = 't'");
  await expect(choose('t', 'spec')).rejects.toThrow('locked while the independent audit is enabled');
  // Switching off stays possible, or a thread that already had stages could not get rid of them.
  expect(await choose('t')).toMatchObject({ selection: 'none' });
});

test('a thread that works on another machine has no stages, whose agent would never hear of them', async () => {
  const { create, choose, invoke, threadManager } = await start();
  await create('here');
  await create('there', { settings: { modelId: 'own', vantleId: 'attic' } });
  await expect(choose('there', 'spec')).rejects.toThrow('threads that work on this computer');
  await choose('here', 'spec');
  // Inheriting answers null where choosing throws: the source is fine, but the target cannot have
  // stages, and nothing is stored for it.
  expect(await invoke('inherit', 'here', 'there')).toBeNull();
  expect(await invoke('get', 'there')).toBeNull();

  // One that had some before it went there gets rid of them one by one.
  await choose('here', 'spec', 'assignment');
  await threadManager.updateSettings('p', 'here', { modelId: 'own', vantleId: 'attic' });
  // Going from two stages to one only removes, so it passes even though adding one would be
  // refused for this thread.
  expect(await choose('here', 'spec')).toMatchObject({ selectedStages: ['spec'] });
});

test('cancelling stops what runs, and needs a confirmation', async () => {
  const { invoke, create, choose, stopTurn, threadManager } = await start();
  await create('t');
  // Only the boolean true confirms; a truthy string does not.
  await expect(invoke('cancel', 't', 'yes')).rejects.toThrow('cancellation requires confirmation');
  await expect(invoke('cancel', 't', true)).rejects.toThrow('Engineering lifecycle not found');
  // Even an empty choice leaves a lifecycle that can be cancelled, in contrast to the refusal just
  // above. No stage runs, so no turn is stopped.
  await choose('t');
  await invoke('cancel', 't', true);
  expect(stopTurn).not.toHaveBeenCalled();
  await choose('t', 'spec');
  await invoke('start', 't', null);
  // Its Achievement would have the end of the next turn audited.
  await threadManager.updateSettings('p', 't', { modelId: 'own', loopMode: true });
  await threadManager.updateThread('p', 't', { achievementGoal: 'Build the export' });
  await invoke('cancel', 't', true);
  expect(stopTurn).toHaveBeenCalledExactlyOnceWith('p', 't');
  const { settings, achievementGoal } = (await threadManager.getThread('p', 't')) ?? {};
  expect(settings).toEqual({ modelId: 'own', loopMode: false });
  // The next one would be judged by it.
  expect(achievementGoal).toBeUndefined();
});

test('a sibling gets the stages of its source, and helpers pass nothing on', async () => {
  const { invoke, create, choose, threadManager } = await start();
  for (const id of ['plain', 'source', 'sibling']) await create(id);
  // Having a coordinator is what makes this thread a helper; its request below is answered with
  // null even though it names stages.
  await create('worker', { coordinatorThreadId: 'source' });
  await choose('source', 'spec');
  expect(await invoke('inherit', 'worker', 'sibling', { stages: ['prd'] })).toBeNull();
  expect(await invoke('inherit', 'plain', 'sibling')).toBeNull();
  // The stages in the call win over those of the source: 'prd' and not 'spec'. The sibling also
  // gets the role's model, as if it had chosen its first stage itself.
  expect(await invoke('inherit', 'source', 'sibling', { stages: ['prd'] })).toMatchObject({
    engineering: true,
    settings: seniorEngineer,
  });
  expect(await invoke('get', 'sibling')).toMatchObject({ selectedStages: ['prd'] });

  await choose('source');
  // The source's lifecycle exists but has no stages and was never started, so there is nothing to
  // pass on.
  expect(await invoke('inherit', 'source', 'plain')).toBeNull();
  await choose('source', 'spec');
  await invoke('start', 'source');
  await invoke('cancel', 'source', true);
  await invoke('inherit', 'source', 'plain');
  // After a start and a cancel the source has no stages either, yet its target now gets a
  // lifecycle with an empty selection and a start time. Its settings stay as they were, because no
  // stage was switched on.
  expect(await invoke('get', 'plain')).toMatchObject({ selection: 'none', startedAt: expect.any(Number) });
  expect((await threadManager.getThread('p', 'plain'))?.settings).toEqual({ modelId: 'own' });
});
