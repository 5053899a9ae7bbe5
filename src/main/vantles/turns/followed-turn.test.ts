/*
 * Plays whole turns against a run in memory and checks what the thread, the user and the run get
 * to see of them. A ScriptedRun holds a journal that a test extends; its fake service hands it out
 * in small pages, takes input and can be made to fail. follow() sets a FollowedTurn on such a run
 * and records what it stores, publishes and settles. A second follow() on the same run stands for
 * a later start of the app or for another window; handing on the same files map lets the two see
 * each other's saved binding. A test that leaves its turn unfinished releases it, as it would
 * otherwise go on polling.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, expect, test, vi } from 'vitest';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { VantleRun, VantleRunEvent } from '../../../lib/vantles/service-protocol.ts';
import { VANTLE_ANSWERED_BEFORE, VANTLE_RUN_MISSING } from '../../../lib/vantles/service-refusals.ts';
import { policyRequestOf } from '../../drivers/permissions/policy-request.ts';
import { PermissionPolicy } from '../../drivers/permissions/permission-policy.ts';
import { FollowedTurn, type TurnFailure, type TurnOutcome } from './followed-turn.ts';
import { type VantleTurnBinding, VantleTurnBindings } from './turn-binding.ts';

const RUN: VantleRun = { id: 'run', command: 'claude', cwd: '/srv/roof', status: 'running', createdAt: 1 };

/** A run whose journal the test writes. */
class ScriptedRun {
  /**
   * A copy for each run, since a test may set fields on it directly, such as the failure of a
   * killed run.
   */
  run = { ...RUN };
  readonly events: VantleRunEvent[] = [];
  readonly inputs: [string, boolean][] = [];
  /** Failures of the next requests. */
  readonly failures: string[] = [];
  readonly removed = vi.fn();
  /** What the service tells of answers that reached the harness. */
  answered: string[] | undefined;

  /**
   * One event for each record, with the line end that lets the turn's LineReader hand the line out
   * at once.
   */
  print(...records: object[]): void {
    for (const record of records) this.write('stdout', `${JSON.stringify(record)}\n`);
  }

  /**
   * Sequences start at 1 and have no gaps: a turn begins with 0 as the last event taken in and
   * skips whatever isn't above its mark.
   */
  write(stream: VantleRunEvent['stream'], text: string): void {
    this.events.push({ sequence: this.events.length + 1, stream, text });
  }

  /**
   * The run changes its status at once, but a turn that is still behind in the journal takes the
   * end from the exit event, after the words before it. A code of null isn't a number, so the turn
   * then knows no exit code.
   */
  end(status: VantleRun['status'], code: number | null = 0): void {
    this.run = { ...this.run, status, exitCode: code };
    this.write('exit', JSON.stringify({ code, status }));
  }

  readonly service = {
    // Three events a page make a turn read a longer journal in several steps: eight events come as
    // 1 to 3, 4 to 6, and 7 and 8. The turn calls a page full only at 128 events or 200,000
    // characters, so it takes even a page of three for the latest, may steer the run after it, and
    // under follow() pauses a second before the next.
    events: async (_vantle: string, _run: string, after: number) => {
      // Each queued failure is used up by one request, and before any event is handed out, so the
      // request after it gets the same events.
      const failure = this.failures.shift();
      if (failure) throw new Error(failure);
      const events = this.events.filter(({ sequence }) => sequence > after).slice(0, 3);
      // The field is left out unless a test sets it, as with a service that doesn't tell of
      // answers.
      return { run: this.run, events, ...(this.answered && { answered: this.answered }) };
    },
    // The flag is kept with the line because a turn closes the input of its run by writing an
    // empty text with it; that is the ['', true] which tests look for.
    write: async (_vantle: string, _run: string, input: string, closes = false) => {
      if (this.run.status !== 'running') throw new Error('The remote run is no longer working.');
      this.inputs.push([input, closes]);
    },
    // Ends the run as completed at once, so a test sees by the end of the turn that the remaining
    // commands were left.
    leaveCommands: async () => this.end('completed', null),
    disown: async () => {},
    stop: async () => this.end('stopped', null),
    remove: async () => this.removed(),
  };
}

/**
 * The bindings get a real directory as their root, though their files are kept in a map.
 */
const root = mkdtempSync(join(tmpdir(), 'followed-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

/**
 * Makes one turn with parts that only record. By default it gets a files map of its own and an
 * empty list of resolved requests, so it knows nothing of earlier turns on the same run. The
 * binding isn't in the map at first; it gets there when the turn writes it or a test puts it
 * there.
 */
function follow(
  run: ScriptedRun,
  settings: ThreadSettings = { harnessId: 'claude-code' },
  resolved: string[] = [],
  files = new Map<string, unknown>(),
) {
  const stored = new Map<string, AgentMessage>();
  const alternatives: unknown[] = [];
  const told: AgentEvent[] = [];
  const ends: [TurnOutcome, TurnFailure | undefined][] = [];
  const now = Date.now();
  const binding: VantleTurnBinding = {
    projectId: 'p',
    threadId: 't',
    vantleId: 'attic',
    vantleLabel: 'Attic',
    vantleAppearance: {},
    root: '/srv/roof',
    runId: 'run',
    session: { id: 'vantle-1', title: '', projectPathHash: '', createdAt: now, updatedAt: now },
    settings,
    askedAt: now,
    finished: false,
    createdAt: now,
    resolved,
  };
  const turn = new FollowedTurn(binding, {
    service: run.service,
    bindings: new VantleTurnBindings({
      root,
      read: async (path) => files.get(path),
      // Copied, because the turn goes on changing its binding, and what was saved has to stay as
      // it was at that moment.
      write: async (path, value) => void files.set(path, structuredClone(value)),
      remove: async (path) => void files.delete(path),
    }),
    threads: {
      upsertMessages: async (_project, _thread, messages) => {
        // A message stored again replaces the earlier one in its old place, so words() keeps the
        // order in which messages first came. The copy shows what was really stored: the turn
        // folds later events into its own messages, and a missing store would otherwise go
        // unnoticed.
        for (const message of messages) stored.set(message.id, structuredClone(message));
        return { outcome: 'stored' } as never;
      },
    },
    estimateCost: () => null,
    startCountdown: async () => {},
    // The real policy decides, so the tests depend on its rules: it lets a file be written below
    // /srv/roof, while "rm -r tiles" raises a card.
    judge: async (request) =>
      new PermissionPolicy({ projectRoot: '/srv/roof', mode: 'auto_review' }).evaluate(policyRequestOf(request)),
    allowForGood: async () => {},
    showAlternative: async ({ id }, alternative, { isUnattended }) =>
      void alternatives.push([id, alternative, isUnattended]),
    // Copied for the same reason as the stored messages: a published part can be the very object
    // that the turn changes later.
    publish: (event) => told.push(structuredClone(event)),
    vantleName: async () => 'Attic',
    settle: async (_turn, outcome, failure) => void ends.push([outcome, failure]),
    over: () => undefined,
  });
  // One list for each stored message, with the text of a part or, where it has none, its type.
  const words = () =>
    [...stored.values()].map(({ parts }) => parts.map((part) => ('text' in part ? part.text : part.type)));
  return {
    turn,
    binding,
    told,
    ends,
    words,
    stored,
    alternatives,
    files,
    // The path holds the project and thread of the binding above, so all turns made here share it
    // within one map. Undefined until something is saved.
    saved: () => files.get('vantles/threads/p/t.json'),
  };
}

/**
 * A whole message in one record. Its session_id is the harness's own conversation, which the turn
 * keeps in its binding as nativeSessionId.
 */
const said = (id: string, text: string) => ({
  type: 'assistant',
  session_id: 'native',
  message: { id, role: 'assistant', content: [{ type: 'text', text }] },
});
/**
 * Without further records this is a message still under way. A streamed text goes on with a block
 * and then its deltas.
 */
const started = (id: string) => ({
  type: 'stream_event',
  event: { type: 'message_start', message: { id, role: 'assistant', content: [] } },
});
const block = {
  type: 'stream_event',
  event: { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
};
const delta = (text: string) => ({
  type: 'stream_event',
  event: { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } },
});
/**
 * Tests of failures spread this and set is_error, while the run itself may still end as completed.
 */
const result = { type: 'result', subtype: 'success', is_error: false, result: 'Done' };

test('every word counts once, however often a connection or a start of the app is lost', async () => {
  const run = new ScriptedRun();
  run.print(started('m1'), block, delta('The roof '), delta('leaks'));
  const first = follow(run);
  // readToEnd() hands a lost connection to its caller, whereas follow() tries again. The same turn
  // can go on after either, since nothing of the failed page was taken in.
  run.failures.push('Connection lost.');
  await expect(first.turn.readToEnd()).rejects.toThrow('Connection lost.');
  first.turn.follow();
  await expect.poll(first.words).toEqual([['The roof leaks']]);
  // A later start of the app reads the journal from its beginning, and the page may show some of it already.
  await first.turn.release();
  run.print(delta(' no more'), result);
  // Without its line end this record stays in the LineReader until the exit event, when the turn
  // takes out the rest. If it didn't, the last message would be missing below.
  run.write('stdout', JSON.stringify(said('m2', 'An end without a line end')));
  run.end('completed');
  const second = follow(run);
  await second.turn.readToEnd();
  expect(second.words()).toEqual([['The roof leaks no more'], ['An end without a line end']]);
  // Deltas are told as whole parts. A page that already shows "The roof leaks" would otherwise
  // have the same words appended when the journal is read again.
  expect(second.told.some(({ type }) => type === 'message.part.delta')).toBe(false);
  expect(second.ends).toEqual([['completed', undefined]]);
  expect(second.saved()).toMatchObject({ finished: true });
  // The first turn was released and so left the run alone; only the one that settled it removes
  // it.
  expect(run.removed).toHaveBeenCalledOnce();
  expect([...second.stored.values()][0]).toMatchObject({ vantleId: 'attic', harnessId: 'claude-code' });
});

/**
 * Each record gives the whole list of what runs in the background, so runs() without a kind says
 * that nothing does any more.
 */
const runs = (...kinds: string[]) => ({
  type: 'system',
  subtype: 'background_tasks_changed',
  tasks: kinds.map((task_type) => ({ task_type })),
});

test('a sub-agent in the background can ask until it has reported', async () => {
  const run = new ScriptedRun();
  run.print(runs('local_agent'), said('m1', 'Somebody looks'), result);
  const { turn } = follow(run);
  turn.follow();
  // Longer than the second between two pages, so the turn has read again after the result and had
  // its chance to close the input. Closed, the sub-agent could no longer be answered.
  await sleep(1_500);
  expect(run.inputs).toEqual([]);
  run.print(runs(), said('m2', 'Nothing there'), result);
  // With the empty list and the next result nothing may ask any more, and the input is closed. The
  // change can wait for a whole pause of the turn, hence the longer timeout.
  await expect.poll(() => run.inputs, { timeout: 5_000 }).toEqual([['', true]]);
  await turn.release();
});

test('a turn whose agent left a server running there ends, but not while a command has woken it', async () => {
  const run = new ScriptedRun();
  run.print(runs('local_bash'), said('m1', 'It runs'), result);
  const { turn, ends, words } = follow(run);
  turn.follow();
  // A command in the background can't ask for anything, so unlike a sub-agent it doesn't keep the
  // input open.
  await expect.poll(() => run.inputs).toEqual([['', true]]);
  // Printed before the next page is read. That page would otherwise find a run that only waits for
  // its commands, and leaving them would end it in the middle of this message.
  run.print(started('m2'));
  await sleep(1_500);
  expect(ends).toEqual([]);
  run.print(said('m2', 'The other one has ended'), result);
  await expect.poll(() => ends, { timeout: 5_000 }).toEqual([['completed', undefined]]);
  expect(words()).toEqual([['It runs'], ['The other one has ended']]);
});

test('a Vantle out of reach is told of until it is heard again', async () => {
  const run = new ScriptedRun();
  run.print(started('m1'));
  run.failures.push('Connection lost.');
  const { turn, told } = follow(run);
  turn.follow();
  // A status without a note gives undefined, which is how the turn says that the Vantle is heard
  // again.
  const notes = () => told.flatMap((event) => (event.type === 'session.status' ? [event.status.note] : []));
  await expect
    .poll(notes, { timeout: 20_000 })
    .toEqual(['Attic is out of reach. It goes on until it has to ask this computer.', undefined]);
  await turn.release();
});

test.each([
  ['out of reach of its Vantle', 'Attic was out of reach', undefined],
  ['as its Vantle was removed', 'The Vantle was removed', 'This Vantle no longer exists.'],
])('a command of a turn that was ended %s is not said to have been stopped', async (_when, reason, refusal) => {
  const run = new ScriptedRun();
  // No result follows, so the call is still under way when the turn ends, and only such calls are
  // marked as left running.
  const call = { type: 'tool_use', id: 'push', name: 'Bash', input: { command: 'git push' } };
  run.print({ type: 'assistant', session_id: 'native', message: { id: 'm1', role: 'assistant', content: [call] } });
  const { turn, stored, ends } = follow(run);
  turn.follow();
  await expect.poll(() => stored.size).toBe(1);
  // The first case ends the turn from here, without a failure; the second lets the next page be
  // refused, which the turn takes as its end and tells as a failure.
  if (refusal === undefined) await turn.abandon();
  else run.failures.push(refusal);
  await expect.poll(() => ends).toMatchObject([['interrupted', refusal && { error: expect.stringContaining(reason) }]]);
  expect([...stored.values()][0]?.parts).toMatchObject([
    { state: { metadata: { leftRunning: true }, error: expect.stringContaining(reason) } },
  ]);
});

test('what the permission level allows passes; a card is answered into the run, and is not raised again', async () => {
  const run = new ScriptedRun();
  const ask = (request_id: string, tool_name: string, input: object) => ({
    type: 'control_request',
    request_id,
    request: { subtype: 'can_use_tool', tool_name, input, tool_use_id: request_id },
  });
  const change = { file_path: '/srv/roof/roof.txt', content: 'mended' };
  const input = { command: 'rm -r tiles' };
  run.print(started('m1'), ask('change', 'Write', change), ask('ask', 'Bash', input));
  const { turn, told, binding } = follow(run);
  turn.follow();
  // The write to roof.txt was allowed without a card, so only the command waits for the user.
  await expect.poll(() => turn.cards.permissions().map(({ id }) => id)).toEqual(['ask']);
  expect(turn.cards.permissions()[0]?.policy?.risk).toBe('critical');
  // This works on a turn that already exists, because it looks up write on the service object at
  // each call.
  vi.spyOn(run.service, 'write').mockRejectedValueOnce(new Error('Connection lost.'));
  // Each also in a second window.
  const answer = (...replies: ('once' | 'reject')[]) =>
    Promise.allSettled(replies.map((reply) => turn.cards.settlePermission('ask', reply)));
  const lost = new Error('Nobody knows whether the answer reached the agent on Attic. Connection lost.');
  // Only one write fails, yet both windows hear of it: equal answers given at the same time share
  // one attempt. The card stays open for another try.
  expect(await answer('once', 'once')).toMatchObject([{ reason: lost }, { reason: lost }]);
  expect(await answer('once', 'once', 'reject')).toMatchObject([
    { status: 'fulfilled' },
    { status: 'fulfilled' },
    { reason: expect.objectContaining({ message: expect.stringContaining('An earlier answer had reached') }) },
  ]);
  // One line for each request, though the card was answered five times in all. The two equal
  // answers went out once, and the late rejection was never written.
  expect(run.inputs.map(([line]) => JSON.parse(line).response)).toEqual([
    { subtype: 'success', request_id: 'change', response: { behavior: 'allow', updatedInput: change } },
    { subtype: 'success', request_id: 'ask', response: { behavior: 'allow', updatedInput: input } },
  ]);
  expect(told.map(({ type }) => type).filter((type) => type.startsWith('permission'))).toEqual([
    'permission.asked',
    'permission.replied',
  ]);
  await turn.release();
  run.print(result);
  // The new turn reads the same request in the journal again; the resolved list keeps it from
  // becoming a card a second time.
  const later = follow(run, undefined, binding.resolved);
  later.turn.follow();
  // After its result the harness would wait for another prompt.
  await expect.poll(() => run.inputs.at(-1)).toEqual(['', true]);
  expect(later.turn.cards.permissions()).toEqual([]);
  await later.turn.release();
});

test('what the user says on a card stands in the conversation', async () => {
  const run = new ScriptedRun();
  const ask = (request_id: string, tool_name: string, input: object) => ({
    type: 'control_request',
    request_id,
    request: { subtype: 'can_use_tool', tool_name, input, tool_use_id: request_id },
  });
  const questions = [{ question: 'Slate?', header: 'Roof', options: [{ label: 'Yes' }, { label: 'No' }] }];
  run.print(
    started('m1'),
    ask('tiles', 'Bash', { command: 'rm -r tiles' }),
    ask('slate', 'AskUserQuestion', { questions }),
  );
  const { turn, stored, alternatives } = follow(run);
  turn.follow();
  await expect.poll(() => [turn.cards.permissions().length, turn.cards.questions().length]).toEqual([1, 1]);
  await turn.cards.settlePermission('tiles', 'reject', 'Stack them behind the barn');
  // Words given with a rejection go to showAlternative, here with the mark for an unattended turn
  // unset. The answer to the question is stored as a message of the user instead.
  expect(alternatives).toEqual([['tiles', 'Stack them behind the barn', false]]);
  await turn.cards.settleQuestion(turn.cards.questions()[0]!.requestId, [['Yes']]);
  const said = [...stored.values()].filter(({ role }) => role === 'user');
  expect(said.flatMap(({ parts }) => parts)).toMatchObject([{ presentation: { body: '1. Slate?\n   - Yes' } }]);
  await turn.release();
});

test('a rejected card ends its turn quietly, though the harness fails with it', async () => {
  const run = new ScriptedRun();
  const request = { subtype: 'can_use_tool', tool_name: 'Bash', input: { command: 'rm -r tiles' }, tool_use_id: 'a' };
  run.print(started('m1'), { type: 'control_request', request_id: 'ask', request });
  const { turn, ends } = follow(run);
  turn.follow();
  await expect.poll(() => turn.cards.permissions()).toHaveLength(1);
  await turn.cards.settlePermission('ask', 'reject');
  // Exit code 1 would make a failed turn. As the user has rejected a card and the service names no
  // failure of its own, it counts as interrupted, with nothing to report.
  run.end('failed', 1);
  await expect.poll(() => ends).toEqual([['interrupted', undefined]]);
});

test.each([
  ['which a service tells', VANTLE_ANSWERED_BEFORE, 'had reached the agent on Attic after all.'],
  ['which an older service cannot tell', undefined, 'may have reached the agent on Attic first.'],
])('of two answers the first to arrive counts, %s, and the user learns of it', async (_case, refusal, told) => {
  const run = new ScriptedRun();
  const request = { subtype: 'can_use_tool', tool_name: 'Bash', input: { command: 'rm -r tiles' }, tool_use_id: 'a' };
  run.print(started('m1'), { type: 'control_request', request_id: 'ask', request });
  const { turn, files } = follow(run);
  turn.follow();
  await expect.poll(() => turn.cards.permissions()).toHaveLength(1);
  const write = vi.spyOn(run.service, 'write').mockRejectedValueOnce(new Error('Connection lost.'));
  await expect(turn.cards.settlePermission('ask', 'once')).rejects.toThrow('Nobody knows');
  await turn.release();
  // The app was started again before the next one.
  const { turn: later, binding } = follow(run, undefined, [], files);
  later.follow();
  await expect.poll(() => later.cards.permissions()).toHaveLength(1);
  // Without the refusal the second answer is accepted, and the app can't know which of the two the
  // agent got first. Hence "may have reached" in that case.
  if (refusal !== undefined) write.mockRejectedValueOnce(new Error(refusal));
  await expect(later.cards.settlePermission('ask', 'reject')).rejects.toThrow(
    `An earlier answer ${told} What it asked for may have been done.`,
  );
  // The call failed for the user, but the request is settled: the card is gone and won't be raised
  // again.
  expect([later.cards.permissions(), binding.resolved]).toEqual([[], ['ask']]);
  await later.release();
});

test('a card whose answer arrived closes, though the line was lost before anybody heard so', async () => {
  const run = new ScriptedRun();
  const request = { subtype: 'can_use_tool', tool_name: 'Bash', input: { command: 'rm -r tiles' }, tool_use_id: 'a' };
  run.print(started('m1'), { type: 'control_request', request_id: 'ask', request });
  const { turn, told, alternatives, files } = follow(run);
  const { turn: there } = follow(run, undefined, [], files);
  for (const each of [turn, there]) {
    each.follow();
    await expect.poll(() => each.cards.permissions()).toHaveLength(1);
  }
  vi.spyOn(run.service, 'write').mockRejectedValueOnce(new Error('Connection lost.'));
  await expect(turn.cards.settlePermission('ask', 'reject', 'Stack them')).rejects.toThrow('Nobody knows');
  expect(turn.cards.permissions()).toHaveLength(1);
  // From the next page on the service lists the request as answered. Only then does the card close
  // and are the words of the rejection shown, since until now nobody knew whether they counted.
  run.answered = ['ask'];
  await expect.poll(() => turn.cards.permissions(), { timeout: 5_000 }).toEqual([]);
  expect(told.at(-1)).toMatchObject({ type: 'permission.replied', requestId: 'ask' });
  expect(alternatives).toEqual([['ask', 'Stack them', false]]);
  // Another window looks it up.
  await expect.poll(() => there.cards.noteAnswered()).toEqual(['ask']);
  expect(there.cards.permissions()).toEqual([]);
  for (const each of [turn, there]) await each.release();

  // A later start of the app doesn't ask again.
  const later = follow(run);
  // This turn has neither the files nor the resolved list. It learns of the answer from the page
  // itself, whose answered requests are noted before its events are read.
  later.turn.follow();
  // Without this wait the next check would pass simply because nothing had been read yet.
  await expect.poll(() => later.stored.size).toBe(1);
  expect(later.told.map(({ type }) => type)).not.toContain('permission.asked');
  await later.turn.release();
});

test('an answer in another window counts, also where an older service takes every one', async () => {
  const run = new ScriptedRun();
  const ask = (request_id: string) => {
    const request = { subtype: 'can_use_tool', tool_name: 'Bash', input: { command: 'rm -r tiles' }, tool_use_id: 'a' };
    return { type: 'control_request', request_id, request };
  };
  run.print(started('m1'), ask('tiles'), ask('beams'));
  const files = new Map<string, unknown>();
  const [here, there] = [follow(run, undefined, [], files), follow(run, undefined, [], files)];
  for (const { turn } of [here, there]) {
    turn.follow();
    await expect.poll(() => turn.cards.permissions()).toHaveLength(2);
  }
  await there.turn.cards.settlePermission('tiles', 'once');
  // Nothing is refused by the service here; this window finds the other's answer in the shared
  // files and doesn't write its own.
  await expect(here.turn.cards.settlePermission('tiles', 'reject', 'Stack them')).rejects.toThrow(
    'An earlier answer had reached the agent on Attic after all. What it asked for may have been done.',
  );
  expect(here.alternatives).toEqual([]);
  await here.turn.cards.settlePermission('beams', 'once');
  expect(run.inputs).toHaveLength(2);
  // Both requests stand in the one saved binding, though each was answered in a different window;
  // neither save may drop what the other window resolved.
  expect(here.saved()).toMatchObject({ resolved: ['tiles', 'beams'] });
  for (const { turn } of [here, there]) await turn.release();
});

/**
 * Each row names an end, brings it about before the turn reads anything, and gives the outcome
 * with those fields of the failure that matter.
 */
const ENDS: [string, (run: ScriptedRun) => void, [TurnOutcome, Partial<TurnFailure> | undefined]][] = [
  ['stopped', (run) => run.end('stopped', null), ['interrupted', undefined]],
  [
    'failed',
    (run) => {
      run.write('stderr', 'no such model');
      run.end('failed', 3);
    },
    ['failed', { error: 'Vantle harness exited with code 3.', errorDetail: 'no such model' }],
  ],
  [
    'killed',
    (run) => {
      // Set before the end, because the turn adds the reason from the run to what the exit event
      // says. With a reason the user reads that instead of the exit code 143.
      run.run.failure = 'its process was killed there';
      run.end('failed', 143);
    },
    ['failed', { error: 'The agent on Attic stopped: its process was killed there. Try again to let it go on.' }],
  ],
  [
    'told of a failure in its records',
    (run) => {
      run.print(said('m1', 'I try'), { ...result, is_error: true, result: 'Out of credit' });
      run.end('completed');
    },
    ['failed', { error: 'Out of credit' }],
  ],
  [
    'on a Vantle that was removed',
    (run) => run.failures.push('This Vantle no longer exists.'),
    ['interrupted', { error: 'The Vantle was removed from the app, so this turn is no longer followed.' }],
  ],
  [
    'forgotten by its Vantle',
    (run) => run.failures.push('The remote run does not exist.'),
    ['interrupted', { error: 'This turn is no longer running on the Vantle, so it was ended.' }],
  ],
  [
    'shown a large picture',
    (run) => {
      // One line of three million characters has to come through whole. It also makes its page a
      // full one by length, so the turn doesn't steer the run until it has read on.
      const source = { type: 'base64', media_type: 'image/png', data: 'A'.repeat(3_000_000) };
      const content = [{ type: 'tool_result', tool_use_id: 'look', content: [{ type: 'image', source }] }];
      run.print({ type: 'user', message: { role: 'user', content } }, said('m1', 'The roof leaks'), result);
      run.end('completed');
    },
    ['completed', undefined],
  ],
];

test.each(ENDS)('a run that was %s ends its turn once', async (_name, happen, [outcome, failure]) => {
  const run = new ScriptedRun();
  happen(run);
  const { turn, ends } = follow(run);
  await turn.readToEnd();
  expect(ends).toEqual([[outcome, failure && expect.objectContaining(failure)]]);
});

/**
 * The ways of naming a time all mean 14:05 in Tokyo: as a time of day, as a date with a time, or
 * as 2 hours 5 minutes counted from the end of the run at 12:00.
 */
const limit = (time: string) => ({ type: 'turn.failed', error: { message: `You've hit your usage limit. ${time}` } });
test.each([
  ['codex', limit('Try again at 2:05 PM.')],
  ['codex', limit('Try again at Jan 2nd, 2026 2:05 PM.')],
  ['codex', limit('Try again in 2 hours 5 minutes.')],
  ['claude-code', { ...result, is_error: true, result: "You've hit your limit · resets 2:05pm (Asia/Tokyo)" }],
])(
  'a limit that %s names ends by the clock of the machine that says so, whenever that is read: %j',
  async (harnessId, record) => {
    const run = new ScriptedRun();
    run.print(record);
    // The turn counts from here and not from the moment of reading, which may be days later. The
    // pages carry no time of the service, so no lead of its clock is taken off.
    run.run.finishedAt = Date.parse('2026-01-02T12:00+09:00');
    run.end('failed', 1);
    const { turn, binding, ends } = follow(run, { harnessId });
    // Setting it after the turn was made is early enough, as the zone is read from the binding
    // only when a record needs it.
    binding.timezone = 'Asia/Tokyo';
    await turn.readToEnd();
    expect(ends).toMatchObject([['failed', { issue: { retryAt: Date.parse('2026-01-02T14:05+09:00') } }]]);
  },
);

test('what was too long for the model is not sent again with the next message', async () => {
  const run = new ScriptedRun();
  run.print(said('m1', 'I try'), { ...result, is_error: true, result: 'Prompt is too long' });
  run.end('completed');
  const { turn, saved, ends } = follow(run);
  await turn.readToEnd();
  expect(ends).toMatchObject([['failed', { error: 'Prompt is too long' }]]);
  // The message brought the conversation's id "native" into the binding. A failure that ends the
  // conversation takes it out again, so the next message starts a new one.
  expect(saved()).not.toHaveProperty('session.nativeSessionId');
});

test.each([
  ['removed the run', VANTLE_RUN_MISSING],
  ['reached the Vantle last', 'Connection lost.'],
])('a turn stays as another window of the app, which %s, has settled it', async (_case, failure) => {
  const run = new ScriptedRun();
  const { turn, binding, files, ends, told } = follow(run);
  // As the other window would have left it. The turn looks here when a request fails and once more
  // before it settles, so it closes without an outcome and only tells that the thread is idle.
  files.set('vantles/threads/p/t.json', { ...binding, finished: true });
  run.failures.push(failure);
  await turn.readToEnd();
  expect(ends).toEqual([]);
  expect(told).toMatchObject([{ type: 'session.status', status: { state: 'idle' } }]);
});

test('of two windows of the app that see the end of a turn at once, one settles it', async () => {
  const run = new ScriptedRun();
  run.end('completed');
  const one = follow(run);
  // A copy, so that closing the first turn doesn't mark the saved binding as finished by itself;
  // that has to come from a write.
  one.files.set('vantles/threads/p/t.json', { ...one.binding });
  const other = follow(run, undefined, undefined, one.files);
  await Promise.all([one.turn.readToEnd(), other.turn.readToEnd()]);
  // Either may win. The loser finds the binding finished once it has its turn at it, and closes
  // without settling.
  expect([...one.ends, ...other.ends]).toEqual([['completed', undefined]]);
});

test('the answer to a question waits for a Vantle out of reach, and counts once', async () => {
  const run = new ScriptedRun();
  const questions = [{ question: 'Slate?', header: 'Roof', options: [{ label: 'Yes' }, { label: 'No' }] }];
  const request = { subtype: 'can_use_tool', tool_name: 'AskUserQuestion', input: { questions }, tool_use_id: 'ask' };
  run.print(started('m1'), { type: 'control_request', request_id: 'ask', request });
  const { turn, told } = follow(run);
  turn.follow();
  await expect.poll(() => turn.cards.questions()).toHaveLength(1);
  const write = vi.spyOn(run.service, 'write').mockRejectedValueOnce(new Error('Connection lost.'));
  // The second try is refused because the first had arrived after all. For the same answer that is
  // a success, so the question is resolved once and the caller sees no error.
  write.mockRejectedValueOnce(new Error(VANTLE_ANSWERED_BEFORE));
  await turn.cards.settleQuestion(turn.cards.questions()[0]!.requestId, [['Yes']]);
  expect(write).toHaveBeenCalledTimes(2);
  expect(told.filter(({ type }) => type === 'question.resolved')).toMatchObject([{ answers: [['Yes']] }]);
  await turn.release();
});

test('a question that a run cannot take an answer to outlives it', async () => {
  const run = new ScriptedRun();
  run.print({
    payload_type: 'task.lifecycle.proposed',
    payload: { task_id: 'k', task_kind: 'tool.request_user_input', arguments: { questions: [{ question: 'Slate?' }] } },
  });
  const { turn, ends, binding } = follow(run, { harnessId: 'muse' });
  turn.follow();
  // The turn stops the run itself: this harness takes no answers, so it could only wait in vain.
  await expect.poll(() => run.run.status).toBe('stopped');
  await sleep(50);
  expect([ends, binding.finished, turn.cards.questions()]).toEqual([
    [],
    false,
    [expect.objectContaining({ threadId: 't' })],
  ]);
  // The answer goes into a new turn, so this one is settled as completed although its run was
  // stopped.
  await turn.finishParked();
  expect(ends).toEqual([['completed', undefined]]);
});

test.each([
  { lastly: { type: 'step_finish', part: { type: 'step-finish', id: 'two', reason: 'stop' } }, outcome: 'completed' },
  { lastly: { type: 'error', error: { message: 'No credit' } }, outcome: 'failed' },
])('OpenCode exits as failed also when it has got over a failure: %o', async ({ lastly, outcome }) => {
  const run = new ScriptedRun();
  const { turn, ends } = follow(run, { harnessId: 'opencode' });
  run.print(
    { type: 'step_finish', part: { type: 'step-finish', id: 'one', reason: 'tool-calls' } },
    { type: 'error', error: { message: 'The connection was lost' } },
    lastly,
  );
  // Both runs exit alike, so the last record decides: a final step after the lost connection
  // clears that failure, while an error at the end stands.
  run.end('failed', 1);
  turn.follow();
  await vi.waitFor(() => expect(ends.map(([each]) => each)).toEqual([outcome]));
});
