/*
 * Reads and saves films, and owns what is made of them: jobs, frame previews, the editor and the
 * installed runtime. Every call finds the film's folder anew from its owner and directory. Saves
 * of one folder run one after another, and each compares the caller's revision with the document
 * on disk before it writes, then updates the manifest and captures the history. On quitting,
 * dispose waits for saves that are still under way.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { VIDEO_PROJECT_MANIFEST, VIDEO_STUDIO_FILE } from '../../../lib/design/composition-manifest.ts';
import { errorCode, isMissing } from '../../../lib/error-code.ts';
import type { VideoEdit, VideoStudioDocument, VideoStudioState } from '../../../lib/types/video.ts';
import { assertRecord } from '../../../lib/validation.ts';
import { recordVideoEditChange } from '../../../lib/video/edit-model.ts';
import { OUTDATED_FILM, validateVideoStudio } from '../../../lib/video/studio-document.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { readCompositionManifest } from '../../design/roots/work-folders.ts';
import { readVideoStudio, writeVideoStudio } from '../document/studio-file.ts';
import { videoFile } from '../files/video-paths.ts';
import { VideoEditorService } from '../editor/video-editor-service.ts';
import { exportFolderOf, exportMadeAt, removeAbandonedExports } from '../jobs/export-files.ts';
import { VideoJobs } from '../jobs/video-jobs.ts';
import { VideoFramePreview } from '../render/frame-preview.ts';
import { VIDEO_RUNTIME_FILE, VideoRuntimeInstaller } from '../render/install-runtime.ts';
import type { Video } from '../video.ts';
import { type FilmFolder, type FilmOwner, findFilm } from './film-folders.ts';

/** Films as pages and agents see them: what is saved of each, and what is made of it. */
export class VideoStudioService {
  readonly video: Video;
  readonly runtime: VideoRuntimeInstaller;
  readonly editor: VideoEditorService;
  readonly framePreviews: VideoFramePreview;
  readonly jobs = new VideoJobs();
  /** The last save of each folder. */
  readonly #writes = new Map<string, Promise<unknown>>();

  constructor(video: Video) {
    this.video = video;
    this.runtime = new VideoRuntimeInstaller(video.core.shell.app.paths.app);
    this.framePreviews = new VideoFramePreview({ web: video.studio.web, previews: video.core.directoryPreviews });
    // The editor gets functions of this service instead of access to the files, so its saves take
    // part in the same queue and revision check as all others.
    this.editor = new VideoEditorService({
      video,
      runtime: this.runtime,
      folder: (owner, directory) => this.folder(owner, directory),
      read: (owner, directory) => this.read(owner, directory),
      save: (...save) => this.save(...save),
    });
  }

  folder(owner: FilmOwner, directory: string): Promise<FilmFolder> {
    return findFilm(this.video, owner, directory);
  }

  async read(owner: FilmOwner, directory: string): Promise<VideoStudioState> {
    return stateOf((await this.folder(owner, directory)).folder);
  }

  /** Refused when the document is no longer the one that the caller has read. */
  async save(
    owner: FilmOwner,
    directory: string,
    document: unknown,
    expected: unknown,
    cause: 'user' | 'agent' = 'user',
  ): Promise<VideoStudioState> {
    const film = await this.folder(owner, directory);
    const { folder } = film;
    // No await lies between this line and the one that stores the new task, so two saves can't
    // both queue behind the same predecessor.
    const former = this.#writes.get(folder) ?? Promise.resolve();
    // A failed save must not fail the next one, so its error is dropped here. Its own caller still
    // receives it.
    const task = former.catch(() => undefined).then(() => this.#save(owner, film, document, expected, cause));
    this.#writes.set(folder, task);
    try {
      return await task;
    } catch (error) {
      // Other errors, the refusal of an outdated revision among them, pass on unchanged.
      if (errorCode(error) === 'ENOSPC') throw new Error('The disk is full.', { cause: error });
      throw error;
    } finally {
      // If another save has queued up meanwhile, the entry is that save's and has to stay for the
      // next one to wait on.
      if (this.#writes.get(folder) === task) this.#writes.delete(folder);
    }
  }

  /** When it was made. */
  async latestExport(owner: FilmOwner, directory: string): Promise<number | null> {
    const { placement } = await this.folder(owner, directory);
    // Work folders of this app's own exports count as abandoned only while no job runs, hence the
    // question about busy jobs.
    await removeAbandonedExports(join(placement.root.path, exportFolderOf(placement)), () => !this.jobs.isBusy());
    return exportMadeAt(placement);
  }

  async dispose(): Promise<void> {
    // A closing window saves what its user has changed last.
    await Promise.allSettled([...this.#writes.values(), this.jobs.dispose(), this.framePreviews.dispose()]);
  }

  async #save(
    owner: FilmOwner,
    { placement, folder }: FilmFolder,
    raw: unknown,
    expected: unknown,
    cause: 'user' | 'agent',
  ): Promise<VideoStudioState> {
    const current = await readVideoStudio(folder);
    // This has to be checked inside the queued task. Checked earlier, two saves with the same
    // revision would both pass.
    if (typeof expected !== 'string' || expected !== revisionOf(current)) throw new Error(OUTDATED_FILM);
    const next = validateVideoStudio(raw);
    const known = sourcesOf(current);
    for (const source of sourcesOf(next))
      await videoFile(folder, source).catch((error: unknown) => {
        // Otherwise a file that went missing would keep the user from saving anything, even a cut without it.
        if (!isMissing(error) || !known.has(source)) throw error;
      });
    // A film's first timeline shows what the film was before.
    if (next.edit && current.edit) {
      // When captions or their look have changed, the old and the new ones both count, so that the
      // places of removed captions are covered too.
      const captionRanges = captionsOf(current) === captionsOf(next) ? [] : [...current.captions, ...next.captions];
      recordVideoEditChange(current.edit, next.edit, cause, captionRanges);
    }
    const { directoryPreviews } = this.video.core;
    // Taken before the write so that the history holds the state that is about to be replaced, and
    // again after it for the new one.
    await this.#captureHistory(owner, placement.display, cause);
    // The editor has shown its pages what it saves of a timeline. All else is loaded anew.
    if (cause === 'user' && next.edit)
      directoryPreviews.expectWrites(folder, [VIDEO_STUDIO_FILE, VIDEO_PROJECT_MANIFEST, VIDEO_RUNTIME_FILE]);
    // The document is written first, and the manifest then follows what was written. Without a
    // timeline, manifest and runtime are left alone.
    const { edit } = await writeVideoStudio(folder, next);
    if (edit) {
      await writeManifest(folder, edit);
      await this.runtime.installVideoRuntime(placement.root.path, folder);
    }
    this.framePreviews.documentSaved();
    await this.#captureHistory(owner, placement.display, cause);
    // Read back from disk, so that the caller gets the revision that its next save will be
    // compared with.
    return stateOf(folder);
  }

  /** Also tells pages that the film has changed. */
  async #captureHistory({ projectId, threadId }: FilmOwner, directory: string, cause: 'user' | 'agent'): Promise<void> {
    const { histories } = this.video.studio.work;
    if (cause === 'user') await histories.history(projectId, threadId, directory);
    else await histories.historyCapability(projectId, threadId, { directory });
    this.video.core.broadcast('design:historyChanged', projectId, directory);
  }
}

async function stateOf(folder: string): Promise<VideoStudioState> {
  const [document, manifest] = await Promise.all([readVideoStudio(folder), readCompositionManifest(folder)]);
  return { document, revision: revisionOf(document), manifest: manifest ?? null };
}

/**
 * Made from the content, not from a counter or a file time: saving an identical document gives the
 * same revision, and a change to the manifest alone leaves it as it is.
 */
function revisionOf(document: VideoStudioDocument): string {
  return createHash('sha256').update(JSON.stringify(document)).digest('hex');
}

function sourcesOf({ audioTracks, edit }: VideoStudioDocument): Set<string> {
  return new Set([...audioTracks, ...(edit?.assets ?? [])].map(({ source }) => source));
}

function captionsOf({ captions, captionStyle, captionAppearance }: VideoStudioDocument): string {
  return JSON.stringify([captions, captionStyle, captionAppearance]);
}

/** The composition is as long as its edit. What else its manifest says stays. */
async function writeManifest(folder: string, { duration, clips, tracks, assets }: VideoEdit): Promise<void> {
  const file = await videoFile(folder, VIDEO_PROJECT_MANIFEST);
  const manifest = assertRecord(JSON.parse(await readFile(file, 'utf8')), VIDEO_PROJECT_MANIFEST);
  // A single clip has to meet all three conditions. One with volume 1 on a muted track is silent,
  // and so is one whose asset has no audio.
  const isAudible = clips.some(
    ({ volume, trackId, assetId }) =>
      volume > 0 &&
      tracks.some(({ id, muted }) => id === trackId && !muted) &&
      assets.some(({ id, hasAudio }) => id === assetId && hasAudio),
  );
  // Known members are replaced in place and the others are kept. An empty timeline of 0 seconds is
  // written as 0.1.
  const next = {
    ...manifest,
    duration: Math.max(0.1, duration),
    audioPolicy: isAudible ? 'required' : 'silent',
    // A silent composition may not list a soundtrack; the edit has it among its files.
    ...(!isAudible && 'audio' in manifest && { audio: [] }),
  };
  const text = JSON.stringify(next, null, 2);
  // Both sides are formatted alike, so a manifest that differs only in its spacing is not
  // rewritten.
  if (text !== JSON.stringify(manifest, null, 2)) await replaceFile(join(folder, VIDEO_PROJECT_MANIFEST), text);
}
