import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { VideoStudioDocument } from '../../../lib/types/video.ts';
import { newVideoEditClip } from '../../../lib/video/edit-model.ts';
import { OUTDATED_FILM, validateVideoStudio } from '../../../lib/video/studio-document.ts';
import { exportFolderOf, workFolderName } from '../jobs/export-files.ts';
import type { Video } from '../video.ts';
import { videoOperations } from './video-operations.ts';
import { VideoStudioService } from './video-studio-service.ts';

const owner = { projectId: 'p', threadId: 't' };
let root: string;
let service: VideoStudioService;

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'films-'));
  await mkdir(join(root, 'film'));
  // The member "made" means nothing to the service. It is there to show that saving keeps what it
  // doesn't know.
  const manifest = { width: 64, height: 36, fps: 10, duration: 2, made: 'by hand' };
  await writeFile(join(root, 'film/composition.json'), JSON.stringify(manifest));
  await writeFile(join(root, 'film/a.wav'), 'sound');
  const nothing = async (): Promise<void> => {};
  // Whatever directory a test names, the app answers with this one film.
  const place = { root: { path: root }, relative: 'film', display: 'film', absolute: join(root, 'film') };
  // Only the members that these tests reach are given, and the cast hides the rest from the
  // compiler. Code that begins to use another member of the app fails here at run time. The app
  // path leads four folders up, to the one that holds src, from which the runtime is installed.
  service = new VideoStudioService({
    core: {
      shell: { app: { paths: { app: join(import.meta.dirname, '../../../..') } } },
      directoryPreviews: { changed: { add: nothing }, expectWrites: nothing },
      broadcast: nothing,
    },
    studio: {
      work: { sessions: { place: async () => place }, histories: { history: nothing, historyCapability: nothing } },
    },
  } as unknown as Video);
});
afterAll(() => rm(root, { recursive: true }));

it('lets one of two saves win, and keeps a film that has lost a file in the hands of its user', async () => {
  const save = (document: VideoStudioDocument, revision: string) => service.save(owner, 'film', document, revision);
  const asset = { id: 'a', name: 'a', source: 'a.wav', kind: 'audio', duration: 9, width: 0, height: 0 } as const;
  const sound = { ...asset, hasAudio: true };
  const edit = {
    version: 1,
    background: 'black',
    duration: 4,
    assets: [sound],
    tracks: [{ id: 't', name: 't', kind: 'audio' }],
    clips: [{ ...newVideoEditClip(sound, 't', 0, 4), id: 'c' }],
  };
  const first = await service.read(owner, 'film');
  // Both saves carry the same revision. They are queued, so the first writes, and the second then
  // finds a changed document and is refused.
  const saves = await Promise.allSettled([1, 2].map(() => save(validateVideoStudio({ edit }), first.revision)));
  const refusals = saves.flatMap((each) => (each.status === 'rejected' ? [String(each.reason)] : []));
  expect(refusals).toEqual([`Error: ${OUTDATED_FILM}`]);
  const won = await service.read(owner, 'film');
  // The length went from 2 to 4 with the edit, and the clip with sound makes audio required. The
  // list of changes is empty because a first timeline has nothing to be compared with.
  expect(won).toMatchObject({
    document: { edit: { duration: 4, changes: [] } },
    manifest: { duration: 4, audioPolicy: 'required' },
  });
  expect(JSON.parse(await readFile(join(root, 'film/composition.json'), 'utf8'))).toMatchObject({ made: 'by hand' });

  await rm(join(root, 'film/a.wav'));
  // The asset stays listed although its file is gone; only the clip is removed. Saving works
  // because the saved document already named that file.
  const without = { ...edit, clips: [] };
  const cut = await save(validateVideoStudio({ edit: without }), won.revision);
  expect(cut).toMatchObject({ document: { edit: { clips: [] } }, manifest: { audioPolicy: 'silent' } });
  // A missing file that the saved document does not name is still refused.
  const unknown = { ...edit, assets: [sound, { ...sound, id: 'b', source: 'b.wav' }] };
  await expect(save(validateVideoStudio({ edit: unknown }), cut.revision)).rejects.toThrow('"b.wav" does not exist.');
});

it('refuses an agent’s change that it would not write, and takes the document as it was read', async () => {
  const { execute } = videoOperations(service);
  const { document, revision } = await service.read(owner, 'film');
  // Sends the whole document as an agent might. The unchanged timeline has to pass, even though
  // the operation doesn't write timelines.
  const write = (changes: object) =>
    execute('write', { directory: 'film', revision, document: { ...document, ...changes } }, owner);
  await expect(write({ edit: { ...document.edit, duration: 9 } })).rejects.toThrow('This changes no "edit"');
  await write({ captionStyle: 'karaoke' });
  expect((await service.read(owner, 'film')).document.captionStyle).toBe('karaoke');
});

it('clears away exports that were cut off, and leaves one that another instance is making', async () => {
  const { placement } = await service.folder(owner, 'film');
  const exports = join(root, exportFolderOf(placement));
  const own = workFolderName('a');
  // The folder's name holds the id of the process that makes the export. The parent process is
  // another one that is alive, so its folder has to survive.
  const theirs = own.replace(`${process.pid}`, `${process.ppid}`);
  for (const name of [own, theirs]) await mkdir(join(exports, name), { recursive: true });
  // Neither folder is a finished export, so there is no time to answer. Asking is also what clears
  // away the abandoned one.
  expect(await service.latestExport(owner, 'film')).toBeNull();
  expect(await readdir(exports)).toEqual([theirs]);
});
