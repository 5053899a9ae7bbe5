import { VIDEO_EASINGS, type VideoEasing } from './easings.ts';

/** Where something was in a film. */
export interface TrackingPoint {
  /** In seconds of the film. */
  time: number;
  /** Its middle, in fractions of the frame. */
  x: number;
  y: number;
  /** From 0 to 1. */
  confidence: number;
}

interface CurveFit {
  name: VideoEasing;
  /** How far the movement was from the curve, on average. */
  rmse: number;
}

/** How something moved from one place to another. */
export interface MotionAnalysis {
  method: 'projected-template-tracking';
  range: { start: number; end: number; duration: number };
  displacement: { x: number; y: number };
  sampleCount: number;
  reliableSamples: number;
  meanTrackingConfidence: number;
  /** How far it went beyond its end, in parts of the whole way. */
  overshoot: number;
  fit: CurveFit;
  alternatives: CurveFit[];
  samples: { time: number; progress: number; confidence: number }[];
  limitations: string[];
}

const RELIABLE_CONFIDENCE = 0.5;
const MIN_RELIABLE = 3;
/** The square of the shortest way that can be told from noise. */
const MIN_WAY_SQUARED = 0.0001;
const LIMITATIONS = [
  '10 Hz samples of local appearance, not semantic object tracking.',
  'Fit is an estimate against a small curve family, not measured CSS easing or physical spring constants.',
  'Choose a single movement interval; holds, camera changes and occlusion affect the fit.',
];

export function analyzeMotionPoints(points: readonly TrackingPoint[]): MotionAnalysis {
  const reliable = points.filter(({ confidence }) => confidence >= RELIABLE_CONFIDENCE);
  const [first] = reliable;
  const last = reliable.at(-1);
  if (!first || !last || reliable.length < MIN_RELIABLE)
    throw new Error('At least three reliable tracking samples are needed');
  const displacement = { x: last.x - first.x, y: last.y - first.y };
  const squared = displacement.x ** 2 + displacement.y ** 2;
  const duration = last.time - first.time;
  if (squared < MIN_WAY_SQUARED || duration <= 0)
    throw new Error('No measurable net movement. Select a shorter interval with a clear start and end.');
  const samples = reliable.map(({ time, x, y, confidence }) => ({
    time,
    progress: ((x - first.x) * displacement.x + (y - first.y) * displacement.y) / squared,
    confidence,
  }));
  const mean = (values: readonly number[]): number => values.reduce((sum, value) => sum + value, 0) / values.length;
  const names = Object.keys(VIDEO_EASINGS) as VideoEasing[];
  const [fit, ...others] = names
    .map((name) => {
      const misses = samples.map(
        ({ time, progress }) => progress - VIDEO_EASINGS[name]((time - first.time) / duration),
      );
      return { name, rmse: Math.sqrt(mean(misses.map((miss) => miss ** 2))) };
    })
    .toSorted((a, b) => a.rmse - b.rmse);
  if (!fit) throw new Error('There is no curve to compare with');
  return {
    method: 'projected-template-tracking',
    range: { start: first.time, end: last.time, duration },
    displacement,
    sampleCount: points.length,
    reliableSamples: reliable.length,
    meanTrackingConfidence: mean(reliable.map(({ confidence }) => confidence)),
    overshoot: Math.max(0, ...samples.map(({ progress }) => progress - 1)),
    fit,
    alternatives: others.slice(0, 2),
    samples,
    limitations: LIMITATIONS,
  };
}
