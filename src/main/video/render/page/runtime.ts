// What a composition's page draws and plays with: the global `TDLVideo`.
import type { CompositionManifest } from '../../../../lib/design/composition-manifest.ts';
import type { VideoAudioTrack, VideoEditorSelection, VideoStudioDocument } from '../../../../lib/types/video.ts';
import { captionAppearance, captionBounds, drawCaptions } from './captions.ts';
import { clamp } from './clip-time.ts';
import { contextOf, onFrame } from './edit-picture.ts';
import { createVideoEditRenderer } from './edit-renderer.ts';
import { mediaReady, seekMedia, sourceUrl } from './media.ts';
import { ease, easings, interpolate, morphPath, pivot, polygon, progress, strokePath, trackingAt } from './shapes.ts';
import { previewTransport } from './transport.ts';

type Draw = (seconds: number) => unknown;

/** A playing track is moved when it is this far from the picture. */
const TRACK_DRIFT_SECONDS = 0.25;

const page = globalThis as unknown as {
  TDLVideo: unknown;
  tdlVideoCanvas?: HTMLCanvasElement;
  tdlRenderFrame?: Draw;
};
const query = new URLSearchParams(location.search);
/**
 * In a page opened for capture the tracks are moved to their time but never played.
 */
const isFrozen = query.has('tdl-capture');

/**
 * Stands when no studio.json exists. Fields that the file leaves out keep these values, as it is
 * spread over them.
 */
let studio: VideoStudioDocument = { version: 1, controls: [], captions: [], captionStyle: 'plain', audioTracks: [] };
let tracks: VideoAudioTrack[] = [];
let trackElements: HTMLAudioElement[] = [];
let draw: Draw | undefined;
/** An edit's captions lie above its clips, so the page does not draw them below. */
let captionsLieAbove = false;
/**
 * The page holds this very object through TDLVideo, so it is emptied and refilled in place, never
 * replaced.
 */
const parameters: Record<string, string | number | boolean> = {};

const renderer = createVideoEditRenderer({
  captionBounds: (index, width, height) =>
    page.tdlVideoCanvas ? captionBounds(contextOf(page.tdlVideoCanvas), studio, index, width, height) : null,
  captionAppearance(index) {
    const caption = studio.captions[index];
    return caption ? captionAppearance(studio, caption) : null;
  },
});

const ready = start();
// Every draw waits for it and tells of its failure.
ready.catch(() => {});

/**
 * Loads fonts, then the saved studio, then the tracks. A missing studio.json is fine, but any
 * other failed answer stops the start. Only when the studio names no tracks is composition.json
 * read, and each of its sounds then runs from 0 for the film's whole length at full gain.
 */
async function start(): Promise<void> {
  await loadFonts();
  const answer = await fetch('./studio.json', { cache: 'no-store' });
  if (answer.ok) studio = { ...studio, ...(await answer.json()) };
  else if (answer.status !== 404) throw new Error('Cannot read video controls');
  fillParameters();
  tracks = studio.audioTracks;
  if (tracks.length > 0) return;
  const found = await fetch('./composition.json', { cache: 'no-store' });
  if (!found.ok) throw new Error('Cannot read composition audio');
  const { audio = [], duration }: Partial<CompositionManifest> & { duration: number } = await found.json();
  tracks = audio.map((source) => ({ source, start: 0, trim: 0, duration, gain: 1 }));
}

function loadFonts(): Promise<void> {
  return new Promise((resolve) => {
    const link = document.createElement('link');
    link.rel = 'stylesheet';
    link.href = './assets/tdl-fonts/fonts.css';
    link.addEventListener('load', () => resolve());
    // A missing stylesheet must not hold up the film, so an error settles this too.
    link.addEventListener('error', () => resolve());
    document.head.append(link);
  });
}

function fillParameters(): void {
  for (const key of Object.keys(parameters)) delete parameters[key];
  for (const { key, value } of studio.controls) parameters[key] = value;
}

async function initialise(): Promise<void> {
  await ready;
  await document.fonts.ready;
  // An edit's sound comes from its clips, so no track elements are made.
  if (studio.edit) return;
  trackElements = await Promise.all(
    tracks.map(async ({ source, start: begin, trim, duration }) => {
      const element = new Audio(sourceUrl(source));
      element.preload = 'auto';
      element.dataset['tdlTrackStart'] = String(begin);
      element.dataset['tdlTrackTrim'] = String(trim);
      element.dataset['tdlTrackDuration'] = String(duration);
      await mediaReady(element);
      return element;
    }),
  );
}

/**
 * Puts each track at the film's second and starts or pauses it. Without a transport the film
 * counts as playing, unless the page is frozen. Elements are matched to tracks by index, which
 * holds because they were made in the same order.
 */
async function playTracks(seconds: number): Promise<void> {
  const transport = previewTransport();
  const isPlaying = !isFrozen && (transport ? transport.playing : true);
  for (const [index, { start: begin, trim, duration, gain }] of tracks.entries()) {
    const element = trackElements[index];
    if (!element) continue;
    const local = seconds - begin;
    // The end is excluded: a track with start 2 and duration 5 sounds from 2 up to just before 7.
    const isActive = local >= 0 && local < duration;
    element.volume = clamp(gain, 0, 1);
    if (!isActive || !isPlaying) element.pause();
    if (!isActive) continue;
    // At second 6, a track that starts at 2 with a trim of 1.5 is 4 seconds in and stands at 5.5
    // of its file.
    const target = local + trim;
    if (element.paused || Math.abs(element.currentTime - target) > TRACK_DRIFT_SECONDS)
      await seekMedia(element, target);
    if (isPlaying && element.paused) element.play().catch(() => {});
  }
}

async function renderFrame(initialised: Promise<void>, seconds: number): Promise<void> {
  await initialised;
  const canvas = page.tdlVideoCanvas;
  if (!studio.edit || !canvas) {
    await playTracks(seconds);
    await draw?.(seconds);
    return;
  }
  // Track elements may exist from before setStudio brought in an edit, and would sound along with
  // its clips.
  for (const element of trackElements) element.pause();
  // While the page draws its own picture, the flag turns its calls of drawCaptions into nothing.
  // It is reset even when that draw throws, or captions would stay away from later draws without
  // an edit.
  await renderer.render(studio, canvas, seconds, async () => {
    captionsLieAbove = true;
    try {
      await draw?.(seconds);
    } finally {
      captionsLieAbove = false;
    }
  });
  // Comes after the renderer is done, since clips painted later would cover the captions.
  onFrame(canvas, (context) => drawCaptions(context, studio, seconds, canvas.width, canvas.height));
}

page.TDLVideo = {
  ready,
  parameters,
  async bind(drawFrame: Draw): Promise<void> {
    draw = drawFrame;
    const initialised = initialise();
    const render = (seconds: number): Promise<void> => renderFrame(initialised, seconds);
    // Set before the wait, so a caller may ask for a frame at once; the frame itself waits for the
    // initialising.
    page.tdlRenderFrame = render;
    await initialised;
    // With no transport to ask for frames, one is drawn here, at the query's time or at 0 when
    // that is absent or not a number.
    if (!previewTransport()) await render(Number(query.get('tdl-time')) || 0);
  },
  useCanvas(canvas: HTMLCanvasElement): void {
    page.tdlVideoCanvas = canvas;
  },
  drawCaptions(context: CanvasRenderingContext2D, seconds: number, width: number, height: number): void {
    if (!captionsLieAbove) drawCaptions(context, studio, seconds, width, height);
  },
  progress,
  interpolate,
  ease,
  easings,
  strokePath,
  pivot,
  polygon,
  morphPath,
  trackingAt,
  seekMedia,
  mediaReady,

  /** The app's editor shows what is not saved yet. */
  async setStudio(next: VideoStudioDocument, selection: VideoEditorSelection | null): Promise<void> {
    // Otherwise a start still under way could overwrite the new studio with the saved one.
    await ready;
    studio = next;
    fillParameters();
    renderer.setSelection(selection);
    if (!studio.edit) return;
    const transport = previewTransport();
    transport?.setDuration?.(studio.edit.duration);
    // During playback no extra frame is forced. When standing, the transport is asked to freeze at
    // its present time, and without that ability the frame at 0 is drawn.
    if (!page.tdlVideoCanvas || transport?.playing === true) return;
    if (transport?.freezeAt) await transport.freezeAt(transport.time);
    else await page.tdlRenderFrame?.(0);
  },
  takeGesture: () => renderer.takeGesture(),
  stopEditing: () => renderer.stopEditing(),
};
