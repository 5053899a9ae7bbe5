/*
 * Runs chat engines over a temporary folder, a test database and a hand-made driver, and checks
 * what remains on record of a conversation. Prompts go to the database and streamed events to a
 * log file; `persistStreamedTurnWork` carries the log's words over into stored messages, and a
 * load merges in what the driver reports. Starting a second engine on the same fixture stands for
 * a restart after a crash. Messages and log lines are matched by time, so steps that must not
 * share a millisecond are set apart by `aMoment`. Later tests cover checkpoints, recaps, deletion,
 * titles and usage records.
 */
import { appendFile, mkdtemp, readFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { EngineEvent } from '../../../../lib/types/agent-event.ts';
import { deriveTitleFromText } from '../../../../lib/conversation/title-of-text.ts';
import type { ActivityStatus, AgentMessage, AgentPart } from '../../../../lib/types/agent-message.ts';
import type { TurnCheckpoint } from '../../../../lib/types/checkpoint.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { TokenRates, UsageEvent } from '../../../../lib/types/usage.ts';
import { testDatabase } from '../../../database/test-database.ts';
import { UNFOLLOWED } from '../../../threads/test-threads.ts';
import { ThreadManager } from '../../../threads/thread-manager.ts';
import { StorageEngine } from '../../../storage/storage-engine.ts';
import { dailyLogRelativePath } from '../../../base/log-paths.ts';
import { addSecretMask, forgetSecretMasks } from '../../../base/secret-masks.ts';
import { turnStreamPath } from '../../../threads/turn-stream-log.ts';
import { GeneratedArtifactService } from '../../generated-artifact-service.ts';
import { ChatEngine } from '../chat-engine.ts';
import { DRIVER_EVENTS_LOG_FILE, recordDriverEvent } from '../events/driver-event-log.ts';
import type { EngineServices } from '../engine-services.ts';
import { MemoryCheckpoints } from '../test-engine.ts';
import { PLAIN_OPTIONS, plainServices, takeDrivers } from '../test-services.ts';
import { ALONE } from '../../../instances/test-instances.ts';
import { AgentSecretService } from '../../../utilities/agent-secret-service.ts';
import type { TurnCheckpoints } from '../../../checkpoints/turn-checkpoints.ts';
import { episodeFromPieces, TokenUsageAttributionRecorder } from '../events/token-attribution.ts';
import { mergeAgentMessages } from './chat-engine-message-merge.ts';
import { settleInterruptedSubagents } from './interrupted-subagents.ts';
import { forgetThreadStream } from './turn-stream-cache.ts';
import { persistStreamedTurnWork } from '../events/streamed-work.ts';
import { loadTurnStreamParts } from '../events/working-trace.ts';
import { recordMessageUsageEvent, recordAuxiliaryUsageEvent } from '../events/usage-events.ts';
import { registerSession } from '../sessions/session-registry.ts';

/**
 * Relative to the storage root; tests that touch the file directly join it with the fixture's
 * root.
 */
const LOG = turnStreamPath('p', 't');

const text = (messageID: string, id: string, words = ''): AgentPart => ({ id, messageID, type: 'text', text: words });
/**
 * Renders a message as its role and its text parts joined by '|'. Other parts leave no trace, so a
 * message with only a sub-agent card reads 'assistant: '.
 */
const said = (messages: readonly AgentMessage[]) =>
  messages.map(
    ({ role, parts }) => `${role}: ${parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('|')}`,
  );

/** A harness that knows the messages it is given. */
function harness(messages: AgentMessage[] = [], extra: Partial<AgentDriver> = {}) {
  return {
    id: 'codex',
    name: 'Codex',
    capabilities: {},
    // This driver reports nothing by itself; tests call the engine's units directly.
    onEvent: () => {},
    // Cloned on each call because a load stamps messages in place. Without it, a second load would
    // start from messages the first had changed.
    loadMessages: async () => structuredClone(messages),
    ...extra,
  } as unknown as AgentDriver;
}

async function app(driver = harness()) {
  const root = await mkdtemp(join(tmpdir(), 'records-'));
  const database = await testDatabase();
  // The project's row is written directly, ahead of the thread that refers to it.
  database.run('INSERT INTO projects (id, name, path, created_at, updated_at) VALUES (?, ?, ?, 0, 0)', 'p', 'p', root);
  const log = { dev: vi.fn(), info: vi.fn(), error: vi.fn() };
  const threadManager = new ThreadManager(database, { ...UNFOLLOWED, configRoot: root, log });
  await threadManager.createThread({
    id: 't',
    projectId: 'p',
    providerId: 'x',
    title: 'Thread',
    settings: { harnessId: 'codex' },
  });
  // With a session id on the thread, a load goes to the driver; without one it would read storage
  // alone.
  await threadManager.setSessionId('p', 't', 's', 'codex');
  const events: EngineEvent[] = [];
  // Stands in for a window's page: whatever an engine delivers ends up in `events`, and the three
  // flags describe a page that can receive.
  const page = {
    send: (_channel: string, event: EngineEvent) => void events.push(event),
    isDestroyed: () => false,
    isCrashed: () => false,
    isLoadingMainFrame: () => false,
  };
  /** What an engine knows is gone with it; what it wrote down stays. */
  const start = (
    services: Partial<EngineServices> = {},
    checkpointManager: TurnCheckpoints = new MemoryCheckpoints(),
  ) => {
    // Database, thread manager and folder are shared by all engines started here, so a second one
    // finds what the first wrote although the first was not shut down.
    const engine = new ChatEngine({
      ...PLAIN_OPTIONS,
      storage: new StorageEngine({ root, log }),
      database,
      threadManager,
      log,
      checkpointManager,
      services: {
        windows: { all: () => [{ contents: page }] },
        projectManager: { getProject: async () => ({ id: 'p', path: root }) as never, listProjects: async () => [] },
        // The test's own services are spread last and so win over the plain ones.
        announceThread: () => {},
        ...plainServices(),
        ...services,
      },
    });
    takeDrivers(engine, [driver]);
    return { engine, write: engine.units['messages-write'], load: engine.units['messages-load'] };
  };
  // Goes past the engine to the database, for at most 50 messages, which is more than any test
  // here stores.
  const stored = async () => (await threadManager.loadMessagePage('p', 't', undefined, 50)).messages;
  return {
    root,
    log,
    threadManager,
    events,
    start,
    stored,
    // Runs at the end of an `await using` block, also after a failed expectation. The database is
    // closed before its folder's contents go.
    [Symbol.asyncDispose]: async () => {
      database[Symbol.dispose]();
      await rm(root, { recursive: true });
    },
  };
}

type Started = ReturnType<Awaited<ReturnType<typeof app>>['start']>;

const prompt = (write: Started['write'], userMessageId: string, text: string) =>
  write.persistOutboundMessage({ projectId: 'p', threadId: 't', userMessageId, text });

/** Streams as harnesses do: a part opens and its text follows. */
async function stream(write: Started['write'], messageId: string, words: readonly string[]) {
  // The turn id lands in each line as `turnId`; without an active or last turn it would be an
  // empty string.
  const owner = { projectId: 'p', threadId: 't', activeTurnId: 'turn' };
  await write.persistTurnStreamEvent(owner, {
    type: 'message.part.updated',
    sessionId: 's',
    part: text(messageId, `${messageId}-part`),
  });
  await say(write, messageId, words);
}

async function say(write: Started['write'], messageId: string, words: readonly string[]) {
  const owner = { projectId: 'p', threadId: 't', activeTurnId: 'turn' };
  const partId = `${messageId}-part`;
  // All calls are made before any is awaited. The log keeps the order of the calls, so the words
  // stay in order though their writes overlap.
  await Promise.all(
    words.map((delta) =>
      write.persistTurnStreamEvent(owner, {
        type: 'message.part.delta',
        sessionId: 's',
        messageId,
        partId,
        field: 'text',
        delta,
      }),
    ),
  );
}

/** An earlier turn that fills the log. */
async function fillLog(write: Started['write']) {
  // 95 outputs of 90,000 characters make 8,550,000 in all. Both tests that call this wait for the
  // log to shrink below 10,000 bytes later.
  const output = 'x'.repeat(90_000);
  for (let call = 0; call < 95; call += 1) {
    await write.persistTurnStreamEvent(
      { projectId: 'p', threadId: 't' },
      {
        type: 'message.part.updated',
        sessionId: 's',
        part: {
          id: `old-${call}`,
          messageID: 'old',
          type: 'tool',
          tool: 'Bash',
          callID: `${call}`,
          state: { status: 'completed', input: {}, output },
        },
      },
    );
  }
}

/**
 * Times are whole milliseconds, so two steps in a row could get the same one. Three milliseconds
 * between them give the later step a later time.
 */
const aMoment = () =>
  new Promise((resolve) => {
    setTimeout(resolve, 3);
  });

test('every word that streamed survives a crash in mid-answer, also when its log was compacted before', async () => {
  await using fixture = await app();
  const first = fixture.start();
  // Written before the first prompt, so this work belongs to none of the turns checked below.
  await fillLog(first.write);
  await aMoment();
  await prompt(first.write, 'u1', 'Tell me');
  await aMoment();
  await stream(first.write, 'a1', ['Once ', 'upon ']);
  await aMoment();
  // A steer opens a turn of its own; what was said before it is in no transcript yet, and its end is still to come.
  await prompt(first.write, 'u2', 'Shorter');
  await aMoment();
  // These words belong to 'a1' although they come after the second prompt. They must end up in the
  // first answer, above 'Shorter'.
  await say(first.write, 'a1', ['a time']);
  await aMoment();
  const activity = { status: 'running', agent: 'Pawn', description: 'Looks it up', pawn: true } as const;
  const card = { id: 'card', messageID: 'card', callID: 'card', type: 'subagent', activity } as const;
  const shown = { id: 'card', role: 'assistant', origin: 'subagent', visibility: 'working_trace' } as const;
  // Stored directly and not streamed. It accounts for the empty 'assistant: ' between 'Shorter'
  // and 'The end'.
  await fixture.threadManager.upsertMessages('p', 't', [{ ...shown, createdAt: Date.now(), parts: [card] }]);
  await aMoment();
  // The disk was full for a moment.
  await appendFile(join(fixture.root, LOG), '{"kind":"part.upd');
  // The cut-off piece has no line end. Each append starts with a newline of its own, so only that
  // piece is unreadable and 'a2' is kept whole.
  await stream(first.write, 'a2', ['The ', 'end']);
  await loadTurnStreamParts(first.engine, 'p', 't');
  // The log shrinks at some point after the read, with no promise to wait for, so its size is
  // polled.
  await vi.waitFor(async () => expect((await stat(join(fixture.root, LOG))).size).toBeLessThan(10_000), {
    timeout: 15_000,
  });

  const second = fixture.start();
  // The new engine remembers nothing of the stream and has only the files and the database. The
  // second run must add no message and no word twice.
  await persistStreamedTurnWork(second.engine, 'p', 't', 's');
  await persistStreamedTurnWork(second.engine, 'p', 't', 's');
  const conversation = [
    'user: Tell me',
    'assistant: Once upon a time',
    'user: Shorter',
    'assistant: ',
    'assistant: The end',
  ];
  expect(said(await fixture.stored())).toEqual(conversation);
  // Both engines and the thread manager share this log, so one entry is all that the whole test
  // may leave at this level.
  expect(fixture.log.info).toHaveBeenCalledTimes(1);
});

test('an answer that was copied while it was written gets the rest of its words, and a finished one stays as it is', async () => {
  await using fixture = await app();
  const { write, engine } = fixture.start();
  const { createdAt } = await prompt(write, 'u1', 'Go');
  await aMoment();
  await stream(write, 'a1', ['one ', 'two']);
  // Stands for an answer stored after its first word. It has no `completedAt`, which marks it as
  // open to more words.
  const half: AgentMessage = {
    id: 'a1',
    role: 'assistant',
    parts: [text('a1', 'a1-part', 'one ')],
    createdAt: createdAt + 1,
  };
  await fixture.threadManager.upsertMessages('p', 't', [half]);
  // While the session is at work, its streamed words are left in the log and the stored half stays
  // as it is.
  engine.sessionStatuses.set('s', { state: 'working' });
  await persistStreamedTurnWork(engine, 'p', 't', 's');
  expect(said(await fixture.stored())).toEqual(['user: Go', 'assistant: one ']);
  engine.sessionStatuses.delete('s');
  await persistStreamedTurnWork(engine, 'p', 't', 's');
  expect(said(await fixture.stored())).toEqual(['user: Go', 'assistant: one two']);

  // Completed, and with another part id than the stream used. The log still holds 'one two', but a
  // completed answer takes nothing more from it.
  await fixture.threadManager.upsertMessages('p', 't', [
    { ...half, parts: [text('a1', 'final', 'Final')], completedAt: Date.now() },
  ]);
  await persistStreamedTurnWork(engine, 'p', 't', 's');
  expect(said(await fixture.stored())).toEqual(['user: Go', 'assistant: Final']);
});

test('a text that goes on after a steer is whole, for whoever comes late and after a crash', async () => {
  await using fixture = await app();
  const { write, engine } = fixture.start();
  const { createdAt } = await prompt(write, 'u1', 'Tell me');
  await aMoment();
  await stream(write, 'a1', ['Once ', 'upon ']);
  // The stored copy lags behind the log, which already has 'Once upon ' for the same part.
  const half = {
    id: 'a1',
    role: 'assistant',
    parts: [text('a1', 'a1-part', 'Once ')],
    createdAt: createdAt + 1,
  } as const;
  await fixture.threadManager.upsertMessages('p', 't', [{ ...half, parts: [...half.parts] }]);
  await aMoment();
  await prompt(write, 'u2', 'Shorter');
  await aMoment();
  await say(write, 'a1', ['a time']);
  // A late reader needs the part from its beginning, so the words from before the steer are joined
  // with those after it.
  expect(await loadTurnStreamParts(engine, 'p', 't')).toMatchObject({ parts: [{ text: 'Once upon a time' }] });
  // A fresh engine has only the log and the stored half to go by. The whole text goes into 'a1',
  // and the steer gets no answer of its own.
  await persistStreamedTurnWork(fixture.start().engine, 'p', 't', 's');
  expect(said(await fixture.stored())).toEqual(['user: Tell me', 'assistant: Once upon a time', 'user: Shorter']);
});

test('a call that ended is not taken for one that was cut off, whoever did not hear of its end', async () => {
  // The `output` key is left out altogether when there is none, as for a call that still runs.
  const call = (id: string, status: ActivityStatus, output?: string): AgentPart => ({
    id,
    messageID: 'a1',
    type: 'tool',
    callID: id,
    tool: 'Bash',
    state: { status, input: {}, ...(output !== undefined && { output }) },
  });
  // To the transcript both calls were cut off; the log below knows better about 'x'.
  const cutOff = { id: 'a1', role: 'assistant' as const, parts: [call('x', 'aborted'), call('y', 'aborted')] };
  // The app ended before either result was in the transcript.
  const driver = harness();
  await using fixture = await app(driver);
  const { write, load, engine } = fixture.start();
  const { createdAt } = await prompt(write, 'u1', 'Go');
  const answer: AgentMessage = { ...cutOff, createdAt: createdAt + 1 };
  // Set only now because the answer's time depends on the prompt's. The engine holds this same
  // driver object, so the change takes effect.
  driver.loadMessages = async () => structuredClone([{ ...answer, completedAt: createdAt + 2 }]);
  await aMoment();
  // The log has an end for 'x' but only a start for 'y'.
  for (const part of [call('x', 'completed', 'one'), call('y', 'running')])
    await write.persistTurnStreamEvent(
      { projectId: 'p', threadId: 't', activeTurnId: 'turn' },
      { type: 'message.part.updated', sessionId: 's', part },
    );
  const ends = (messages: readonly AgentMessage[]) =>
    messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'tool' ? part.state.status : [])));
  await fixture.threadManager.upsertMessages('p', 't', [answer]);
  await persistStreamedTurnWork(engine, 'p', 't', 's');
  // The logged end of 'x' outweighs the stored 'aborted'. For 'y' nothing contradicts it, so it
  // stays.
  expect(ends(await fixture.stored())).toEqual(['completed', 'aborted']);
  // The driver still reports both as aborted, and merging that in must not undo the repair.
  expect(ends(await load.loadMessages('p', 't'))).toEqual(['completed', 'aborted']);
});

test('half an answer that another window is at is shown, and stored by that one alone', async () => {
  const half = { id: 'a1', role: 'assistant', parts: [text('a1', 'a1-part', 'Once ')], createdAt: 1 } as const;
  await using fixture = await app(harness([{ ...half, parts: [...half.parts] }]));
  // Every owner of a run counts as alive here, so the process id given below stands for a turn in
  // another instance.
  const { engine, load } = fixture.start({ instances: { ...ALONE, isRunOwnerAlive: () => true } });
  const owner = vi.spyOn(engine.checkpointManager, 'activeTurnOwnerPid').mockResolvedValue(1);
  expect(said(await load.loadMessages('p', 't'))).toEqual(['assistant: Once ']);
  // The half was shown, but the load found a turn at work and skipped its write.
  expect(await fixture.stored()).toEqual([]);
  // With no owner left the turn is over, and the next load stores the same answer.
  owner.mockResolvedValue(null);
  await load.loadMessages('p', 't');
  expect(said(await fixture.stored())).toEqual(['assistant: Once ']);
});

test('a sub-agent that had yet to begin when the app closed ends, too', async () => {
  await using fixture = await app();
  const { engine } = fixture.start();
  // The status is 'pending', not 'running': a sub-agent that had not started needs an end as well.
  const activity = { status: 'pending', agent: 'scout', description: 'Looks it up' } as const;
  const card = { id: 'card', messageID: 'a', callID: 'card', type: 'subagent', activity } as const;
  // What its user had asked for stands beside it for good, whatever came of that.
  const asked = { ...card, id: 'asked', messageID: 'u' };
  await fixture.threadManager.upsertMessages('p', 't', [
    { id: 'u', role: 'user', createdAt: 1, parts: [asked] },
    { id: 'a', role: 'assistant', createdAt: 2, parts: [card] },
  ]);
  const thread = await fixture.threadManager.getThread('p', 't');
  // Without a thread the expression would give that missing value instead of an empty string, so
  // this also proves that the thread was found.
  expect(thread && (await settleInterruptedSubagents(engine, thread))).toBe('');
  const cards = (await fixture.stored()).flatMap(({ parts }) => parts);
  // The card in the user's message keeps its 'pending'; the one in the assistant's message becomes
  // an error.
  expect(cards).toMatchObject([{ activity: { status: 'pending' } }, { activity: { status: 'error' } }]);
});

test('the log keeps the order and form its readers rely on, and nothing brings back a deleted thread', async () => {
  await using fixture = await app();
  const { write, engine } = fixture.start();
  // Has neither an active nor a last turn, so its lines carry an empty `turnId`.
  const delta = (size: number) =>
    write.persistTurnStreamEvent(
      { projectId: 'p', threadId: 't' },
      {
        type: 'message.part.delta',
        sessionId: 's',
        messageId: 'a',
        partId: 'x',
        field: 'text',
        delta: 'x'.repeat(size),
      },
    );
  await stream(write, 'a', ['b']);
  // 16,384 characters are the most that one delta may have, so only the first is written. The one
  // with a character more and the empty one leave no line, which makes three lines with the two
  // from `stream`.
  await Promise.all([delta(16_384), delta(16_385), delta(0)]);
  // Appends begin and end with a newline, so there are blank lines between records; the pattern
  // skips them.
  const lines = (await readFile(join(fixture.root, LOG), 'utf8')).match(/.+/g) ?? [];
  // Compares the order of the keys, not just their presence: `ts` has to follow `turnId` directly
  // in both kinds of line.
  expect(lines.map((line) => Object.keys(JSON.parse(line)).join())).toEqual([
    'kind,sessionId,messageId,turnId,ts,part',
    'kind,sessionId,messageId,partId,field,delta,turnId,ts',
    'kind,sessionId,messageId,partId,field,delta,turnId,ts',
  ]);
  expect(lines[2]).toMatch(/"turnId":"","ts":\d+}$/);

  // Comes before the folder is removed, so a line that arrives late finds the stream already given
  // up.
  await forgetThreadStream(engine, 'p', 't');
  await rm(join(fixture.root, 'projects'), { recursive: true });
  // Resolves without writing. An append would create the folder and the file again.
  await delta(1);
  await expect(stat(join(fixture.root, LOG))).rejects.toThrow('ENOENT');
});

test('a prompt is stored once, with what the user sees apart from what the harness gets', async () => {
  await using fixture = await app();
  const { write } = fixture.start();
  const file = { mime: 'text/plain', url: 'file:///a.txt', filename: 'a.txt' };
  const message = {
    projectId: 'p',
    threadId: 't',
    promptReferences: [{ id: 'r', label: 'l', text: 't' }],
    origin: 'internal',
  } as const;
  // An internal message becomes visible through its presentation, so its origin reads 'user'. Its
  // transport origin stays 'orchestrator', which takes 'user' only for a user's message without a
  // presentation.
  const shown = await write.persistOutboundMessage({
    ...message,
    userMessageId: 'm',
    text: 'Fix it',
    transportText: 'hidden words',
    attachments: [file],
    presentation: { action: 'Retry' },
  });
  expect(shown).toMatchObject({
    origin: 'user',
    visibility: 'conversation',
    transportOrigin: 'orchestrator',
    references: [{ label: 'l' }],
  });
  // With a presentation the card takes the place of the text, so 'Fix it' is in no visible part.
  // The file is in both lists under the same id.
  expect(shown.parts.map(({ id }) => id)).toEqual(['m-file-0', 'm-presentation']);
  expect(shown.transportParts?.map(({ id }) => id)).toEqual(['m-transport-text', 'm-file-0']);
  // The id 'm' is stored already, so the new words are ignored and the first message comes back.
  expect((await prompt(write, 'm', 'another')).parts).toEqual(shown.parts);
  // The same internal origin without a presentation or `visiblePrompt` is hidden.
  expect(await write.persistOutboundMessage({ ...message, userMessageId: 'h', text: 'a' })).toMatchObject({
    origin: 'orchestrator',
    visibility: 'hidden',
    transportOrigin: 'orchestrator',
  });
});

test('a conversation is what its harness says, merged into what is stored; a harness that fails hides nothing', async () => {
  // The harness has the user's message in its wrapped form, under the id that is stored below with
  // the user's own words.
  const driver = harness([
    { id: 'u', role: 'user', parts: [text('u', 'x', 'wrapped in instructions')], createdAt: 1 },
    { id: 'a', role: 'assistant', parts: [text('a', 'y', 'Hello')], createdAt: 2 },
  ]);
  await using fixture = await app(driver);
  await fixture.threadManager.upsertMessages('p', 't', [
    { id: 'u', role: 'user', origin: 'user', visibility: 'conversation', parts: [text('u', 'x', 'Hi')], createdAt: 1 },
  ]);
  const { load, engine } = fixture.start();
  // For 'u' the stored wording wins, while 'a' is known only to the harness and is added.
  expect(said(await load.loadMessages('p', 't'))).toEqual(['user: Hi', 'assistant: Hello']);
  // Loading also registers the session, so the engine knows it before any turn has run.
  expect(engine.sessionRegistry.get('s')).toMatchObject({ threadId: 't', driverId: 'codex' });
  // The answer was stored by the load, with the harness id it was stamped with on the way.
  expect((await fixture.stored())[1]).toMatchObject({ id: 'a', harnessId: 'codex' });

  const shown = vi.spyOn(engine, 'broadcast');
  driver.loadMessages = async () => {
    throw new Error('no such session');
  };
  // The answer of 'a' now comes from storage, where the load before had put it.
  expect(said(await load.loadMessages('p', 't'))).toEqual(['user: Hi', 'assistant: Hello']);
  const issue = expect.objectContaining({ harnessId: 'codex' });
  await vi.waitFor(() =>
    expect(shown).toHaveBeenCalledWith({ type: 'thread.error', projectId: 'p', threadId: 't', sessionId: 's', issue }),
  );
  // From here on the failure is not broadcast, since an error event would look like the end of the
  // running turn.
  engine.sessionStatuses.set('s', { state: 'working' });
  await load.loadMessages('p', 't');
  expect(engine.sessionStatuses.get('s'), 'a turn that runs goes on').toEqual({ state: 'working' });
  expect(await load.loadMessages('p', 'unknown')).toEqual([]);
});

test("what an agent printed of its project's secrets in an earlier run of the app stays masked", async () => {
  const printed = 'STRIPE_KEY is sk-live-4711';
  const answer: AgentMessage = { id: 'a', role: 'assistant', parts: [text('a', 'y', printed)], createdAt: 2 };
  await using fixture = await app(harness([answer]));
  const { load } = fixture.start({
    agentSecrets: new AgentSecretService(new StorageEngine(fixture), new Map() as never),
    // The mask is registered as a side effect of building the environment. The load has to ask for
    // that before it reads the driver's messages.
    agentEnvironment: async ({ threadId }) => {
      addSecretMask(threadId, 'sk-live-4711');
      return {};
    },
  });
  const masked = ['assistant: STRIPE_KEY is [REDACTED]'];
  // The first element loads and the second then reads storage, so the words must be masked both
  // for the page and on record.
  expect([said(await load.loadMessages('p', 't')), said(await fixture.stored())]).toEqual([masked, masked]);
  // Masks are kept by thread id outside the engine, and other tests use the same id.
  forgetSecretMasks('t');
});

test('what was deleted in another instance does not come back from what its agent is remembered to have said', async () => {
  const answer: AgentMessage = { id: 'a', role: 'assistant', parts: [text('a', 'y', 'swordfish')], createdAt: 2 };
  const driver = harness([answer]);
  await using fixture = await app(driver);
  const { load } = fixture.start();
  // This load also stores the answer, so there is something to delete.
  expect(said(await load.loadMessages('p', 't'))).toEqual(['assistant: swordfish']);
  // Deleted from storage only: the driver's memory still has the answer, and a merge with it would
  // bring it back.
  await fixture.threadManager.deleteMessages('p', 't', ['a']);
  // Only then does a driver look for a newer file of the session.
  driver.holdsSession = async () => {
    driver.loadMessages = async () => [];
    return true;
  };
  // Comes out empty only if the load asks `holdsSession` before it reads, since that call swaps in
  // the newer, empty session.
  expect(said(await load.loadMessages('p', 't'))).toEqual([]);
  expect(await fixture.stored()).toEqual([]);
});

test('what is taken back while its conversation is read stays gone', async () => {
  const answer: AgentMessage = { id: 'a', role: 'assistant', parts: [text('a', 'y', 'Hello')], createdAt: 2 };
  const driver = harness([answer]);
  await using fixture = await app(driver);
  const { load, engine } = fixture.start();
  await load.loadMessages('p', 't');
  // Known to storage alone, as the driver reports only 'a'.
  const next: AgentMessage = {
    id: 'next',
    role: 'user',
    unread: 'turn',
    parts: [text('next', 'z', 'And?')],
    createdAt: 3,
  };
  await fixture.threadManager.upsertMessages('p', 't', [next]);
  const pictures = new GeneratedArtifactService(engine.storage);
  engine.state.generatedArtifactService = pictures;
  const synchronize = pictures.synchronize.bind(pictures);
  // Places the deletion at the critical moment: the load has read its stored records and has not
  // yet written.
  vi.spyOn(pictures, 'synchronize').mockImplementation(async (...input) => {
    await fixture.threadManager.deleteMessages('p', 't', ['next']);
    return synchronize(...input);
  });
  await load.loadMessages('p', 't');
  // 'next' was still in the load's hands, but as the very object it had read, so it was not
  // written again.
  expect(said(await fixture.stored())).toEqual(['assistant: Hello']);
});

test('the answer of an agent whose clock runs ahead stays above the next prompt', () => {
  const first: AgentMessage = { id: 'first', role: 'assistant', parts: [], createdAt: 5_000 };
  const stored: AgentMessage[] = [
    { id: 'one', role: 'user', parts: [], createdAt: 1_000 },
    first,
    // Said at 2,000. It stands behind what is dated later.
    { id: 'two', role: 'user', parts: [], createdAt: 5_001, completedAt: 2_000 },
  ];
  // The reported 'first' is a new object under a stored id and keeps its place. 'second' is dated
  // 6,000, later than the prompt's 5,001, and so goes last.
  const merged = mergeAgentMessages(stored, [{ ...first }, { ...first, id: 'second', createdAt: 6_000 }]);
  expect(merged.map(({ id }) => id)).toEqual(['one', 'first', 'two', 'second']);
});

test('the working trace is read in windows, then only where it moved, also after its log was compacted', async () => {
  await using fixture = await app();
  const { write, engine } = fixture.start();
  const read = async (query = {}) => {
    const answer = await loadTurnStreamParts(engine, 'p', 't', query);
    // Narrows the type to windows and changes, and fails loudly if the third kind of answer comes
    // back.
    if (answer.kind === 'completedTurns') throw new Error('not asked for');
    return answer;
  };
  expect(await read()).toMatchObject({ total: 0, cursor: 0, turnStartTs: null });
  await fillLog(write);
  await aMoment();
  await prompt(write, 'u1', 'Go');
  await aMoment();
  const begun = Date.now();
  // Each round makes one part, named 'a-part', 'b-part' and 'c-part'.
  for (const id of ['a', 'b', 'c']) await stream(write, id, [id]);
  // The two newest of three parts are asked for, so the window starts at index 1 and one older
  // part is left. The 95 calls of the earlier turn do not count towards the total.
  const window = await read({ limit: 2 });
  expect(window).toMatchObject({ kind: 'window', total: 3, start: 1, hasOlder: true });
  expect(window).toHaveProperty(
    'begunAt.c',
    expect.toSatisfy((time: number) => time >= begun),
  );
  expect(window.parts.map(({ id }) => id)).toEqual(['b-part', 'c-part']);
  // Reads further back from the oldest part the window has.
  expect((await read({ beforeId: 'b-part' })).parts.map(({ id }) => id)).toEqual(['a-part']);

  // The cursor from before is used again after the log has been rewritten, and must still point to
  // the right place.
  await vi.waitFor(async () => expect((await stat(join(fixture.root, LOG))).size).toBeLessThan(10_000), {
    timeout: 15_000,
  });
  // Sends an empty snapshot of 'a-part' first and then '!'. The text becomes 'a!', so the empty
  // snapshot took nothing away.
  await stream(write, 'a', ['!']);
  // Two reads at once over the same log: one gets everything, the other only the part that moved
  // since the window was read.
  const [twice, change] = await Promise.all([read(), read({ changedSince: window.cursor })]);
  expect(change).toMatchObject({ kind: 'change', parts: [{ id: 'a-part', text: 'a!' }] });
  expect(said([{ role: 'assistant', parts: twice.parts, id: '', createdAt: 0 }])).toEqual(['assistant: a!|b|c']);
});

test('a checkpoint is finished with what tells its changes apart, and never for a turn that is over', async () => {
  await using fixture = await app();
  const completeTurn = vi.fn(async () => ({ id: 'turn' }));
  const checkpoints = {
    completeTurn,
    markActiveCompleted: async () => null,
    // Gives 'a.ts' as the file for which the transcript has evidence, which is expected among the
    // options below.
    transcriptWriteEvidence: async () => new Map([['a.ts', []]]),
    activeTurnThreadIds: async () => new Set(['t', 'other']),
  } as unknown as TurnCheckpoints;
  const { engine } = fixture.start({}, checkpoints);
  registerSession(engine, {
    sessionId: 's',
    projectId: 'p',
    threadId: 't',
    projectPath: fixture.root,
    permissionLevel: 'auto_review',
    driverId: 'codex',
    activeTurnId: 'turn',
  });
  // A second session at work in the same folder, so a change there could be the work of either.
  registerSession(engine, {
    sessionId: 'beside',
    projectId: 'p',
    threadId: 'other',
    projectPath: fixture.root,
    permissionLevel: 'auto_review',
    driverId: 'codex',
    activeTurnId: 'turn',
  });
  const beside = engine.sessionRegistry.get('beside');
  // The precise paths of the neighbour must arrive as foreign ones, and those of the session
  // itself must not be among them.
  if (beside) beside.preciseChangedPaths = new Map([['b.ts', 1]]);
  const record = engine.sessionRegistry.get('s');
  if (record) record.preciseChangedPaths = new Map([['written.ts', 1]]);
  const finish = () => engine.units.transcripts.finishCheckpoint('s', record, 'completed');

  await finish();
  expect(completeTurn).toHaveBeenCalledWith({
    projectId: 'p',
    threadId: 't',
    turnId: 'turn',
    projectPath: fixture.root,
    status: 'completed',
    options: expect.objectContaining({
      evidencedPaths: new Set(['a.ts']),
      foreignPrecisePaths: new Map([['b.ts', 1]]),
      contestedDiff: true,
    }),
  });
  expect(fixture.events.filter(({ type }) => type === 'checkpoint.updated')).toHaveLength(1);
  expect(record?.activeTurnId).toBeUndefined();
  // The first call cleared `activeTurnId`, so there is no turn left to finish and `completeTurn`
  // is not called again.
  await finish();
  expect(completeTurn).toHaveBeenCalledTimes(1);

  completeTurn.mockRejectedValue(new Error('The disk is full'));
  if (record) record.activeTurnId = 'next';
  // Resolves although `completeTurn` rejects. The turn id stays, which leaves the checkpoint open.
  await finish();
  expect(record?.activeTurnId).toBe('next');
  // The folder does not exist. `completeTurn` still rejects, but this time the turn is let go of,
  // unlike after the full disk.
  if (record) record.projectPath = join(fixture.root, 'deleted-scope');
  await finish();
  expect(record?.activeTurnId).toBeUndefined();
});

test('a session is told of a conversation once, unless its harness knows it', async () => {
  const holdsNativeHistory = vi.fn(async () => false);
  await using fixture = await app(harness([], { holdsNativeHistory }));
  const { engine, write } = fixture.start();
  await prompt(write, 'u1', 'The first request');
  const recap = (current?: string) => engine.units.transcripts.buildHistoryRecap('p', 't', 'codex', undefined, current);
  // The only message is the current one, which the harness gets anyway, so there is nothing to
  // recap.
  expect(await recap('u1')).toBe('');
  await aMoment();
  await prompt(write, 'u2', 'The second');
  expect(await recap('u2')).toMatch(/thread t \("Thread"\)[\s\S]*USER: The first request\n\nEnd of restored history/);
  // Two recaps were built, but the harness was asked only once.
  expect(holdsNativeHistory).toHaveBeenCalledTimes(1);
  await aMoment();
  const failure: AgentMessage = { id: 'f2', role: 'assistant', parts: [], error: 'Cut off', createdAt: Date.now() };
  await fixture.threadManager.upsertMessages('p', 't', [failure]);
  // The current prompt stays out of its own recap, even with a failed answer stored behind it.
  expect(await recap('u2')).not.toContain('The second');

  // From here on the harness says that it has the history, and only what it missed is worth
  // telling.
  holdsNativeHistory.mockResolvedValue(true);
  registerSession(engine, {
    sessionId: 's',
    projectId: 'p',
    threadId: 't',
    projectPath: fixture.root,
    permissionLevel: 'auto_review',
    driverId: 'codex',
    activeTurnId: 'turn',
  });
  expect(await recap('u2')).toBe('');
  // Another one is chosen for the turn after this.
  await fixture.threadManager.updateSettings('p', 't', { harnessId: 'pi' });
  expect(await recap('u2')).toBe('');
  // Back from another harness, it misses what happened there.
  engine.state.parkedSessionReplay.set('s', 'u1');
  // The mark names the last message the session knew. Only the current prompt comes after 'u1'
  // besides a failure without text, so nothing is told.
  expect(await recap('u2')).toBe('');
  await aMoment();
  await prompt(write, 'u3', 'The third');
  engine.state.parkedSessionReplay.set('s', 'u1');
  // Now 'u2' lies between the mark and the current prompt. It is told, while 'u1' was known
  // already.
  const missed = await recap('u3');
  expect(missed).toContain('USER: The second');
  expect(missed).not.toContain('The first request');

  // What it had said when it was stopped, it has forgotten.
  await aMoment();
  // Has no `completedAt`, as an answer has that was stopped halfway.
  const half: AgentMessage = {
    id: 'a3',
    role: 'assistant',
    parts: [text('a3', 'x', 'Half of it')],
    createdAt: Date.now(),
  };
  await fixture.threadManager.upsertMessages('p', 't', [half]);
  await aMoment();
  await prompt(write, 'u4', 'The fourth');
  await aMoment();
  await prompt(write, 'u5', 'The fifth');
  // Writes the turn's checkpoint straight into the table, replacing the one of the call before,
  // and marks 'a3' as the last message the session knew.
  const end = async (turn: Pick<TurnCheckpoint, 'status' | 'stopReason'>) => {
    engine.database.run(
      "INSERT OR REPLACE INTO turn_checkpoints (turn_id, project_id, thread_id, created_at, data) VALUES ('turn', 'p', 't', 1, ?)",
      JSON.stringify(turn),
    );
    engine.state.parkedSessionReplay.set('s', 'a3');
    return recap('u5');
  };
  // After a completed turn, the session is taken to know its own answer.
  expect(await end({ status: 'completed' })).not.toContain('Half of it');
  // After a stop by the user, the half answer is told again although the mark stands on it,
  // followed by the prompt that came next.
  for (const status of ['interrupted', 'rolled_back'] as const)
    expect(await end({ status, stopReason: 'user-stop' })).toMatch(/ASSISTANT: Half of it\n\nUSER: The fourth/);
});

test("what drivers report is noted without anybody's words", async () => {
  await using fixture = await app(harness([], { isAuxiliarySession: () => false }));
  const { engine } = fixture.start();
  // Only this account's driver recognises 'aux'. The event comes in under 'codex', whose own
  // driver denies it, and must still count as auxiliary.
  engine.state.accountDrivers.set('work', harness([], { isAuxiliarySession: (id) => id === 'aux' }));
  await recordDriverEvent(engine, 'codex', { type: 'session.error', sessionId: 'aux', error: 'secret words' });
  await recordDriverEvent(engine, 'codex', { type: 'usage.updated', sessionId: 'aux', messageId: 'm' });
  const lines = await readFile(join(fixture.root, dailyLogRelativePath(DRIVER_EVENTS_LOG_FILE)), 'utf8');
  // Parsing the whole file as one value works only with a single record, so the usage event left
  // none. The exact comparison would also fail on an extra field holding the error's text.
  expect(JSON.parse(lines)).toEqual({
    timestamp: expect.any(Number),
    eventType: 'session.error',
    driverId: 'codex',
    sessionId: 'aux',
    attribution: 'auxiliary',
  });
});

// Each row gives the mode, the message it starts at and the ids left over. An unknown id removes
// no message, yet the session is given up in that case too.
test.each([
  ['down', 'u2', ['u1', 'trace1', 'a1']],
  ['single', 'a1', ['u1', 'trace1', 'u2', 'a2']],
  ['up', 'u1', ['u2', 'a2']],
  ['down', 'unknown', ['u1', 'trace1', 'a1', 'u2', 'trace2', 'a2']],
] as const)(
  'deleting %s at %s leaves %s, and a harness that cannot forget loses its session',
  async (mode, id, left) => {
    let before = 0;
    // Notes how many messages are still stored when the harness is told to drop its session.
    const deleteSession = vi.fn(async (): Promise<void> => {
      before = (await fixture.stored()).length;
    });
    await using fixture = await app(harness([], { deleteSession }));
    // The role follows from the id: those that begin with 'u' are prompts, all others count as the
    // assistant's.
    const row = (messageId: string, createdAt: number, fields: Partial<AgentMessage> = {}): AgentMessage => ({
      id: messageId,
      role: messageId.startsWith('u') ? 'user' : 'assistant',
      parts: [text(messageId, 'x', messageId)],
      createdAt,
      ...fields,
    });
    const trace = { visibility: 'working_trace' } as const;
    await fixture.threadManager.upsertMessages('p', 't', [
      row('u1', 1),
      row('trace1', 2, trace),
      row('a1', 3),
      row('u2', 4),
      row('trace2', 5, trace),
      row('a2', 6),
    ]);
    const { engine } = fixture.start();
    const kept = await engine.units['threads-delete'].deleteMessages('p', 't', id, mode);
    expect(kept.map((message) => message.id)).toEqual(left);
    expect((await fixture.stored()).map((message) => message.id)).toEqual(left);
    expect((await fixture.threadManager.getThread('p', 't'))?.sessionId).toBeUndefined();
    expect(deleteSession).toHaveBeenCalledOnce();
    // Whatever ends the app in between, no agent knows what the window no longer shows.
    expect(before).toBe(6);
  },
);

test('a thread gets the title a model finds, unless the user named it meanwhile, and every try is on the books', async () => {
  // Both ways of recording end up in this one list, so the tests see every entry whichever was
  // used.
  const rows: UsageEvent[] = [];
  const usageRepo = {
    recordEvent: (event: UsageEvent) => void rows.push(event),
    recordReplacingEvent: (event: UsageEvent) => void rows.push(event),
  };
  const generateTitle = vi.fn(async () => 'A better title');
  await using fixture = await app(harness([], { generateTitle }));
  const { engine } = fixture.start({ usageRepo });
  const name = (words: string) =>
    engine.units['threads-title'].autoTitleThread({
      projectId: 'p',
      threadId: 't',
      harnessId: 'codex',
      settings: { providerId: 'openai', modelId: 'm' },
      message: words,
      parentTurnId: 'u1',
    });
  const title = async () => (await fixture.threadManager.getThread('p', 't'))?.title;
  const request = 'Please have a look at why the build fails on every second run';
  // Marks the title as an automatic one, which may be replaced.
  await fixture.threadManager.updateThread('p', 't', { titleSource: 'auto' });
  // Too short to need a model for its title, so none is asked.
  await name('Fix it');
  expect(generateTitle).not.toHaveBeenCalled();
  await name(request);
  expect(await title()).toBe('A better title');
  // The counts fit one token for every four characters, rounded up: the request's 61 give 16 and
  // the title's 14 give 4.
  expect(rows).toMatchObject([
    {
      id: 'title:u1',
      feature: 'title',
      success: true,
      tokens: { uncachedInput: 16, output: 4 },
      costStatus: 'unavailable',
    },
  ]);

  // The user renames the thread while the model is still thinking, so the title has to be checked
  // again after the answer.
  generateTitle.mockImplementation(async () => {
    await fixture.threadManager.updateThread('p', 't', { title: 'Mine', titleSource: 'manual' });
    return 'Too late';
  });
  await name(request);
  expect(await title()).toBe('Mine');
  // The heading mark without words is skipped. The next line loses its quote mark, backticks and
  // double space, and the line after it is ignored.
  expect(deriveTitleFromText('\n# \n> Fix `a.ts`  now\nmore')).toBe('Fix a.ts now');
});

test('a turn is on the books once with all it spent, and a small call is priced by what is known of it', async () => {
  const rows: UsageEvent[] = [];
  await using fixture = await app();
  const { engine } = fixture.start({
    usageRepo: {
      recordEvent: (event) => void rows.push(event),
      recordReplacingEvent: (event) => void rows.push(event),
    },
    // A made-up price: one dollar for each input token, plus a tenth for each that was read from
    // the cache.
    estimateModelCost: (_model, _provider, tokens) => ({
      costUsd: (tokens?.input ?? 0) + (tokens?.cacheRead ?? 0) / 10,
      entryId: 'price',
      rates: {} as TokenRates,
      window: null,
      priceVersion: null,
    }),
  });
  const usage = {
    uncachedInput: 1_000,
    cachedInput: 9_000,
    cacheWrite: null,
    output: 5,
    reasoning: null,
    rawProviderUsage: {},
    rawTotal: null,
    totalSemantics: 'unavailable',
  } as const;
  // A cost of 0 is a known price, unlike a missing one, and the times 10 and 30 give a duration of
  // 20.
  const answer: AgentMessage = {
    id: 'a',
    role: 'assistant',
    parts: [],
    createdAt: 10,
    completedAt: 30,
    harnessId: 'codex',
    cost: 0,
    normalizedUsage: usage,
  };
  engine.state.tokenAttribution = new TokenUsageAttributionRecorder(fixture.log, true);
  // Recorded under 'u1' ahead of the usage, so the turn's totals find their counterpart and are
  // reported as paired.
  engine.state.tokenAttribution.recordPromptAttribution(episodeFromPieces('u1', 'chat', 'codex', undefined, []));
  // The final answer is passed by itself and is in the list as well, but must count once. Two
  // messages give 2,000 uncached input and 10 output tokens.
  recordMessageUsageEvent(engine, 't', undefined, 'u1', answer, [{ ...answer, id: 'b' }, answer]);
  expect(fixture.log.dev).toHaveBeenLastCalledWith(
    'token-attribution turn totals recorded',
    expect.objectContaining({ paired: true, reportedInputTokens: 2_000 }),
  );
  // Without a cost the price is estimated. Input includes what was cached, so 1,000 + 9,000 tokens
  // and a tenth of 9,000 make 10,900.
  recordAuxiliaryUsageEvent(engine, {
    feature: 'search_nudge',
    parentTurnId: 'u1',
    featureCallId: 'c',
    attempt: 1,
    threadId: 't',
    harnessId: 'codex',
    settings: { modelId: 'm' },
    inputText: 'four',
    failure: null,
    response: { ...answer, cost: undefined },
  });
  // A failed call has no response to count. Its input is estimated from the text, where four
  // characters make one token, and is priced at 1.
  recordAuxiliaryUsageEvent(engine, {
    feature: 'memory',
    parentTurnId: 'u1',
    featureCallId: 'c',
    attempt: 2,
    threadId: 't',
    harnessId: 'codex',
    settings: {},
    inputText: 'four',
    failure: 'offline',
  });
  expect(rows).toMatchObject([
    {
      id: 'message:u1',
      feature: 'main',
      tokens: { uncachedInput: 2_000, output: 10 },
      costStatus: 'known',
      costUsd: 0,
      durationMs: 20,
    },
    { id: 'search_nudge:u1:c:1', costStatus: 'estimated', costUsd: 10_900, pricingProvenance: { sourceId: 'price' } },
    { id: 'memory:u1:c:2', success: false, retryCause: 'offline', tokens: { uncachedInput: 1, output: 0 }, costUsd: 1 },
  ]);
});
