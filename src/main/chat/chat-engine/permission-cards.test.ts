/*
 * Runs the permission cards of a real ChatEngine against two fake harnesses, with a temporary
 * folder and a test database beneath. A test lets a harness ask, waits until the card is listed,
 * answers it through the permissions unit, and then checks what the fake driver received and which
 * status the thread has. Both harnesses use request id '0' unless told otherwise, so ids collide
 * on purpose in one test. Every test builds its own app and gives it up through `await using`.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { PermissionRequestGoneError } from '../../../lib/driver-errors.ts';
import type { AgentEvent, EngineEvent, PermissionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import { testDatabase } from '../../database/test-database.ts';
import { ThreadManager } from '../../engines/thread-manager.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { dailyLogRelativePath } from '../../system/log-paths.ts';
import { ChatEngine } from './chat-engine.ts';

const log = { dev: vi.fn(), info: vi.fn(), error: vi.fn() };

/** A harness that only asks and listens. */
function harness(id: string) {
  // Holds the full argument list of each reply that succeeded: project path, request id, answer,
  // instruction, session id. A call that a test makes fail with mockRejectedValueOnce is not
  // recorded here.
  const replies: unknown[][] = [];
  // Does nothing until onEvent puts the real listener in its place. ask and emit read the variable
  // when called, so they reach the later one.
  let listener: (event: AgentEvent) => void = () => {};
  const driver = {
    id, name: id, capabilities: {},
    onEvent: (listen: typeof listener) => { listener = listen; },
    replyPermission: vi.fn(async (...reply: unknown[]) => { replies.push(reply); }),
    replyToQuestion: vi.fn(async (..._answer: unknown[]) => {}),
    rejectQuestion: vi.fn(async () => {}),
    listPendingQuestions: vi.fn(async () => []),
    abort: vi.fn(async () => {}),
  };
  // The request is spread last and replaces defaults whole: a test that passes metadata with an
  // input alone loses the default `tool` as well.
  const ask = (request: Partial<PermissionRequest> & { sessionId: string }) => listener({
    type: 'permission.asked', sessionId: request.sessionId,
    permission: { id: '0', permission: 'Bash', patterns: ['rm -r old'], metadata: { tool: 'Bash', input: { command: 'rm -r old' } }, ...request },
  });
  return { driver, replies, ask, emit: (event: AgentEvent) => listener(event) };
}

async function app() {
  const root = await mkdtemp(join(tmpdir(), 'permission-cards-'));
  const project = join(root, 'project');
  await mkdir(join(project, 'old'), { recursive: true });
  const database = await testDatabase();
  database.run('INSERT INTO projects (id, name, path, created_at, updated_at) VALUES (?, ?, ?, 0, 0)', 'p', 'p', project);
  const storage = new StorageEngine({ root: join(root, 'config'), log });
  await storage.initialize();
  const threadManager = new ThreadManager(database, { configRoot: root, storage, log });
  const events: EngineEvent[] = [];
  // Stands in for a window's page, so what the engine sends to windows can be read from `events`.
  const page = { send: (_channel: string, event: EngineEvent) => void events.push(event), isDestroyed: () => false, isCrashed: () => false, isLoadingMainFrame: () => false };
  const claude = harness('claude-code');
  const codex = harness('codex');
  const engine = new ChatEngine({
    storage, database, threadManager, log,
    drivers: [claude.driver, codex.driver] as unknown as AgentDriver[],
    services: { windows: { all: () => [{ contents: page }] }, projectManager: { getProject: async () => ({ id: 'p', path: project }) as never, listProjects: async () => [] as never } },
  });
  // Session 'one' belongs to thread 't-one' and claude-code, 'two' to 't-two' and codex. Both
  // threads begin as executing, the status an answered card is expected to bring back.
  for (const [session, driver] of [['one', 'claude-code'], ['two', 'codex']] as const) {
    await threadManager.createThread({ id: `t-${session}`, projectId: 'p', providerId: 'x', title: session });
    await threadManager.setSessionId('p', `t-${session}`, session, driver);
    await threadManager.setStatus('p', `t-${session}`, 'executing');
    engine.units['lifecycle-boot'].registerSession(session, 'p', `t-${session}`, project, 'auto_review', driver, `turn-${session}`);
  }
  const permissions = engine.units.permissions;
  return {
    engine, claude, codex, events, project, storage, permissions,
    // Asking returns before the card is listed, so this polls until the count matches exactly and
    // then hands out a fresh list.
    cards: async (thread: string, count: number) => {
      await vi.waitFor(async () => expect(await permissions.listPermissions('p', thread)).toHaveLength(count));
      return permissions.listPermissions('p', thread);
    },
    status: async (thread: string) => (await threadManager.getThread('p', thread))?.status,
    [Symbol.asyncDispose]: async () => {
      // A pending card can carry a timer, so cards are dropped while the database and the folder
      // still exist.
      for (const card of engine.state.pendingPermissions.values()) permissions.dropPendingPermission(card);
      database[Symbol.dispose]();
      await rm(root, { recursive: true });
    },
  };
}

test('a card asks the user, outlives a reload, and its answer lets the turn go on', async () => {
  await using fixture = await app();
  const { claude, permissions, events, storage } = fixture;
  claude.ask({ sessionId: 'one' });
  const [card] = await fixture.cards('t-one', 1);
  expect(card).toMatchObject({ id: '0', permission: 'Bash', policy: { risk: 'critical' } });
  await vi.waitFor(async () => expect(await fixture.status('t-one')).toBe('awaiting_approval'));
  expect(events).toContainEqual(expect.objectContaining({ type: 'permission.asked', permission: expect.objectContaining({ id: '0' }) }));

  // Three refusals that must leave the card open: a lasting approval of a critical command, an
  // instruction along with an approval, and an answer given by an agent. None may reach the
  // harness, which the single reply expected below confirms.
  await expect(permissions.replyPermission('p', '0', 'always')).rejects.toThrow('Critical permissions cannot be approved permanently');
  await expect(permissions.replyPermission('p', '0', 'once', 'else')).rejects.toThrow('must reject');
  await expect(permissions.replyPermission('p', '0', 'once', undefined, 'agent')).rejects.toThrow('Only the user');
  // Two clicks, or two windows, answer once.
  await Promise.all([permissions.replyPermission('p', '0', 'once'), permissions.replyPermission('p', '0', 'reject')]);
  // Both calls resolve, but the first answer wins and the later 'reject' is not passed on.
  expect(claude.replies).toEqual([[fixture.project, '0', 'once', undefined, 'one']]);
  expect(await fixture.status('t-one')).toBe('executing');
  expect(await permissions.listPermissions('p', 't-one')).toEqual([]);
  // The whole file is parsed as one JSON value, so a second audit line would make this fail too.
  const audit = await readFile(storage.resolve(dailyLogRelativePath('permission-events.jsonl')), 'utf8');
  expect(JSON.parse(audit)).toMatchObject({ requestId: '0', turnId: 'turn-one', reply: 'once', decidedBy: 'user' });
});

test('an answer reaches the request it was given for, whatever ids harnesses use', async () => {
  await using fixture = await app();
  const { claude, codex, permissions } = fixture;
  claude.ask({ sessionId: 'one' });
  await fixture.cards('t-one', 1);
  codex.ask({ sessionId: 'two' });
  const [other] = await fixture.cards('t-two', 1);
  // The card is answered by the id the app lists it under, yet the harness must get back its own
  // '0'.
  await permissions.replyPermission('p', other!.id, 'once');
  expect(codex.replies).toEqual([[fixture.project, '0', 'once', undefined, 'two']]);
  expect(claude.replies).toEqual([]);

  // The harness was started again and counts anew: the old card's answer must not release the new command.
  claude.ask({ sessionId: 'one', patterns: ['rm -r new'], metadata: { input: { command: 'rm -r new' } } });
  // The thread still has one card, so a count would not show the change; the new patterns do.
  await vi.waitFor(async () => expect((await permissions.listPermissions('p', 't-one'))[0]?.patterns).toEqual(['rm -r new']));
  // Here '0' names the card that was replaced. The call resolves, and nothing is sent to the
  // harness.
  await permissions.replyPermission('p', '0', 'once');
  expect(claude.replies).toEqual([]);
  const [renewed] = await fixture.cards('t-one', 1);
  claude.ask({ sessionId: 'one', patterns: ['rm -r new'], metadata: { input: { command: 'rm -r new' } } });
  // No change is expected, so there is nothing to poll for; the pause gives a wrongly renewed card
  // time to appear.
  await new Promise((resolve) => setTimeout(resolve, 30));
  // Asking again for the same command keeps the card as it was, id included.
  expect(await fixture.cards('t-one', 1)).toEqual([renewed]);
});

test('a rejection ends the turn, one with an instruction goes on, and a thread waits for the last of its cards', async () => {
  await using fixture = await app();
  const { claude, engine, permissions } = fixture;
  claude.ask({ sessionId: 'one', id: 'a' });
  await fixture.cards('t-one', 1);
  claude.ask({ sessionId: 'one', id: 'b' });
  await fixture.cards('t-one', 2);
  // The instruction makes the difference: the harness receives it as fourth argument, it is stored
  // as a message in the thread, and the session is not aborted. Card 'b' is still open, so the
  // thread keeps waiting.
  await permissions.replyPermission('p', 'a', 'reject', 'Move it instead');
  expect(claude.replies.at(-1)).toEqual([fixture.project, 'a', 'reject', 'Move it instead', 'one']);
  expect(await fixture.status('t-one')).toBe('awaiting_approval');
  const [message] = await engine.threadManager.loadMessageRecords('p', 't-one');
  expect(message?.parts).toMatchObject([{ presentation: { action: 'Alternative for Bash', body: 'Move it instead' } }]);
  expect(claude.driver.abort).not.toHaveBeenCalled();

  // Without an instruction the rejection aborts the session, and the thread ends as interrupted
  // instead of going back to executing.
  await permissions.replyPermission('p', 'b', 'reject');
  expect(claude.driver.abort).toHaveBeenCalledWith(fixture.project, 'one');
  expect(await fixture.status('t-one')).toBe('interrupted');
  expect(engine.state.userAbortedSessions).toContain('one');
});

test('a card that its harness dropped closes, one that could not be answered waits on', async () => {
  await using fixture = await app();
  const { claude, permissions } = fixture;
  claude.ask({ sessionId: 'one', id: 'a' });
  await fixture.cards('t-one', 1);
  // An ordinary failure reaches the caller and the card stays, so the same answer can be given
  // again.
  claude.driver.replyPermission.mockRejectedValueOnce(new Error('The pipe is full'));
  await expect(permissions.replyPermission('p', 'a', 'once')).rejects.toThrow('The pipe is full');
  await fixture.cards('t-one', 1);
  // This error means the harness no longer knows the request: the call resolves and the card
  // closes.
  claude.driver.replyPermission.mockRejectedValueOnce(new PermissionRequestGoneError('one', 'a', 'Claude Code'));
  await permissions.replyPermission('p', 'a', 'once');
  expect(await permissions.listPermissions('p', 't-one')).toEqual([]);
  // Answering a card that is already closed does nothing and does not throw.
  await permissions.replyPermission('p', 'a', 'once');
});

test('nobody answers for the user, and the time runs only while they are away', async () => {
  await using fixture = await app();
  const { claude, engine, permissions, storage } = fixture;
  await storage.updateConfig((config) => ({ ...config, questionTimeoutMs: 20 }));
  // Marks the user as present. The card then has a timer but no expiry, even with a timeout of 20
  // ms.
  engine.units.messages.touchUserActivity();
  claude.ask({ sessionId: 'one', id: 'a' });
  await fixture.cards('t-one', 1);
  const card = engine.state.pendingPermissions.get('a')!;
  await vi.waitFor(() => expect(card.timer).toBeDefined());
  expect(card.expiresAt).toBeUndefined();
  // Puts the last activity far in the past, so scheduling again treats the user as away and sets
  // an expiry.
  engine.state.lastUserActivityAt = 0;
  await permissions.schedulePermissionTimeout(card);
  expect(card.request.policy?.expiresAt).toBeGreaterThan(Date.now() - 20);
  await vi.waitFor(() => expect(claude.replies).toHaveLength(1));
  // The text speaks of 1 minute although the timeout was 20 ms: short times are not reported as 0
  // minutes.
  expect(claude.replies[0]).toEqual([fixture.project, 'a', 'reject', expect.stringContaining('after 1 minute(s) without an answer. Do not retry'), 'one']);
  // The timeout rejects with a text, so the turn goes on, as after a user's rejection with an
  // instruction.
  await vi.waitFor(async () => expect(await fixture.status('t-one')).toBe('executing'));
});

test('only what a finished call really made counts as the session\'s own', async () => {
  await using fixture = await app();
  const { engine, permissions, project } = fixture;
  // This file exists before its call runs, so a completed Write to it creates nothing.
  await writeFile(join(project, 'there.txt'), '');
  const call = (callID: string, path: string, status: 'running' | 'completed' | 'error') => permissions.trackToolCreations('one', {
    id: callID, messageID: 'm', type: 'tool', callID, tool: 'Write', state: { status, input: { file_path: join(project, path) } },
  }, project);
  for (const [id, path, end] of [['1', 'a/b/new.txt', 'completed'], ['2', 'there.txt', 'completed'], ['3', 'failed.txt', 'error']] as const) {
    call(id, path, 'running');
    call(id, path, end);
  }
  // The missing folders count along with the file, listed from the file outwards; the project
  // folder was there before and is left out. The test never writes new.txt: the path being absent
  // at 'running' and the call reaching 'completed' are enough.
  expect([...engine.state.agentCreatedFiles.get('one')!]).toEqual(['a/b/new.txt', 'a/b', 'a'].map((path) => join(project, path)));
  permissions.dropSessionCreations('one');
  expect(engine.state.agentCreatedFiles.size).toBe(0);
});
