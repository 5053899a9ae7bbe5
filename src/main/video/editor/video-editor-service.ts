import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { webOrigin } from '../../../lib/browser/addresses.ts';
import type {
  VideoEditAsset,
  VideoEditGesture,
  VideoEditorSelection,
  VideoStudioDocument,
  VideoStudioState,
} from '../../../lib/types/video.ts';
import { validateCaptionAppearance } from '../../../lib/video/captions.ts';
import { validateVideoStudio } from '../../../lib/video/studio-document.ts';
import { validateVideoBrushStroke, validateVideoEditRect } from '../../../lib/video/validate-edit.ts';
import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import { migrateVideoEdit } from '../document/migrate-edit.ts';
import type { VideoRuntimeInstaller } from '../render/install-runtime.ts';
import type { FilmFolder, FilmOwner } from '../service/film-folders.ts';
import type { Video } from '../video.ts';
import { applyVideoEditOperations } from './apply-operations.ts';
import { importAsset, importedPaths } from './import-media.ts';

const MAX_PAGES = 8;
const DEFAULT_FPS = 30;

export interface EditorOptions {
  video: Video;
  runtime: VideoRuntimeInstaller;
  folder(owner: FilmOwner, directory: string): Promise<FilmFolder>;
  read(owner: FilmOwner, directory: string): Promise<VideoStudioState>;
  save(
    owner: FilmOwner,
    directory: string,
    document: unknown,
    revision: unknown,
    cause: 'user' | 'agent',
  ): Promise<VideoStudioState>;
}

/** Makes compositions editable, and keeps the pages that show one in step with the editor. */
export class VideoEditorService {
  readonly #options: EditorOptions;
  readonly #importing = createWorkQueue(1);
  /** The wait for a gesture that each page has under way. */
  readonly #bridges = new Map<number, object>();

  constructor(options: EditorOptions) {
    this.#options = options;
  }

  async enable(owner: FilmOwner, directory: string, cause: 'user' | 'agent'): Promise<VideoStudioState> {
    const { folder, read, save, runtime } = this.#options;
    const state = await read(owner, directory);
    const film = await folder(owner, directory);
    if (!state.manifest)
      throw new Error(`${film.placement.display} holds no composition.json that can be read, so it is no film yet.`);
    await runtime.installVideoRuntime(film.folder, film.folder);
    if (state.document.edit) return state;
    const edit = await migrateVideoEdit(film.folder, state.document, state.manifest, new AbortController().signal);
    return save(owner, directory, { ...state.document, edit }, state.revision, cause);
  }

  /** For agents. */
  async apply(owner: FilmOwner, directory: string, revision: unknown, operations: unknown): Promise<VideoStudioState> {
    const state = await this.#options.read(owner, directory);
    const { document, manifest } = state;
    if (!document.edit) throw new Error('Enable the editable timeline first');
    if (revision !== state.revision)
      throw new Error('The edit changed. Read the current revision before applying commands.');
    const edit = applyVideoEditOperations(document.edit, operations, manifest?.fps ?? DEFAULT_FPS);
    return this.#options.save(owner, directory, { ...document, edit }, state.revision, 'agent');
  }

  /** Copies files into the composition. The document that names them is the caller's to save. */
  async importAssets(owner: FilmOwner, directory: string, given: unknown): Promise<VideoEditAsset[]> {
    const paths = importedPaths(given);
    return this.#importing(async () => {
      const { folder } = await this.#options.folder(owner, directory);
      const { privilegedIpc, directoryPreviews } = this.#options.video.core;
      const assets: VideoEditAsset[] = [];
      try {
        for (const path of paths) {
          const asset = await importAsset(folder, path, (chosen) =>
            privilegedIpc.resolveScopedPath(chosen).catch(() => undefined),
          );
          // No page shows it yet.
          directoryPreviews.expectWrites(folder, [asset.source, 'assets']);
          assets.push(asset);
        }
      } catch (error) {
        // Nobody would hear of those before it.
        await Promise.all(assets.map(({ source }) => rm(join(folder, source), { force: true })));
        throw error;
      }
      return assets;
    });
  }

  /** Shows a document that is not saved yet wherever the film is open. */
  async preview(
    owner: FilmOwner,
    directory: string,
    raw: unknown,
    selection: VideoEditorSelection | null,
  ): Promise<void> {
    const document = validateVideoStudio(raw);
    const pages = (await this.#pagesOf(owner, directory)).slice(0, MAX_PAGES);
    for (const page of pages) {
      const isShown = await page.mainFrame.evaluate(previewScript(document, selection)).catch(() => false);
      if (isShown === true && !this.#bridges.has(page.id)) this.#armGesture(page, owner, directory);
    }
  }

  async stop(owner: FilmOwner, directory: string): Promise<void> {
    for (const page of await this.#pagesOf(owner, directory)) {
      this.#bridges.delete(page.id);
      await page.mainFrame.evaluate('globalThis.TDLVideo?.stopEditing?.()').catch(() => undefined);
    }
  }

  async #pagesOf(owner: FilmOwner, directory: string): Promise<View[]> {
    const { core, browser } = this.#options.video;
    const { folder } = await this.#options.folder(owner, directory);
    const origin = webOrigin((await core.directoryPreviews.open(folder)).url);
    const tabs = browser?.loaded?.tabs.all() ?? [];
    return tabs
      .map(({ view }) => view)
      .filter((view) => !view.isDestroyed() && webOrigin(view.navigation.url) === origin);
  }

  /** Waits for one gesture after the other, until the page has none to give any more. */
  #armGesture(page: View, owner: FilmOwner, directory: string): void {
    if (page.isDestroyed()) return;
    const token = {};
    this.#bridges.set(page.id, token);
    const isCurrent = (): boolean => this.#bridges.get(page.id) === token;
    void page.mainFrame
      .evaluate('globalThis.TDLVideo.takeGesture()')
      .then((answer) => {
        if (!isCurrent() || page.isDestroyed()) return;
        this.#bridges.delete(page.id);
        const gesture = readGesture(answer);
        if (!gesture) return;
        this.#options.video.core.broadcast('video:gesture', owner.projectId, owner.threadId, directory, gesture);
        this.#armGesture(page, owner, directory);
      })
      .catch((error: unknown) => {
        if (isCurrent()) this.#bridges.delete(page.id);
        if (!page.isDestroyed()) Logger.dev('Video editing gesture ended', error);
      });
  }
}

/** Evaluates to whether the page shows it. */
const previewScript = (document: VideoStudioDocument, selection: VideoEditorSelection | null): string => `(async () => {
  if ('__tdlEditPreviewDisabled' in globalThis || typeof globalThis.TDLVideo?.setStudio !== 'function') return false;
  await TDLVideo.setStudio(${JSON.stringify(document)}, ${JSON.stringify(selection)});
  return true;
})()`;

/** What a page says is not to be relied on. Nothing for what is no gesture; fails for one whose figures are wrong. */
export function readGesture(answer: unknown): VideoEditGesture | undefined {
  const selection = isRecord(answer) ? readSelection(answer['selection']) : undefined;
  if (!isRecord(answer) || !selection) return undefined;
  const { kind, captionAppearance, brushSize, point } = answer;
  const gesture: VideoEditGesture = { selection, rect: validateVideoEditRect(answer['rect']) };
  if (kind === 'select' || kind === 'context' || kind === 'paint') gesture.kind = kind;
  if (selection.kind === 'caption' && captionAppearance !== undefined)
    gesture.captionAppearance = validateCaptionAppearance(captionAppearance);
  if (kind === 'paint') {
    if (typeof brushSize !== 'number' || !(brushSize > 0 && brushSize <= 2)) return undefined;
    gesture.stroke = validateVideoBrushStroke(answer['stroke']);
    gesture.brushSize = brushSize;
  }
  if (kind === 'context' && isRecord(point)) {
    const { x, y } = point;
    if (typeof x !== 'number' || typeof y !== 'number' || !Number.isFinite(x) || !Number.isFinite(y)) return undefined;
    gesture.point = { x: Math.min(1, Math.max(0, x)), y: Math.min(1, Math.max(0, y)) };
  }
  return gesture;
}

function readSelection(value: unknown): VideoEditGesture['selection'] | undefined {
  if (!isRecord(value)) return undefined;
  const { kind, id, index } = value;
  if ((kind === 'clip' || kind === 'region') && typeof id === 'string' && id.length <= 96) return { kind, id };
  const isIndex = typeof index === 'number' && Number.isInteger(index) && index >= 0 && index <= 9_999;
  return kind === 'caption' && isIndex ? { kind, index } : undefined;
}
