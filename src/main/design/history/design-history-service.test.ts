/*
 * Runs the history service on real folders below a temporary directory, with a test database and
 * blobs on disk. A test writes pages, looks at the history so that the present state is recorded,
 * goes back or forth, and then compares both the answers and the files. Spies on the blob store
 * stand in for a full disk and for a save in the middle of a restore. Each test has its own
 * studio, which `using` takes down at the end.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { hash } from 'node:crypto';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setImmediate, setTimeout } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { testDatabase } from '../../database/test-database.ts';
import { DesignHistoryBlobStore } from './design-history-blob-store.ts';
import { DesignHistoryService, type DesignHistoryTarget } from './design-history-service.ts';

async function start() {
  const home = mkdtempSync(join(tmpdir(), 'history-'));
  // The blob store finds its directory without being given one, while the service gets the config
  // root as an argument. Both have to point to the same place.
  vi.stubEnv('RERORUV_CONFIG_ROOT', join(home, 'config'));
  const database = await testDatabase();
  database.run(
    `INSERT INTO projects (id, name, path, source, provider_id, workflow_id, thread_limit, created_at, updated_at)
     VALUES ('shop', 'Shop', ?, 'local', '', '', 70, 1, 1)`,
    join(home, 'shop'),
  );
  const history = new DesignHistoryService(database, join(home, 'config'));
  // With gitMode off the service keeps the timeline itself and does not run git. The folder on
  // disk is not made here, so tests with a second folder create it themselves.
  const targetOf = (directory: string): DesignHistoryTarget => ({
    projectId: 'shop',
    projectPath: join(home, 'shop'),
    folder: directory,
    directory,
    absolute: join(home, 'shop', directory),
    gitMode: false,
  });
  const target = targetOf('.tdl/designs/home');
  mkdirSync(target.absolute, { recursive: true });
  return {
    home,
    database,
    history,
    target,
    targetOf,
    write: (page: string, text: string) => writeFileSync(join(target.absolute, page), text),
    read: (page: string) => readFileSync(join(target.absolute, page), 'utf8'),
    // Looking is what records: the state on disk becomes a revision unless the history already
    // accounts for it.
    look: () => history.state(target, 'user'),
    // Runs when the test's scope ends, also after a failed expectation, so that neither the folder
    // nor the stubbed variable reaches the next test.
    [Symbol.dispose]() {
      void database.close();
      rmSync(home, { recursive: true });
      vi.unstubAllEnvs();
    },
  };
}

test('a folder goes back and forth byte for byte, and an edit after going back is the last step of all', async () => {
  using studio = await start();
  const { history, target, write, read, look } = studio;
  write('index.html', 'one');
  await look();
  // The second look finds the digest of the first and adds nothing.
  expect((await look()).revisions).toHaveLength(1);
  // The NUL character shows that contents are kept as bytes.
  write('index.html', 'two \u0000 bytes');
  write('about.html', 'about');
  const [first, second] = (await look()).revisions;

  const undone = await history.restore(target, first?.id ?? '');
  expect(undone).toMatchObject({ cursorIndex: 0, canUndo: false, canRedo: true });
  // about.html is not in the first revision, so going back has to remove it, and going forth
  // brings it back.
  expect([read('index.html'), existsSync(join(target.absolute, 'about.html'))]).toEqual(['one', false]);
  await history.restore(target, second?.id ?? '');
  expect([read('index.html'), read('about.html')]).toEqual(['two \u0000 bytes', 'about']);

  await history.restore(target, first?.id ?? '');
  write('index.html', 'three');
  // As a killed restore leaves it.
  const leftOver = join(target.absolute, '.index.html.99999999.00000000-0000-0000-0000-000000000000.tmp');
  // The half-written file has to be cleared away before the snapshot, or it would be recorded as a
  // change.
  writeFileSync(leftOver, 'tw');
  const { revisions, cursorIndex } = await look();
  // The cursor was on revision 1 while 2 was the latest. The edit therefore adds two: 3 repeats
  // 'one' and 4 holds 'three', which puts the cursor on index 3 of four.
  expect([revisions.length, cursorIndex, existsSync(leftOver)]).toEqual([4, 3, false]);
  const texts: string[] = [];
  // Every state visited is known already, so walking the timeline moves the cursor and adds no
  // steps.
  for (const { id } of revisions) {
    await history.restore(target, id);
    texts.push(read('index.html'));
  }
  expect(texts).toEqual(['one', 'two \u0000 bytes', 'one', 'three']);

  // The folder still equals the last revision, so that one is labelled, with runs of white space
  // made single spaces.
  const named = await history.checkpoint(target, 'index.html', ' Hero\n title ');
  expect(named.revisions.at(-1)).toMatchObject({ label: 'Hero title', checkpointEntry: 'index.html' });
  // Labelling the same state again keeps the name it has.
  const again = await history.checkpoint(target, 'index.html', 'Other');
  expect(again.revisions.at(-1)?.label).toBe('Hero title');
  // The first is refused because a style sheet is no page, the second because the page is not
  // among the captured files.
  await expect(history.checkpoint(target, 'style.css', 'x')).rejects.toThrow('Checkpoint requires a screen');
  await expect(history.checkpoint(target, 'gone.html', 'x')).rejects.toThrow('Checkpoint screen is missing');
});

test('nothing goes back while its present state can not be kept', async () => {
  using studio = await start();
  const { history, target, write, read, look } = studio;
  write('index.html', 'one');
  const [first] = (await look()).revisions;
  write('index.html', 'two');
  // When contents can't be stored, the present state would be lost by going back. The refusal has
  // to come before the disk is touched, so the page still reads 'two'.
  const full = vi.spyOn(DesignHistoryBlobStore.prototype, 'put').mockRejectedValue(new Error('No space'));
  await expect(history.restore(target, first?.id ?? '')).rejects.toThrow('Nothing was restored');
  full.mockRestore();
  expect(read('index.html')).toBe('two');
});

test('one page goes back alone, and the folder finds its place again', async () => {
  using studio = await start();
  const { history, target, write, read, look } = studio;
  // Three revisions: a1 with b1, a2 with b1, a2 with b2.
  for (const [a, b] of [
    ['a1', 'b1'],
    ['a2', 'b1'],
    ['a2', 'b2'],
  ] as const) {
    write('a.html', a);
    write('b.html', b);
    await look();
  }
  const [first, second, third] = (await look()).revisions;
  const back = await history.restoreFile(target, first?.id ?? '', 'a.html');
  expect([read('a.html'), read('b.html')]).toEqual(['a1', 'b2']);
  // a1 with b2 was never recorded. As each page is in a known state, this counts as a mixture: it
  // adds no revision, and the cursor stays on the third.
  expect(back.history).toMatchObject({ modified: true, cursorId: third?.id });
  // The page has only two steps of its own, a1 and a2, for the third revision left it unchanged.
  expect(back.page).toMatchObject({ cursorIndex: 0, canUndo: false, canRedo: true });
  expect((await look()).revisions).toHaveLength(3);
  const forth = await history.restoreFile(target, second?.id ?? '', 'a.html');
  // Taking a2 from the second revision gives a2 with b2, which is the third again, so the folder
  // no longer counts as modified.
  expect(forth.history).toMatchObject({ modified: false, cursorId: third?.id });

  write('c.html', 'new');
  const page = await history.pageState(target, 'c.html');
  // The earlier revisions, which lack c.html, form one step in which it is absent. Going back to
  // that step deletes the page.
  expect(page.revisions.map(({ present }) => present)).toEqual([false, true]);
  await history.restoreFile(target, page.revisions[0]?.revisionId ?? '', 'c.html');
  expect(existsSync(join(target.absolute, 'c.html'))).toBe(false);
});

test('a mixture of known states is a step of its own before the folder goes back, or an agent changes it', async () => {
  using studio = await start();
  const { history, target, write, read, look } = studio;
  const save = (page: string, sheet: string) => {
    write('index.html', page);
    write('style.css', sheet);
    return look();
  };
  await save('one', 'red');
  const [first] = (await save('two', 'blue')).revisions;
  // 'two' and 'red' are each known, but not together, so looking reports a change without
  // recording one.
  expect(await save('two', 'red')).toMatchObject({ modified: true, revisions: { length: 2 } });
  await history.restore(target, first?.id ?? '');
  // Going back replaced the mixture, so the restore recorded it first, as the third revision.
  const [, , mixed] = (await look()).revisions;
  await history.restore(target, mixed?.id ?? '');
  expect([read('index.html'), read('style.css')]).toEqual(['two', 'red']);

  await save('one', 'blue');
  // The mixture of 'one' and 'blue' is recorded here as the user's, before the agent's change.
  // Otherwise there would be no step to which that change could be taken back.
  await history.beginTurn(target.projectId, 'thread', target);
  write('index.html', 'three');
  await history.endTurn('thread');
  write('index.html', 'four');
  const { revisions } = await look();
  // The mixture, then what the turn left, then the edit after the turn.
  expect(revisions.slice(-3).map(({ cause }) => cause)).toEqual(['user', 'agent', 'user']);
  await history.restore(target, revisions.at(-3)?.id ?? '');
  expect([read('index.html'), read('style.css')]).toEqual(['one', 'blue']);
});

test('what an agent saves while the folder goes back stays, and what the disk has lost never takes the place of a page', async () => {
  using studio = await start();
  const { home, history, target, write, read, look } = studio;
  write('about.html', 'one');
  write('index.html', 'one');
  const [first] = (await look()).revisions;
  write('about.html', 'two');
  write('index.html', 'two');
  await look();
  // Only the first read of a blob is replaced. It saves about.html while the restore is under way
  // and then calls the method again, which by now is the real one.
  const readBlob = vi.spyOn(DesignHistoryBlobStore.prototype, 'get').mockImplementationOnce(async function (
    this: DesignHistoryBlobStore,
    hash,
  ) {
    await setTimeout(10);
    write('about.html', 'three');
    return this.get(hash);
  });
  await expect(history.restore(target, first?.id ?? '')).rejects.toThrow('about.html was saved in this very moment');
  readBlob.mockRestore();
  // The page saved meanwhile stays, while the other one has gone back: the restore finishes the
  // rest before it reports.
  expect([read('about.html'), read('index.html')]).toEqual(['three', 'one']);

  const blobs = join(home, 'config/projects/shop/design-history');
  // Three other bytes under the hash of 'two'. The length is the same, so only comparing the hash
  // can tell that the content is lost.
  for (const path of readdirSync(blobs, { recursive: true, encoding: 'utf8' }))
    if (basename(path) === hash('sha256', 'two')) writeFileSync(join(blobs, path), '\0\0\0');
  const second = (await look()).revisions.find(({ sequence }) => sequence === 2);
  await expect(history.restore(target, second?.id ?? '')).rejects.toThrow('unavailable');
  // The contents can't be read, so both pages stay as they were.
  expect([read('about.html'), read('index.html')]).toEqual(['three', 'one']);
});

test('who writes a page in the moment it goes back takes the next step from there', async () => {
  using studio = await start();
  const { history, target, write, read, look } = studio;
  for (const text of ['one', 'two']) {
    write('a.html', text);
    await look();
  }
  const [first] = (await look()).revisions;
  const back = history.restoreFile(target, first?.id ?? '', 'a.html');
  // The restore is not awaited yet. As soon as the page on disk has gone back, the next line
  // writes over it while restoreFile may still be at work.
  while (read('a.html') !== 'one') await setImmediate();
  write('a.html', 'three');
  await back;
  const { revisions, cursorIndex } = await history.pageState(target, 'a.html');
  // The page's steps are now one, two, one, three. The step before 'three' has to be 'one', from
  // which the writer set out, not 'two'.
  await history.restoreFile(target, revisions[cursorIndex - 1]?.revisionId ?? '', 'a.html');
  expect(read('a.html')).toBe('one');
});

test('a folder that comes back names the footage that was too large to be kept', async () => {
  using studio = await start();
  const { history, target, write, look } = studio;
  write('index.html', 'one');
  // One byte more than 16 MiB, which is too large to be kept. The revision only notes the file's
  // name.
  writeFileSync(join(target.absolute, 'film.mp4'), new Uint8Array(16 * 1024 * 1024 + 1));
  const { cursorId } = await look();
  // The film is still there and too large on both sides, so nothing is reported as missing.
  expect((await history.restore(target, cursorId ?? '')).missingFiles).toBeUndefined();
  rmSync(target.absolute, { recursive: true });
  // The folder is made anew from the revision, which has no content for the film and therefore
  // names it.
  expect((await history.restore(target, cursorId ?? '')).missingFiles).toEqual(['film.mp4']);

  // Makes a file too large without writing its bytes: the added length reads as zeros.
  const grow = (name: string) => truncateSync(join(target.absolute, name), 16 * 1024 * 1024 + 1);
  write('hero.png', 'small');
  const whole = (await look()).revisions.at(-1)?.id ?? '';
  grow('hero.png');
  grow('index.html');
  // Both files are kept in the revision, but their present contents can't be. They are left alone
  // and named, and restoring such a page by itself fails.
  expect((await history.restore(target, whole)).missingFiles).toEqual(['hero.png', 'index.html']);
  await expect(history.restoreFile(target, whole, 'index.html')).rejects.toThrow('could not be restored');
});

test('a folder with more footage than is kept still has a history of its pages', async () => {
  using studio = await start();
  const { history, target, write, read, look } = studio;
  // Each clip is below the limit for one file; together the 20 come to 300 MiB.
  const clips = Array.from({ length: 20 }, (_, index) => join(target.absolute, `clip-${index}.mp4`));
  write('index.html', 'one');
  for (const clip of clips) {
    writeFileSync(clip, '');
    truncateSync(clip, 15 * 1024 * 1024);
  }
  const [first] = (await look()).revisions;
  write('index.html', 'two');
  expect((await look()).revisions).toHaveLength(2);
  await history.restore(target, first?.id ?? '');
  // The clips are left out of the history, so going back must not remove them either.
  expect([read('index.html'), clips.every(existsSync)]).toEqual(['one', true]);
});

test('the state that an agent left outlasts any number of small edits by hand', async () => {
  using studio = await start();
  const { history, target, write, look } = studio;
  write('index.html', "the agent's");
  const [first] = (await history.state(target, 'agent')).revisions;
  // Together with the agent's state this makes 211 revisions, of which 200 stay, the agent's still
  // first.
  for (let edit = 0; edit < 210; edit += 1) {
    write('index.html', `edit ${edit}`);
    await look();
  }
  const { revisions } = await look();
  expect([revisions.length, revisions[0]?.id]).toEqual([200, first?.id]);
  // Only among the older half: the last edits can always be taken back one by one.
  expect(revisions.slice(100).map(({ sequence }) => sequence)).toEqual(
    Array.from({ length: 100 }, (_, index) => 112 + index),
  );
});

test('history follows a moved folder, also onto the name of one that vanished, and outlives one that is away', async () => {
  using studio = await start();
  const { home, history, target, targetOf, write, look } = studio;
  write('index.html', 'one');
  await look();
  // Gives the destination a history of its own and then removes the folder, so that the move meets
  // leftovers under that name.
  const other = targetOf('.tdl/designs/landing');
  mkdirSync(other.absolute);
  writeFileSync(join(other.absolute, 'index.html'), 'old');
  await history.state(other, 'user');
  rmSync(other.absolute, { recursive: true });

  const move = async () => renameSync(target.absolute, other.absolute);
  const undo = async () => renameSync(other.absolute, target.absolute);
  await history.relocateFolder(target, other.folder, move, undo);
  writeFileSync(join(other.absolute, 'index.html'), 'two');
  const moved = await history.state(other, 'user');
  // 'one' came along with the move and 'two' is new. What was recorded under this name before is
  // gone.
  expect(moved.revisions).toHaveLength(2);
  await history.restore(other, moved.revisions[0]?.id ?? '');
  expect(readFileSync(join(other.absolute, 'index.html'), 'utf8')).toBe('one');

  // The whole project is out of reach here, which says nothing about its folders, so the history
  // has to stay.
  renameSync(join(home, 'shop'), join(home, 'away'));
  await history.reconcile();
  expect((await history.state(other, 'user')).revisions).toHaveLength(2);
  renameSync(join(home, 'away'), join(home, 'shop'));
  rmSync(other.absolute, { recursive: true });
  // Now the project is there and only the folder is missing. Its absence is noted, but the history
  // stays and can bring the folder back.
  await history.reconcile();
  const lost = await history.state(other, 'user');
  expect(lost.revisions).toHaveLength(2);
  await history.restore(other, lost.revisions[1]?.id ?? '');
  expect(readFileSync(join(other.absolute, 'index.html'), 'utf8')).toBe('two');

  rmSync(other.absolute, { recursive: true });
  const DAY = 86_400_000;
  await history.reconcile(Date.now());
  // The time is passed in, which tests both sides of the thirty days: 29 keep the history, 31 drop
  // it.
  await history.reconcile(Date.now() + 29 * DAY);
  expect((await history.state(other, 'user')).revisions).toHaveLength(2);
  await history.reconcile(Date.now() + 31 * DAY);
  expect((await history.state(other, 'user')).revisions).toHaveLength(0);

  mkdirSync(other.absolute);
  writeFileSync(join(other.absolute, 'index.html'), 'three');
  await history.state(other, 'user');
  rmSync(other.absolute, { recursive: true });
  await history.reconcile();
  const away = () => studio.database.metaFlag('design-histories-away');
  expect(away()).toContain(other.projectId);
  history.forgetProject(other.projectId);
  // Forgetting a project has to clear the stored notes of its absent folders too, not only its
  // revisions.
  expect(away()).toBe('{}');
});
