import type { CompositionTimeline } from '../../design/composition-scripts.ts';

/** Where a composition is, and how it plays. */
export interface CompositionPlayback extends Pick<CompositionTimeline, 'duration'> {
  time: number;
  playing: boolean;
  loop: boolean;
  rate: number;
  /** Why its last picture could not be drawn. */
  error: string | null;
}

/** One moment of a composition, kept as a picture in the thread's work folder. */
export interface CompositionFrameCapture {
  /** Relative to that folder's checkout. */
  path: string;
  /** The same on this machine's disk. */
  absolutePath: string;
  /** For pages. */
  url: string;
  seconds: number;
  timecode: string;
  frame: number;
  fps: number;
  duration: number;
  directory: string;
  width: number;
  height: number;
}
