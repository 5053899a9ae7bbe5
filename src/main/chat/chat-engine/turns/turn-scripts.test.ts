/*
 * Plays scripted harness behaviour against a test engine and checks how the thread comes out of
 * it. A ScriptedDriver is given one script per expected prompt, say sends the user's words, and
 * pass moves the faked clock on while real file and database work catches up. Then rest waits
 * until the thread has settled on a status, and expectAtRest looks for leftovers in the engine's
 * shared state. The table of cases covers how a turn can end; the tests after it cover stops, full
 * disks, late events and prompts that cross each other. Promises that need the clock are started
 * first and awaited after rest, or they would hang.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ThreadStatus } from '../../../../lib/workspace/thread-status.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { UsageEvent } from '../../../../lib/types/usage.ts';
import { ProjectPrograms } from '../../../drivers/project-programs.ts';
import { ALONE } from '../../../instances/test-instances.ts';
import { RetrySchedulerService } from '../../../system/retry-scheduler-service.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { answer, ScriptedDriver } from '../scripted-driver.ts';
import type { ScriptedDriverOptions, TurnScript } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import type { TestEngine } from '../test-engine.ts';
import { advanceClock } from '../test-clock.ts';
import { attachRetryScheduler } from '../waits/retry-scheduling.ts';
import { storeOnceThereIsRoom } from './unsaved-answers.ts';
import { agentWork } from '../sessions/agent-work.ts';

beforeEach(() => {
  // setImmediate and performance stay real. Loops below use them to let work go on without moving
  // the engine's clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** Lets the files and the database answer while the engine's own clock runs as fast as it can. */
async function pass(ms: number, step = Math.max(50, ms / 200)): Promise<void> {
  // 60,000 ms pass in 200 steps of 300, and 1,000 ms in 20 steps of 50. Work that one timer sets
  // off can so finish before much more time has gone by.
  for (let passed = 0; passed < ms; passed += step) {
    await advanceClock(step);
  }
}

/** The thread once it has the status and has kept it for a while. */
async function rest({ engine }: TestEngine, threadId: string, status: ThreadStatus): Promise<Thread | undefined> {
  const read = () => engine.threadManager.getThread(TEST_PROJECT, threadId);
  // Five rounds of 3 seconds, then up to 35 of a minute: about 35 minutes of engine time, enough
  // for a silent turn to be paused. It doesn't throw when the status fails to come, so the caller
  // has to check what it gets.
  for (let minutes = 0; minutes < 40 && (await read())?.status !== status; minutes += 1)
    await pass(minutes < 5 ? 3_000 : 60_000);
  // The thread is read again after five more seconds. A status it merely passed through is then
  // replaced by the one that followed.
  await pass(5_000, 500);
  return read();
}

/**
 * Resolves once the prompt is taken, which can be long before the turn ends; tests that need the
 * end call rest as well.
 */
function say(engine: ChatEngine, threadId: string, text: string): Promise<AgentMessage> {
  return engine.sendPrompt(TEST_PROJECT, threadId, { harnessId: 'pi' }, text);
}

/**
 * Takes text parts alone, so tool calls, reasoning and error messages add no words.
 */
function wordsOf(messages: readonly AgentMessage[]): string {
  return messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'text' ? [part.text] : []))).join('\n');
}

/** Nothing of the thread's turn is left that could still wait, fire or block the next one. */
function expectAtRest({ engine, checkpoints, events }: TestEngine, threadId: string): void {
  const { state } = engine;
  // A session may outlive its turn, but it must no longer name one as active.
  expect(
    [...engine.sessionRegistry.values()].filter((record) => record.threadId === threadId && record.activeTurnId),
  ).toEqual([]);
  // From here on the checks span the whole engine, not one thread. A second thread still at work
  // would fail them.
  expect(checkpoints.all.filter(({ status }) => status === 'active')).toEqual([]);
  // Compared as sorted lists and not as sets, so that a turn closed twice shows up: ['turn-1',
  // 'turn-1'] doesn't equal ['turn-1'].
  expect(checkpoints.closed.toSorted(), 'each turn is closed once').toEqual(
    checkpoints.all.map(({ id }) => id).toSorted(),
  );
  const told = new Set(events.flatMap((event) => (event.type === 'checkpoint.updated' ? event.checkpointId : [])));
  expect(told, 'windows hear of each end').toEqual(new Set(checkpoints.closed));
  // An entry left in one of these would be a timer that still fires, an ending that still runs or
  // a caller that still waits.
  expect([state.sessionWatchdogs.size, state.sessionIdleFinalizations.size, state.completionWaiters.size]).toEqual([
    0, 0, 0,
  ]);
  expect([...engine.sessionStatuses.values()].filter(({ state: now }) => now === 'working')).toEqual([]);
}

interface Case {
  name: string;
  options?: ScriptedDriverOptions;
  script: TurnScript;
  /**
   * Where the thread must come to rest. This needn't be an end: 'working-paused' means that the
   * engine waits to go on.
   */
  status: ThreadStatus;
  /** What the agent said and the thread must hold. */
  words?: string[];
  /** Further prompts the engine sends by itself. */
  continuations?: number;
}

/**
 * Each case gets an engine of its own. One without words also skips the checks on spending and on
 * the stored reason.
 */
const CASES: Case[] = [
  { name: 'a plain answer', script: answer('All is well.'), status: 'completed', words: ['All is well.'] },
  {
    name: 'idle twice',
    status: 'completed',
    words: ['Once.'],
    // The plain case shows that answer needs no idle after it, so both of these come on top of a
    // turn that is already over.
    script: (turn) => {
      answer('Once.')(turn);
      turn.idle();
      turn.idle();
    },
  },
  {
    name: 'a late idle',
    status: 'completed',
    words: ['Slow to leave.'],
    // The message is complete, but the idle comes a minute and a half later. The wait must not
    // turn a finished answer into a paused or failed thread.
    script: async (turn) => {
      turn.accept();
      turn.complete(turn.say('Slow to leave.'));
      await turn.wait(90_000);
      turn.idle();
    },
  },
  {
    name: 'an answer only when the turn is over',
    options: { answersAtEnd: true },
    status: 'completed',
    words: ['Late yes.'],
    // Nothing is accepted in this script. The engine sees the message before it knows that its
    // prompt was taken.
    script: async (turn) => {
      turn.complete(turn.say('Late yes.'));
      await turn.wait(1_000);
      turn.idle();
      await turn.wait(1_000);
    },
  },
  {
    name: 'an idle while the driver holds the turn',
    options: { holdsTurns: true },
    status: 'completed',
    words: ['Before.', 'After.'],
    // The idle is emitted as a bare event while the driver still holds the turn. Were it believed,
    // 'After.' would come too late for the turn that it belongs to.
    script: async (turn) => {
      turn.accept();
      turn.say('Before.');
      turn.emit({ type: 'session.idle', sessionId: turn.sessionId });
      await turn.wait(3_000);
      turn.complete(turn.say('After.'));
      turn.idle();
    },
  },
  {
    name: 'an error after the end',
    status: 'failed',
    words: ['Good work.'],
    // The failure comes after a complete message and still decides the status, while the words
    // stay in the thread.
    script: (turn) => {
      turn.accept();
      turn.complete(turn.say('Good work.'));
      turn.fail('Invalid tool schema');
      turn.idle();
    },
  },
  {
    name: 'one failure told three times',
    status: 'failed',
    words: ['I tried.'],
    // The same reason arrives once on the message and twice as an event. The conversation must
    // show it a single time, which the last check of the test counts.
    script: (turn) => {
      turn.accept();
      turn.complete(turn.say('I tried.'), 'Invalid tool schema');
      turn.fail('Invalid tool schema');
      turn.fail('Invalid tool schema');
      turn.idle();
    },
  },
  {
    name: 'a prompt that is refused',
    status: 'failed',
    // The prompt itself rejects here, without any event before it. The turn opened for it has to
    // be closed all the same.
    script: () => {
      throw new Error('The agent could not start.');
    },
  },
  {
    name: 'an error, an idle and then a refusal',
    status: 'failed',
    // The failure is told by an event first and by the rejection afterwards. Two paths now want to
    // close one turn.
    script: (turn) => {
      turn.fail('Invalid tool schema');
      turn.idle();
      throw new Error('Invalid tool schema');
    },
  },
  {
    name: 'a model at capacity',
    status: 'completed',
    words: ['Here it is.'],
    continuations: 1,
    // Capacity is a failure that the engine gets over by itself: it prompts again, and the second
    // script gives the words expected here.
    script: (turn) => {
      turn.accept();
      turn.fail('The model is at capacity.');
      turn.idle();
    },
  },
  {
    name: 'a hundred thousand pieces',
    status: 'completed',
    words: ['word '.repeat(100_000)],
    // The pieces add up to 500,000 characters, and the stored text must contain all of them in one
    // run.
    script: (turn) => {
      turn.accept();
      turn.complete(turn.stream(Array.from({ length: 100_000 }, () => 'word ')));
      turn.idle();
    },
  },
  {
    name: 'a driver that never lets go of a turn that is over',
    options: { holdsTurns: true },
    status: 'completed',
    words: ['Over.'],
    // The driver goes on claiming the turn after its harness has stopped. The engine must not wait
    // for it to let go.
    script: (turn) => {
      turn.accept();
      turn.complete(turn.say('Over.'));
      turn.harnessStops();
      turn.emit({ type: 'session.idle', sessionId: turn.sessionId });
    },
  },
  {
    name: 'silence from the first moment',
    status: 'working-paused',
    // This promise never settles. As the test awaits the sent prompt in the end, it passes only if
    // the engine gives up waiting by itself.
    script: () => new Promise(() => {}),
  },
  {
    name: 'silence in the middle',
    status: 'working-paused',
    words: ['Let me see.'],
    // The turn was accepted and has spoken, but no end follows. Nothing except the engine's own
    // clock can move the thread on.
    script: (turn) => {
      turn.accept();
      turn.say('Let me see.');
    },
  },
  {
    name: 'a harness that ends without a word',
    status: 'completed',
    words: ['That was it.'],
    options: { holdsTurns: true },
    // The driver lets go of the turn without an idle, so the release has to do as the end.
    script: (turn) => {
      turn.accept();
      turn.complete(turn.say('That was it.'));
      turn.release();
    },
  },
  {
    name: 'a lost connection',
    status: 'working-paused',
    words: ['So far so good.'],
    // A broken connection pauses the thread instead of failing it. The network test that answers
    // false further down keeps it paused.
    script: (turn) => {
      turn.accept();
      turn.say('So far so good.');
      turn.fail('fetch failed: ECONNRESET');
      turn.idle();
    },
  },
  {
    name: 'a usage limit',
    status: 'working-paused',
    words: ['Half of it.'],
    // The limit comes as the error of a message that also has text. The text is kept and the
    // thread waits for the reset.
    script: (turn) => {
      turn.accept();
      turn.complete(turn.say('Half of it.'), 'Usage limit reached, resets in 2 hours');
      turn.idle();
    },
  },
  {
    name: 'a usage limit told as an answer',
    status: 'working-paused',
    script: answer('You have hit your usage limit. It resets in 2 hours.'),
  },
  {
    name: 'work on a limit',
    status: 'completed',
    // The counterpart of the case above: the answer quotes the same phrase after a tool has done
    // its work, so it must be read as an answer and not as a limit.
    script: (turn) => {
      turn.accept();
      turn.tool('edit', { file_path: 'a.ts' })('ok');
      answer('It now says "Usage limit reached".')(turn);
    },
  },
  {
    name: 'work without a last word',
    status: 'completed',
    continuations: 1,
    words: ['Here it is.'],
    // A tool ran, but nothing was said at the end. The engine asks once more, and the words come
    // from the second script.
    script: (turn) => {
      turn.accept();
      turn.tool('bash', { command: 'make' })('ok');
      turn.idle();
    },
  },
  {
    name: 'a summary that the user asked for',
    status: 'completed',
    // A message that holds nothing but a summary also has no words, yet it must not be followed by
    // a second prompt as in the case before.
    script: (turn) => {
      turn.accept();
      const message = turn.message();
      turn.show(message, { id: 'summary', messageID: message.id, type: 'compaction', auto: false });
      turn.complete(message);
      turn.idle();
    },
  },
  {
    name: 'words that trail the end',
    status: 'completed',
    words: ['Done.', 'One more thing.'],
    // The last words come half a second after the answer was complete. They still belong to the
    // turn and must be stored with it.
    script: async (turn) => {
      answer('Done.')(turn);
      await turn.wait(500);
      turn.say('One more thing.');
      turn.idle();
    },
  },
];

describe('whatever a harness does, its turn ends once', () => {
  test.for(CASES)('$name', async ({ options, script, status, words = [], continuations = 0 }) => {
    const driver = new ScriptedDriver(options);
    // The second script serves the prompts that the engine sends by itself. Without continuations
    // it is left unplayed.
    driver.play(script, answer('Here it is.'));
    /** Whether each turn that spent something succeeded. */
    const booked = new Map<string, boolean>();
    const usageRepo = {
      recordEvent: () => {},
      // Set by turn, so that a later event for the same turn replaces the earlier one, as the
      // method's name asks of the real store.
      recordReplacingEvent: ({ parentTurnId, success }: UsageEvent) => void booked.set(parentTurnId, success),
    };
    // Disposed of at the end of the block, also when an expectation fails, so no engine runs on
    // into the next case.
    await using running = await testEngine([driver], { usageRepo });
    const { engine, createThread, errors } = running;
    const retries = new RetrySchedulerService(engine.storage, { instances: ALONE, log: engine.log });
    // The scheduler is made by the test and not by testEngine, so the test has to dispose of it.
    onTestFinished(() => retries.dispose());
    attachRetryScheduler(engine, retries);
    // What waits goes on waiting.
    retries.setEnabled(false);
    retries.attachNetworkTest(() => false);
    await createThread('thread');
    // The rejection becomes a plain value at once. Otherwise a refused prompt would be an
    // unhandled rejection while rest is still moving the clock.
    const sent = say(engine, 'thread', 'Do it').catch((error: unknown) => error);
    const now = await rest(running, 'thread', status);
    await sent;
    expect({ status: now?.status, errors }).toEqual({ status, errors: [] });
    expectAtRest(running, 'thread');
    const messages = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread');
    for (const text of ['Do it', ...words]) expect(wordsOf(messages)).toContain(text);
    // One prompt is the user's. A model at capacity makes it two, and anything above that would be
    // a repeat nobody asked for.
    expect(driver.prompts).toHaveLength(1 + continuations);
    if (words.length === 0) return;
    // The last booking counts. A paused turn has spent something too, but must not be booked as a
    // success.
    expect([...booked.values()].at(-1), 'its spending is on the books').toBe(status === 'completed');
    const reasons = messages.filter(({ error }) => error !== undefined);
    // Any status but 'completed' leaves one message with an error, paused threads included. A
    // completed one leaves none, even if its first try failed.
    expect(reasons, 'why it ended stays in the conversation').toHaveLength(status === 'completed' ? 0 : 1);
  });
});

test('a turn that begins after the clock was set back stands below the one before it, and counts at its own time', async () => {
  const driver = new ScriptedDriver();
  driver.play(answer('First.'), answer('Second.'), answer('Third.'));
  // Holds the times at which spending is booked, to be set against the start of each turn.
  const used: number[] = [];
  const recordReplacingEvent = ({ createdAt }: UsageEvent) => void used.push(createdAt);
  await using running = await testEngine([driver], { usageRepo: { recordEvent() {}, recordReplacingEvent } });
  const { engine } = running;
  await running.createThread('thread');
  const said: string[] = [];
  const began: number[] = [];
  for (const text of ['One', 'Two', 'Three']) {
    // Taken by the clock as it stands before the prompt. The next turn starts almost an hour
    // earlier than this one.
    began.push(Date.now());
    const { completedAt } = await say(engine, 'thread', text);
    // The time comes from the clock in force now, not from one pushed forward to stand after the
    // turn before.
    expect((completedAt ?? 0) - began.at(-1)!).toBeLessThan(1_000);
    await rest(running, 'thread', 'completed');
    said.push(wordsOf(await engine.threadManager.loadMessages(TEST_PROJECT, 'thread')));
    // An hour back is far more than the few seconds that a turn takes here, so the times of
    // successive turns run backwards.
    vi.setSystemTime(Date.now() - 3_600_000);
  }
  // Sorted by time alone, the third turn would stand first. The thread must keep the order in
  // which things were said.
  expect(said).toEqual(['One\nFirst.', 'One\nFirst.\nTwo\nSecond.', 'One\nFirst.\nTwo\nSecond.\nThree\nThird.']);
  // Zero means that the spending was booked less than ten seconds after its own turn began, for
  // all three turns.
  expect(used.map((at, index) => Math.floor((at - began[index]!) / 10_000))).toEqual([0, 0, 0]);
  // Once the clock is right again, a longer transcript of the same turn changes no place.
  vi.setSystemTime(Date.now() + 20_000_000);
  const messages = await engine.threadManager.loadMessages(TEST_PROJECT, 'thread');
  // The parts are wrapped as a message so that wordsOf can be used to find the answer by its exact
  // words.
  const second = messages.find(({ parts }) => wordsOf([{ parts } as AgentMessage]) === 'Second.')!;
  // A createdAt of 5 is older than anything in the thread. If a rewrite moved messages, this one
  // would go to the top.
  await engine.threadManager.upsertMessages(TEST_PROJECT, 'thread', [{ ...second, cost: 1, createdAt: 5 }]);
  expect(wordsOf(await engine.threadManager.loadMessages(TEST_PROJECT, 'thread'))).toBe(said[2]);
});

test("the project's own programs are asked about once for each thing the user says, and not again after a no", async () => {
  const driver = new ScriptedDriver();
  // Changed by the last loop: the fingerprint stands for the state of the programs that an answer
  // was given about.
  const found = { fingerprint: 'f', programs: [] };
  // Hands out a copy on each call, so that a fingerprint changed later doesn't reach into a result
  // the engine may have kept.
  using _ = vi.spyOn(ProjectPrograms.prototype, 'unallowed').mockImplementation(async () => ({ ...found }));
  await using running = await testEngine([driver]);
  const { engine } = running;
  await running.createThread('thread');
  // The spy counts and still calls through, so the cards really open and wait for a reply.
  const cards = vi.spyOn(engine.units.permissions, 'handlePermissionAsked');
  const reply = async (word: 'once' | 'reject') => {
    // Loops until a card is there. It must not be called where none is expected, or the test would
    // run into its time limit.
    while (engine.state.pendingPermissions.size === 0) await pass(50);
    for (const id of engine.state.pendingPermissions.keys()) await engine.replyPermission(TEST_PROJECT, id, word);
  };
  const retries = new RetrySchedulerService(engine.storage, { instances: ALONE, log: engine.log });
  onTestFinished(() => retries.dispose());
  attachRetryScheduler(engine, retries);
  // Both failures make the engine prompt again by itself, the second after a wait of ten minutes.
  // The user has said one thing each time, so there may be one card each time.
  for (const [index, failure] of [
    'The model is at capacity.',
    'Usage limit reached. It resets in 10 minutes.',
  ].entries()) {
    driver.play(async (turn) => {
      turn.accept();
      turn.fail(failure);
      turn.idle();
    }, answer('Here it is.'));
    // These have to run side by side: the prompt waits for the card, and the card waits for the
    // reply.
    await Promise.all([say(engine, 'thread', 'Do it'), reply('once')]);
    await rest(running, 'thread', 'completed');
    // Two prompts and one card after the first round, four and two after the second. The engine's
    // own second prompt opens no card.
    expect([driver.prompts.length, cards.mock.calls.length], failure).toEqual([2 * index + 2, index + 1]);
  }
  // The counts go on from the two cards above. A first no makes three, the same fingerprint asks
  // nothing more, and a changed one makes four.
  for (const [word, fingerprint, asked] of [
    ['reject', 'f', 3],
    [undefined, 'f', 3],
    ['reject', 'changed', 4],
  ] as const) {
    found.fingerprint = fingerprint;
    driver.play(answer('Again.'));
    // Without a word there is no reply to wait for, and Promise.all takes the undefined as it is.
    await Promise.all([say(engine, 'thread', 'And again'), word && reply(word)]);
    await rest(running, 'thread', 'completed');
    expect(cards).toHaveBeenCalledTimes(asked);
  }
});

test("what one conversation is refused of a repository's programs is held while its turn is prepared, too", async () => {
  const driver = new ScriptedDriver();
  const { prototype } = ProjectPrograms;
  using _ = vi.spyOn(prototype, 'unallowedOfGit').mockResolvedValue([{ at: '.', file: '.git/config', command: 'cat' }]);
  // Replaced so that the test sees what would be allowed without anything being changed for real.
  using letGitRun = vi.spyOn(prototype, 'letGitRun').mockResolvedValue();
  await using running = await testEngine([driver]);
  const { engine, checkpoints } = running;
  await running.createThread('refused');
  await running.createThread('free');
  const beginTurn = checkpoints.beginTurn.bind(checkpoints);
  const [isPrepared, mayBegin] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // Holds back the refused thread alone, in the middle of its preparation, so that the other
  // thread's prompt falls into this gap.
  checkpoints.beginTurn = async (start) => {
    if (start.threadId === 'refused') {
      isPrepared.resolve();
      await mayBegin.promise;
    }
    return beginTurn(start);
  };
  // 'Free.' comes first because scripts are played in the order in which prompts arrive, and the
  // refused turn is still held.
  driver.play(answer('Free.'), answer('Refused.'));
  const refused = say(engine, 'refused', 'Do it');
  while (engine.state.pendingPermissions.size === 0) await pass(50);
  // The no is given before the preparation is reached. The point is whether it lasts through it.
  for (const id of engine.state.pendingPermissions.keys()) await engine.replyPermission(TEST_PROJECT, id, 'reject');
  await isPrepared.promise;
  // Full access would let this thread run more than the other. It works in the same project, whose
  // refusal is still in force.
  await engine.sendPrompt(TEST_PROJECT, 'free', { harnessId: driver.id, permissionLevel: 'full_access' }, 'Do it');
  // The other thread's prompt must not have turned the third argument to true while the refused
  // turn is being prepared.
  expect(letGitRun.mock.lastCall?.[2]).toBe(false);
  // Without this the first prompt would never settle, and the await below would hang.
  mayBegin.resolve();
  await refused;
});

test('an agent that never began is the one that is said to have failed', async () => {
  // Fails before there is a session, so no event of its own can tell which harness it was.
  const codex = Object.assign(new ScriptedDriver({ id: 'codex' }), {
    createSession: () => Promise.reject(new Error('401 Unauthorized')),
  });
  await using running = await testEngine([new ScriptedDriver(), codex]);
  await running.createThread('thread');
  // The thread first completes a turn with another harness. That one is what a wrong error would
  // name.
  await say(running.engine, 'thread', 'Do it');
  await rest(running, 'thread', 'completed');
  const sent = running.engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'codex' }, 'Go on');
  await expect(sent).rejects.toThrow('401');
  // The event may follow the rejection, so it is waited for rather than read at once.
  await vi.waitFor(() =>
    expect(running.events).toContainEqual(
      expect.objectContaining({ type: 'thread.error', issue: expect.objectContaining({ harnessId: 'codex' }) }),
    ),
  );
});

test('a crash that takes its transcript along leaves what was said, and the reason below it', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  await running.createThread('thread');
  driver.play(async (turn) => {
    turn.accept();
    turn.say('I had begun.');
    // From here on a re-read of the harness finds nothing. 'I had begun.' has to survive from what
    // was taken in while it was being said.
    driver.transcripts.delete(turn.sessionId);
    await turn.wait(1_000);
    turn.fail('The program ended.');
    turn.idle();
  });
  await say(running.engine, 'thread', 'Do it');
  await rest(running, 'thread', 'failed');
  const messages = await running.engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread');
  // An error message is shown by its reason and any other by its words, so the list also checks
  // that the reason stands last.
  expect(messages.map((message) => message.error ?? wordsOf([message]))).toEqual([
    'Do it',
    'I had begun.',
    'The program ended.',
  ]);
});

test('a command that takes long is not taken for stuck after the machine has slept', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  await running.createThread('thread');
  driver.play(async (turn) => {
    turn.accept();
    // The call stays open for ten minutes. During that time the harness says nothing else.
    const end = turn.tool('bash', { command: 'make' });
    await turn.wait(10 * 60_000);
    end('ok');
    turn.complete(turn.say('It is built.'));
    turn.idle();
  });
  const sent = say(running.engine, 'thread', 'Do it');
  await pass(60_000);
  // The clock jumps eight hours without running the timers in between, as it does when a machine
  // wakes up. Measured by the clock alone, the call would look eight hours old.
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  const thread = await rest(running, 'thread', 'completed');
  await sent;
  // A second prompt would mean that the engine had taken the call for stuck and started again.
  expect([thread?.status, driver.prompts.length]).toEqual(['completed', 1]);
});

describe('what the user does meanwhile', () => {
  test.for([
    { name: 'a harness that says so', options: {} },
    {
      name: 'a harness that stops with an error',
      options: {
        // The harness reports the stop as a failure. As the user wanted it, it must not come up as
        // an error; the events are searched for one below.
        onAbort: (turn) => {
          turn.fail('Request aborted');
          turn.idle();
        },
      },
    },
    { name: 'a harness that stops without a word', options: { onAbort: (turn) => turn.release() } },
    {
      name: 'a harness that streams on',
      options: {
        // Words that come after the stop must not bring the thread back to work.
        onAbort: (turn) => {
          turn.say('Still here.');
          turn.idle();
        },
      },
    },
  ] satisfies { name: string; options: ScriptedDriverOptions }[])('stops $name', async ({ options }) => {
    const driver = new ScriptedDriver(options);
    // The script never ends its turn, so it's the abort that has to.
    driver.play((turn) => {
      turn.accept();
      turn.say('Working on it.');
    });
    await using running = await testEngine([driver]);
    const { engine, events, errors } = running;
    // No other instance is alive here, but the engine still has to publish the end of the turn.
    // The mocks let the test count that.
    const instances = {
      hasOtherLiveInstance: () => false,
      isRunOwnerAlive: () => false,
      publishTurnActivity: vi.fn(),
      publishCheckpointUpdated: vi.fn(),
    };
    engine.state.instances = instances;
    await running.createThread('thread');
    await say(engine, 'thread', 'Do it');
    // Not awaited yet: the stop may need the clock to move, which rest does.
    const stopped = engine.abort(TEST_PROJECT, 'thread');
    const thread = await rest(running, 'thread', 'interrupted');
    await stopped;
    // Whoever stopped the thread knows how it ended, so it must not come up as unread.
    expect({ status: thread?.status, read: thread?.read, errors }).toEqual({
      status: 'interrupted',
      read: true,
      errors: [],
    });
    expect(events.filter(({ type }) => type === 'session.error' || type === 'thread.error')).toEqual([]);
    expectAtRest(running, 'thread');
    expect(instances.publishCheckpointUpdated, 'the others show its card too').toHaveBeenCalledOnce();

    // No script is left for this prompt, so the driver gives its usual answer. The stop must not
    // have left anything that blocks it.
    await say(engine, 'thread', 'Go on');
    expect((await rest(running, 'thread', 'completed'))?.status).toBe('completed');
    expectAtRest(running, 'thread');
  });

  test('a harness that ends its turn at a refusal is stopped, and not told to go on', async () => {
    const driver = new ScriptedDriver();
    driver.play((turn) => {
      turn.accept();
      const { sessionId } = turn;
      const metadata = { command: 'rm -r /x' };
      turn.emit({
        type: 'permission.asked',
        sessionId,
        permission: { id: 'p', sessionId, permission: 'bash', patterns: ['rm -r /x'], metadata },
      });
      // Set from inside the script because it needs the turn. The turn goes idle two seconds
      // before the reply resolves, so the end arrives while the refusal is still being sent.
      driver.replyPermission = async () => {
        turn.tool('bash', metadata)('The user rejected this action.', 'error');
        turn.idle();
        await turn.wait(2_000);
      };
    });
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    await say(engine, 'thread', 'Do it');
    await rest(running, 'thread', 'awaiting_approval');
    const refused = engine.units.permissions.replyPermission(TEST_PROJECT, 'p', 'reject');
    // The idle alone would read as a completed turn. The refusal makes it an interrupted one.
    expect((await rest(running, 'thread', 'interrupted'))?.status).toBe('interrupted');
    await refused;
    // A tool call without a last word would normally bring a second prompt, as one of the cases
    // above shows. After a no it must not.
    expect(driver.prompts).toHaveLength(1);
    expectAtRest(running, 'thread');
  });

  test('words reach a turn at once although the one before was stopped in the middle of a call', async () => {
    const driver = new ScriptedDriver();
    driver.play(
      (turn) => {
        turn.accept();
        // The end of the call is dropped, so the call is still open when the turn is stopped.
        turn.tool('bash', { command: 'make' });
      },
      async (turn) => {
        turn.accept();
        await turn.wait(5_000);
        answer('Done.')(turn);
      },
    );
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    await say(engine, 'thread', 'Do it');
    const stopped = engine.abort(TEST_PROJECT, 'thread');
    await rest(running, 'thread', 'interrupted');
    await stopped;
    await say(engine, 'thread', 'Go on');
    // Falls into the five seconds in which the second turn is at work, so it has to join that
    // turn.
    await say(engine, 'thread', 'Faster');
    // If the open call of the stopped turn still counted, these words would be held back until a
    // call ended that never does.
    expect(driver.steers.map(({ text }) => text)).toEqual(['Faster']);
    await rest(running, 'thread', 'completed');
    expectAtRest(running, 'thread');
  });

  test('a turn that is stopped while it is prepared never reaches the harness, and the next one does', async () => {
    const driver = new ScriptedDriver();
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    let next: Promise<unknown> | undefined;
    // Runs in the middle of the first turn's preparation, before anything has gone to the harness.
    // This is where the stop and the next prompt come in.
    vi.spyOn(engine.units.transcripts, 'buildHistoryRecap').mockImplementationOnce(async () => {
      await engine.abort(TEST_PROJECT, 'thread');
      // Started but not awaited, because the first turn is still being prepared around this call.
      next = say(engine, 'thread', 'Do that');
      // 300 ms of real time, as performance isn't faked. The second prompt gets as far as it can
      // while the first is still open.
      for (const began = performance.now(); performance.now() - began < 300;) await new Promise(setImmediate);
      return '';
    });
    const sent = say(engine, 'thread', 'Do it');
    await expect(sent).rejects.toThrow('The turn was stopped before it started.');
    const thread = await rest(running, 'thread', 'completed');
    await next;
    // One prompt, and it is the second. The stopped one was rejected and never left the engine.
    expect([thread?.status, driver.prompts.map(({ text }) => text)]).toEqual([
      'completed',
      [expect.stringContaining('Do that')],
    ]);
    // The stopped words stay in the conversation although no harness read them.
    expect(wordsOf(await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread'))).toBe(
      'Do it\nDo that\nDone.',
    );
    expectAtRest(running, 'thread');
  });

  test('what a stopped agent took and dropped is told with the next words, and is no part of them', async () => {
    // The harness says of any prompt that it doesn't hold it, so what was sent before a stop
    // counts as lost.
    const driver = Object.assign(new ScriptedDriver(), { holdsPrompt: async () => false });
    // The first turn is stopped in mid-answer and the second before it has said a word. They are
    // told to the agent in different ways.
    driver.play(
      (turn) => {
        turn.accept();
        turn.say('Ten swans');
      },
      (turn) => turn.accept(),
    );
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    // Gives the thread a stored turn that ended as interrupted, with a time older than anything
    // the test does.
    engine.database.run(
      "INSERT INTO turn_checkpoints (turn_id, project_id, thread_id, created_at, data) VALUES ('stopped', ?, 'thread', 1, ?)",
      TEST_PROJECT,
      JSON.stringify({ status: 'interrupted' }),
    );
    const news = vi.spyOn(engine.checkpointManager, 'undoNews');
    const again = vi.spyOn(engine.checkpointManager, 'tellUndoneAgain');
    for (const words of ['Count the swans', 'Count the ducks']) {
      await say(engine, 'thread', words);
      await engine.abort(TEST_PROJECT, 'thread');
      await rest(running, 'thread', 'interrupted');
      // Set after each stop, so the next prompt is the one that takes the news along.
      news.mockResolvedValueOnce({ undone: ['pond.txt'], redone: [], kept: [], heard: async () => {} });
    }
    await say(engine, 'thread', 'And the geese');
    await rest(running, 'thread', 'completed');
    // The broken answer comes first, then the prompt that wasn't read, and the new words close the
    // text. [^]* also matches line breaks.
    expect(driver.prompts[2]?.text).toMatch(
      /cut off[^]*\nTen swans\n[^]*before you read it:\nCount the ducks\n[^]*And the geese$/,
    );
    // Over three prompts this is asked for once: the news that went out with the ducks was dropped
    // together with them.
    expect(again.mock.calls).toEqual([[TEST_PROJECT, 'thread']]);
    const stored = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread');
    // What is added for the harness must not get into the stored conversation, where the user
    // would see it as their own words.
    expect(JSON.stringify(stored).match(/before you read it/g)).toBeNull();
  });

  test('so is what an agent refused, whose answer before was whole', async () => {
    const driver = Object.assign(new ScriptedDriver(), { holdsPrompt: async () => false });
    driver.play(
      (turn) => {
        turn.accept();
        turn.say('Ten swans');
        turn.idle();
      },
      (turn) => turn.fail('The picture cannot be read'),
    );
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    for (const [words, status] of [
      ['Count the swans', 'completed'],
      ['Count the ducks', 'failed'],
    ] as const) {
      // Each round stores a turn with the status it is about to end with. The status also serves
      // as the id, which keeps the two rows apart.
      engine.database.run(
        'INSERT INTO turn_checkpoints (turn_id, project_id, thread_id, created_at, data) VALUES (?, ?, ?, ?, ?)',
        status,
        TEST_PROJECT,
        'thread',
        Date.now(),
        JSON.stringify({ status }),
      );
      await say(engine, 'thread', words);
      await rest(running, 'thread', status);
      await pass(1_000);
    }
    await say(engine, 'thread', 'And the geese');
    // The wording differs from that after a stop: this turn failed, and the agent is told so.
    expect(driver.prompts[2]?.text).toMatch(
      /when your turn failed, before you read it:\nCount the ducks\n[^]*And the geese$/,
    );
    // The first answer was whole and the second turn had none, so there is no broken answer to
    // speak of.
    expect(driver.prompts[2]?.text).not.toContain('cut off');
  });

  test('so is what it took while a call of its own was already on the way', async () => {
    const driver = Object.assign(new ScriptedDriver(), {
      // Holds the prompts that opened a turn. Words steered into a running turn aren't among them
      // and so count as not held.
      holdsPrompt: async (_path: string, _sessionId: string, id: string) =>
        driver.prompts.some(({ userMessageId }) => userMessageId === id),
    });
    // Carries the tool call out of the script, so that the test decides when it starts.
    let call: () => unknown = () => undefined;
    driver.play((turn) => {
      turn.accept();
      call = () => turn.tool('bash', { command: 'count ducks' });
    });
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    await say(engine, 'thread', 'Count the ducks');
    await engine.steerPrompt(TEST_PROJECT, 'thread', 'And the swans');
    await pass(100);
    // The call starts a tenth of a second after the words were sent. So soon, it's no sign that
    // the agent has read them.
    call();
    await engine.abort(TEST_PROJECT, 'thread');
    await rest(running, 'thread', 'interrupted');
    await say(engine, 'thread', 'And the geese');
    // The opening prompt was held by the harness, so the steered words are the ones told again.
    expect(driver.prompts[1]?.text).toMatch(/before you read it:\nAnd the swans\n[^]*And the geese$/);
  });

  test('an answer on a card, with which it has worked since, is not told again', async () => {
    const driver = Object.assign(new ScriptedDriver(), { holdsPrompt: async () => false });
    let call: () => unknown = () => undefined;
    driver.play((turn) => {
      turn.accept();
      turn.ask('Also the small ones?');
      call = () => turn.tool('bash', { command: 'count ducks' });
    });
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    await say(engine, 'thread', 'Count the ducks');
    await pass(1_000);
    // The key of the one open question; the empty default is there for the type.
    const [card = ''] = engine.pendingQuestions.keys();
    await engine.units['questions-ask'].answerQuestion(TEST_PROJECT, 'thread', card, [['Yes']]);
    await pass(1_000);
    // A full second after the answer was given. A call this late counts as work done with the
    // answer, unlike the one in the test before.
    call();
    await pass(1_000);
    await engine.abort(TEST_PROJECT, 'thread');
    await rest(running, 'thread', 'interrupted');
    await say(engine, 'thread', 'And the geese');
    expect(driver.prompts[1]?.text).toMatch(/And the geese$/);
    // The harness still denies holding the prompt, so it's the later work that spares the agent a
    // repeat.
    expect(driver.prompts[1]?.text).not.toContain('before you read it');
  });

  test('an agent that was stopped is told the end of its answer, unless it had finished it', async () => {
    const holdsAnswer = vi.fn(async () => false);
    const holdsSession = vi.fn(async () => true);
    const driver = Object.assign(new ScriptedDriver(), { holdsAnswer, holdsSession });
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    // Three rounds in one thread: the session can't be asked, it lacks the answer, and it has the
    // answer.
    for (const isHeld of ['moved away', false, true]) {
      // Its session stays in the folder that the thread has left, and can't be asked from elsewhere.
      holdsSession.mockResolvedValue(typeof isHeld === 'boolean');
      if (typeof isHeld === 'boolean') holdsAnswer.mockResolvedValue(isHeld);
      else holdsAnswer.mockRejectedValue(new Error('The session is unavailable'));
      // Two scripts a round: the first is stopped after its words, and the second answers the
      // prompt that follows.
      driver.play((turn) => {
        turn.accept();
        turn.say('Ten ducks.');
      }, answer('Four.'));
      await say(engine, 'thread', 'Count the ducks');
      await engine.abort(TEST_PROJECT, 'thread');
      await rest(running, 'thread', 'interrupted');
      await say(engine, 'thread', 'And the geese');
      await rest(running, 'thread', 'completed');
      // When in doubt the answer is told again. It is left out just in the last round, where the
      // harness says that it has it.
      expect(JSON.stringify(driver.prompts.at(-1)).includes('Ten ducks.')).toBe(isHeld !== true);
    }
    expect(holdsAnswer).toHaveBeenLastCalledWith(
      expect.anything(),
      expect.anything(),
      expect.objectContaining({ role: 'assistant' }),
    );
  });

  test('a stop while a turn is written down keeps what would follow it from starting', async () => {
    const driver = new ScriptedDriver();
    driver.play((turn) => {
      turn.accept();
      turn.tool('bash', { command: 'make' })('ok');
      turn.idle();
    });
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    const { transcripts } = engine.units;
    // Bound before the spy is put in place, so that the replacement can still call the real one.
    const finish = transcripts.finishCheckpoint.bind(transcripts);
    let next: Promise<unknown> | undefined;
    // Once, as the end of the first turn is the one to hold open. Both the next prompt and the
    // stop are placed before it is written down.
    vi.spyOn(transcripts, 'finishCheckpoint').mockImplementationOnce(async (...args) => {
      const waits = vi.spyOn(engine.state.sessionIdleFinalizations, 'get');
      // String turns the rejection into its text, which is compared below.
      next = say(engine, 'thread', 'And that').catch(String);
      // A look into this map is the sign that the new prompt has found the ending and waits for
      // it. Stopping earlier would test something else.
      while (waits.mock.calls.length === 0) await new Promise(setImmediate);
      // Not awaited: the ending that it may wait for goes on only after the next two lines.
      void engine.abort(TEST_PROJECT, 'thread');
      while (engine.threadManager.findThread('thread')?.status !== 'interrupted') await new Promise(setImmediate);
      await finish(...args);
    });
    await say(engine, 'thread', 'Do it');
    const thread = await rest(running, 'thread', 'interrupted');
    // The waiting prompt is refused, and the engine adds none of its own, though a tool call
    // without a last word would otherwise bring one.
    expect([await next, thread?.status, driver.prompts.length]).toEqual([
      'StoppedEarlyError: The turn was stopped before it started.',
      'interrupted',
      1,
    ]);
    expectAtRest(running, 'thread');
  });

  test('an answer that finds the disk full waits until there is room, and says so', async () => {
    // 75,000 characters, too much to fit into the free space of pages that the database already
    // has.
    const words = 'A long answer. '.repeat(5_000);
    const driver = new ScriptedDriver();
    driver.play(answer(words));
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    await say(engine, 'thread', 'Tell me all');
    // SQLite doesn't go below the pages in use, so this stops the file from growing while all that
    // is stored stays readable.
    engine.database.run('PRAGMA max_page_count = 1');
    await pass(60_000);
    expect(await engine.getSessionStatus(TEST_PROJECT, 'thread')).toMatchObject({
      note: 'The answer is not saved yet',
    });
    // The unsaved answer is listed as work of its own, one that ends with the app, as it is held
    // in memory until then.
    expect(agentWork(engine)).toMatchObject([{ kind: 'agent' }, { kind: 'answer', endsWith: 'app' }]);
    // Only who sends more meanwhile hears that this failed.
    vi.spyOn(engine.threadManager, 'setStatus').mockRejectedValueOnce(new Error('database or disk is full'));
    await expect(say(engine, 'thread', 'And then?')).rejects.toThrow('disk is full');
    // Nothing else is done to save the answer. The waiting write has to find the room by itself.
    engine.database.run('PRAGMA max_page_count = 1000000');
    await rest(running, 'thread', 'completed');
    // The failed prompt in between must not leave the session marked as broken.
    expect([...engine.sessionStatuses.values()].filter(({ state }) => state === 'error')).toEqual([]);
    const stored = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread');
    expect(wordsOf(stored).includes(words)).toBe(true);
    expectAtRest(running, 'thread');
  });

  test('an agent that asks while its last answer waits for room does not go on with the answer', async () => {
    const driver = new ScriptedDriver();
    driver.play(async (turn) => {
      const { sessionId } = turn;
      turn.accept();
      // Leaves the test a second to fill the disk before the long answer comes.
      await turn.wait(1_000);
      turn.complete(turn.say('A long answer. '.repeat(5_000)));
      turn.idle();
      const permission = { id: 'p', sessionId, permission: 'bash', patterns: ['rm -r /'], metadata: {} };
      // Asked after the idle, while the ending of the turn still waits for room.
      turn.emit({ type: 'permission.asked', sessionId, permission });
    });
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    await say(engine, 'thread', 'Do it');
    engine.database.run('PRAGMA max_page_count = 1');
    await pass(20_000);
    engine.database.run('PRAGMA max_page_count = 1000000');
    // Once the answer is stored the thread must stop at the open card and not run on to
    // 'completed'.
    await rest(running, 'thread', 'awaiting_approval');
    await engine.replyPermission(TEST_PROJECT, 'p', 'once');
    expect((await rest(running, 'thread', 'completed'))?.status).toBe('completed');
    expectAtRest(running, 'thread');
  });

  test('a stop reaches the agent also on a full disk', async () => {
    const driver = new ScriptedDriver();
    driver.play((turn) => turn.accept());
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    await say(engine, 'thread', 'Do it');
    const full = async (): Promise<never> => {
      throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
    };
    // Both writes fail from now on. A stop that wrote first and told the harness afterwards would
    // never get to it.
    const writes = (['markStoppedByUser', 'setStatus'] as const).map((name) =>
      vi.spyOn(engine.threadManager, name).mockImplementation(full),
    );
    const stopped = engine.abort(TEST_PROJECT, 'thread');
    // Gives it up to 300 seconds and goes on as soon as the driver is no longer busy.
    for (let seconds = 0; seconds < 300 && driver.busySessions.size > 0; seconds += 1) await pass(1_000);
    // Checked while the writes still fail: the agent has stopped although nothing could be noted
    // down.
    expect(driver.busySessions.size).toBe(0);
    for (const write of writes) write.mockRestore();
    await rest(running, 'thread', 'interrupted');
    await stopped;
    expectAtRest(running, 'thread');
  });

  test('whoever waits for the end of a turn hears of it once the disk has room', async () => {
    await using running = await testEngine([new ScriptedDriver()]);
    const { engine } = running;
    const { threadManager } = engine;
    const heard: ThreadStatus[] = [];
    engine.turnSettled.add(({ status }) => heard.push(status));
    await running.createThread('thread');
    const setStatus = threadManager.setStatus.bind(threadManager);
    let isFull = true;
    // Fails for 'completed' alone, so the turn can begin and work and gets stuck just at its end.
    vi.spyOn(threadManager, 'setStatus').mockImplementation(async (...args) => {
      if (isFull && args[2] === 'completed') throw Object.assign(new Error('disk is full'), { errcode: 13 });
      return setStatus(...args);
    });
    await say(engine, 'thread', 'Do it');
    await pass(60_000);
    // A minute after the answer nobody has been told, because the end isn't stored yet.
    expect(heard).toEqual([]);
    isFull = false;
    await rest(running, 'thread', 'completed');
    // One call and not one per attempt, though the write was tried before.
    expect(heard).toEqual(['completed']);
    expectAtRest(running, 'thread');
  });

  test.each(['completed', 'interrupted'] as const)(
    'the changes of a turn that ends as %s are kept once the disk has room',
    async (end) => {
      const driver = new ScriptedDriver();
      driver.play(end === 'completed' ? answer('Done.') : (turn) => turn.accept());
      await using running = await testEngine([driver]);
      const { engine, checkpoints } = running;
      await running.createThread('thread');
      const full = async (): Promise<never> => {
        throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
      };
      // The first is the write for a turn that ends by itself, the second the one for a stop. Both
      // fail in both runs, so either way out is blocked.
      const writes = (['completeTurn', 'markActiveUserStopped'] as const).map((name) =>
        vi.spyOn(checkpoints, name).mockImplementation(full),
      );
      await say(engine, 'thread', 'Do it');
      const stopped = end === 'interrupted' ? engine.abort(TEST_PROJECT, 'thread') : undefined;
      await pass(60_000);
      // The status tells the user that something is waiting, though here it's the turn's changes
      // and not its words that can't be written.
      expect(await engine.getSessionStatus(TEST_PROJECT, 'thread')).toMatchObject({
        note: 'The answer is not saved yet',
      });
      for (const write of writes) write.mockRestore();
      await rest(running, 'thread', end);
      await stopped;
      expectAtRest(running, 'thread');
    },
  );

  test('a stop that waits for room stops no later turn', async () => {
    const driver = new ScriptedDriver();
    // Accepts and then stays at work, so neither turn ends by itself.
    const goesOn: TurnScript = (turn) => turn.accept();
    driver.play(goesOn, goesOn);
    await using running = await testEngine([driver]);
    const { engine, checkpoints } = running;
    await running.createThread('thread');
    const write = vi.spyOn(checkpoints, 'markActiveUserStopped').mockImplementation(async () => {
      throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
    });
    await say(engine, 'thread', 'Do it');
    // The stop now waits for a write that fails, and it is still waiting when the next prompt is
    // sent.
    const stopped = engine.abort(TEST_PROJECT, 'thread');
    await pass(20_000);
    const next = say(engine, 'thread', 'Do this instead');
    await pass(20_000);
    await next;
    // The old stop gets its room while the second turn is active. It must be spent on the turn it
    // was meant for.
    write.mockRestore();
    await pass(10_000);
    await stopped;
    // The second turn is still active: the late write didn't touch it.
    expect(checkpoints.all.map(({ status }) => status)).toEqual(['completed', 'active']);
  });

  test('a turn ends although something else of its thread still waits for room', async () => {
    const driver = new ScriptedDriver();
    await using running = await testEngine([driver]);
    const { engine } = running;
    let isFull = true;
    const others: Promise<void>[] = [];
    driver.play((turn) => {
      answer('Done.')(turn);
      const write = async () => {
        if (isFull) throw Object.assign(new Error('disk is full'), { errcode: 13 });
      };
      // Queued under the same session as the turn, which is where an ending could mistake it for
      // its own unsaved answer.
      others.push(storeOnceThereIsRoom(engine, turn.sessionId, write));
    });
    await running.createThread('thread');
    await say(engine, 'thread', 'Do it');
    // Completed while the other write still fails, as isFull is cleared only afterwards.
    await rest(running, 'thread', 'completed');
    isFull = false;
    await pass(10_000);
    await Promise.all(others);
    // An exact match, so a note about something unsaved would fail it.
    expect(await engine.getSessionStatus(TEST_PROJECT, 'thread')).toEqual({ state: 'idle' });
    expectAtRest(running, 'thread');
  });

  test('a message whose turn is due on a full disk opens it once there is room', async () => {
    const driver = new ScriptedDriver();
    driver.play(async (turn) => {
      turn.accept();
      await turn.wait(5_000);
      turn.complete(turn.say('Done.'));
      turn.idle();
    });
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    await say(engine, 'thread', 'Do it');
    // Put in line behind the running turn, to be sent when that one has ended.
    await engine.units['turns-steer'].sendNext(TEST_PROJECT, 'thread', 'And that', {});
    const { threadManager } = engine;
    const full = (): never => {
      throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
    };
    const mark = vi.spyOn(threadManager.transcripts, 'setUnread').mockImplementation(full);
    const setStatus = threadManager.setStatus.bind(threadManager);
    // Only 'completed' gets through. The first turn can end, but the next can't be marked as
    // begun.
    const status = vi
      .spyOn(threadManager, 'setStatus')
      .mockImplementation(async (...args) => (args[2] === 'completed' ? setStatus(...args) : full()));
    await pass(60_000);
    // The start was tried and failed, and the harness has seen nothing of the second message.
    expect([mark.mock.calls.length > 0, driver.prompts.length]).toEqual([true, 1]);
    for (const write of [mark, status]) write.mockRestore();
    for (let seconds = 0; seconds < 300 && driver.prompts.length < 2; seconds += 1) await pass(1_000);
    await rest(running, 'thread', 'completed');
    // Sent once and in order: the failed tries neither lost the message nor doubled it.
    expect(driver.prompts.map(({ text }) => text)).toEqual(['Do it', 'And that']);
    expectAtRest(running, 'thread');
  });

  test('the end of a failed turn that comes late does not end the next one', async () => {
    const driver = new ScriptedDriver();
    driver.play(
      async (turn) => {
        turn.accept();
        turn.release();
        turn.fail('Invalid tool schema');
        await turn.wait(2_000);
        // The idle belongs to the failed turn but carries the session's id alone, which the next
        // turn may share.
        turn.emit({ type: 'session.idle', sessionId: turn.sessionId });
      },
      async (turn) => {
        turn.accept();
        await turn.wait(5_000);
        turn.complete(turn.say('Better now.'));
        turn.idle();
      },
    );
    await using running = await testEngine([driver]);
    const { engine, announced } = running;
    await running.createThread('thread');
    await say(engine, 'thread', 'Do it');
    // Short enough to stay ahead of the late idle, which comes two seconds after the failure.
    await pass(1_000, 100);
    expect(announced.at(-1)?.status).toBe('failed');
    const sent = say(engine, 'thread', 'Again');
    // Three seconds take in the late idle, while the second turn works for five.
    await pass(3_000, 100);
    await sent;
    expect(announced.at(-1)?.status, 'still at work after the late idle').toBe('executing');
    await rest(running, 'thread', 'completed');
    expect(wordsOf(await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread'))).toContain('Better now.');
    expectAtRest(running, 'thread');
  });

  test('a prompt that comes while the turn before is written down keeps the thread at work, with its own settings', async () => {
    const driver = new ScriptedDriver();
    await using running = await testEngine([driver]);
    const { engine, announced } = running;
    await running.createThread('thread');
    const { transcripts } = engine.units;
    const finish = transcripts.finishCheckpoint.bind(transcripts);
    let next: Promise<unknown> | undefined;
    // Returns only when the next prompt is already starting, so the first turn's ending finishes
    // with its successor under way. The guard on next keeps later endings from sending more.
    vi.spyOn(transcripts, 'finishCheckpoint').mockImplementation(async (...args) => {
      await finish(...args);
      if (next) return;
      next = engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi', modelId: 'other' }, 'And that');
      while (!engine.units['turns-send-prompt'].isStarting('thread')) await new Promise(setImmediate);
    });
    // The first recap is immediate. The second takes a second of faked time, which keeps the new
    // turn in preparation long enough for a wrong 'completed' to show.
    const recap = vi
      .spyOn(transcripts, 'buildHistoryRecap')
      .mockResolvedValueOnce('')
      .mockImplementation(async () => {
        await new Promise((resolve) => {
          setTimeout(resolve, 1_000);
        });
        return '';
      });
    await say(engine, 'thread', 'Do it');
    const done = await rest(running, 'thread', 'completed');
    await next;
    expect([driver.prompts.length, recap.mock.calls.length, done?.settings?.modelId]).toEqual([2, 2, 'other']);
    // Counts the changes to 'completed', not the messages that repeat it. Two would mean that the
    // thread looked finished between the prompts.
    expect(
      announced.filter(({ status }, index) => status === 'completed' && announced[index - 1]?.status !== 'completed'),
    ).toHaveLength(1);
    expectAtRest(running, 'thread');
  });

  test('a prompt that is refused closes what was opened for it, and the next one tells the harness what it still misses', async () => {
    const driver = new ScriptedDriver();
    driver.play(answer('All is well.'), () => {
      throw new Error('The agent could not start.');
    });
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('thread');
    const { sessionId } =
      (await say(engine, 'thread', 'First words').then(() => rest(running, 'thread', 'completed'))) ?? {};
    // Marks the session as one whose harness has to be told the conversation again with its next
    // prompt.
    engine.state.parkedSessionReplay.set(sessionId ?? '', null);
    await expect(say(engine, 'thread', 'Again')).rejects.toThrow('The agent could not start.');
    // 150,000 characters for a window of 16,000. This prompt fails in the engine and never gets to
    // the driver, as the three prompts below show.
    await expect(
      engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi', contextWindow: 16_000 }, 'word '.repeat(30_000)),
    ).rejects.toThrow();
    expect((await rest(running, 'thread', 'failed'))?.status).toBe('failed');
    expectAtRest(running, 'thread');
    await say(engine, 'thread', 'Once more');
    await rest(running, 'thread', 'completed');
    // The refused prompt carried the recap, but the harness didn't take it. The one after it has
    // to bring the recap again.
    expect(driver.prompts.map(({ historyRecap = '' }) => historyRecap.includes('First words'))).toEqual([
      false,
      true,
      true,
    ]);
    expect(driver.prompts.at(-1)?.historyRecap).toContain('Again');
    // Cleared by the prompt that got through, or later ones would repeat the conversation too.
    expect(engine.state.parkedSessionReplay.size).toBe(0);
  });

  test('what a call writes after its turn was settled is put on the card of that turn', async () => {
    const driver = new ScriptedDriver();
    driver.play(async (turn) => {
      turn.accept();
      const write = turn.tool('write', { file_path: 'late.ts' });
      // The turn ends here with the write call still open.
      answer('Done.')(turn);
      await turn.wait(20_000);
      write('ok');
    });
    await using running = await testEngine([driver]);
    const { engine, checkpoints, errors } = running;
    await running.createThread('thread');
    await say(engine, 'thread', 'Do it');
    await rest(running, 'thread', 'completed');
    // Put in place after the turn was closed, so the one call it counts comes from the late write.
    const completeTurn = vi.spyOn(checkpoints, 'completeTurn');
    await pass(20_000);
    // The card of the first turn is completed again, now with the one path that the call wrote.
    expect(completeTurn).toHaveBeenCalledExactlyOnceWith({
      projectId: TEST_PROJECT,
      threadId: 'thread',
      turnId: 'turn-1',
      projectPath: expect.anything(),
      status: 'completed',
      options: expect.objectContaining({ precisePaths: new Set(['late.ts']) }),
    });
    // No second turn was opened for it, and the first keeps its status.
    expect([checkpoints.all.map(({ status }) => status), errors]).toEqual([['completed'], []]);
  });

  test('more words join the running turn, and two prompts at once make one turn', async () => {
    const driver = new ScriptedDriver();
    driver.play(async (turn) => {
      turn.accept();
      const finish = turn.tool('bash', { command: 'make' });
      await turn.wait(10_000);
      finish('ok');
      await turn.wait(5_000);
      turn.complete(turn.say('Both done.'));
      turn.idle();
    });
    await using running = await testEngine([driver]);
    const { engine, checkpoints, errors } = running;
    await running.createThread('thread');
    // Neither waits for the other. Whichever comes second has to find the turn that is just being
    // opened.
    const both = Promise.all([say(engine, 'thread', 'Do it'), say(engine, 'thread', 'And that')]);
    const done = await rest(running, 'thread', 'completed');
    await both;
    expect([done?.status, errors]).toEqual(['completed', []]);
    // One prompt, one steer and one checkpoint: the second text went into the turn instead of
    // opening another.
    expect([driver.prompts.length, driver.steers.length, checkpoints.all.length]).toEqual([1, 1, 1]);
    expectAtRest(running, 'thread');
    const stored = wordsOf(await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread'));
    for (const text of ['Do it', 'And that', 'Both done.']) expect(stored).toContain(text);
  });

  test.each([
    { asks: 'after its end', isLate: true },
    { asks: 'and does not wait for the answer', isLate: false },
  ])('a card of an earlier turn that asks $asks keeps no later one from its end', async ({ isLate }) => {
    const driver = new ScriptedDriver();
    const permission = { id: 'p', sessionId: '', permission: 'bash', patterns: ['rm -r /'], metadata: {} };
    driver.play(
      async (turn) => {
        const { sessionId } = turn;
        const ask = () => turn.emit({ type: 'permission.asked', sessionId, permission: { ...permission, sessionId } });
        turn.accept();
        // Either before the answer, without waiting for a reply, or after the idle further down.
        // The card outlives its turn both ways.
        if (!isLate) ask();
        await turn.wait(1_000);
        turn.complete(turn.say('Done.'));
        turn.idle();
        if (isLate) ask();
      },
      async (turn) => {
        turn.accept();
        await turn.wait(5_000);
        turn.complete(turn.say('Done, too.'));
        turn.idle();
      },
    );
    await using running = await testEngine([driver]);
    const { engine } = running;
    const config = await engine.storage.getConfig();
    // A day is longer than the test can run, so the card isn't settled by a timeout.
    vi.spyOn(engine.storage, 'getConfig').mockResolvedValue({ ...config, questionTimeoutMs: 24 * 3_600_000 });
    await running.createThread('thread');
    await say(engine, 'thread', 'Do it');
    await rest(running, 'thread', 'awaiting_approval');
    await say(engine, 'thread', 'And that');
    // A third turn in line behind the second. It starts only if the second really ended in spite
    // of the open card.
    await engine.units['turns-steer'].sendNext(TEST_PROJECT, 'thread', 'Then this', {});
    await rest(running, 'thread', 'awaiting_approval');
    // All three turns ran and the card is still open, so the thread goes back to waiting for it.
    expect([driver.prompts.length, engine.state.pendingPermissions.size]).toEqual([3, 1]);
    await engine.replyPermission(TEST_PROJECT, 'p', 'once');
    expect((await rest(running, 'thread', 'completed'))?.status).toBe('completed');
    expectAtRest(running, 'thread');
  });

  test('an agent that still asks as its turn fails hears that nobody answers', async () => {
    const driver = new ScriptedDriver();
    const permission = { id: 'p', sessionId: '', permission: 'bash', patterns: ['rm -r /'], metadata: {} };
    driver.play(async (turn) => {
      turn.accept();
      // A question and a permission are open together, as they are answered on different ways back
      // to the harness.
      turn.ask('Shall I?');
      const { sessionId } = turn;
      turn.emit({ type: 'permission.asked', sessionId, permission: { ...permission, sessionId } });
      await turn.wait(2_000);
      turn.release();
      turn.fail('Invalid tool schema');
    });
    await using running = await testEngine([driver]);
    await running.createThread('thread');
    await say(running.engine, 'thread', 'Do it');
    await rest(running, 'thread', 'failed');
    // One of the words belongs to the question and the other to the permission. Compared as a set,
    // so order and repeats don't matter.
    expect(new Set(driver.replies.map(({ reply }) => reply))).toEqual(new Set(['reject', 'rejected']));
  });

  test('a harness that dies with its question leaves a thread that can go on', async () => {
    const driver = new ScriptedDriver();
    driver.play((turn) => {
      turn.accept();
      turn.say('One thing first.');
      turn.ask('Shall I?');
      // The harness goes idle with its question still open, and no answer will reach it any more.
      turn.idle();
    });
    await using running = await testEngine([driver]);
    const { engine, checkpoints, errors } = running;
    await running.createThread('thread');
    await say(engine, 'thread', 'Do it');
    const waiting = await rest(running, 'thread', 'awaiting_approval');
    // An open question keeps the turn from being closed, even after the idle.
    expect([waiting?.status, checkpoints.closed]).toEqual(['awaiting_approval', []]);

    await say(engine, 'thread', 'Never mind');
    const done = await rest(running, 'thread', 'completed');
    // Two turns are closed: the new prompt ended the one that was waiting and then ran its own.
    expect([done?.status, checkpoints.closed.length, errors]).toEqual(['completed', 2, []]);
    // Otherwise it would be answered for the user in the end.
    expect(engine.pendingQuestions.size).toBe(0);
  });
});
