/*
 * Runs real shell processes through the persistent CLI driver and checks what reaches the engine
 * as events and what stays in the transcript. A small driver subclass turns each prompt into a `sh
 * -c` script, and the JSON lines which that script prints become messages and text parts. Sending
 * a prompt resolves once the process is started, so the tests poll the recorded events or the busy
 * state to learn of its end. Every test gets a fresh storage root and project folder. Several
 * drivers built on one root share the stored sessions, which is how work across instances and
 * accounts is tried.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AgentEvent } from '../../lib/types/agent-event.ts';
import type { CliParseResult, CliTurnCommand, DriverCapabilities, TurnSendOptions } from '../../lib/types/driver.ts';
import type { PreparedUtilityRuntime } from '../../lib/types/utility.ts';
import { isRecord } from '../../lib/validation.ts';
import { processExists } from '../base/process-exists.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import type { CliParseContext } from './cli-line-reader.ts';
import type { CliSessionRecord } from './cli-session.ts';
import { PersistentCliDriver } from './persistent-cli.ts';
import { OneShotSpawnGate } from './persistent-cli-process.ts';
import { serializeContent } from './persistent-cli-text.ts';

/**
 * Discards everything, so a record or a turn close that fails inside the driver shows in a test
 * only through its events, messages or rejections.
 */
const log = { dev: () => undefined, info: () => undefined, error: () => undefined };

/** A harness that runs the prompt as a shell script; what the script prints is its answer. */
class ScriptDriver extends PersistentCliDriver {
  /**
   * Holds events in the order they were emitted. Tests empty it with `length = 0` between turns,
   * because an idle left from the turn before would look like the end of the next.
   */
  readonly events: AgentEvent[] = [];
  /**
   * Gets one entry for each command built, `undefined` included, so its length also tells how
   * often a turn got as far as building its command.
   */
  readonly recaps: (string | undefined)[] = [];
  readonly told: string[] = [];
  /**
   * Can be changed between turns, which lets a test point a working session at a program that does
   * not exist.
   */
  command = 'sh';
  protected readonly program = 'sh';

  /**
   * Drivers made with the same root read and write the same session files, while each keeps its
   * own events and running turns.
   */
  constructor(root: string, capabilities: DriverCapabilities = {}, accountFolder?: string) {
    const storage = new StorageEngine({ root, log });
    super({ id: 'script', name: 'Script', capabilities, storage, estimateCost: () => null, accountFolder, log });
    this.onEvent((event) => this.events.push(event));
  }

  async listProviders() {
    return [];
  }

  /** A sub-agent that has become a session, and wrote to another one. */
  async adoptWriter(path: string, id: string, childSessionId: string): Promise<void> {
    const activity = {
      status: 'completed',
      agent: 'Helper',
      description: 'Write to an agent',
      childSessionId,
    } as const;
    const part = { id: 'card', messageID: `of-${id}`, type: 'subagent', callID: 'call', activity } as const;
    // The card names the child session, which ties the two sessions together for a later delete.
    await this.adoptNativeSession(path, id, [{ id: `of-${id}`, role: 'assistant', parts: [part], createdAt: 1 }]);
  }

  /**
   * Runs the last line of the text alone as the script. A steer that joins "sleep 30 # asked" and
   * "sleep 30 # added" therefore executes just the second, while `told` keeps the whole text that
   * was sent.
   */
  protected async buildTurnCommand(
    _path: string,
    _session: CliSessionRecord,
    { text, historyRecap }: TurnSendOptions,
  ): Promise<CliTurnCommand> {
    this.recaps.push(historyRecap);
    this.told.push(text);
    return {
      command: this.command,
      args: ['-c', text.split('\n').at(-1) ?? ''],
      env: { PATH: process.env['PATH'] ?? '' },
    };
  }

  /**
   * Any JSON object counts as an answer: `{}` has no text and yields the string "undefined". The
   * message id is derived from the text, and the part points at that same id.
   */
  protected parseJsonLine(value: unknown, { sessionId }: CliParseContext): CliParseResult | undefined {
    if (!isRecord(value)) return undefined;
    const text = String(value['text']);
    // The driver merges `messages` before it applies `events`, so the message is in the transcript
    // by the time its text part arrives. The native id marks the session as one the harness could
    // resume.
    return {
      nativeSessionId: 'native',
      messages: [{ id: `answer-${text}`, role: 'assistant', parts: [], createdAt: Date.now() }],
      events: [
        {
          type: 'message.part.updated',
          sessionId,
          part: { id: 'text', messageID: `answer-${text}`, type: 'text', text },
        },
      ],
    };
  }
}

let root: string;
let project: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'persistent-cli-'));
  project = join(root, 'project');
  mkdirSync(project);
});

// Retries the removal, since a process or a late write may still touch the folder when a test
// ends.
afterEach(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));

const options = (sessionId: string, text: string, change: Partial<TurnSendOptions> = {}): TurnSendOptions => ({
  sessionId,
  text,
  attachments: [],
  settings: {},
  ...change,
});
/**
 * Reads the stored transcript, not the events, and so returns the user's prompts together with the
 * answers, in order.
 */
const texts = async (driver: ScriptDriver, sessionId: string) =>
  (await driver.loadMessages(project, sessionId)).flatMap(({ parts }) =>
    parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])),
  );

/**
 * Waits until the newest event is the idle, then returns the errors collected since the events
 * were last emptied. Called with an old idle still at the end, it would return before the new turn
 * is over.
 */
async function ended(driver: ScriptDriver): Promise<string[]> {
  await expect.poll(() => driver.events.at(-1)?.type).toBe('session.idle');
  return driver.events.flatMap((event) => (event.type === 'session.error' ? [event.error] : []));
}

test('a turn is one process, whose end is judged', async () => {
  const driver = new ScriptDriver(root);
  const session = await driver.createSession(project, 'Turns');
  // The cases differ in exit code, signal and output. The first leaves its last record without a
  // newline and puts noise between two records, yet both answers must arrive and no error. The two
  // kills differ in `{}` alone: with that one readable record the harness is known to have
  // started, so the message names the signal instead of a failed start.
  const cases: [script: string, error: string | undefined][] = [
    [`printf '{"text":"a"}\\nnoise\\n{"text":"b"}'`, undefined],
    ['echo "no such flag" >&2; exit 2', 'Harness process exited with code 2: no such flag'],
    [
      'echo "error: unknown option --new" >&2; exit 1',
      'This release of Script may be too old. Update it under Settings, Harnesses',
    ],
    ['echo "%% rubbish"', 'Script ended without an answer that could be read.'],
    ['kill -9 $$', 'before it produced any output, so Script could not start on this machine'],
    ['echo {}; kill -9 $$', 'Harness process was ended by SIGKILL. Try again, or pick a different agent.'],
  ];
  for (const [script, error] of cases) {
    driver.events.length = 0;
    await driver.sendPrompt(project, options(session, script));
    const errors = await ended(driver);
    expect(errors).toEqual(error === undefined ? [] : [expect.stringContaining(error)]);
  }
  // The transcript also holds the scripts themselves and the "undefined" answer, hence the loose
  // match.
  expect(await texts(driver, session)).toEqual(expect.arrayContaining(['a', 'b']));

  // The launch fails before there is a process, so the prompt itself rejects and no idle is
  // awaited.
  driver.command = 'no-such-harness';
  await expect(driver.sendPrompt(project, options(session, ''))).rejects.toThrow('"no-such-harness" was not found');
  await expect(driver.loadMessages(root, session)).rejects.toThrow(`CLI session is unavailable: ${session}`);
});

// Without a memory the restarted process needs the recap again. With one, the first record has
// already set the native session id, so the recap is left out the second time. The script that
// ignores TERM is killed once the three seconds of grace are over.
test.each([
  { nativeResume: false, told: ['Earlier', 'Earlier'], waits: 'sleep 30' },
  // Asked to end, it works on.
  { nativeResume: true, told: ['Earlier', undefined], waits: `trap '' TERM; while true; do sleep 0.1; done` },
])('a harness is steered by starting again (with a memory: $nativeResume)', async ({ nativeResume, told, waits }) => {
  const driver = new ScriptDriver(root, { nativeResume });
  const session = await driver.createSession(project, 'Steered');
  const begins = `echo '{"text":"begun"}'; ${waits}`;
  await driver.sendPrompt(project, options(session, begins, { historyRecap: 'Earlier' }));
  // The first event proves that the harness was heard. Steered any earlier, the driver would join
  // the old prompt to the new text.
  await expect.poll(() => driver.events.length).toBe(1);
  await driver.steerPrompt(project, options(session, `echo '{"text":"steered"}'`, { userMessageId: 'steer' }));
  expect(driver.recaps).toEqual(told);
  expect(await ended(driver)).toEqual([]);
  // The idle of the stopped turn is held back while the session is being steered, so the engine
  // sees one turn from start to end.
  expect(driver.events.filter(({ type }) => type === 'session.idle')).toHaveLength(1);
  // The harness without a memory is sent a longer, rebuilt prompt, but the transcript shows what
  // the user typed. The user message id is the key under which the driver keeps that shorter text.
  expect(await texts(driver, session)).toEqual([begins, 'begun', `echo '{"text":"steered"}'`, 'steered']);
  await expect(driver.steerPrompt(project, options(session, 'more'))).rejects.toThrow(
    `No active Script turn is available to steer for session ${session}`,
  );
});

test.each([true, false])(
  'of words that follow each other at once none are lost (with a memory: %s)',
  async (nativeResume) => {
    const driver = new ScriptDriver(root, { nativeResume });
    const session = await driver.createSession(project, 'Steered');
    // Stopped before they gave a sign, the first two may have been heard by nobody.
    const said = ['sleep 30 # asked', 'sleep 30 # added', `echo '{"text":"told"}'`];
    const [asked = '', ...added] = said;
    await driver.sendPrompt(project, options(session, asked, { userMessageId: asked }));
    // Both steers are issued at once, but the driver queues them by session. The second thus finds
    // the options of the turn that the first has started, with "asked" and "added" already joined,
    // and adds "told" to those.
    await Promise.all(
      added.map((text) => driver.steerPrompt(project, options(session, text, { userMessageId: text }))),
    );
    expect(await ended(driver)).toEqual([]);
    // The newest command must carry all three texts in order; the `s` flag lets the pattern cross
    // the line breaks between them.
    expect(driver.told.at(-1)).toMatch(/# asked.*# added.*told/s);
    expect(await texts(driver, session)).toEqual([...said, 'told']);
  },
);

test('words for a process that has ended are refused once its turn is over, and can open the next', async () => {
  const driver = new ScriptDriver(root);
  const session = await driver.createSession(project, 'Missed');
  const started = Promise.withResolvers<number>();
  driver.setProcessObserver({ watchProcess: (_session, pid) => started.resolve(pid) });
  // What it leaves running holds its output open for a while.
  await driver.sendPrompt(project, options(session, `echo '{"text":"a"}'; sleep 1 &`));
  const pid = await started.promise;
  // Polls every millisecond to catch the span in which the shell is gone while its background
  // `sleep` keeps the output open and the turn unfinished.
  await expect.poll(() => processExists(pid), { interval: 1 }).toBe(false);
  // The steer finds a turn whose process no longer runs, waits for it to settle and then rejects.
  // The idle is emitted before settling, so it must already be the newest event here.
  await expect(driver.steerPrompt(project, options(session, 'more'))).rejects.toThrow('No active Script turn');
  expect(driver.events.at(-1)?.type).toBe('session.idle');
});

test('stopping works at every moment of a turn', async () => {
  const driver = new ScriptDriver(root);
  const session = await driver.createSession(project, 'Stopped');
  // Deliberately not awaited, so that the abort can arrive while the turn is still being started.
  // A start flagged as stopped emits its idle without running a process.
  const starting = driver.sendPrompt(project, options(session, 'sleep 30'));
  await new Promise(setImmediate);
  await driver.abort(project, session);
  await starting;
  // With no turn left, a further abort returns without emitting anything.
  await driver.abort(project, session);
  expect(await ended(driver)).toEqual([]);
  expect(await driver.isSessionBusy(project, session)).toBe(false);

  driver.events.length = 0;
  await driver.sendPrompt(
    project,
    options(session, `trap '' TERM; echo '{"text":"deaf"}'; while true; do sleep 0.1; done`),
  );
  await expect.poll(() => driver.events.length).toBe(1);
  await driver.abort(project, session);
  // Needs no polling: the abort itself waits out the grace period, kills the process group and
  // lets the turn settle before it resolves.
  expect(driver.events.map(({ type }) => type)).toEqual(['message.part.updated', 'session.idle']);

  // The old process still ends when the user changes their mind.
  driver.events.length = 0;
  // On TERM this script takes another half second to exit, which leaves time to abort while the
  // steer is waiting for it.
  await driver.sendPrompt(
    project,
    options(session, `trap 'sleep 0.5; exit' TERM; echo '{"text":"slow"}'; while true; do sleep 0.1; done`),
  );
  await expect.poll(() => driver.events.length).toBe(1);
  const steering = driver.steerPrompt(project, options(session, `echo '{"text":"steered"}'`));
  await new Promise(setImmediate);
  // The abort withdraws the mark that the session is being steered. The old turn then emits its
  // idle, and the steer returns without starting the new text, so "steered" never shows up.
  await Promise.all([driver.abort(project, session), steering]);
  expect(await driver.isSessionBusy(project, session)).toBe(false);
  expect(driver.events.map(({ type }) => type)).toEqual(['message.part.updated', 'session.idle']);

  driver.dispose();
  await expect(driver.sendPrompt(project, options(session, ''))).rejects.toThrow('Script is shutting down');
});

test('a thread keeps a session for each account that it has worked under', async () => {
  const folder = join(root, 'second');
  mkdirSync(folder);
  // Both use the same root and driver id; the account folder is what sets them apart.
  const [first, second] = [new ScriptDriver(root), new ScriptDriver(root, {}, folder)];
  const parked = [];
  for (const driver of [first, second]) {
    const session = await driver.createSession(project, 't');
    await driver.parkThreadSession(project, 't', session);
    parked.push(session);
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  const found = async () =>
    Promise.all([first, second].map(async (driver) => (await driver.findThreadSession(project, 't'))?.sessionId));
  expect(await found()).toEqual(parked);
  // What an account leaves that is removed can still be deleted with the thread.
  await first.deleteSession(project, parked[0] ?? '');
  // The first driver must not fall back on the other account's session as long as that account's
  // folder exists.
  expect(await found()).toEqual([undefined, parked[1]]);
  rmSync(folder, { recursive: true });
  // Once the folder is gone, its session is found by the first driver too, which makes it
  // reachable for deletion.
  expect(await found()).toEqual([parked[1], parked[1]]);
});

test('a thread keeps one parked session, and a deleted one leaves no file', async () => {
  const driver = new ScriptDriver(root);
  const sessions = [];
  for (const thread of ['t', 't', 'other']) {
    const session = await driver.createSession(project, thread);
    await driver.tagSessionThread(project, session, thread);
    sessions.push(session);
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  const [old = '', current = '', other = ''] = sessions;
  // Parking removes the thread's other session, so `old` becomes unavailable, while the session of
  // another thread stays.
  await driver.parkThreadSession(project, 't', current);
  expect(await driver.findThreadSession(project, 't')).toEqual({ sessionId: current, native: false });
  await expect(driver.loadMessages(project, old)).rejects.toThrow('unavailable');
  expect(await driver.loadMessages(project, other)).toEqual([]);

  await driver.sendPrompt(project, options(current, `echo '{"text":"x"}'`));
  // Deletes while the turn may still be running. The turn saves its session when it ends, and that
  // must not bring the deleted one back.
  await Promise.all([driver.deleteSession(project, current), ended(driver)]);
  expect(await driver.findThreadSession(project, 't')).toBeNull();

  // As a power failure leaves it.
  writeFileSync(join(root, 'drivers/script/sessions', `${other}.json`), '\0\0');
  // A new instance has nothing in memory and must go by the file, whose two NUL bytes are no JSON.
  expect(await new ScriptDriver(root).holdsSession(project, other)).toBe(false);

  // The two sessions name each other as child. Deleting one has to take the other along and still
  // come to an end.
  await driver.adoptWriter(project, 'left', 'right');
  await driver.adoptWriter(project, 'right', 'left');
  await driver.deleteSession(project, 'left');
  expect(await Promise.all(['left', 'right'].map((id) => driver.holdsSession(project, id)))).toEqual([false, false]);
});

test('a session that is bound to its folder again keeps what another instance has added, and what can’t be read now', async () => {
  const [here, there] = [new ScriptDriver(root), new ScriptDriver(root)];
  for (const [driver, word] of [here, there, here].map((each, index) => [each, `w${index}`] as const)) {
    // In the third round `here` last saw only w0, so adopting again has to pick up the w1 that
    // `there` has stored since.
    await driver.adoptSessionPath(project, 's', 'Thread');
    await driver.sendPrompt(project, options('s', `echo '{"text":"${word}"}'`));
    // The events of `here` still end with an idle from its first round, so the busy state is
    // polled instead. It clears after the session has been saved, and the next instance finds a
    // complete file.
    await vi.waitFor(async () => expect(await driver.isSessionBusy(project, 's')).toBe(false));
  }
  expect((await texts(here, 's')).filter((text) => text.startsWith('w'))).toEqual(['w0', 'w1', 'w2']);
  const file = join(root, 'drivers/script/sessions/s.json');
  rmSync(file);
  // A directory in place of the file makes reading fail with something other than "not found".
  // Adoption must reject then, not begin an empty session over what is there.
  mkdirSync(file);
  await expect(new ScriptDriver(root).adoptSessionPath(project, 's', 'Thread')).rejects.toThrow('EISDIR');
});

test('the files of a turn reach its harness, and are cleaned up once', async () => {
  const driver = new ScriptDriver(root);
  const session = await driver.createSession(project, 'Tools');
  let cleanups = 0;
  const runtime = (id: string, files: Record<string, string>): PreparedUtilityRuntime => ({
    id,
    directory: '/run',
    manifestPath: '',
    env: { WHERE: '{{runtime-directory}}/{{config:tools}}' },
    args: [],
    configPaths: files,
    cleanup: async () => {
      cleanups += 1;
    },
  });
  // With this runtime the placeholders in `WHERE` become `/run` and `tools.json`, and the script
  // prints the result together with its session id.
  await driver.applyPreparedUtilityRuntime(project, runtime('a', { tools: 'tools.json' }), session);
  await driver.sendPrompt(project, options(session, `echo "{\\"text\\":\\"$WHERE $RERORUV_SESSION\\"}"`));
  await ended(driver);
  expect((await texts(driver, session)).at(-1)).toBe(`/run/tools.json ${session}`);
  // A runtime with the same id replaces the old one without a cleanup; the change to id `b` is
  // what triggers it.
  await driver.applyPreparedUtilityRuntime(project, runtime('a', {}), session);
  expect(cleanups).toBe(0);
  await driver.applyPreparedUtilityRuntime(project, runtime('b', {}), session);
  expect(cleanups).toBe(1);
  // `b` has no config paths, so `{{config:tools}}` cannot be resolved and the prompt rejects
  // before a process is started.
  await expect(driver.sendPrompt(project, options(session, ''))).rejects.toThrow(
    'Utility runtime config is unavailable: tools',
  );
});

test('a gate lets so many in at once', async () => {
  const gate = new OneShotSpawnGate(1);
  const leave = await gate.acquire();
  const entered: number[] = [];
  const waiting = [1, 2].map(async (number) => {
    const release = await gate.acquire();
    entered.push(number);
    return release;
  });
  leave();
  leave();
  // The first waiter has to give its place back, or the second would wait forever at a gate of
  // one.
  (await waiting[0])?.();
  await waiting[1];
  expect(entered).toEqual([1, 2]);
  // Array entries are joined by line breaks, taking `text` or `content` from objects and dropping
  // null. An object with neither becomes JSON, and a bare number gives `undefined`.
  expect([['a', { text: 'b' }, null, { content: 'c' }], { x: 1 }, 7].map(serializeContent)).toEqual([
    'a\nb\nc',
    '{"x":1}',
    undefined,
  ]);
});
