/*
 * Checks which pictures become file parts of an answer, where they are stored and which answer
 * keeps them. Each test of the service gets its own temporary home, writes files there, passes
 * messages through `synchronize` and compares the file URLs that come back. Passing the returned
 * messages in again plays the next turn, so what was attached before counts in the later result.
 * File times matter in several tests and are set by hand where the order has to be certain. The
 * last two tests need no disk and look only at how names are found in text.
 */
import { mkdir, mkdtemp, readdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import { INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { GeneratedArtifactService } from './generated-artifact-service.ts';
import { imageReferences } from './image-references.ts';

/**
 * The bytes are just the word "pixel", so nothing here depends on a picture that can be decoded.
 */
const PIXEL = `data:image/png;base64,${Buffer.from('pixel').toString('base64')}`;

/**
 * Project and storage lie side by side in one home, which leaves room for files that belong to
 * neither. The given fields override those of the default thread.
 */
async function start(thread: Partial<Thread> = {}) {
  const home = await mkdtemp(join(tmpdir(), 'artifacts-'));
  const project = join(home, 'project');
  const storage = new StorageEngine({ root: join(home, 'config') });
  await storage.initialize();
  const service = new GeneratedArtifactService(storage);
  const of = { id: 't', projectId: 'p', title: 'Blue logo', ...thread } as Thread;
  // Paths are relative to the home, not to the project, and the absolute path is returned. The
  // `..` after the file name stands for its parent folder.
  const write = async (path: string, content = 'x') => {
    await mkdir(join(home, path, '..'), { recursive: true });
    await writeFile(join(home, path), content);
    return join(home, path);
  };
  return {
    home,
    project,
    storage,
    service,
    write,
    // Bound to one thread and one folder. Tests that need another title or a moved project call
    // the service directly.
    synchronize: (messages: AgentMessage[], options = {}) => service.synchronize(of, project, messages, options),
    async [Symbol.asyncDispose]() {
      await rm(home, { recursive: true, force: true });
    },
  };
}

/**
 * Shared by the whole file, so no two messages have the same id, even across tests.
 */
let count = 0;
function message(role: 'user' | 'assistant', text: string, ...parts: Partial<AgentPart>[]): AgentMessage {
  const id = `m${(count += 1)}`;
  return {
    id,
    role,
    createdAt: Date.now(),
    parts: [
      { id: `${id}-text`, messageID: id, type: 'text', text },
      ...parts.map((part, index) => ({ id: `${id}-${index}`, messageID: id, ...part }) as AgentPart),
    ],
  };
}
/**
 * Without `start` the state has no `time` at all, rather than one that is undefined. The value is
 * in milliseconds, as from `Date.now()`.
 */
const tool = (output: string, start?: number): Partial<AgentPart> => ({
  type: 'tool',
  callID: 'c',
  tool: 'bash',
  state: { status: 'completed', input: {}, output, ...(start !== undefined && { time: { start } }) },
});
/**
 * Keeps the order of messages and parts, which the comparisons below rely on.
 */
const files = (messages: AgentMessage[]) =>
  messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'file' ? [part.url] : [])));

test('pictures that an answer speaks of come with it, each once, and stay where they can be shown', async () => {
  await using running = await start();
  const { project, write, synchronize } = running;
  const own = await write('project/assets/logo.png');
  const outside = await write('elsewhere/chart.png', 'chart');
  // The logo is named twice in the text, and the chart both in the text and by the tool, yet each
  // may be attached once. The data URL has no file yet.
  const answer = message(
    'assistant',
    `Here is ![the logo](assets/logo.png), also as \`assets/logo.png\`, and ${outside}.`,
    tool(`Saved ${outside}\nshown: ${PIXEL}`),
  );
  const first = await synchronize([message('user', 'Draw'), answer]);
  const work = join(project, '.tdl/work/blue-logo');
  // Sorting puts `chart-` before `generated-`, so `copies[0]` below is the chart.
  const copies = (await readdir(work)).toSorted();
  expect(copies).toEqual([
    expect.stringMatching(/^chart-[\da-f]{12}\.png$/),
    expect.stringMatching(/^generated-.*\.png$/),
  ]);
  expect(await readFile(join(work, copies[0] ?? ''), 'utf8')).toBe('chart');
  expect(first.changed).toBe(true);
  // The logo already lies in the project and keeps its path, while the other two are shown from
  // their copies in the work folder.
  expect(files(first.messages)).toEqual(
    [own, ...copies.map((name) => join(work, name))].map((path) => pathToFileURL(path).href),
  );
  expect(files([answer]), 'the given messages stay as they are').toEqual([]);

  const renamed = await running.service.synchronize(
    { id: 't', projectId: 'p', title: 'Another title' } as Thread,
    project,
    first.messages,
  );
  expect(renamed.changed, 'a new title moves nothing').toBe(false);
  // No message names this file. Lying in the thread's work folder is enough for it to join the
  // answer.
  await write('project/.tdl/work/blue-logo/late.png');
  const late = await synchronize(first.messages);
  expect(files(late.messages).at(-1)).toBe(pathToFileURL(join(work, 'late.png')).href);
  const next = await synchronize([...late.messages, message('assistant', 'Anything else?')]);
  expect(next.changed, 'it stays with its answer').toBe(false);

  // A file part that points into `.tdl/tmp` is taken out, even though the file exists.
  const stale = await write('project/.tdl/tmp/old.png');
  const dropped = await synchronize([
    message('assistant', 'Old', { type: 'file', mime: 'image/png', url: pathToFileURL(stale).href }),
  ]);
  expect(files(dropped.messages)).not.toContain(pathToFileURL(stale).href);
});

test('an answer shows what was drawn for it in the file of an earlier picture', async () => {
  await using running = await start();
  const chart = await running.write('project/chart.png');
  const said: AgentMessage[] = [];
  // Plays one more round of question and answer and returns the number of pictures for each answer
  // so far.
  const shown = async (isDrawn: boolean) => {
    // The first round is dated 59 seconds back and each later one a second after the last, so all
    // file times set here lie in the past.
    const createdAt = (said.at(-1)?.createdAt ?? Date.now() - 60_000) + 1_000;
    // `utimes` takes seconds. An answer created at 5,000 ms gets a picture drawn at 5.1 s, just
    // after it.
    const drawnAt = (createdAt + 100) / 1_000;
    if (isDrawn) await utimes(chart, drawnAt, drawnAt);
    for (const role of ['user', 'assistant'] as const)
      said.push({ ...message(role, role === 'user' ? 'Draw it' : 'It is in `chart.png`.'), createdAt });
    const { messages } = await running.synchronize(said);
    // The next round has to start from the messages with their pictures attached, so the array is
    // emptied and refilled in place.
    said.splice(0, Infinity, ...messages);
    return messages.filter(({ role }) => role === 'assistant').map((each) => files([each]).length);
  };
  expect(await shown(true)).toEqual([1]);
  expect(await shown(false), 'named once more').toEqual([1, 0]);
  // The path is the same in all rounds. Only the newer file time lets the third answer show it
  // again, and the first keeps its own.
  expect(await shown(true), 'drawn anew').toEqual([1, 0, 1]);
  expect(await shown(false)).toEqual([1, 0, 1, 0]);
});

test('the picture of a deleted answer joins no other', async () => {
  await using running = await start();
  const { service, synchronize, write } = running;
  await write('project/notes.md');
  const kept = [message('user', 'Hello'), message('assistant', 'Hello')];
  const drawn = [message('user', 'Draw'), message('assistant', 'Here it is.', tool(`shown: ${PIXEL}`))];
  expect(files((await synchronize([...kept, ...drawn])).messages)).toHaveLength(1);
  // The pauses keep the times of the picture, of settling and of the late file apart.
  await pause(20);
  await service.settlePictures({ projectId: 'p', id: 't' });
  // The messages that had the picture are gone, and the remaining answer must not inherit it.
  expect(files((await synchronize(kept)).messages)).toEqual([]);
  await pause(20);
  const late = await write('project/.tdl/work/blue-logo/late.png');
  // Settling covers what was there at the time, so a file that comes later is still attached.
  expect(files((await synchronize(kept)).messages)).toEqual([pathToFileURL(late).href]);
});

test('a picture stays with its answer when the project has moved', async () => {
  await using running = await start();
  const { home, project, service, write, synchronize } = running;
  const chart = await write('project/plots/chart.png');
  const { messages } = await synchronize([message('assistant', `Here is ${chart}.`)]);
  const moved = join(home, 'moved');
  await rename(project, moved);
  const url = pathToFileURL(join(moved, 'plots/chart.png')).href;
  // The file part now points to the new place, while the text still names the old absolute path.
  // The picture must neither vanish nor be attached twice.
  const followed = messages.map((each) => ({
    ...each,
    parts: each.parts.map((part) => (part.type === 'file' ? { ...part, url } : part)),
  }));
  const thread = { id: 't', projectId: 'p', title: 'Blue logo' } as Thread;
  expect(files((await service.synchronize(thread, moved, followed)).messages)).toEqual([url]);
});

test('no two threads of a project work in the same folder, whatever the letters of their titles', async () => {
  await using running = await start();
  const folderOf = (id: string, title: string) =>
    running.service.projectArtifactDirectory({ projectId: 'p', id, title });
  // The first two titles have no letters that the folder name can use and both fall back to
  // `feature`. The last two differ by a mark that is dropped, so the second of each pair gets a
  // number.
  const titles = ['売上', 'تقرير', 'Fix it', 'Fix it!'];
  // The calls overlap on purpose: two threads that ask at once must not be given the same name.
  const folders = await Promise.all(titles.map((title) => folderOf(title, title)));
  expect(folders).toEqual(['feature', 'feature-2', 'fix-it', 'fix-it-2'].map((name) => `.tdl/work/${name}`));
  // The folder goes with the thread's id, so a new title does not change it.
  expect(await folderOf('売上', 'Another title')).toBe(folders[0]);
});

test('a text that a tool printed shows no picture by naming it', async () => {
  await using running = await start();
  // Dated one second after the epoch, so it is far older than the start of the tool.
  await utimes(await running.write('project/chart.png'), 1, 1);
  const begun = Date.now();
  const made = await running.write('project/new.png');
  // The old chart is named as an image and in a sentence about saving, and neither is enough.
  // `new.png` was written after `begun` and counts.
  const printed = tool('# Notes\n![Totals](chart.png)\nThe chart was saved to chart.png\nSaved new.png', begun);
  const { messages } = await running.synchronize([message('assistant', 'These are your notes.', printed)]);
  expect(files(messages)).toEqual([pathToFileURL(made).href]);
  // Now the answer itself names the chart, so it is shown beside the new picture.
  expect(files((await running.synchronize([message('assistant', 'See `chart.png`.', printed)])).messages)).toHaveLength(
    2,
  );
});

test('a chat without the file system gets only pictures that its agent has just made or its user gave', async () => {
  await using running = await start({ projectId: INBOX_PROJECT_ID });
  const { storage, write, synchronize } = running;
  const secret = await write('private/photo.png');
  // An old date rules out that the agent has just made it.
  await utimes(secret, 1, 1);
  const asked = message('user', 'Show me');
  expect(files((await synchronize([asked, message('assistant', `See ${secret}`)])).messages)).toEqual([]);
  // The same old file is shown once the user's own message has named it.
  expect(
    files((await synchronize([message('user', `Show me ${secret}`), message('assistant', `See ${secret}`)])).messages),
  ).toHaveLength(1);
  const made = await write('private/made.png');
  const [url = ''] = files((await synchronize([asked, message('assistant', `See ${made}`)])).messages).filter((each) =>
    each.includes('made'),
  );
  // The picture is shown from the chat's own folder in the storage, not from where it was made.
  expect(url).toContain(pathToFileURL(storage.resolve('chats-cwd/t')).href);
});

test('only names that mean a picture count', () => {
  // In prose, a name after "was", a web address and a source file are passed over, while a quoted
  // name may contain a space.
  expect(
    imageReferences('I changed `a b.png`, ./x/c.svg (was logo.png), https://a.test/z.png and src/n.ts.', 'prose').map(
      ({ source }) => source,
    ),
  ).toEqual(['a b.png', './x/c.svg']);
  // Bare lines of a listing do not count in a tool's output. A phrase about saving or a key such
  // as `output_path` does.
  expect(
    imageReferences('assets/a.png\nassets/b.png\nSaved screenshot to /tmp/c.png\n{"output_path":"d.webp"}', 'tool').map(
      ({ source }) => source,
    ),
  ).toEqual(['/tmp/c.png', 'd.webp']);
});

// Folder names in other scripts must stay whole, and where no space parts a path from the
// sentence, the words and punctuation around it must not be taken in.
test.each([
  ['Схема лежит в схемы/план.png, как просили.', 'схемы/план.png'],
  ['La carte est dans résumé/été.png.', 'résumé/été.png'],
  ['グラフを画像/売上.pngに保存しました', '画像/売上.png'],
  ['结果保存在images/plan.png。', 'images/plan.png'],
  ['图片已保存在/tmp/plan.png。', '/tmp/plan.png'],
])('a picture is known by its folder in "%s"', (text, source) => {
  // Other readings of the same text may stand beside the expected one.
  expect(imageReferences(text, 'prose')).toContainEqual({ source });
});
