import type {
  DisplayControlAction,
  DisplayControlOutcome,
  DisplayFrame,
  DisplayInputGesture,
  DisplaySourceKind,
} from '../../lib/types/display.ts';

export type CapturedFrame = Pick<DisplayFrame, 'bytes' | 'mime' | 'width' | 'height'>;

/** One target: takes its picture, and works it where it can be worked. */
export interface DisplayCapture {
  readonly kind: DisplaySourceKind;
  readonly sourceId: string;
  readonly label: string;
  /** Undefined when the target gave nothing. */
  grab(maxDimension: number): Promise<CapturedFrame | undefined>;
  dispose(): void;
  control?(action: DisplayControlAction): Promise<DisplayControlOutcome | undefined>;
  input?(gesture: DisplayInputGesture): Promise<void>;
  /** What the target waits for; fails when it cannot be asked. */
  hint?(): Promise<string | undefined>;
  /** Why the target takes no input. */
  readonly inputProblem?: string;
}
