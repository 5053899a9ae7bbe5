/*
 * Exercises KeptTextFiles on real temporary folders, mostly by writing with one instance and
 * reading with another, as after a restart. Toasts go to one fake page, whose messages collect in
 * `told`.
 */
import { mkdtempDisposableSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { AppToasts } from '../system/app-toasts.ts';
import { KeptTextFiles } from './kept-text-files.ts';

const told: unknown[] = [];
const no = () => false;
const contents = {
  isDestroyed: no,
  isCrashed: no,
  isLoadingMainFrame: no,
  send: (...event: unknown[]) => void told.push(event),
};
/**
 * Shared by the tests, so whoever checks `told` has to empty it.
 */
const toasts = new AppToasts({ all: () => [{ contents }] });

test('texts outlive the app until they are needed no longer, also beside a damaged one', async () => {
  using root = mkdtempDisposableSync(join(tmpdir(), 'reroruv-kept-'));
  const [own = '', other = ''] = ['own', 'other'].map((name) => join(root.path, name));
  const files = new KeptTextFiles(own, toasts);
  expect(await files.read()).toEqual({});
  // A key may look like a path: the file is named by its hash, so it can't lead out of the folder.
  files.keep({ 'p/../a.txt': 'on', b: 'two' });
  // The newer text wins, and 3 is dropped because it is neither text nor null.
  files.keep({ 'p/../a.txt': 'one', c: 3 });
  await files.flush();
  const folder = join(own, 'kept-texts');
  // Not valid JSON: it is logged and passed over, and it is still there at the end.
  writeFileSync(join(folder, 'damaged.json'), '{');
  const after = new KeptTextFiles(own, toasts, [own, other]);
  expect(await after.read()).toEqual({ 'p/../a.txt': 'one', b: 'two' });

  // What was typed in another instance goes with its thread, too.
  const elsewhere = new KeptTextFiles(other, toasts);
  // `t10` begins with `t1` but is another thread, so its text must survive.
  elsewhere.keep({ 'plan t1': 'Theirs', 'plan t10': 'Theirs', 'unsaved-text/p t1 /docs/b.md': 'Theirs' });
  await elsewhere.flush();
  after.keep({ 'p/../a.txt': null, 'note t1': 'Mine', 'unsaved-text/p t1 /docs/a.md': 'Mine' });
  expect(await after.unsavedFilesOf('t1')).toEqual(['docs/a.md', 'docs/b.md']);
  // Answers nothing to wait for; the read below queues behind it and so sees its result.
  after.forgetOf('t1');
  expect(await after.read()).toEqual({ b: 'two' });
  expect(await elsewhere.read()).toEqual({ 'plan t10': 'Theirs' });
  after.keep({ b: null });
  expect([await after.read(), readdirSync(folder)]).toEqual([{}, ['damaged.json']]);
});

test('what was typed in the window of an instance that is gone is shown in the next one, beside what stands there', async () => {
  using root = mkdtempDisposableSync(join(tmpdir(), 'reroruv-kept-'));
  const [own = '', live = '', ended = ''] = ['own', 'live', 'ended'].map((name) => join(root.path, name));
  for (const profile of [own, live, ended]) {
    const files = new KeptTextFiles(profile, toasts);
    files.keep({ both: profile, [`only ${profile}`]: 'Words' });
    await files.flush();
  }
  // `live` is among the others but not among the ended, so its texts must not show up here.
  const next = new KeptTextFiles(own, toasts, [own, live, ended], () => [ended]);
  // Only a page that reads them shows them.
  await next.unsavedFilesOf('p');
  // Asking for unsaved files moves nothing; only `read` takes over.
  expect(await new KeptTextFiles(ended, toasts).read()).toHaveProperty([`only ${ended}`]);
  const mine = { both: own, [`only ${own}`]: 'Words' };
  expect(await next.read()).toEqual({ ...mine, [`only ${ended}`]: 'Words' });
  // The same key gives the same file name, and the move does not replace what is there, so this
  // text stays behind.
  expect(await new KeptTextFiles(ended, toasts).read()).toEqual({ both: ended });
  next.keep({ [`only ${ended}`]: null });
  expect(await next.read()).toEqual(mine);
});

test('texts that can’t be written are told of once, stay known, and are written as soon as they can be', async () => {
  using root = mkdtempDisposableSync(join(tmpdir(), 'reroruv-kept-'));
  const folder = join(root.path, 'kept-texts');
  const files = new KeptTextFiles(root.path, toasts);
  // Answers just the messages of this one write, as `splice` empties the list.
  const type = async (text: string) => {
    files.keep({ 'note t1': text });
    await files.flush();
    return told.splice(0);
  };
  // The second round proves that a new failure is told of again after a recovery.
  for (const words of ['Mine', 'Again']) {
    // A file where the folder belongs makes each write fail.
    writeFileSync(folder, 'In the way');
    const failure = { id: 'kept-texts', type: 'error', message: expect.stringContaining('is not written down') };
    expect(await type(words)).toEqual([['app:toast', failure]]);
    expect(await type(`${words} and more`)).toEqual([]);
    // Comes from memory, as the disk has nothing.
    expect(await files.read()).toEqual({ 'note t1': `${words} and more` });
    rmSync(folder);
    // Tries again at once instead of waiting for the retry timer.
    await files.flush();
    expect(told.splice(0)).toEqual([['app:toast:dismiss', 'kept-texts']]);
    expect(await new KeptTextFiles(root.path, toasts).read()).toEqual({ 'note t1': `${words} and more` });
    rmSync(folder, { recursive: true });
  }
});
