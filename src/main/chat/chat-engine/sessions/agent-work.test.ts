/*
 * Checks how agentWork tells which turns would end if this app quit. The first test writes thread
 * rows straight into the database and compares the resulting list, then changes one condition at a
 * time: who else is running, what is on its way, what is just starting. Those steps build on one
 * another, so their order matters. The second test holds a real prompt at the check of its machine
 * and watches the thread enter and leave the list.
 */
import { expect, test, vi } from 'vitest';
import type { Thread } from '../../../../lib/types/thread.ts';
import { ALONE } from '../../../instances/test-instances.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { agentWork } from './agent-work.ts';

/**
 * Only has to differ from this process's id, since agentWork compares the two and never looks the
 * process up.
 */
const ELSEWHERE = process.pid + 1;

test('a turn ends with the app that runs it, and with no other', async () => {
  let isAlone = true;
  await using running = await testEngine([], {
    instances: { ...ALONE, hasOtherLiveInstance: () => !isAlone },
  });
  const { engine, createThread } = running;
  // A row's index becomes its thread id, so the third row is t2. An owner of null means that no
  // active_turns row is written.
  const turns: [status: Thread['status'], owner: number | null, settings?: object][] = [
    ['completed', process.pid],
    ['executing', process.pid],
    ['executing', ELSEWHERE],
    ['planning', null],
    ['awaiting_approval', null],
    ['working-paused', process.pid],
    ['executing', process.pid, { vantleId: 'v', harnessId: 'claude-code' }],
    // Driven from here.
    ['executing', process.pid, { vantleId: 'v', harnessId: 'pi' }],
  ];
  for (const [index, [status, owner, settings]] of turns.entries()) {
    const { id } = await createThread(`t${index}`);
    engine.database.run(
      'UPDATE threads SET status = ?, settings = ? WHERE id = ?',
      status,
      JSON.stringify(settings ?? {}),
      id,
    );
    if (owner !== null)
      engine.database.run(
        "INSERT INTO active_turns (project_id, thread_id, turn_id, owner_pid) VALUES (?, ?, 'x', ?)",
        TEST_PROJECT,
        id,
        owner,
      );
  }
  const found = () => agentWork(engine).map(({ threadId, kind, endsWith }) => `${threadId} ${kind} ${endsWith}`);
  // t0 is missing because a completed turn that nobody is speaking to is not under way.
  const work = [
    't1 agent app',
    't2 agent nothing',
    't3 agent app',
    't4 waiting nothing',
    't5 waiting nothing',
    't6 agent nothing',
    't7 agent app',
  ];
  expect(found().toSorted()).toEqual(work);
  // Claude Code there asks the app what it may do, unless another instance is left to answer.
  Object.assign(engine.state, { vantleChat: { asksHere: (id: string) => id === 't6' } });
  // The key is left out of an entry unless it holds, so this lists only the threads that ask here.
  const asking = () => agentWork(engine).flatMap(({ threadId, asksHere }) => (asksHere ? threadId : []));
  expect(asking()).toEqual(['t6']);
  // Nor is it at work any more where the other one has just ended.
  const left = vi.spyOn(engine.units['turns-send-prompt'], 'isLeftBehind').mockImplementation((id) => id === 't3');
  expect(found()).toContain('t3 agent nothing');
  // Without this, t3 would still count as left behind, and the next step would prove nothing about
  // the other instance.
  left.mockRestore();
  // Whose turn nobody has noted may be the other's.
  isAlone = false;
  // Index 2 is t3, the only working thread without an owner, so it alone changes.
  expect(found().toSorted()).toEqual(work.with(2, 't3 agent nothing'));
  // Nor does the other's turn end with words for it.
  engine.onTheWay.add({ threadId: 't2' });
  // t2 has a noted owner, and that outweighs the words on their way to it.
  expect(found()).toContain('t2 agent nothing');
  expect(asking()).toEqual([]);
  // What is still on its way to another machine does not get there without the app.
  vi.spyOn(engine.units['turns-send-prompt'], 'isStarting').mockImplementation((id) => id === 't6');
  expect(found()).toContain('t6 agent app');
});

test('words that wait for a machine to answer whether it is free go with the app', async () => {
  await using running = await testEngine([], { instances: ALONE });
  const { engine, createThread } = running;
  await createThread('thread');
  // Stays unsettled until the test rejects it, which holds the prompt at the machine check.
  const answer = Promise.withResolvers<never>();
  Object.assign(engine.state, { vantleChat: { remote: () => true, assertNotRunning: () => answer.promise } });
  const sent = engine.sendPrompt(TEST_PROJECT, 'thread', { vantleId: 'v', harnessId: 'claude-code' }, 'Sweep the yard');
  // Attached before the rejection happens, so that it does not surface as unhandled.
  const refused = expect(sent).rejects.toThrow('out of reach');
  const found = () => agentWork(engine).map(({ threadId, kind, endsWith }) => `${threadId} ${kind} ${endsWith}`);
  // Nothing is awaited since sendPrompt was called, so the thread has to be noted before its first
  // pause.
  expect(found()).toEqual(['thread agent app']);
  answer.reject(new Error('It is out of reach.'));
  await refused;
  expect(found()).toEqual([]);
});
