/*
 * Runs Harnesses against a fake page API whose answers are looked up by channel name. Promises
 * that a test resolves itself hold a look or an update open, so that the state in between can be
 * checked before the end result.
 */
import { expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { Notices } from '../state/notices.ts';
import { Harnesses } from './harnesses.ts';

test('an agent that was installed in a terminal is found without a word, and the others stay as they are meanwhile', async () => {
  const rows = ['codex', 'claude-code'].map((id) => ({ id, status: id === 'codex' ? 'not_found' : 'available' }));
  // Replaced as the constructor subscribes. Calling it then plays a status event from the other
  // side.
  let tell = (_rows: unknown): void => {};
  const looked = Promise.withResolvers<unknown>();
  const answers: Record<string, unknown> = { 'providers:getStatus': rows, 'providers:checkAll': looked.promise };
  const api = {
    on: (_channel: string, listener: typeof tell) => (tell = listener),
    invoke: async (channel: string) => answers[channel],
  };
  const harnesses = new Harnesses(api as unknown as PageApi, new Notices());
  // No row is idle, so this asks for the status alone. A full look here would wait for the promise
  // that is still open.
  await harnesses.load();
  // Not awaited: the quiet mark is set before the first await inside, so the event on the next
  // line already meets it.
  const done = harnesses.lookQuietly();
  tell(rows.map((row) => ({ ...row, status: 'checking' })));
  // Rows that say “checking” gave way to the known ones, so codex still reads “not_found”.
  expect(harnesses.rows.get()).toEqual(rows);
  looked.resolve(rows.map((row) => ({ ...row, status: 'available' })));
  await done;
  expect(harnesses.rows.get()).toMatchObject([{ status: 'available' }, { status: 'available' }]);
});

test('an update that nobody asked for can be watched where its agent stands, for as long as it runs', async () => {
  // Read anew at each call, so an entry changed later in the test counts from the next call on.
  const answers: Record<string, unknown> = {
    'harnessAutoUpdate:list': { codex: true },
    'harnessUpdates:checkAll': [{ harnessId: 'codex', state: 'update_available' }],
    'harnessUpdates:check': { harnessId: 'codex', state: 'current' },
  };
  const api = { on: () => () => {}, invoke: async (channel: string) => answers[channel] } as unknown as PageApi;
  const notices = new Notices();
  const harnesses = new Harnesses(api, notices);
  const [ended, show] = [Promise.withResolvers<number>(), vi.fn()];
  const done = harnesses.updateUnasked(() => ({ ended: ended.promise, show }));
  // Several answers are awaited before the run is entered, hence the wait. It stays entered until
  // its end is resolved below.
  await vi.waitFor(() => expect(harnesses.updating.get()).toEqual({ codex: show }));
  ended.resolve(0);
  await done;
  expect(harnesses.updating.get()).toEqual({});
  expect(notices.list.get()).toMatchObject([{ message: expect.stringContaining('is updated') }]);

  // An exit code of 0 is not enough: the check afterwards still finds an update, which counts as a
  // failure.
  answers['harnessUpdates:check'] = { harnessId: 'codex', state: 'update_available' };
  await harnesses.updateUnasked(() => ({ ended: Promise.resolve(0), show }));
  expect(notices.list.get()).toMatchObject([{ message: expect.stringContaining('could not be updated') }]);

  // What it says of a failure takes the place of “is being updated”, and goes as the person tries it.
  await harnesses.updateUnasked(() => ({ ended: Promise.resolve(1), show }));
  expect(notices.list.get()).toMatchObject([{ message: expect.stringContaining('could not be updated') }]);
  // A handoff has to be there now, because an update that was asked for stops without one. The
  // runs above ignored theirs.
  answers['harnessUpdates:handoff'] = {};
  await harnesses.update('codex', async () => 0);
  expect(notices.list.get()).toEqual([]);
});
