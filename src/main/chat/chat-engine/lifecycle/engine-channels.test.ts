/*
 * Calls the page channels of a test engine the way a page would, with a scripted driver in place
 * of a real agent. The app helper collects the registered handlers in a map, and its call function
 * runs one by channel name. The tests follow what reaches the engine after checking, how a message
 * under way is waited for, and how retries behave when they fail or overlap.
 */
import { expect, test, vi } from 'vitest';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import { answer, ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

const message = (id: string): AgentMessage => ({ id, role: 'user', parts: [], createdAt: 0 });

/** What a page can call. */
async function app(driver = new ScriptedDriver()) {
  const fixture = await testEngine([driver]);
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const register = (channel: string, handler: (...args: never[]) => unknown) =>
    void handlers.set(channel, handler as (...args: unknown[]) => unknown);
  // Both kinds of registration land in one map, so call reaches one-way channels too.
  fixture.engine.units.channels.registerChannels({ handle: register, on: register });
  await fixture.createThread('t');
  return Object.assign(fixture, {
    // The empty object takes the place of the IPC event. Being async, call turns an error thrown
    // directly by a handler into a rejection, which the expectations on rejects need.
    call: async (channel: string, ...args: unknown[]) => handlers.get(`agent:${channel}`)!({}, ...args),
  });
}

test('a page speaks for the user alone, and what it sends is checked', async () => {
  await using fixture = await app();
  const { call, engine } = fixture;
  const send = vi.spyOn(engine, 'sendPrompt').mockResolvedValue(message('m'));
  const file = { mime: 'image/png', url: 'file:///a.png', filename: ' a.png' };
  await call('sendPrompt', TEST_PROJECT, 't', { harnessId: 'pi', unknown: 1 }, ' Hello ', [{ ...file, more: 1 }], {
    userMessageId: 'm',
    promptReferences: null,
    origin: 'internal',
    visiblePrompt: true,
  });
  // Unknown settings, the extra attachment field, origin and visiblePrompt are gone, null
  // references have become an empty list, and the spaces around the text are kept.
  expect(send).toHaveBeenCalledWith(TEST_PROJECT, 't', { harnessId: 'pi' }, ' Hello ', {
    attachments: [file],
    userMessageId: 'm',
    promptReferences: [],
    projectReferences: [],
    taskReferences: [],
  });
  for (const [args, complaint] of [
    [['../x', 't', {}, ''], 'Project ID'],
    [[TEST_PROJECT, 't', {}, 'x'.repeat(200_001)], 'Prompt must be'],
    [[TEST_PROJECT, 't', {}, '', [{ mime: 'a' }]], 'Attachment 1 address'],
    [[TEST_PROJECT, 't', {}, '', [], { specAction: 'delete' }], 'Planning action'],
    [[TEST_PROJECT, 't', {}, '', [], 'implement'], 'Message details must be an object'],
  ] as const)
    await expect(call('sendPrompt', ...args), complaint).rejects.toThrow(complaint);
  // A machine that takes less than this one says so before the conversation has the message.
  const assertTakes = vi.fn(async () => Promise.reject(new Error('Too large')));
  Object.assign(engine.state, { vantleChat: { assertTakes } });
  // The remote vantle on the stored thread is what brings assertTakes into play; the settings sent
  // with the prompt stay empty.
  await engine.threadManager.updateSettings(TEST_PROJECT, 't', { vantleId: 'attic' });
  for (const [channel, ...settings] of [['sendPrompt', {}], ['sendNext'], ['steerPrompt']] as const)
    await expect(call(channel, TEST_PROJECT, 't', ...settings, 'Look', [file])).rejects.toThrow('Too large');
  // The one call is the first, valid prompt; none of the refused ones got as far as sendPrompt.
  expect(send).toHaveBeenCalledOnce();
  await expect(call('replyPermission', TEST_PROJECT, 'r', 'yes')).rejects.toThrow('Invalid permission reply');
});

test('a page that is loaded again hears what became of a message that is still on its way', async () => {
  await using fixture = await app();
  const { call, engine } = fixture;
  const delivered = Promise.withResolvers<void>();
  vi.spyOn(engine, 'steerPrompt').mockImplementation(async (projectId, threadId) => {
    await delivered.promise;
    await engine.threadManager.upsertMessages(projectId, threadId, [message('kept')]);
    return message('kept');
  });
  const steer = call('steerPrompt', TEST_PROJECT, 't', 'More', [], { userMessageId: 'kept' });
  // Both questions are asked while the steer is held back. The one for 'lost' finds no delivery to
  // wait for and answers at once; if it waited too, the next line would hang.
  const has = ['kept', 'lost'].map((id) => call('hasMessage', TEST_PROJECT, 't', id));
  expect(await has[1]).toBe(false);
  delivered.resolve();
  expect(await has[0]).toBe(true);
  await steer;
});

test('a turn that failed is not over because it could not be tried again', async () => {
  const driver = new ScriptedDriver();
  await using fixture = await app(driver);
  const { call, engine } = fixture;
  driver.play((turn) => {
    turn.fail('The key is wrong.');
    turn.idle();
  });
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, '/review all');
  const thread = () => engine.threadManager.findThread('t');
  await expect.poll(() => thread()?.status).toBe('failed');
  vi.spyOn(engine, 'sendPrompt').mockRejectedValue(new Error('Too short of memory'));
  await expect(call('retry', TEST_PROJECT, 't')).rejects.toThrow('Too short of memory');
  // The thread keeps the error of its own turn, not the one that stopped the retry.
  expect(thread()).toMatchObject({ status: 'failed', lastError: 'The key is wrong.' });

  // The real sendPrompt must be back, or the retries below would never reach the driver.
  vi.restoreAllMocks();
  driver.play(async (turn) => {
    turn.accept();
    await turn.wait(100);
    answer('Done.')(turn);
  });
  await Promise.all([call('retry', TEST_PROJECT, 't'), call('retry', TEST_PROJECT, 't')]);
  await call('retry', TEST_PROJECT, 't');
  // Two prompts in all: the one that failed and a single retry, although retry was called three
  // more times.
  expect([driver.prompts.length, driver.steers], 'pressed twice').toEqual([2, []]);
});

test('the newest messages, a held steer, and answers of services that are not there', async () => {
  await using fixture = await app();
  const { call, engine } = fixture;
  vi.spyOn(engine.units['messages-load'], 'loadMessages').mockResolvedValue(['a', 'b', 'c'].map(message));
  expect(await call('loadMessages', TEST_PROJECT, 't', 2)).toEqual([message('b'), message('c')]);
  // One value below the range, one above it, and one inside it that is not whole.
  for (const limit of [0, 101, 2.5])
    await expect(call('loadMessages', TEST_PROJECT, 't', limit)).rejects.toThrow(
      'Message limit must be an integer between 1 and 100',
    );

  vi.spyOn(engine, 'steerPrompt').mockResolvedValue(message('steer'));
  expect(await call('steerPrompt', TEST_PROJECT, 't', 'More', [], { userMessageId: 'steer' })).toEqual({
    message: message('steer'),
    held: false,
  });
  expect(await call('refreshModelContext', TEST_PROJECT, 'codex', 'azure', 'm')).toBeNull();
  // The id check runs inside that handler's try block, so even a failing check ends as an empty
  // list.
  expect(await call('listDelegatedAttention', '..', 't')).toEqual([]);
});
