import { expect, test, vi } from 'vitest';
import type { EngineeringLifecycleStage } from '../../lib/types/planning/lifecycle.ts';
import { testDatabase } from '../database/test-database.ts';
import { EngineeringLifecycleEngine } from './engineering-lifecycle-engine.ts';

async function start() {
  const database = await testDatabase();
  for (const id of ['p', 'q'])
    database.run(
      'INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES (?, ?, ?, 9, 0, 0)',
      id,
      id,
      `/${id}`,
    );
  for (const id of ['t', 'sibling'])
    database.run(
      "INSERT INTO threads (id, project_id, provider_id, title, status, created_at, updated_at, last_activity) VALUES (?, 'p', '', ?, 'completed', 1, 1, 1)",
      id,
      id,
    );
  let time = 0;
  const engine = new EngineeringLifecycleEngine(database, { now: () => (time += 1) });
  const choose = (...stages: EngineeringLifecycleStage[]) => engine.select('p', 't', { stages });
  return { database, engine, choose };
}

test('a run passes its gates, and each decision counts once', async () => {
  const { engine, choose } = await start();
  expect(engine.get('p', 't')).toBeUndefined();
  expect(() => engine.start('p', 't')).toThrow('Select an Engineering stage first');
  expect(choose('prd', 'brainstorm')).toMatchObject({
    selection: 'brainstorm',
    selectedStages: ['brainstorm', 'prd'],
  });
  expect(engine.isEngaged('p', 't')).toBe(true);
  const started = engine.start('p', 't');
  expect(started).toMatchObject({ idempotent: false, state: { activeStage: 'brainstorm' } });
  expect(engine.start('p', 't', 'prd')).toEqual({ idempotent: true, state: started.state });
  expect(() => choose('brainstorm', 'prd')).toThrow('Confirm cancellation before replacing active Engineering work');
  expect(() => engine.completeStage('p', 't', 'prd')).toThrow('Cannot complete prd while brainstorm is active');

  const waiting = engine.advance('p', 't', { gate: 'brainstorm_finalization' });
  expect(waiting).toMatchObject({
    humanGate: 'brainstorm_finalization',
    resumeToken: expect.stringMatching(/^\w{24}$/),
  });
  expect(waiting).not.toHaveProperty('activeStage');
  expect(() => engine.resume('p', 't', 'other', 'continue')).toThrow('The Engineering decision is stale');
  expect(() => engine.resume('p', 't', 'a b', 'continue')).toThrow('Invalid Engineering resume token');
  const token = waiting.resumeToken ?? '';
  const resumed = engine.resume('p', 't', token, 'continue');
  expect(resumed).toMatchObject({ idempotent: false, state: { activeStage: 'brainstorm' } });
  expect(engine.resume('p', 't', token, 'cancel')).toEqual({ idempotent: true, state: resumed.state });

  const parked = engine.completeStage('p', 't', 'brainstorm');
  expect(parked).toEqual({
    projectId: 'p',
    threadId: 't',
    selection: 'prd',
    selectedStages: ['prd'],
    completedStages: ['brainstorm'],
    lastConsumedResumeToken: token,
    startedAt: started.state.startedAt,
    updatedAt: parked.updatedAt,
  });
  expect(engine.get('p', 't')).toEqual(parked);
  expect(choose('prd')).toEqual(parked);
  expect(choose('spec')).not.toHaveProperty('startedAt');
});

test('an Achievement run goes from stage to stage, and an approved document ends its stage', async () => {
  const { engine, choose } = await start();
  const waiting = vi.fn<(...stage: unknown[]) => void>();
  engine.stageWaits.add(waiting);
  choose('achievement', 'spec', 'assignment');
  engine.start('p', 't');
  expect(engine.approve('p', 't', 'spec_approval')?.activeStage).toBe('spec');
  engine.advance('p', 't', { gate: 'spec_approval' });
  expect(engine.approve('p', 't', 'prd_finalization')?.humanGate).toBe('spec_approval');
  expect(engine.approve('p', 't', 'spec_approval')).toMatchObject({
    activeStage: 'assignment',
    completedStages: ['spec'],
  });
  expect(waiting.mock.calls).toEqual([['p', 't', 'assignment']]);
  engine.completeStage('p', 't', 'assignment');
  const finished = engine.completeStage('p', 't', 'achievement');
  expect(finished).toMatchObject({ selection: 'none', completedStages: ['spec', 'assignment', 'achievement'] });
  expect(finished).not.toHaveProperty('activeStage');
  expect([engine.isActive('p', 't'), engine.isEngaged('p', 't')]).toEqual([false, true]);
  expect(() => engine.start('p', 't')).toThrow('Select an Engineering stage first');
});

test('a failed stage can be tried again, and a cancelled run stays known as started', async () => {
  const { engine, choose } = await start();
  expect(() => engine.cancel('p', 't')).toThrow('Engineering lifecycle not found');
  const idle = choose('spec');
  expect(engine.fail('p', 't', 'too early')).toEqual(idle);
  engine.start('p', 't');
  const failed = engine.fail('p', 't', '  No model  ');
  expect(failed).toMatchObject({ activeStage: 'spec', humanGate: 'terminal_failure', failure: 'No model' });
  expect(engine.fail('p', 't', 'again')).toEqual(failed);
  const waiting = vi.fn<(...stage: unknown[]) => void>();
  engine.stageWaits.add(waiting);
  const retried = engine.retry('p', 't', failed.resumeToken ?? '');
  expect(retried.activeStage).toBe('spec');
  expect(waiting.mock.calls).toEqual([['p', 't', 'spec']]);
  expect(retried).not.toHaveProperty('failure');
  expect(() => engine.cancel('p', 't', 'old')).toThrow('The Engineering cancellation is stale');
  expect(engine.cancel('p', 't')).toMatchObject({
    selection: 'none',
    selectedStages: [],
    startedAt: retried.startedAt,
  });
});

test('a sibling begins anew, and shows its source as started only where nothing is chosen', async () => {
  const { engine } = await start();
  expect(engine.inherit('p', 'sibling', { stages: ['spec'], startedAt: 5 })).not.toHaveProperty('startedAt');
  engine.start('p', 'sibling');
  expect(engine.inherit('p', 'sibling', { stages: [], startedAt: 5 })).toMatchObject({
    selection: 'none',
    startedAt: 5,
  });
  expect(() => engine.get('q', 't')).toThrow('Thread t does not belong to the requested project');
  expect(() => engine.get('p', 'gone')).toThrow('Thread not found: gone');
});

test.each([
  ["selection = 'run_all'", 5],
  ["selection = 'none', autopilot = 1", 5],
  ["selection = 'spec', selected_stages_json = '[]'", 1],
  ['selection = \'prd\', selected_stages_json = \'["spec", "prd", "old"]\'', 2],
])('a stored row with %s reads as %i stages', async (values, count) => {
  const { database, engine, choose } = await start();
  choose('prd');
  database.run(`UPDATE engineering_lifecycle SET ${values}`);
  expect(engine.get('p', 't')?.selectedStages).toHaveLength(count);
});
