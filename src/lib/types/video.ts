import type { CompositionManifest } from '../design/composition-manifest.ts';

/**
 * A composition's `studio.json`. Times are seconds of the composition's timeline; places and sizes are fractions of the
 * frame.
 */
export interface VideoStudioDocument {
  version: 1;
  controls: VideoStudioControl[];
  /** In time order, and never two at once. */
  captions: VideoCaption[];
  captionStyle: VideoCaptionStyle;
  /** The sound of a composition without an `edit`. */
  audioTracks: VideoAudioTrack[];
  /** From when the user switches editing on. */
  edit?: VideoEdit;
  captionTransition?: VideoCaptionTransition;
  captionAppearance?: VideoCaptionAppearance;
}

interface ControlName {
  key: string;
  label: string;
}

/** A value of the page that the user may change. */
export type VideoStudioControl =
  | (ControlName & { kind: 'number'; value: number; min: number; max: number })
  | (ControlName & { kind: 'switch'; value: boolean })
  | (ControlName & { kind: 'text' | 'color'; value: string });

export const VIDEO_CAPTION_STYLES = ['plain', 'highlight', 'karaoke', 'none'] as const;
export type VideoCaptionStyle = (typeof VIDEO_CAPTION_STYLES)[number];

export interface VideoCaptionWord {
  text: string;
  start: number;
  end: number;
}

export interface VideoCaption {
  text: string;
  start: number;
  end: number;
  /** Present once there is an edit. */
  trackId?: string;
  appearance?: VideoCaptionAppearance;
  transition?: VideoCaptionTransition;
  words?: VideoCaptionWord[];
}

export interface VideoCaptionAppearance {
  /** The middle of the caption's box. */
  x: number;
  /** The middle of the last line. */
  y: number;
  width: number;
  size: number;
  /** A key of `FONT_STACKS`. */
  font: string;
  weight: number;
  color: string;
  background: string;
  backgroundOpacity: number;
}

export const VIDEO_CAPTION_TRANSITIONS = ['cut', 'fade', 'rise'] as const;

export interface VideoCaptionTransition {
  kind: (typeof VIDEO_CAPTION_TRANSITIONS)[number];
  duration: number;
}

export interface VideoAudioTrack {
  /** Relative to the composition's folder. */
  source: string;
  start: number;
  /** Seconds left out at the head of the file. */
  trim: number;
  duration: number;
  gain: number;
}

export interface VideoEdit {
  version: 1;
  /** Whether the page's own drawing lies below the clips. */
  background: 'composition' | 'black';
  duration: number;
  assets: VideoEditAsset[];
  /** The first is on top. */
  tracks: VideoEditTrack[];
  clips: VideoEditClip[];
  regions: VideoEditRegion[];
  /** Oldest first. */
  changes: VideoEditChange[];
}

export const VIDEO_ASSET_KINDS = ['video', 'audio', 'image'] as const;
export type VideoAssetKind = (typeof VIDEO_ASSET_KINDS)[number];

export interface VideoEditAsset {
  id: string;
  name: string;
  /** Relative to the composition's folder. */
  source: string;
  kind: VideoAssetKind;
  duration: number;
  /** 0 when unknown. */
  width: number;
  height: number;
  hasAudio: boolean;
}

export const VIDEO_TRACK_KINDS = ['video', 'audio', 'overlay', 'caption'] as const;
export type VideoTrackKind = (typeof VIDEO_TRACK_KINDS)[number];

export interface VideoEditTrack {
  id: string;
  name: string;
  kind: VideoTrackKind;
  locked: boolean;
  muted: boolean;
  hidden: boolean;
  volume: number;
}

export interface VideoEditRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Each from -1 to 1, where 0 changes nothing. A warmer picture has a higher temperature. */
export interface VideoEditGrade {
  brightness: number;
  contrast: number;
  saturation: number;
  temperature: number;
}

export interface VideoEditAudio {
  /** In hertz. */
  highpass: number;
  lowpass: number;
  /** From 0 to 1. */
  deess: number;
  compression: number;
  /** From -1, left, to 1, right. */
  pan: number;
}

export const VIDEO_CLIP_TRANSITIONS = ['none', 'fade', 'wipe', 'slide'] as const;
export type VideoClipTransition = (typeof VIDEO_CLIP_TRANSITIONS)[number];

export interface VideoEditClip {
  id: string;
  assetId: string;
  trackId: string;
  start: number;
  /** The second of the asset at which the clip begins. */
  sourceStart: number;
  duration: number;
  /** Seconds of the asset in each second of the timeline. */
  speed: number;
  volume: number;
  opacity: number;
  /** Where it is drawn. */
  rect: VideoEditRect;
  /** What it shows of the asset's picture, in fractions of that. */
  crop: VideoEditRect;
  grade: VideoEditGrade;
  audio: VideoEditAudio;
  fadeIn: number;
  fadeOut: number;
  /** How it arrives. */
  transition: { kind: VideoClipTransition; duration: number };
}

export const VIDEO_REGION_KINDS = ['cover', 'blur'] as const;
export type VideoRegionKind = (typeof VIDEO_REGION_KINDS)[number];

export interface VideoEditPoint {
  x: number;
  y: number;
}

/** A part of the picture that is covered for a time. */
export interface VideoEditRegion extends VideoEditRect {
  id: string;
  start: number;
  duration: number;
  kind: VideoRegionKind;
  /** From 0 to 100. A cover of 100 hides all. */
  amount: number;
  color: string;
  trackId?: string;
  /** Only what the brush painted is covered: points in fractions of the region, and the brush's width in that of the region's. */
  stroke?: VideoEditPoint[];
  brushSize?: number;
}

export type VideoEditAuthor = 'agent' | 'user';

export interface VideoEditChange {
  id: string;
  author: VideoEditAuthor;
  at: number;
  start: number;
  end: number;
  label: string;
  /** The user has looked at it. */
  reviewed: boolean;
}

export type VideoEditorSelection =
  | { kind: 'clip' | 'region'; id: string }
  | { kind: 'caption'; index: number }
  /** The brush's width. */
  | { kind: 'brush'; size: number };

/** What the user did with the pointer on the picture. */
export interface VideoEditGesture {
  selection: Exclude<VideoEditorSelection, { kind: 'brush' }>;
  rect: VideoEditRect;
  /** Absent at the end of a move or a resize. */
  kind?: 'select' | 'context' | 'paint';
  captionAppearance?: VideoCaptionAppearance;
  stroke?: VideoEditPoint[];
  brushSize?: number;
  /** Where a menu is asked for, in fractions of the page's window. */
  point?: VideoEditPoint;
}

export interface VideoStudioState {
  document: VideoStudioDocument;
  /** Names the document's content. A save hands back the one that it began from. */
  revision: string;
  manifest: CompositionManifest | null;
}

export type VideoJobState = 'running' | 'completed' | 'cancelled' | 'failed';

export interface VideoJobRecord {
  id: string;
  projectId: string;
  threadId: string;
  operation: string;
  /** The folder of the film that is exported. */
  film?: string;
  state: VideoJobState;
  /** A short text for the user. */
  stage: string;
  /** From 0 to 1. */
  progress: number;
  /** Relative to `root`. */
  files: string[];
  root: string;
  error?: string;
  result?: unknown;
}
