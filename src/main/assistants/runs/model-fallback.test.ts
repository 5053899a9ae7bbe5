/*
 * Runs assistant tasks against scripted harnesses and checks when a failing model gives way to the
 * next in the assistant's list. `run` sets up the drivers, the assistant and its task, sends one
 * prompt and returns a reader for the stored thread. The tests then compare the final status, the
 * settings left on the thread and the models each driver was asked for. They cover walking down
 * the list, staying on a model with no successor, and a run that the user stopped.
 */
import { expect, test } from 'vitest';
import { ASSISTANT_SPACE_ID, type Thread, type ThreadSettings } from '../../../lib/types/thread.ts';
import { ScriptedDriver, type TurnScript } from '../../chat/chat-engine/scripted-driver.ts';
import { testAssistants } from '../test-assistants.ts';

const model = (harnessId: string, modelId: string) => ({ harnessId, providerId: 'test', modelId });
/**
 * The first two models share the harness `pi` and the third needs `codex`, so walking the whole
 * list covers a change of model and a change of harness.
 */
const AGENTS = { primary: model('pi', 'first'), fallbacks: [model('pi', 'second'), model('codex', 'third')] };

/**
 * The turn is accepted before it fails, so the error arrives from a run already under way.
 */
const fails: TurnScript = (turn) => {
  turn.accept();
  turn.fail('529 Overloaded');
  turn.idle();
};
/**
 * This one throws without ever accepting the turn, so it stands for a failure to start.
 */
const refuses: TurnScript = (turn) => {
  turn.harnessStops();
  turn.release();
  throw new Error('The agent could not be started');
};

/**
 * `options` reach the `pi` driver alone. The task gets its own `settings` beside the assistant's
 * `AGENTS`, so a test can start it on any model.
 */
async function run(settings: ThreadSettings, scripts: Record<'pi' | 'codex', TurnScript[]>, options = {}) {
  const drivers = [new ScriptedDriver({ id: 'pi', ...options }), new ScriptedDriver({ id: 'codex' })];
  const assistants = await testAssistants(drivers);
  const { engine } = assistants.chat;
  for (const driver of drivers) driver.play(...scripts[driver.id === 'pi' ? 'pi' : 'codex']);
  const task = await assistants.addTask(assistants.addAssistant({ agents: AGENTS }), settings);
  // A rejected prompt is ignored because the tests judge the outcome by the stored thread.
  await engine.sendPrompt(ASSISTANT_SPACE_ID, task.id, settings, 'Go').catch(() => undefined);
  const read = () => engine.threadManager.getThread(ASSISTANT_SPACE_ID, task.id);
  return { assistants, drivers, read };
}

const askedModels = ({ prompts }: ScriptedDriver) => prompts.map(({ settings }) => settings.modelId);

test.for([
  { name: 'reports the failure when its turn is over', options: {} },
  { name: 'still holds the turn when it reports the failure', options: { holdsTurns: true } },
])('a task walks on to a model that works, when its harness $name', async ({ options }) => {
  // The first model fails in its turn, the second cannot start, and the third has no script and is
  // expected to complete.
  const { assistants, drivers, read } = await run(AGENTS.primary, { pi: [fails, refuses], codex: [] }, options);
  await using running = assistants;
  await expect.poll(async () => (await read())?.status, { timeout: 20_000 }).toBe('completed');
  expect((await read())?.settings).toMatchObject(AGENTS.fallbacks[1]!);
  // One list per driver in the order `pi`, `codex`: two models asked of the former, then one of
  // the latter.
  expect(drivers.map(askedModels)).toEqual([['first', 'second'], ['third']]);
  const { announced, checkpoints } = running.chat;
  // No announced status may show a pause while the task moves between models, and every checkpoint
  // must be closed, in the order it was made.
  expect(announced.map(({ status }: Thread) => status)).not.toContain('working-paused');
  expect(checkpoints.closed).toEqual(checkpoints.all.map(({ id }) => id));
});

test('a model whose provider refuses the request gives way to the next one alone', async () => {
  // Stops the harness just as `refuses` does, but throws the overload error that `fails` reports
  // within a turn.
  const refusesRequest: TurnScript = (turn) => {
    turn.harnessStops();
    turn.release();
    throw new Error('529 Overloaded');
  };
  const { assistants, drivers, read } = await run(AGENTS.primary, { pi: [refusesRequest], codex: [] });
  await using _running = assistants;
  await expect.poll(async () => (await read())?.status).toBe('completed');
  expect(drivers.map(askedModels)).toEqual([['first', 'second'], []]);
});

// Neither model has a successor: one ends the assistant's list and the other is not in it.
test.for([
  { name: 'the last of the assistant', settings: AGENTS.fallbacks[1]! },
  { name: "the user's own choice", settings: model('codex', 'other') },
])('a task whose model was $name stays on it and fails', async ({ settings }) => {
  const { assistants, drivers, read } = await run(settings, { pi: [], codex: [fails] });
  await using _running = assistants;
  await expect.poll(async () => (await read())?.status).toBe('failed');
  expect((await read())?.settings).toMatchObject(settings);
  expect(drivers.map(askedModels)).toEqual([[], [settings.modelId]]);
});

test('a run that the user stopped moves to no other model', async () => {
  // The script accepts the turn and does nothing more, so the run has not ended by itself when the
  // test marks it as stopped.
  const { assistants, read } = await run(AGENTS.primary, { pi: [(turn) => turn.accept()], codex: [] });
  await using running = assistants;
  const { engine } = running.chat;
  const thread = await read();
  const record = engine.sessionRegistry.get(thread?.sessionId ?? '');
  if (!thread || !record) throw new Error('The run has a session');
  await engine.threadManager.markStoppedByUser(thread.projectId, thread.id);
  // A retryable quota issue on the primary model, which still has fallbacks, leaves the user's
  // stop as the reason for the expected false.
  const issue = { kind: 'quota', message: 'Used up', harnessId: 'pi', retryable: true } as const;
  expect(await running.authoring.tryAssistantModelFallback(record, record.sessionId, issue)).toBe(false);
  expect((await read())?.settings).toMatchObject(AGENTS.primary);
});
