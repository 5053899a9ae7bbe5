/*
 * Drives `EditedFiles` against disks made of plain variables and maps, and checks what becomes of
 * typed words when their file changes, moves, vanishes or is out of reach. A fake `invoke` plays
 * the host, `keep` plays the typing, and a direct change of the disk plays another program. The
 * file disks use the content itself as the revision, so a save that names an older text can be
 * refused. A second `EditedFiles` over the same `TextKeeper` plays the next start of the app,
 * which must find what the first one left unsaved.
 */
import { EditorState } from '@codemirror/state';
import { afterEach, expect, test, vi } from 'vitest';
import { TextKeeper } from '../../../test/support/text-keeper.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { CONNECTION_LOST } from '../../lib/vantles/lost-answer.ts';
import { memoryDisk } from '../memory/memory-disk.ts';
import { EditedFiles } from './edited-files.ts';
import { openedDisk, treeDisk } from './file-disk.ts';
import { joinTexts } from './joined-texts.ts';
import { Notices } from '../state/notices.ts';
import { parentOf } from './path-names.ts';
import { UnsavedTexts } from './unsaved-texts.ts';

afterEach(() => vi.unstubAllGlobals());

/**
 * Takes a listener and drops it: no event comes from this host, so a test has to call `refresh`,
 * `follow` or `save` before a change on the disk is seen.
 */
const on = () => () => {};

/** One file on a slow disk. */
function openFile() {
  // Here undefined is a file that is gone and '' one that is empty. Both occur, so the checks
  // below compare with undefined and don't ask whether there is text.
  let disk: string | undefined = 'one';
  let isReached = true;
  const asked: string[] = [];
  const read = () =>
    disk === undefined ? null : { path: 'a.txt', content: disk, revision: disk, size: disk.length, modifiedAt: 0 };
  const channels: Record<string, (...args: string[]) => unknown> = {
    'projectFiles:read': read,
    'projectFiles:list': () => [],
    'projectFiles:getInfo': () => {
      // A missing file throws here, while `read` answers null for it: the two channels tell the
      // same thing in different ways.
      if (disk === undefined) throw new Error('Project path does not exist: a.txt');
      // The length serves as the time: 'one' gives 3 and 'one two' gives 7. Two texts of the same
      // length look unchanged to whoever asks for the time alone.
      return { modifiedAt: disk.length };
    },
    'projectFiles:save': (_project, _path, content, revision) => {
      // A save passes only if it names the very text that is on the disk. After `put('theirs')`,
      // one with the revision 'one' throws.
      if (revision !== disk) throw new Error('This file changed on disk.');
      disk = content;
      return read();
    },
    'projectFiles:createFile': () => {
      // Makes an empty file, and only where there is none. The words need a save after it, with
      // the revision ''.
      if (disk !== undefined) throw new Error('It already exists');
      disk = '';
      return {};
    },
  };
  const invoke = async (channel: string, ...args: string[]) => {
    // The disk is touched one turn of the timer after the call, so a test can type, save again or
    // change the file while a call is under way.
    await new Promise((resolve) => setTimeout(resolve));
    // Noted before the check below, so questions that fail for want of the machine are counted as
    // well.
    asked.push(channel);
    if (!isReached) throw new Error('The Vantle did not respond.');
    return channels[channel]?.(...args);
  };
  const notices = new Notices();
  const api = { invoke, on } as unknown as PageApi;
  const keeper = new TextKeeper();
  // Each start takes a new page of the same keeper under the same name, 'p', and so finds the
  // texts that an earlier start left there.
  const start = () =>
    new EditedFiles(treeDisk(api, { projectId: 'p' }), notices, new UnsavedTexts(keeper.nextPage(), 'p'));
  const files = start();
  // Hands over a whole new editor state: the argument is the full text, not what was added to it.
  const write = (text: string) => files.keep('a.txt', EditorState.create({ doc: text }));
  return {
    files,
    keeper,
    start,
    notices,
    write,
    state: () => files.all.get().get('a.txt'),
    read: () => disk,
    // Called without a text, it deletes the file.
    put: (text?: string) => {
      disk = text;
    },
    asked,
    reach: (now: boolean) => {
      isReached = now;
    },
  };
}

test('what is written while a file is being saved stays, and is saved by the next save', async () => {
  const { files, notices, write, state, read } = openFile();
  await files.show('a.txt');
  write('one two');
  // Not awaited, so that the next words are typed while this save is still under way. The second
  // save and the look at the disk are started in the same way.
  const first = files.save('a.txt', 'one two');
  write('one two three');
  const second = files.save('a.txt', 'one two three');
  write('one two three four');
  const look = files.refresh('a.txt');
  expect([await first, await second, await look]).toEqual([true, true, undefined]);
  // Still dirty, because ' four' was typed after the second save had been asked for. The two saves
  // themselves must not be taken for the writing of others, so `theirs` stays undefined.
  expect(state()).toMatchObject({ dirty: true, saved: { content: 'one two three' } });
  expect([state()?.editor?.sliceDoc(), state()?.theirs, read(), notices.list.get()]).toEqual([
    'one two three four',
    undefined,
    'one two three',
    [],
  ]);
  await files.save('a.txt', 'one two three four');
  expect(state()?.dirty).toBe(false);
});

test('whoever saves twice keeps what a program wrote meanwhile', async () => {
  const { files, write, state, read, put } = openFile();
  put('n\n1\n2\n');
  await files.show('a.txt');
  write('N\n1\n2\n');
  put('n\n1\n2\n3\n');
  const text = 'N\n1\n2\n';
  // Both saves carry a text without the 3. The first joins it: 'n' became 'N' in the editor, and
  // '3' was added on the disk. The second comes with the same old text, and must not take the
  // missing 3 for a line that the user deleted.
  expect(await Promise.all([files.save('a.txt', text), files.save('a.txt', text)])).toEqual([true, true]);
  expect([read(), state()?.editor?.sliceDoc(), state()?.dirty]).toEqual(['N\n1\n2\n3\n', read(), false]);
});

test('a save that a program forestalls again and again says so, and loses nothing', async () => {
  const { files, notices, write, state, read, put } = openFile();
  put('n\n0\n');
  await files.show('a.txt');
  write('N\n0\n');
  // Adds a line at each tick, about as fast as the fake disk answers, so that a revision just read
  // is old again when the save arrives with it.
  const program = setInterval(() => put(`${read()}0\n`));
  expect(await files.save('a.txt', 'N\n0\n')).toBe(false);
  clearInterval(program);
  expect(notices.list.get()).toMatchObject([{ message: expect.stringContaining('writes to it all the time') }]);
  expect(await files.save('a.txt', state()?.editor?.sliceDoc() ?? '')).toBe(true);
  // Only the first four characters are compared, 'N\n0\n': how many lines the program has added
  // depends on the timer.
  expect([read()?.slice(0, 4), notices.list.get()]).toEqual(['N\n0\n', []]);
});

test('a text outlives its file, and is never written over another one', async () => {
  const { files, notices, write, state, read, put } = openFile();
  await files.show('a.txt');
  write('mine');
  put('theirs');
  expect(await files.save('a.txt', 'mine')).toBe(false);
  // The same save once more is no consent: as long as no version is named as third argument, the
  // text on the disk stays.
  expect(await files.save('a.txt', 'mine')).toBe(false);
  expect([read(), state()?.theirs?.content, state()?.dirty]).toEqual(['theirs', 'theirs', true]);

  // Typing the very text that is on the disk settles the matter: nothing is left to choose or to
  // save.
  write('theirs');
  expect([state()?.theirs, state()?.dirty]).toEqual([undefined, false]);
  write('mine');
  put('theirs, too');
  expect(await files.save('a.txt', 'mine')).toBe(false);

  // Only what was seen is replaced, not what was written since.
  const seen = state()?.theirs;
  put('newer');
  await files.refresh('a.txt');
  // The version named here is 'theirs, too', but the disk holds 'newer' by now, so the save is
  // refused and the newer text is offered.
  expect(await files.save('a.txt', 'mine', seen)).toBe(false);
  expect([read(), state()?.theirs?.content]).toEqual(['newer', 'newer']);
  const choice = state()?.theirs;
  // One choice handed in twice, as with a double click. After the first save the disk holds 'mine'
  // and no longer the version that was chosen; the second must still answer true and raise no new
  // choice.
  const twice = [files.save('a.txt', 'mine', choice), files.save('a.txt', 'mine', choice)];
  expect(await Promise.all(twice)).toEqual([true, true]);
  expect([read(), state()?.theirs, state()?.dirty]).toEqual(['mine', undefined, false]);

  put();
  // With the file gone there is nobody's text to protect: the save makes it again, and a notice of
  // the kind 'info' tells that it had been moved or deleted.
  expect(await files.save('a.txt', 'mine')).toBe(true);
  expect([read(), state()?.dirty]).toEqual(['mine', false]);
  expect(notices.list.get()).toMatchObject([{ kind: 'info', message: expect.stringContaining('moved or deleted') }]);
});

test('what others write in other passages joins the text; of a passage that both wrote, one version is chosen', async () => {
  const { files, write, state, read, put } = openFile();
  const text = (...paragraphs: string[]) => paragraphs.join('\n\n');
  put(text('# Salt', 'One.', 'Two.', 'Three.'));
  await files.show('a.txt');
  write(text('# Salt', 'One.', 'Two, I say.', 'Three.', 'Four.'));
  // Many programs end the last line.
  put(`${text('# Sea', 'One!', 'Two.', 'Three.')}\n`);
  expect(await files.save('a.txt', state()?.editor?.sliceDoc() ?? '')).toBe(true);
  expect(read()).toBe(`${text('# Sea', 'One!', 'Two, I say.', 'Three.', 'Four.')}\n`);
  expect([state()?.editor?.sliceDoc(), state()?.dirty]).toEqual([read(), false]);

  write(text('# Sea', 'One!', 'Two, I sing.', 'Three.', 'Four.', 'Five.'));
  const theirs = text('# The sea', 'One!', 'Two, they say.', 'Three.', 'Four.');
  put(theirs);
  await files.refresh('a.txt');
  // The new heading has joined at once. The second paragraph was changed on both sides, so the
  // editor keeps its own and the other version waits in `theirs`.
  expect(state()?.editor?.sliceDoc()).toBe(text('# The sea', 'One!', 'Two, I sing.', 'Three.', 'Four.', 'Five.'));
  expect([read(), state()?.theirs?.content, state()?.dirty]).toEqual([theirs, theirs, true]);
  // Only the passage that both wrote takes the disk's version. 'Five.' stays, which is why the
  // text is still dirty afterwards.
  files.takeTheirs('a.txt');
  const chosen = text('# The sea', 'One!', 'Two, they say.', 'Three.', 'Four.', 'Five.');
  expect([state()?.editor?.sliceDoc(), state()?.theirs, state()?.dirty]).toEqual([chosen, undefined, true]);
  expect([await files.save('a.txt', chosen), read()]).toEqual([true, chosen]);

  // Emptied, half written or cut short, a file takes nothing of the text with it.
  for (const broken of ['', '# The sea\n\nOn', text('# The sea', 'One!', 'Two, th', '[The rest stays.]')]) {
    put(broken);
    write(`${chosen}\n\nSix.`);
    // If missing paragraphs counted as deleted, '# The sea\n\nOn' would take everything from 'Two'
    // to 'Five.' out of the editor. So the save answers false, and both the broken file and the
    // full text stay as they are.
    expect([await files.save('a.txt', `${chosen}\n\nSix.`), read()]).toEqual([false, broken]);
    expect(state()?.editor?.sliceDoc()).toBe(`${chosen}\n\nSix.`);
  }
});

test.each([
  ['He came. It rained.', 'He came. It poured.', 'He came late. It rained. Th', 'He came late. It poured. Th'],
  ['He came. She went.', 'He came. She went. All slept.', 'He came. She ran.', 'He came. She ran. All slept.'],
  ['雨が降った。彼は来た。', '雨が降った。彼女は来た。', '雪が降った。彼は来た。', '雪が降った。彼女は来た。'],
  ['He came. She went.', 'He came. She ran.', 'He came. She went home.', undefined],
  ['return a ? b : c;', 'return a ? c : b;', 'return !a ? b : c;', undefined],
])('of one line, sentences join that only one has changed: %s', (base, theirs, mine, joined) => {
  // The table has theirs before mine, the function takes mine before theirs. In the first row
  // 'poured' comes from theirs, 'late' and the unfinished 'Th' from mine. Where the table says
  // undefined, both changed the same sentence: the text is then mine, and `isWhole` is false.
  expect(joinTexts(base, mine, theirs)).toMatchObject({ text: joined ?? mine, isWhole: joined !== undefined });
});

test('what an agent writes joins a text that is being written, and a passage that both write waits for its save', async () => {
  const { files, write, state, read, put } = openFile();
  const text = (...paragraphs: string[]) => ['# Salt', ...paragraphs, 'Three.', 'Four.'].join('\n\n');
  put(text('One.', 'Two.'));
  await files.show('a.txt');
  // The last word is half typed, as when an agent writes while the user does.
  write(text('One.', 'Two, I s'));
  const theirs = text('One, they say.', 'Two, they say.');
  const joined = text('One, they say.', 'Two, I s');
  for (const now of [text('One, they say.', 'Two.'), theirs, '', undefined, theirs]) {
    put(now);
    await files.follow('a.txt');
    expect([state()?.editor?.sliceDoc(), state()?.theirs, state()?.dirty]).toEqual([joined, undefined, true]);
  }
  // Only now is the choice raised: `follow` left `theirs` undefined although both had written the
  // second paragraph.
  expect([await files.save('a.txt', joined), read()]).toEqual([false, theirs]);
  expect(state()?.theirs?.offered).toBe(theirs);

  // What is written at the end may not be a whole line yet.
  const list = openFile();
  list.put('- One\n');
  await list.files.show('a.txt');
  list.write('- One\n- Mine\n- ');
  list.put('- One\n- Theirs\n');
  // Both added lines after '- One', and the user's last one is only '- ' so far. With '- Theirs'
  // put behind it, the two would run into one line, so the save is refused and each side keeps its
  // text.
  expect(await list.files.save('a.txt', '- One\n- Mine\n- ')).toBe(false);
  expect([list.state()?.theirs?.offered, list.state()?.editor?.sliceDoc()]).toEqual([list.read(), '- One\n- Mine\n- ']);
});

test('a program that changes how lines end has changed nothing else', async () => {
  const { files, state, read, put } = openFile();
  put('One.\r\n\r\nTwo.\r\n\r\nThree.');
  await files.show('a.txt');
  const doc = 'One, I say.\r\n\r\nTwo.\r\n\r\nThree.';
  // With this separator `sliceDoc` gives the text with \r\n. By default it would give \n, and
  // there would be no difference in line ends left to test.
  files.keep('a.txt', EditorState.create({ doc, extensions: EditorState.lineSeparator.of('\r\n') }));
  put('One.\n\nTwo.\n\nThree!');
  expect(await files.save('a.txt', doc)).toBe(true);
  // The line ends are the disk's, 'I say' is the user's and 'Three!' the program's. Compared with
  // their line ends, all lines would count as changed by the program, and the first one would be
  // in dispute.
  expect([read(), state()?.theirs, state()?.dirty]).toEqual(['One, I say.\n\nTwo.\n\nThree!', undefined, false]);

  put('One.\r\nTwo.\r\n');
  await files.refresh('a.txt');
  const longer = 'One.\r\nTwo.\r\nThree.\r\n';
  files.keep('a.txt', EditorState.create({ doc: longer, extensions: EditorState.lineSeparator.of('\r\n') }));
  put('One.\r\nTwo.');
  // The user added 'Three.' and the program took the last line end away. Both changes hold: the
  // new line is there, and nothing ends it.
  expect([await files.save('a.txt', longer), read()]).toEqual([true, 'One.\r\nTwo.\r\nThree.']);
});

test('words in an opened file are saved once its disk is in again', async () => {
  const path = '/media/stick/a.txt';
  // `isIn` tells whether the stick is plugged in, `isOpened` whether the app may read the path.
  // Reading and writing need both.
  const stick = { isIn: true, isOpened: true, text: 'one' };
  const read = () => stick.isIn && stick.isOpened && { path, content: stick.text, revision: stick.text };
  const invoke = async (channel: string, _path: string, text = '') => {
    // Leave to read comes only from this call, and only while the stick is in.
    if (channel === 'openWith:openPaths') stick.isOpened = stick.isIn;
    if (channel === 'file:writeText') {
      if (!read()) throw new Error('Path is outside the approved project or user-selected scopes');
      stick.text = text;
    }
    return read() || null;
  };
  const keeper = new TextKeeper();
  const start = () =>
    new EditedFiles(
      openedDisk({ invoke, on } as unknown as PageApi),
      new Notices(),
      new UnsavedTexts(keeper.nextPage(), 'opened'),
    );
  const before = start();
  await before.show(path);
  before.keep(path, EditorState.create({ doc: 'one two' }));

  // The app starts anew without the stick and without leave to read from it. The words can then
  // come only from the keeper.
  Object.assign(stick, { isIn: false, isOpened: false });
  const files = start();
  await files.recovered;
  expect([files.unsaved(), await files.save(path, 'one two')]).toEqual([[path], false]);
  stick.isIn = true;
  // Plugging in sets `isIn` alone. That the save succeeds shows that it has had the path opened
  // again by itself.
  expect([await files.save(path, 'one two'), stick.text, files.unsaved()]).toEqual([true, 'one two', []]);
});

/**
 * Three paragraphs that all carry the name, then the further ones. `chapter('old', 'New.')` gives
 * '# old', 'old began.', 'old went on.' and 'New.', so chapters of different names share no
 * paragraph of their own.
 */
const chapter = (name: string, ...more: string[]) =>
  [`# ${name}`, `${name} began.`, `${name} went on.`, ...more].join('\n\n');

/** Files that lie together, each last changed at the time that is told. */
function openFolder(disk: Map<string, string>, times: Record<string, number> = {}) {
  // Called at each listing of a folder, by which the tests see whether anybody looked for a file
  // that moved. It can also be made to act in the middle of such a look.
  const looked = vi.fn<() => void>();
  const read = (path: string) => {
    const content = disk.get(path);
    return content === undefined ? null : { path, content, revision: content, size: 0, modifiedAt: times[path] ?? 0 };
  };
  const invoke = async (channel: string, _project: string, path: string, text: string, revision: string) => {
    const entries = Array.from(disk.keys(), (each) => ({ path: each, kind: 'file' }));
    if (channel === 'projectFiles:search') return entries.filter((entry) => entry.path.includes(path));
    if (channel === 'projectFiles:list') {
      looked();
      const found = entries.filter((entry) => parentOf(entry.path) === path);
      // Folders exist here only through the files in them, so one without files is answered like
      // one that is missing.
      if (found.length === 0) throw new Error(`Project path does not exist: ${path}`);
      return found;
    }
    // This channel is called with a folder and a name, so `text` is the name here. The folder is
    // not used: a new file lands at the top.
    if (channel === 'projectFiles:createFile') disk.set(text, '');
    if (channel === 'projectFiles:save') {
      if (disk.get(path) !== revision) throw new Error('This file changed on disk.');
      disk.set(path, text);
    }
    return read(channel === 'projectFiles:createFile' ? text : path);
  };
  const api = { invoke, on } as unknown as PageApi;
  const keeper = new TextKeeper();
  const start = () =>
    new EditedFiles(treeDisk(api, { projectId: 'p' }), new Notices(), new UnsavedTexts(keeper.nextPage(), 'p'));
  const files = start();
  const write = async (path: string, doc: string) => {
    // Shown first, so that the typed text has a version of the file to be compared with.
    await files.show(path);
    files.keep(path, EditorState.create({ doc }));
  };
  return { files, start, write, looked };
}

test('words that are typed into a copy stay in it when an agent writes it anew', async () => {
  const disk = new Map(['de.md', 'en.md'].map((path) => [path, chapter('old')]));
  const { files, start, write, looked } = openFolder(disk, { 'de.md': 2, 'en.md': 1 });
  await write('de.md', chapter('old'));
  for (const path of disk.keys()) disk.set(path, chapter('en'));
  await files.refresh('de.md');
  // Where nothing was typed, nobody looks through the folder.
  expect(looked).not.toHaveBeenCalled();
  await write('de.md', chapter('en', 'New.'));
  // Now en.md holds the very text that 'New.' was typed into, and de.md holds another. That looks
  // as if the file had moved to en.md, but en.md was a copy that lay there all along.
  disk.set('de.md', chapter('de'));
  const later = start();
  await later.recovered;
  await files.refresh('de.md');
  // Asked of the running instance and of one that knows the text only from the keeper: both must
  // leave the words with de.md.
  for (const { all } of [files, later]) expect(all.get().get('de.md')?.theirs?.movedTo).toBeUndefined();
  await later.saveAll();
  expect(Object.fromEntries(disk)).toEqual({ 'de.md': chapter('de', 'New.'), 'en.md': chapter('en') });
});

test('new words of a file that is gone are not taken for those of one that was like it', async () => {
  const disk = new Map(['index.ts', 'web/index.ts'].map((path) => [path, chapter('old')]));
  const { files, write } = openFolder(disk, { 'index.ts': 1, 'web/index.ts': 2 });
  await write('index.ts', chapter('old', 'New.'));
  // What is left has the same file name and the same old text in another folder. It was there
  // before, too, so the words must not go into it; index.ts is made again instead.
  disk.delete('index.ts');
  await files.saveAll();
  expect(Object.fromEntries(disk)).toEqual({ 'index.ts': chapter('old', 'New.'), 'web/index.ts': chapter('old') });
});

test('new words stay with their chapter when chapters are numbered anew', async () => {
  const disk = new Map(['1.md', '2.md'].map((path) => [path, chapter(path)]));
  const { files, start, write } = openFolder(disk);
  for (const path of disk.keys()) await write(path, chapter(path, `New in ${path}.`));
  // The heading tells the number, too.
  const second = (...more: string[]) => chapter('1.md', ...more).replace('# 1.md', '# 2.md');
  // A new chapter comes first and the others move up by one: the first is now 2.md with its
  // heading changed, the second 3.md with its old heading. Both old names exist, but with the text
  // of another chapter.
  disk.set('3.md', chapter('2.md')).set('2.md', second()).set('1.md', chapter('0.md'));
  const anew = [...disk];
  await files.saveAll();
  const movedTo = (path: string) => files.all.get().get(path)?.theirs?.movedTo;
  // `saveAll` has written nothing. It has only found where each chapter went, and waits for the
  // user to follow.
  expect([[...disk], movedTo('1.md'), movedTo('2.md')]).toEqual([anew, '2.md', '3.md']);

  // The second chapter's words make room, and are found their own file from there.
  await files.writeOn('1.md');
  // The two texts have changed places: the words for the first chapter now stand under 2.md, where
  // they belong, and those for the second under 1.md, still bound for 3.md.
  expect([files.shown.get(), movedTo('2.md'), movedTo('1.md')]).toEqual(['2.md', undefined, '3.md']);
  await files.writeOn('1.md');
  // Saved by a new start, which shows that the keeper followed both moves.
  const later = start();
  await later.recovered;
  await later.saveAll();
  expect(Object.fromEntries(disk)).toEqual({
    '1.md': chapter('0.md'),
    '2.md': second('New in 1.md.'),
    '3.md': chapter('2.md', 'New in 2.md.'),
  });
});

test('new words stay with their chapter when nothing has its old name', async () => {
  const disk = new Map([['50 School.md', chapter('50')]]);
  const { files, write } = openFolder(disk);
  await write('50 School.md', chapter('50', 'New.'));
  disk.clear();
  // Only the heading tells the new number. The paragraphs still say '50', and by them the chapter
  // is known again.
  disk.set('51 School.md', chapter('50').replace('# 50', '# 51'));
  await files.saveAll();
  const movedTo = () => files.all.get().get('50 School.md')?.theirs?.movedTo;
  // One file on the disk: the old name was not made again beside the new one.
  expect([disk.size, movedTo()]).toEqual([1, '51 School.md']);
  const moved = [...disk];
  disk.clear();
  disk.set('50 School.md', chapter('50'));
  await files.follow('50 School.md');
  // The file is back under its old name with its old text. The hint at the other place must go,
  // while the new words still wait to be saved.
  expect([movedTo(), files.unsaved()]).toEqual([undefined, ['50 School.md']]);
  disk.clear();
  for (const [path, text] of moved) disk.set(path, text);
  // The first `saveAll` finds the new place, `writeOn` takes the words there, and only the second
  // one writes them.
  await files.saveAll();
  await files.writeOn('50 School.md');
  await files.saveAll();
  const there = ['51 School.md', chapter('50', 'New.').replace('# 50', '# 51')];
  expect([...disk]).toEqual([there]);

  // Its folder may have got another name, too.
  await write('51 School.md', `${there[1]}\n\nMore.`);
  disk.clear();
  disk.set('book/51 School.md', there[1] ?? '').set('book/52 End.md', chapter('52'));
  await files.saveAll();
  // Two files, as before the save: neither the old path nor anything else was added, though the
  // whole folder of the old path is gone.
  expect([disk.size, files.all.get().get('51 School.md')?.theirs?.movedTo]).toEqual([2, 'book/51 School.md']);
  await files.writeOn('51 School.md');
  await files.saveAll();
  expect(disk.get('book/51 School.md')).toBe(`${there[1]}\n\nMore.`);
  disk.clear();
  disk.set('51 School.md', there[1] ?? '');

  // A longer text that has the same line is another one.
  disk.set('note.md', '50 began.');
  // The only line of this note also stands in the school chapter, which must not be taken for the
  // moved note when it is gone.
  await write('note.md', '50 began.\n\nNote.');
  disk.delete('note.md');
  await files.saveAll();
  expect([...disk]).toEqual([there, ['note.md', '50 began.\n\nNote.']]);
});

test('new words go along with a file that gets the name of one that is gone', async () => {
  const disk = new Map([
    ['new.md', 'New.'],
    ['old.md', 'Old.'],
  ]);
  const { files, write } = openFolder(disk);
  await write('new.md', 'New. Newer.');
  // Shown, but the same as on the disk: old.md has no words of its own that could be lost when
  // new.md takes its name.
  await write('old.md', 'Old.');
  disk.delete('new.md');
  disk.set('old.md', 'New.');
  // Tells of the move outright, so the words go to old.md without a search by their text.
  files.moved('new.md', 'old.md');
  await files.refresh('old.md');
  await files.saveAll();
  expect([...disk]).toEqual([['old.md', 'New. Newer.']]);
});

test('new words of a file that is gone stay when another with new words gets its name', async () => {
  const disk = new Map([
    ['new.md', 'New.'],
    ['old.md', 'Old.'],
  ]);
  const { files, start, write } = openFolder(disk);
  await write('new.md', 'New. Newer.');
  // Unlike in the test before, the file that is replaced has unsaved words, too. They need a name
  // of their own, or those from new.md would push them out.
  await write('old.md', 'Old. Older.');
  disk.clear();
  disk.set('old.md', 'New.');
  files.moved('new.md', 'old.md');
  // Started before anything is saved: the new names must already be in the keeper, not just in the
  // running instance.
  const after = start();
  await after.recovered;
  for (const each of [files, after]) expect(each.unsaved().toSorted()).toEqual(['old (not saved).md', 'old.md']);
  await files.saveAll();
  expect([...disk]).toEqual([
    ['old.md', 'New. Newer.'],
    ['old (not saved).md', 'Old. Older.'],
  ]);
});

test('a text that is given up while its file is looked for is not unsaved again', async () => {
  const disk = new Map([['1.md', chapter('1.md')]]);
  const { files, write, looked } = openFolder(disk);
  const text = chapter('1.md', 'New.');
  await write('1.md', text);
  disk.set('2.md', chapter('1.md')).set('1.md', chapter('0.md'));
  await files.refresh('1.md');
  // Gives the text up from within the listing of the folder, and so in the middle of the save that
  // is looking for the chapter. If the save then went on with the text it was given, the words
  // would be unsaved once more.
  looked.mockImplementationOnce(() => void files.giveUp('1.md'));
  await files.save('1.md', text);
  await files.refresh('1.md');
  const { dirty, saved } = files.all.get().get('1.md') ?? {};
  expect([dirty, saved?.content]).toEqual([false, chapter('0.md')]);
});

test('what others wrote to a memory that is being saved stays, also when its user writes on meanwhile', async () => {
  let disk = 'Tabs.\n\nCents.';
  const invoke = async (channel: string, text: string, from: string) => {
    await new Promise((resolve) => setTimeout(resolve));
    // This host joins the texts itself and refuses nothing: `from` is the common base, `text` the
    // user's version, and `disk` holds what others wrote. It cuts line ends off the end, so what
    // it answers can differ from what was sent even when nobody else wrote.
    if (channel === 'memory:saveRaw') disk = joinTexts(from.trimEnd(), text.trimEnd(), disk).text;
    return disk;
  };
  const unsaved = new UnsavedTexts(new TextKeeper().nextPage(), 'memory');
  const files = new EditedFiles(
    memoryDisk({ invoke } as unknown as PageApi, () => {}),
    new Notices(),
    unsaved,
  );
  const path = 'shared/memory.md';
  const write = (text: string) => files.keep(path, EditorState.create({ doc: text }));
  const shown = () => files.all.get().get(path)?.editor?.sliceDoc() ?? '';
  await files.show(path);
  write('Tabs.\n\nCents!\n');
  disk = 'Tabs, said an agent.\n\nCents.';
  const saving = files.save(path, shown());
  // Typed during the save, on a text that lacks the agent's words. 'Tabs.' must not count as the
  // user's change back, or the next save would undo what the agent wrote.
  write('Tabs.\n\nCents!\nEuros.');
  expect([await saving, files.all.get().get(path)?.theirs]).toEqual([true, undefined]);
  expect(await files.save(path, shown())).toBe(true);
  expect([disk, shown()]).toEqual(Array(2).fill('Tabs, said an agent.\n\nCents!\nEuros.'));
});

test('a mark before the text stays in the file, and is not edited with it', async () => {
  const { files, write, state, read, put } = openFile();
  // U+FEFF is the byte order mark. The editor gets 'one' without it, and the save puts it back in
  // front of 'zero one'. The revision still contains it, so a save that named the shown text as
  // revision would be refused.
  put('\uFEFFone');
  await files.show('a.txt');
  expect(state()?.saved?.content).toBe('one');
  write('zero one');
  expect(await files.save('a.txt', 'zero one')).toBe(true);
  expect([read(), state()?.saved?.content, state()?.dirty]).toEqual(['\uFEFFzero one', 'zero one', false]);
});

test('a file that went with its folders is made again with them', async () => {
  const there = ['src'];
  const invoke = async (_channel: string, _project: string, folder: string, name: string) => {
    const path = folder ? `${folder}/${name}` : name;
    // Throws for a path that exists and for one whose folder is missing. The list therefore comes
    // out right only if src/tax is made before src/tax/eu, and that before the file.
    if (there.includes(path) || (folder && !there.includes(folder))) throw new Error(path);
    there.push(path);
  };
  await treeDisk({ invoke, on } as unknown as PageApi, { projectId: 'p' }).create?.('src/tax/eu/rates.ts');
  expect(there).toEqual(['src', 'src/tax', 'src/tax/eu', 'src/tax/eu/rates.ts']);
});

test('what the app did not live to save is there again, beside what was written to the file since', async () => {
  const { files, keeper, start, write, put } = openFile();
  await files.show('a.txt');
  write('mine');

  // The file is out of reach at first.
  put();
  // Starts while the file is gone. The words must be there all the same, since the keeper has them
  // and not the disk.
  const again = start();
  const found = () => again.all.get().get('a.txt');
  await vi.waitFor(() => expect(found()).toMatchObject({ recovered: 'mine', dirty: true }));
  put('one');
  await again.refresh('a.txt');
  expect(found()).toMatchObject({ saved: { content: 'one' }, recovered: 'mine', dirty: true });
  // The file is back with 'one', the text that 'mine' was typed over. Nobody else has written, so
  // there is nothing to choose.
  expect(found()?.theirs).toBeUndefined();
  put('theirs');
  const later = start();
  await vi.waitFor(() => expect(later.all.get().get('a.txt')?.theirs?.content).toBe('theirs'));

  expect(await later.save('a.txt', 'both', later.all.get().get('a.txt')?.theirs)).toBe(true);
  // A saved text has to leave the keeper, or the next start would bring it back as unsaved.
  expect(await new UnsavedTexts(keeper.nextPage(), 'p').paths()).toEqual([]);

  // Where they wrote in other passages, nobody has to choose.
  put('# Salt\n\nOne.');
  const evening = start();
  await evening.show('a.txt');
  evening.keep('a.txt', EditorState.create({ doc: '# Salt\n\nOne.\n\nTwo.' }));
  put('# Sea\n\nOne.');
  const morning = start();
  await morning.recovered;
  const joined = '# Sea\n\nOne.\n\nTwo.';
  // The others changed the heading and the user added to the end. The start joins the two before
  // anybody looks, takes '# Sea' as the saved version and offers no choice.
  expect(morning.all.get().get('a.txt')).toMatchObject({ recovered: joined, saved: { content: '# Sea\n\nOne.' } });
  expect(morning.all.get().get('a.txt')?.theirs).toBeUndefined();
  expect(morning.shown.get()).toBe('a.txt');
  expect(await morning.save('a.txt', joined)).toBe(true);
  expect(await new UnsavedTexts(keeper.nextPage(), 'p').paths()).toEqual([]);
});

test('a text is kept under the new name of its file', async () => {
  const keeper = new TextKeeper();
  new UnsavedTexts(keeper.nextPage(), 'p').keep('a.txt', () => ({ text: 'one', revision: '1' }));
  // Another page than the one that wrote the text gives it the new name, and a third one reads it.
  const texts = new UnsavedTexts(keeper.nextPage(), 'p');
  await texts.paths();
  texts.move('a.txt', 'b.txt');
  const after = new UnsavedTexts(keeper.nextPage(), 'p');
  expect([await after.paths(), after.find('b.txt')?.text]).toEqual([['b.txt'], 'one']);
});

test('a text on a machine out of reach stays shown and is asked for more seldom; one that is gone is seen to come back', async () => {
  const { files, notices, state, put, reach, asked } = openFile();
  const follow = async (times: number) => {
    for (let time = 0; time < times; time += 1) await files.follow('a.txt');
  };
  await files.show('a.txt');
  // Empties the same array that the fake host writes to; a new array would stay empty.
  asked.length = 0;
  await Promise.all([follow(1), follow(1), follow(1)]);
  // Three looks at once share their questions: one for the time, and one for the text.
  expect(asked).toEqual(['projectFiles:getInfo', 'projectFiles:read']);
  asked.length = 0;
  await Promise.all([1, 2, 3].map(() => files.comeBack('a.txt')));
  expect(asked).toEqual(['projectFiles:read']);
  reach(false);
  asked.length = 0;
  await follow(100);
  await files.refresh('a.txt');
  expect(state()?.saved?.content).toBe('one');
  // A hundred looks, one after the other, and a refresh reach the machine fewer than sixty times,
  // because `follow` leaves out rounds after failures.
  expect(asked.length).toBeLessThan(60);
  // Each question may wait for a minute until it fails.
  asked.length = 0;
  expect(await files.save('a.txt', 'mine')).toBe(false);
  expect(asked.length).toBeLessThan(3);
  expect(notices.list.get()).toMatchObject([{ message: 'The Vantle did not respond.' }]);
  reach(true);
  expect([await files.save('a.txt', 'one'), notices.list.get()]).toEqual([true, []]);
  put('one two');
  // After so many failures `follow` still leaves out rounds, so it gets 32 of them to see the
  // change.
  await follow(32);
  expect(state()?.saved?.content).toBe('one two');

  const close = files.opened('a.txt', { state: EditorState.create({ doc: 'one two' }), dispatch: () => {} });
  put(undefined);
  await follow(5);
  expect(state()?.saved).toBeNull();
  // Its editor goes with it.
  close();
  // The editor held just what had been on the disk, so closing it after the file is gone leaves no
  // words to save.
  expect(files.unsaved()).toEqual([]);
  put('again');
  await follow(1);
  expect(state()?.saved?.content).toBe('again');
});

test('whoever saves before a machine out of reach has shown the file anew hears that the save waits', async () => {
  const file = { path: 'a.txt', content: 'one', revision: 'one', size: 3, modifiedAt: 0 };
  const read = vi.fn(async () => file);
  // Handed over as an object, without an API in between. `isFar` marks the disk as that of another
  // machine.
  const disk = { read, write: async () => file, changedAt: async () => undefined, isFar: true };
  const notices = new Notices();
  const files = new EditedFiles(disk, notices, new UnsavedTexts(new TextKeeper().nextPage(), 'p'));
  await files.show('a.txt');
  vi.useFakeTimers();
  // The second read hangs until the test answers it, and the save has to wait behind it.
  const answer = Promise.withResolvers<typeof file>();
  read.mockReturnValueOnce(answer.promise);
  void files.show('a.txt');
  const saved = files.save('a.txt', 'one');
  // Lets five seconds pass in no time, which is enough for the notice that the save waits. The
  // asynchronous form also lets promises settle between the timers.
  await vi.advanceTimersByTimeAsync(5_000);
  vi.useRealTimers();
  const said = () => notices.list.get().map(({ message }) => message);
  expect(said()).toEqual(['a.txt is not saved yet: its machine has not answered.']);
  answer.resolve(file);
  expect(await saved).toBe(true);
  expect(said()).toEqual([]);
});

test('what was saved while its machine was out of reach is saved once that is back, or the notice names it', async () => {
  const file = { path: 'a.txt', content: 'one', revision: 'one', size: 3, modifiedAt: 0 };
  const lost = new Error(CONNECTION_LOST);
  const read = vi.fn(async () => file);
  const write = vi.fn(async (_path: string, content: string) => ({ ...file, content, revision: content }));
  const notices = new Notices();
  const disk = { read, write, changedAt: async () => undefined, isFar: true };
  const files = new EditedFiles(disk, notices, new UnsavedTexts(new TextKeeper().nextPage(), 'p'));
  await files.show('a.txt');
  write.mockRejectedValueOnce(lost);
  // The write fails, and so does the read after it, so the save cannot learn what the file holds.
  // It gives up, and the notice names the file.
  read.mockRejectedValueOnce(lost);
  expect(await files.save('a.txt', 'two')).toBe(false);
  expect(notices.list.get().map(({ message }) => message)).toEqual([`a.txt is not saved. ${CONNECTION_LOST}`]);
  // This time only one write fails and reads answer again, so the same call can still end with
  // true and take the old notice away.
  write.mockRejectedValueOnce(lost);
  expect(await files.save('a.txt', 'two')).toBe(true);
  expect(notices.list.get()).toEqual([]);
});

test('words that are written while the disk tells that the file is gone stay', async () => {
  const { files, put, write, asked } = openFile();
  await files.show('a.txt');
  // The same text as on the disk, so nothing is unsaved when the question goes out. Judged by that
  // moment alone, the words typed next would go with the file.
  write('one');
  put(undefined);
  asked.length = 0;
  const looked = files.refresh('a.txt');
  // Waits until the question has reached the disk: what follows is typed after it was asked and
  // before the test has waited for the refresh.
  while (asked.length === 0) await new Promise((resolve) => setTimeout(resolve));
  write('one and mine');
  await looked;
  expect(files.unsaved()).toEqual(['a.txt']);
});
