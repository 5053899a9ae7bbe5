/*
 * Runs `WorkFolders` with its trees and edited files against a pretended API and disk.
 * `openFolders` gives each test its own set: the test changes `disk` to decide what is answered or
 * fails, and reads `asked` to see which calls went out. The tests follow unsaved text through
 * forgotten scopes and threads, check how calls for another machine are wrapped, and what a tree
 * shows while its folder cannot be read.
 */
import { EditorState } from '@codemirror/state';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TextKeeper } from '../../../test/support/text-keeper.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { remoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { CONNECTION_LOST } from '../../lib/vantles/lost-answer.ts';
import { Notices } from '../state/notices.ts';
import { unsavedPathsIn } from './unsaved-texts.ts';
import { WorkFolders } from './work-folder.ts';

// Tests move the clock themselves, so waits of minutes take no real time.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const ENTRY = { name: 'a.txt', path: 'a.txt', kind: 'file' };
type Entries = (typeof ENTRY)[];

function openFolders() {
  // While `isThere` is false each call is refused with `failure`. A folder may be given as a
  // promise, so that a test decides when its listing arrives.
  const disk = {
    isThere: true,
    failure: "ENOENT: no such file or directory, realpath '/home/ada/shop'",
    folders: new Map<string, Entries | Promise<Entries>>([['', [ENTRY]]]),
  };
  const asked: unknown[][] = [];
  // Channels other than the listing all get the same file record, which is enough for reading,
  // saving and creating here.
  const answer = (channel: string, path: string) =>
    channel === 'projectFiles:list'
      ? disk.folders.get(path)
      : { path: 'a.txt', content: 'one', revision: '1', size: 3, modifiedAt: 0 };
  const invoke = async (channel: string, ...args: string[]) => {
    asked.push([channel, ...args]);
    if (!disk.isThere) throw new Error(disk.failure);
    // A call for another machine is wrapped: the third argument names the inner channel and the
    // fourth holds its arguments, with the path first for a listing. A direct call has its path
    // after the project.
    const [, , there = '', own = []] = args;
    return channel === 'vantle:rootOperation' ? answer(there, own[0] ?? '') : answer(channel, args[1] ?? '');
  };
  const api = { invoke, on: () => () => undefined, send: () => undefined } as unknown as PageApi;
  const kept = new TextKeeper().nextPage();
  const notices = new Notices();
  const folders = new WorkFolders(api, notices, kept);
  return {
    asked,
    notices,
    disk,
    folders,
    kept,
    // Project and thread are the same throughout, so only the scope tells these folders apart.
    of: (scopeBucketId: string) => folders.of({ id: 't', projectId: 'p', scopeBucketId } as Thread),
  };
}

test('what was typed in a scope is named before it goes, and goes with that scope alone', async () => {
  const { folders, kept, of } = openFolders();
  for (const scope of ['default', 'pay', remoteScopeKey('attic', 't')]) {
    const { files } = of(scope);
    await files.show('a.txt');
    files.keep('a.txt', EditorState.create({ doc: `typed in ${scope}` }));
  }
  // The first prefix takes in one scope, the second the whole project. Paths are given without
  // their folder, so three places yield the same name three times.
  expect([unsavedPathsIn(kept, 'p pay '), unsavedPathsIn(kept, 'p')]).toEqual([['a.txt'], ['a.txt', 'a.txt', 'a.txt']]);
  // The kept texts and the folders in memory must both let go of `pay`, and of nothing else.
  kept.forgetOf('pay');
  expect([unsavedPathsIn(kept, 'p pay '), unsavedPathsIn(kept, 'p'), folders.unsaved()]).toEqual([
    [],
    ['a.txt', 'a.txt'],
    ['a.txt', 'a.txt'],
  ]);
});

test('threads in one folder of another machine share what is typed there, and it outlives the first of them', async () => {
  const { asked, folders, kept } = openFolders();
  const settings = { vantleId: 'attic', vantlePath: '/home/ada/shop' };
  const [first, second] = ['t1', 't2'].map((id) => ({ id, projectId: 'p', settings }) as Thread);
  const { files } = folders.of(first!);
  await files.show('a.txt');
  files.keep('a.txt', EditorState.create({ doc: 'typed' }));
  expect(folders.of(second!).files.unsaved()).toEqual(['a.txt']);
  // The folder is looked up for the first thread once more, so that it goes by `t1` at the moment
  // when `t1` is forgotten.
  folders.of(first!);
  kept.forgetOf('t1');
  const left = folders.of(second!).files;
  // This folder is built anew and has its text only from what was kept, which takes a moment to
  // load.
  await left.recovered;
  expect([left.unsaved(), unsavedPathsIn(kept, 'p')]).toEqual([['a.txt'], ['a.txt']]);
  await left.saveAll();
  // The save must be sent in the name of `t2`, as the first thread is gone.
  expect(asked.at(-1)!.slice(0, 4)).toEqual(['vantle:rootOperation', 'p', 't2', expect.any(String)]);
});

test('what an earlier version kept for a thread on another machine is found in its folder', async () => {
  const { folders, kept } = openFolders();
  const settings = { vantleId: 'attic', vantlePath: '/home/ada/shop' };
  const text = JSON.stringify({ text: 'typed', revision: '1', began: 'one' });
  // The old key names the machine and the thread, but not the path of the folder. It has to be
  // there before the folder is opened.
  kept.keep('unsaved-text/p vantle:attic/t /a.txt', () => text);
  const { files } = folders.of({ id: 't', projectId: 'p', settings } as Thread);
  await files.recovered;
  expect([files.unsaved(), files.all.get().get('a.txt')?.recovered]).toEqual([['a.txt'], 'typed']);
  await files.saveAll();
  // After saving, nothing may be left under the old key or the new one.
  expect(kept.keysFrom('')).toEqual([]);
});

test('a change that another machine has answered takes an older one’s doubt away, and no refusal', async () => {
  const { disk, notices, of } = openFolders();
  const { tree } = of(remoteScopeKey('attic', 't'));
  // A lost connection leaves open whether the file was created; the second failure is a plain
  // refusal.
  for (const failure of [CONNECTION_LOST, 'b.txt exists already.']) {
    Object.assign(disk, { isThere: false, failure });
    await tree.create('file', '', 'b.txt');
  }
  expect(notices.list.get().map(({ message }) => message)).toEqual([
    expect.stringContaining('may have done this all the same'),
    'b.txt exists already.',
  ]);
  disk.isThere = true;
  // An answer for `docs` says nothing about the top folder, so both notices stay. The next one is
  // for the top folder and removes the doubt, though the file has another name.
  await tree.create('file', 'docs', 'c.txt');
  expect(notices.list.get()).toHaveLength(2);
  await tree.create('file', '', 'c.txt');
  expect(notices.list.get().map(({ message }) => message)).toEqual(['b.txt exists already.']);
});

test('the files of another machine are there again once it is', async () => {
  const { disk, of } = openFolders();
  vi.stubGlobal('document', { hidden: false });
  const { tree } = of(remoteScopeKey('attic', 't'));
  const source = { name: 'src', path: 'src', kind: 'directory' };
  const inside = { name: 'b.txt', path: 'src/b.txt', kind: 'file' };
  disk.folders.set('', [source, ENTRY]).set('src', [inside]);
  const leave = tree.follow();
  await tree.toggle('src');
  disk.isThere = false;
  // Nobody loads the tree here: following it must notice the failure by itself, and later the
  // recovery.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(tree.failure.get()).not.toBeNull();
  disk.isThere = true;
  await vi.advanceTimersByTimeAsync(180_000);
  // `src` is still open after the failure, so its file stands between it and `a.txt`.
  expect([tree.failure.get(), tree.rows.get()]).toEqual([null, [source, inside, ENTRY]]);
  leave();
  // Leaving must end the repeated checks, or a timer would be left over.
  expect(vi.getTimerCount()).toBe(0);
});

test('what is copied from or to another machine goes by way of it', async () => {
  const { asked, of } = openFolders();
  const far = remoteScopeKey('attic', 't');
  for (const [from, to] of [
    ['pay', 'default'],
    ['pay', far],
    [far, 'pay'],
    [far, far],
  ] as const) {
    await of(to).tree.paste({ place: of(from).place, path: 'a.txt', mode: 'copy' }, 'src');
  }
  // The default scope is passed as undefined, so the first pair names only `pay`.
  const ends = (from?: string, to?: string) => ['p', 'a.txt', 'p', 'src', 'copy', from, to, undefined, undefined];
  const there = (...args: unknown[]) => ['vantle:rootOperation', 'p', 't', 'projectFiles:paste', args, 'attic'];
  // Pasting may cause other calls, which are left out. Only the pair without the other machine
  // goes directly; one far end is enough for the wrapped form.
  expect(asked.filter((call) => call.includes('projectFiles:paste'))).toEqual([
    ['projectFiles:paste', ...ends('pay')],
    there(...ends('pay', far)),
    there(...ends(far, 'pay')),
    there(...ends(far, far)),
  ]);
});

test('a folder that cannot be read does not pass for an empty one', async () => {
  const { disk, notices, of } = openFolders();
  const { tree } = of('default');
  disk.isThere = false;
  await tree.load();
  // The path in the message is taken from the error's own text.
  expect(tree.failure.get()).toBe('/home/ada/shop is not there.');
  disk.isThere = true;
  await tree.load();
  expect([tree.failure.get(), tree.rows.get()]).toEqual([null, [ENTRY]]);
  const closed = { name: 'src', path: 'src', kind: 'directory' } as const;
  disk.folders.set('', [closed]);
  await tree.load();
  disk.isThere = false;
  // A folder that fails to open stays closed and is reported in a notice, so it does not look open
  // and empty.
  await tree.toggle('src');
  expect([tree.isOpen(closed), notices.list.get()]).toMatchObject([
    false,
    [{ message: '/home/ada/shop is not there.' }],
  ]);
});

test('a tree passes for an empty one in no moment in which only a folder of it has been read', async () => {
  const { disk, of } = openFolders();
  const { tree } = of('default');
  // The top folder's listing is held back while `src` answers at once with nothing. Had that
  // answer been published alone, the first recorded rows would be an empty list.
  const top = Promise.withResolvers<Entries>();
  disk.folders.set('', top.promise).set('src', []);
  const shown: unknown[] = [];
  tree.rows.subscribe(() => shown.push(tree.rows.get()));
  const revealed = tree.reveal('src/a.txt');
  await vi.advanceTimersByTimeAsync(1);
  top.resolve([ENTRY]);
  await revealed;
  expect(shown[0]).toEqual([ENTRY]);
});
