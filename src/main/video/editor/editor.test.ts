/*
 * Tests what the editor accepts from outside: operations of an agent, files to import, gestures of
 * a page, and starter films with their runtime. The operations work on a small edit in memory,
 * which the tests must find unchanged. The others use real files in one temporary folder that is
 * removed at the end. Besides the results, they check what remains on disk after a refusal, as
 * nothing half done may stay there.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { VideoEdit } from '../../../lib/types/video.ts';
import { newVideoEditClip } from '../../../lib/video/edit-model.ts';
import { VideoRuntimeInstaller } from '../render/install-runtime.ts';
import { copyVideoStarter, listVideoStarters, startersRootOf } from '../starters/video-starters.ts';
import { applyVideoEditOperations } from './apply-operations.ts';
import { importAsset, importedPaths } from './import-media.ts';
import { type EditorOptions, readGesture, VideoEditorService } from './video-editor-service.ts';

/**
 * Four levels up from this folder is the root of the app, where the starters and the runtime are
 * looked up.
 */
const APP = join(import.meta.dirname, '../../../..');
let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'editor-'));
});
afterAll(() => rm(folder, { recursive: true }));

const asset = {
  id: 'a',
  name: 'a.mp4',
  source: 'a.mp4',
  kind: 'video',
  duration: 10,
  width: 2,
  height: 2,
  hasAudio: true,
} as const;
const track = { id: 't', name: 'Video', kind: 'video', locked: false, muted: false, hidden: false, volume: 1 } as const;
/**
 * Both clips fill 0 to 4 s, each on its own track, so they don't collide. The one called `fixed`
 * lies on the locked track. The file has 10 s, which leaves room to add parts of it.
 */
const edit: VideoEdit = {
  version: 1,
  background: 'black',
  duration: 4,
  assets: [asset],
  tracks: [track, { ...track, id: 'locked', locked: true }],
  clips: [
    { ...newVideoEditClip(asset, 't', 0, 4), id: 'c' },
    { ...newVideoEditClip(asset, 'locked', 0, 4), id: 'fixed' },
  ],
  regions: [],
  changes: [],
};

it('carries out what an agent asks for in its order, and nothing when one part cannot be done', () => {
  // The split at 3 s leaves `c` with 0 to 3 and makes a new clip of the last second. Trimming `c`
  // to 2 then opens a gap from 2 to 3. The added clip starts where the film ended and makes it 5 s
  // long.
  const next = applyVideoEditOperations(
    edit,
    [
      { op: 'split', clipId: 'c', at: 3 },
      { op: 'set-clip', clipId: 'c', grade: { temperature: 0.5 }, volume: 0.5 },
      { op: 'trim', clipId: 'c', edge: 'end', at: 2 },
      { op: 'add', assetId: 'a', start: 4, duration: 1, sourceStart: 5 },
      { op: 'cover', start: 0, duration: 1, x: 0, y: 0, width: 0.5, height: 0.5 },
    ],
    30,
  );
  expect(
    next.clips.filter(({ trackId }) => trackId === 't').map((clip) => [clip.start, clip.duration, clip.sourceStart]),
  ).toEqual([
    [0, 2, 0],
    [3, 1, 3],
    [4, 1, 5],
  ]);
  // Only the temperature was given. The contrast of 0 shows that the rest of the grade was kept.
  expect(next.clips[0]).toMatchObject({ volume: 0.5, grade: { temperature: 0.5, contrast: 0 } });
  // The edit passed in still has its two clips, so the work was done on a copy.
  expect([next.duration, next.regions.length, edit.clips.length]).toEqual([5, 1, 2]);
  // Without a duration the added clip takes the file's 10 s, and at 1 s it meets `c`. In
  // `set-clip` the valid volume doesn't save the operation, because `duration` isn't a setting.
  const refused: [operation: object, sentence: string][] = [
    [{ op: 'split', clipId: 'fixed', at: 2 }, 'Operation 1: The user has locked the track of this clip'],
    [{ op: 'add', assetId: 'a', start: 1 }, 'Operation 1: There is no room for 10 s at 1 s on the track "Video"'],
    [
      { op: 'set-clip', clipId: 'c', volume: 1, duration: 2 },
      'Operation 1: This sets no "duration", only speed, volume',
    ],
    [{ op: 'constructor' }, 'Operation 1 has to be one of'],
  ];
  // `toThrow` with a string looks for a part of the message, so the sentences above may stop
  // early.
  for (const [operation, sentence] of refused)
    expect(() => applyVideoEditOperations(edit, [operation], 30)).toThrow(sentence);
});

it('imports only what the user has chosen, and leaves nothing of what it refuses', async () => {
  // No file, one more than sixteen, and a path that isn't a string are refused alike.
  for (const paths of [[], Array(17).fill('a'), ['a', 1]])
    expect(() => importedPaths(paths)).toThrow('Import between one and sixteen files at a time');
  // The space, the brackets and the extension in capitals show what happens to a name on import.
  const source = join(folder, 'Clip (1).PNG');
  await writeFile(source, 'picture');
  await writeFile(join(folder, 'notes.txt'), 'text');
  await writeFile(join(folder, 'broken.mp4'), 'no film');
  const film = join(folder, 'film');
  await mkdir(film);
  // Stands for the check of what the user has chosen and answers with the path itself. Answering
  // undefined means that the file wasn't chosen.
  const chosen = async (path: string) => path;
  await expect(importAsset(film, source, async () => undefined)).rejects.toThrow('Choose or drop the file');
  // A relative path is refused even though the check lets it through.
  await expect(importAsset(film, '../notes.txt', chosen)).rejects.toThrow('Choose or drop the file');
  await expect(importAsset(film, join(folder, 'notes.txt'), chosen)).rejects.toThrow(
    'Unsupported media file: notes.txt',
  );
  // The extension is a supported one here, so this file is refused for its content.
  await expect(importAsset(film, join(folder, 'broken.mp4'), chosen)).rejects.toThrow(
    'Media processing failed: broken.mp4 is damaged',
  );
  const imported = await importAsset(film, source, chosen);
  expect(imported).toMatchObject({ name: 'Clip (1).PNG', kind: 'image', duration: 5, hasAudio: false });
  // The service gets just these members of its surroundings, hence the cast below. A further one
  // that it came to use would have to be added here.
  const core = { privilegedIpc: { resolveScopedPath: chosen }, directoryPreviews: { expectWrites: () => undefined } };
  const service = new VideoEditorService({
    video: { core },
    folder: async () => ({ folder: film }),
  } as unknown as EditorOptions);
  const owner = { projectId: 'p', threadId: 't' };
  // The picture is fine and the text file isn't, so the call fails as a whole.
  await expect(service.importAssets(owner, 'film', [source, join(folder, 'notes.txt')])).rejects.toThrow('notes.txt');
  // Only the copy from the earlier import is left, so the picture of the failed call is gone
  // again. On disk the brackets become `_` and the id goes in front, while the asset's `name`
  // stays as the user knows it.
  expect(await readdir(join(film, 'assets'))).toEqual([`${imported.id}-Clip _1_.PNG`]);
});

it('takes no gesture of a page for more than it is', () => {
  const rect = { x: 0, y: 0, width: 1, height: 1 };
  const paint = { kind: 'paint', selection: { kind: 'region', id: 'r' }, rect, stroke: [{ x: 0, y: 0 }] };
  // The extra field `more` has to be dropped, since the gesture is built from known fields.
  expect(readGesture({ ...paint, brushSize: 0.1, more: 1 })).toEqual({ ...paint, brushSize: 0.1 });
  const context = { kind: 'context', selection: { kind: 'caption', index: 2 }, rect, point: { x: 1.5, y: -1 } };
  // A point outside the picture is moved to its edge: 1.5 becomes 1 and -1 becomes 0.
  expect(readGesture(context)).toEqual({ ...context, point: { x: 1, y: 0 } });
  // Values that can't be used give undefined instead of an exception, and that includes a brush or
  // a caption index that is too large.
  for (const bad of [
    null,
    { ...paint, brushSize: 2.5 },
    { ...context, selection: { kind: 'caption', index: 10_000 } },
    { ...context, point: { x: 'a', y: 0 } },
  ])
    expect(readGesture(bad)).toBeUndefined();
});

it('begins a film from one that comes with the app, and never touches what is somebody else’s', async () => {
  const startersRoot = startersRootOf(APP);
  const names = (await listVideoStarters(startersRoot)).map(({ name }) => name);
  expect(names).toEqual(['chapter-recap', 'product-tour', 'title-card']);
  const target = join(folder, 'begun');
  // The spaces around the name are ignored.
  const { files } = await copyVideoStarter({ name: ' title-card ', startersRoot, target });
  expect(files).toEqual(['composition.json', 'index.html', 'studio.json']);
  await expect(copyVideoStarter({ name: 'title-card', startersRoot, target })).rejects.toThrow(
    'already holds a composition',
  );
  // A name that is a path is compared with the list of films, and the message offers those that
  // exist.
  await expect(copyVideoStarter({ name: '../films', startersRoot, target })).rejects.toThrow(
    '"../films" is not the name of a shipped film. The films are chapter-recap, product-tour, title-card.',
  );

  const used = join(folder, 'used');
  await mkdir(used);
  // The folder holds no composition, just one file whose name the starter needs too.
  await writeFile(join(used, 'studio.json'), 'mine');
  await expect(copyVideoStarter({ name: 'title-card', startersRoot, target: used })).rejects.toThrow('EEXIST');
  // The user's file is unchanged, and none of the starter's other files were left beside it.
  expect([await readdir(used), await readFile(join(used, 'studio.json'), 'utf8')]).toEqual([['studio.json'], 'mine']);

  const installer = new VideoRuntimeInstaller(APP);
  const install = () => installer.installVideoRuntime(folder, target);
  expect(await install()).toMatchObject({ file: 'begun/tdl-video.js', reference: './tdl-video.js' });
  const runtime = join(target, 'tdl-video.js');
  const text = await readFile(runtime, 'utf8');
  // The first hundred characters stay, so the file can still be told as the app's own runtime. The
  // next install therefore replaces it with the current text.
  await writeFile(runtime, `${text.slice(0, 100)} of an older version`);
  await install();
  expect(await readFile(runtime, 'utf8')).toBe(text);
  expect(await readFile(join(target, 'assets/tdl-fonts/fonts.css'), 'utf8')).toContain('JetBrains Mono Variable');
  // Nothing of the runtime's beginning is left now, so the file counts as the user's, and
  // installing has to fail without writing over it.
  await writeFile(runtime, 'mine');
  await expect(install()).rejects.toThrow('Give that file another name');
  expect(await readFile(runtime, 'utf8')).toBe('mine');
});
