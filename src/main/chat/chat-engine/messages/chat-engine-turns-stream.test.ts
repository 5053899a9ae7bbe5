/*
 * Drives an engine with a scripted driver and faked timeouts to check how streamed events reach
 * windows. The first test compares the log on disk with the events a window got, the second the
 * merging and order of queued events. Both step through frames by hand, 16 milliseconds at a time,
 * and build their events for the one session 's' and message 'm'.
 */
import { readFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EngineEvent, PartDeltaEvent } from '../../../../lib/types/agent-event.ts';
import type { AgentPart } from '../../../../lib/types/agent-message.ts';
import { turnStreamPath } from '../../../threads/turn-stream-log.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { registerSession } from '../sessions/session-registry.ts';

// Only the timeouts are faked, so the clock and the file writes go on for real.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

const delta = (partId: string, text: string): PartDeltaEvent => ({
  type: 'message.part.delta',
  sessionId: 's',
  messageId: 'm',
  partId,
  field: 'text',
  delta: text,
});
const snapshot = (id: string, text: string): EngineEvent => {
  const part: AgentPart = { id, messageID: 'm', type: 'text', text };
  return { type: 'message.part.updated', sessionId: 's', part };
};

test('a word is in the log by the time a window gets it', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine, events } = running;
  await running.createThread('t');
  const { root } = engine.storage;
  registerSession(engine, {
    sessionId: 's',
    projectId: TEST_PROJECT,
    threadId: 't',
    projectPath: root,
    permissionLevel: 'auto_review',
    driverId: driver.id,
    activeTurnId: 'turn',
  });
  const path = turnStreamPath(TEST_PROJECT, 't');
  const shown = (word: string) => events.some((event) => event.type === 'message.part.delta' && event.delta === word);
  // The first finds no folder for its log yet.
  for (const word of ['first', 'second', 'A whole chapter at once. '.repeat(1_000)]) {
    engine.units.turns.handleDriverEvent(driver.id, delta('a', word));
    // Each round passes one frame and then lets pending writes finish. A flush puts itself off
    // while lines are unwritten, so a word may take several rounds.
    for (vi.advanceTimersByTime(16); !shown(word); vi.advanceTimersByTime(16)) await engine.storage.drainRaw(path);
    // Read synchronously once the word has shown, so no later write can slip in before the
    // comparison.
    const lines = readFileSync(engine.storage.resolve(path), 'utf8').match(/.+/g) ?? [];
    // Joined because a word may be spread over lines: the third has 25,000 characters, more than
    // the 16,384 one delta line may hold.
    expect(lines.map((line) => JSON.parse(line).delta).join('')).toContain(word);
  }
});

test('windows get each part once a frame, and never an end before what led to it', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine, events } = running;
  // Empties the list, so each call gives only what came since the last one.
  const took = () => events.splice(0);

  for (const event of [
    delta('a', 'x'),
    snapshot('a', 'xy'),
    snapshot('b', '1'),
    delta('a', 'z'),
    delta('a', '!'),
    snapshot('b', '12'),
  ])
    engine.broadcast(event);
  expect(took()).toEqual([]);
  vi.advanceTimersByTime(16);
  // The snapshot 'xy' sets the known length to 2, so 'z' stands at 2. The '!' behind it is
  // appended to the waiting delta, which keeps its first position.
  expect(took(), 'a snapshot swallows the pieces before it').toEqual([
    snapshot('a', 'xy'),
    { ...delta('a', 'z!'), at: 2 },
    snapshot('b', '12'),
  ]);

  const working: EngineEvent = { type: 'session.status', sessionId: 's', status: { state: 'working' } };
  const completed: EngineEvent = { type: 'message.completed', sessionId: 's', messageId: 'm' };
  for (const event of [working, delta('a', 'end'), completed]) engine.broadcast(event);
  // 'z' and '!' moved the position from 2 to 4. The completion is no stream event, so what waits
  // goes out ahead of it without a timer.
  expect(took()).toEqual([working, { ...delta('a', 'end'), at: 4 }, completed]);
  vi.advanceTimersByTime(100);
  // The early flush also has to clear its timer, or the frame would bring something twice.
  expect(took()).toEqual([]);
});
