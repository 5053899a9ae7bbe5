/*
 * Turns a film into an MP4 and three stills, and answers their paths with what the check found.
 * The sound is mixed first, then a hidden page draws the film frame by frame into an ffmpeg
 * process that joins both. All of it is written to a work folder of this run. The finished film is
 * checked there and the stills are taken from it, and only then do they replace the former export.
 * Any error on the way leaves that export as it was, and the work folder goes in either case.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { type CompositionManifest, VIDEO_PROJECT_ENTRY } from '../../../lib/design/composition-manifest.ts';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { VideoJobRecord, VideoStudioDocument, VideoStudioState } from '../../../lib/types/video.ts';
import { renameOver } from '../../base/stored-files.ts';
import { withHiddenPage } from '../../browser/views/hidden-page.ts';
import { createContainedDirectory, videoFile } from '../files/video-paths.ts';
import type { VideoJobContext } from '../media/inspect-video.ts';
import { startVideoProcess } from '../media/video-process.ts';
import { documentScript, loadFilm } from '../render/film-page.ts';
import type { FilmFolder } from '../service/film-folders.ts';
import type { Video } from '../video.ts';
import {
  captureVideoExportReviewFrame,
  checkVideoExport,
  isSilence,
  measurePeak,
  type VideoExportExpectation,
} from './check-export.ts';
import { exportFolderOf, removeAbandonedExports, videoExportFile, workFolderName } from './export-files.ts';
import {
  bounded,
  pictureArguments,
  prepareCapture,
  prepareFrameSource,
  sendFrames,
  ShownOutsideCanvas,
  type VideoFrameSource,
} from './export-picture.ts';
import { mixSound, soundParts } from './export-sound.ts';

const PARTITION = 'video-export';
const REVIEW_FRAMES = ['opening', 'middle', 'closing'] as const;

type Exported = Required<Pick<VideoJobRecord, 'files' | 'result'>>;

/** Makes a film that plays anywhere. The export before it is replaced once the new one has proved whole. */
export async function exportFilm(
  { studio, core }: Video,
  { placement, folder }: FilmFolder,
  { document, manifest: declared }: VideoStudioState,
  { signal, update }: VideoJobContext,
): Promise<Exported> {
  if (!declared) throw new Error(`${placement.display} holds no composition.json that can be read.`);
  // The length of an edit wins over the one composition.json declares, and everything below reads
  // it from this copy.
  const manifest = { ...declared, duration: document.edit?.duration ?? declared.duration };
  // A film has whole frames: 10.01 seconds at 30 fps give 300.3, so 300. Even a film of no length
  // gets one.
  const frames = Math.max(1, Math.round(manifest.duration * manifest.fps));
  // Counted back from the frames, so that the sound ends with the picture: 300 frames at 30 fps
  // are 10 seconds, not 10.01.
  const seconds = frames / manifest.fps;
  // Missing files are reported before a folder is made or any sound is mixed.
  await requireFootage(folder, document);
  await videoFile(folder, VIDEO_PROJECT_ENTRY).catch((cause: unknown) => {
    throw new Error(`${placement.display} holds no ${VIDEO_PROJECT_ENTRY}, so there is nothing to draw.`, { cause });
  });

  const root = placement.root.path;
  const exports = exportFolderOf(placement);
  const target = await createContainedDirectory(root, exports);
  // Has to run before this export makes its own folder, since folders with the id of this process
  // count as abandoned too.
  await removeAbandonedExports(target);
  const workName = workFolderName(randomUUID());
  const work = join(target, workName);
  await mkdir(work);
  try {
    update(0, 'Mixing the sound');
    const parts = soundParts(document, manifest);
    const sound = await mixSound(folder, parts, seconds, work, signal);

    update(0.02, 'Opening the film');
    const { url } = await core.directoryPreviews.open(folder);
    // The same folder as `work`, but relative to the root, as the checks below take it.
    const film = `${exports}/${workName}/film.mp4`;
    const encodedBy = await withHiddenPage(await studio.web(), PARTITION, manifest, (view) =>
      view.surface.whilePainting(async () => {
        // Inside this callback `work` is the promise to wait for, not the work folder.
        await loadFilm(view, url + VIDEO_PROJECT_ENTRY, (work, limitMs) => bounded(work, signal, limitMs));
        await requireEditablePage(view, document);
        // The user may have gone on since; picture and sound have to be of one edit.
        await bounded(view.mainFrame.evaluate(documentScript(document)), signal);
        // One run of ffmpeg for one source of frames. A second run may follow in the same film,
        // and writes over the file of the first.
        const encode = async (source: VideoFrameSource): Promise<VideoFrameSource['kind']> => {
          const { input, output } = pictureArguments(source, manifest);
          // The picture is input 0 and the sound input 1, so these arguments have to stand between
          // the picture's input and its output. Without sound nothing is mapped, as there is only
          // one stream to take.
          const audio = sound ? ['-i', sound, '-map', '0:v:0', '-map', '1:a:0', '-c:a', 'aac', '-b:a', '192k'] : [];
          const program = await startVideoProcess(
            [...input, ...audio, ...output, '-movflags', '+faststart', '-f', 'mp4', '-y', join(root, film)],
            root,
            signal,
            { isFed: true },
          );
          // Output that nobody reads could fill the pipe and bring the program to a halt.
          program.child.stdout.resume();
          try {
            await sendFrames(view, source, manifest, frames, program, signal, (done) =>
              update(0.05 + (0.85 * done) / frames, `Frame ${done} of ${frames}`),
            );
            // The input has ended by now, but the file is whole only when the program has
            // finished.
            await program.completion;
          } catch (error) {
            // Its end is awaited below, so that it no longer writes when a second run takes the
            // same file or the folder is removed.
            program.child.kill('SIGKILL');
            // The program's own reason says more than that it no longer reads.
            await program.completion.catch((reason: unknown) => {
              if (!signal.aborted && reason instanceof Error && reason.message.includes('disk is full')) throw reason;
            });
            // Passed on as it is, because the fallback below knows ShownOutsideCanvas by its
            // class.
            throw error;
          }
          return source.kind;
        };
        // When the page can't encode one of its frames, the whole film starts again from frame 0
        // with captured pictures. Capturing never throws this error, so there is no third run.
        return encode(await prepareFrameSource(view, manifest, signal)).catch(async (error: unknown) => {
          if (!(error instanceof ShownOutsideCanvas)) throw error;
          return encode(await prepareCapture(view, signal));
        });
      }),
    );

    update(0.92, 'Checking the film');
    const expected: VideoExportExpectation = {
      width: manifest.width,
      height: manifest.height,
      fps: manifest.fps,
      duration: manifest.duration,
      audio: await expectedSound(document, manifest, parts.length, sound, signal),
      audioFrom: Math.min(...parts.map(({ start }) => start), manifest.duration),
    };
    const check = await checkVideoExport(root, film, expected, signal);
    const review = await reviewFrames(root, film, `${exports}/${workName}`, manifest, signal);

    // The film has to come first, as the rename below takes its target from there.
    const files = [videoExportFile(placement), ...review.map((name) => `${exports}/${name}`)];
    await renameOver(join(root, film), join(root, files[0] ?? ''));
    for (const name of review) await renameOver(join(work, name), join(target, name));
    return { files: files.map(toPosixPath), result: { ...check, frames, encodedBy } };
  } finally {
    // After a success this removes what was not moved out, such as the mixed sound.
    await rm(work, { recursive: true, force: true });
  }
}

/**
 * With an edit, only assets that a clip uses have to be there; without one, the audio tracks.
 * Stops at the first file that is missing.
 */
async function requireFootage(folder: string, { edit, audioTracks }: VideoStudioDocument): Promise<void> {
  const used = new Set(edit?.clips.map(({ assetId }) => assetId));
  const files = edit ? edit.assets.filter(({ id }) => used.has(id)) : audioTracks;
  for (const file of files)
    await videoFile(folder, file.source).catch((cause: unknown) => {
      // Not every entry has a name of its own; the file name stands in for it.
      const name = 'name' in file ? file.name : basename(file.source);
      throw new Error(`The file "${name}" of this film is missing. Put ${file.source} back, or remove its clips.`, {
        cause,
      });
    });
}

/** Otherwise the film would come out without its edit. */
async function requireEditablePage(
  view: { mainFrame: { evaluate(source: string): Promise<unknown> } },
  { edit }: VideoStudioDocument,
): Promise<void> {
  // Runs in the page, so it is text. Both the canvas and the TDLVideo object have to be there.
  const canEdit = 'globalThis.tdlVideoCanvas instanceof HTMLCanvasElement && typeof TDLVideo === "object"';
  // A film without an edit passes, whatever its page draws with.
  if (!edit || (await view.mainFrame.evaluate(canEdit)) === true) return;
  throw new Error(
    'The page of this film does not draw through TDLVideo, so its timeline has no effect. Ask the agent to load ./tdl-video.js and to call TDLVideo.useCanvas and TDLVideo.bind.',
  );
}

/** Footage may have a sound that is silent, which is no fault of the export. */
async function expectedSound(
  { edit }: VideoStudioDocument,
  { audioPolicy, duration }: CompositionManifest,
  parts: number,
  sound: string | undefined,
  signal: AbortSignal,
): Promise<VideoExportExpectation['audio']> {
  // Without an edit the composition itself says what sound to expect.
  if (!edit) return audioPolicy;
  // There may be parts and still no mix, when all of them start after the film has ended.
  if (parts === 0 || !sound) return 'silent';
  return isSilence(await measurePeak('/', sound, 0, duration, signal)) ? null : 'required';
}

async function reviewFrames(
  root: string,
  film: string,
  folder: string,
  { duration, fps }: CompositionManifest,
  signal: AbortSignal,
): Promise<string[]> {
  const names: string[] = [];
  for (const [index, name] of REVIEW_FRAMES.entries()) {
    // For a film of 10 seconds these are 0, 5 and 10. No frame begins at 10, so that sample is
    // marked as the last and carries the frame rate.
    const sample = { time: (duration * index) / 2, last: index === REVIEW_FRAMES.length - 1, fps };
    const file = `${name}.jpg`;
    await captureVideoExportReviewFrame(root, film, `${folder}/${file}`, sample, signal);
    names.push(file);
  }
  return names;
}
