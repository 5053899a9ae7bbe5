/*
 * Runs the conversion of a composition into a timeline on real media, and checks how the studio
 * document is read and written. ffmpeg makes a film and a tone once, and the tests share the
 * temporary folder that holds them. The first test saves a document with an edit there, and the
 * third reads and alters that document, so their order counts. The last one works with a folder of
 * its own and with links that lead out of the project.
 */
import { execFile } from 'node:child_process';
import { copyFile, mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { describeVideoProjectManifest } from '../../../lib/design/composition-manifest.ts';
import { videoFolder, videoTargetFolder } from '../files/video-paths.ts';
import { migrateVideoEdit } from './migrate-edit.ts';
import { readVideoStudio, writeVideoStudio } from './studio-file.ts';

let root: string;
let folder: string;
const { signal } = new AbortController();

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'film-'));
  // The folder is made from a path with `.` and a doubled slash, so such spellings have to be
  // accepted.
  folder = await videoTargetFolder(root, 'a/./films//one');
  // Four seconds of footage, and three of a tone.
  const picture = 'testsrc=size=64x36:rate=10:duration=4';
  // The film has no sound stream, which is why `hasAudio` is expected to be false. Its 64 by 36
  // pixels are what the crop is measured against.
  const film = ['-f', 'lavfi', '-i', picture, '-pix_fmt', 'yuv420p', join(folder, 'film.mp4')];
  const tone = ['-f', 'lavfi', '-i', 'sine=duration=3', join(folder, 'tone.wav')];
  for (const args of [film, tone]) await promisify(execFile)('ffmpeg', ['-loglevel', 'error', ...args]);
});
afterAll(() => rm(root, { recursive: true, force: true }));

it('keeps the cuts, the crop, the covered parts and the sound of a composition that becomes a timeline', async () => {
  const manifest = describeVideoProjectManifest({ width: 64, height: 36, duration: 5, fps: 10 });
  // The tag in capitals and `data-src` both have to be recognised. The crop begins at 16/64 and
  // 9/36, a quarter in, and spans 32/64 and 18/36, a half each way.
  await writeFile(
    join(folder, 'index.html'),
    `<VIDEO muted data-src="film.mp4"></VIDEO><script>
    context.drawImage(video, 16, 9, 32, 18, 0, 0, 64, 36); if (target >= 1.5 && target<2.5) context.fillRect(0, 0, 64, 36);</script>`,
  );
  // The second segment names no `sourceStart`, so it shows the footage from 0.
  await writeFile(
    join(folder, 'edit-map.json'),
    JSON.stringify({
      segments: [
        { start: 0, duration: 1, sourceStart: 2 },
        { start: 1, duration: 2 },
      ],
    }),
  );
  // Four seconds are asked of the tone, but after a trim of 2 s only one of its three is left, so
  // the clip becomes 1 s long.
  const document = await writeVideoStudio(folder, {
    captions: [{ text: 'Hello', start: 0, end: 1 }],
    audioTracks: [{ source: 'tone.wav', start: 1, trim: 2, duration: 4, gain: 0.5 }],
  });
  const edit = await migrateVideoEdit(folder, document, manifest, signal);
  expect(edit).toMatchObject({ background: 'black', duration: 5 });
  expect(edit.assets).toMatchObject([
    { name: 'film.mp4', kind: 'video', duration: 4, width: 64, height: 36, hasAudio: false },
    { name: 'tone.wav', kind: 'audio', duration: 3, width: 0, hasAudio: true },
  ]);
  expect(edit.clips.map((clip) => [clip.trackId, clip.start, clip.duration, clip.sourceStart, clip.volume])).toEqual([
    ['picture', 0, 1, 2, 0],
    ['picture', 1, 2, 0, 0],
    ['dialogue', 1, 1, 2, 0.5],
  ]);
  expect(edit.clips[0]!.crop).toEqual({ x: 0.25, y: 0.25, width: 0.5, height: 0.5 });
  // The page covers the footage from 1.5 s to 2.5 s. The first clip shows 2 to 3 s, so its cover
  // is the film's first half second. The second shows 0 to 2 s from film time 1, so its cover
  // starts at 1 + 1.5 = 2.5 s.
  expect(edit.regions.map(({ start, duration }) => [start, duration])).toEqual([
    [0, 0.5],
    [2.5, 0.5],
  ]);
  // The captions have a track, too, so that the converted document can be saved.
  expect((await writeVideoStudio(folder, { ...document, edit })).captions[0]!.trackId).toBe('captions');
  // Validation on saving and on reading must leave the edit as the migration made it.
  expect((await readVideoStudio(folder)).edit).toEqual(edit);
});

it('finds footage by its address, whatever stands in its name', async () => {
  const other = await videoTargetFolder(root, 'named');
  await copyFile(join(folder, 'film.mp4'), join(other, "Tom's & Ann's clip.mp4"));
  // The address mixes a percent escape, two entities and a fragment. The `#` inside `&#39;` must
  // not be taken for the start of the fragment.
  await writeFile(join(other, 'index.html'), `<video src="Tom's%20&amp; Ann&#39;s clip.mp4#t=1"></video>`);
  const manifest = describeVideoProjectManifest({ width: 64, height: 36, duration: 2 });
  const { assets } = await migrateVideoEdit(other, await readVideoStudio(other), manifest, signal);
  expect(assets).toMatchObject([{ name: "Tom's & Ann's clip.mp4", duration: 4 }]);
});

it('finds out that a file has become longer, and refuses what is still too short', async () => {
  const document = await readVideoStudio(folder);
  const path = join(folder, 'studio.json');
  // The stored length is wrong on purpose. Reading measures the film again and puts 4 in place of
  // 1.
  document.edit!.assets[0]!.duration = 1;
  await writeFile(path, JSON.stringify(document));
  expect((await readVideoStudio(folder)).edit!.assets[0]!.duration).toBe(4);
  // This clip starts at 2 s in the footage, so three seconds would need 5 s of a film that has 4.
  document.edit!.clips[0]!.duration = 3;
  await writeFile(path, JSON.stringify(document));
  await expect(readVideoStudio(folder)).rejects.toThrow('"film.mp4" from 2 s to 5 s, but the file is 4 s long');
});

it('neither reads nor writes outside the project, and takes a missing document for an empty one', async () => {
  // This lies beside `root` rather than in it, so the test has to remove it itself.
  const outside = await mkdtemp(join(tmpdir(), 'outside-'));
  const other = join(root, 'other');
  await mkdir(other);
  await expect(readVideoStudio(other)).resolves.toMatchObject({ version: 1, captions: [], captionStyle: 'plain' });
  await writeFile(join(outside, 'studio.json'), '{}');
  await symlink(join(outside, 'studio.json'), join(other, 'studio.json'));
  await symlink(outside, join(root, 'out'));
  // A link that leads outside is an error and isn't treated like a missing document, which would
  // give an empty one.
  await expect(readVideoStudio(other)).rejects.toThrow('The file must stay inside the project, including symlinks');
  await expect(writeVideoStudio(other, {})).rejects.toThrow('The file must stay inside the project');
  await expect(videoTargetFolder(root, 'out/film')).rejects.toThrow('The folder must stay inside the project');
  // The path would still end inside the project, but `..` is refused in itself.
  await expect(videoTargetFolder(root, 'a/../b')).rejects.toThrow('directory must stay inside the project');
  await expect(videoFolder(root, '.')).rejects.toThrow('The folder must stay inside the project');
  await expect(videoFolder(root, 'c:/film')).rejects.toThrow('directory must be a project-relative folder');
  // A write through the link would have left a complete document here instead of `{}`.
  expect(await readFile(join(outside, 'studio.json'), 'utf8')).toBe('{}');
  await rm(outside, { recursive: true });
});
