import { isRecord } from '../validation.ts';

/** In the order in which the source picker lists them. */
export const DISPLAY_SOURCE_KINDS = ['android', 'ios', 'desktop-screen', 'desktop-window'] as const;
export type DisplaySourceKind = (typeof DISPLAY_SOURCE_KINDS)[number];
export type DevicePlatform = Extract<DisplaySourceKind, 'android' | 'ios'>;

const DISPLAY_CONTROL_ACTIONS = ['home', 'back', 'recents', 'volume-up', 'volume-down', 'power', 'appearance'] as const;
export type DisplayControlAction = (typeof DISPLAY_CONTROL_ACTIONS)[number];

/** The buttons of each kind, in the order in which they stand beside its picture. */
export const DISPLAY_CONTROLS_BY_KIND: Readonly<Record<DisplaySourceKind, readonly DisplayControlAction[]>> = {
  android: ['home', 'back', 'recents', 'volume-up', 'volume-down', 'power'],
  ios: ['home', 'back', 'power', 'volume-up', 'volume-down', 'appearance'],
  'desktop-screen': [],
  'desktop-window': [],
};

const DISPLAY_INPUT_KEYS = ['enter', 'backspace', 'tab', 'escape', 'up', 'down', 'left', 'right'] as const;
export type DisplayInputKey = (typeof DISPLAY_INPUT_KEYS)[number];

/** Keeps a pasted text from turning into a long burst of input. */
export const DISPLAY_INPUT_TEXT_LIMIT = 256;
const MAX_SWIPE_MS = 3_000;

/** Places are fractions of the target's screen, from its left and top edge. */
export type DisplayInputGesture =
  | { type: 'tap' | 'long-press'; x: number; y: number }
  | { type: 'swipe'; fromX: number; fromY: number; toX: number; toY: number; durationMs: number }
  | { type: 'text'; text: string }
  | { type: 'key'; key: DisplayInputKey };

/** One target that can be shown. */
export interface DisplaySource {
  kind: DisplaySourceKind;
  /** The serial of an Android device, the id of a simulator, or that of a screen or window. */
  sourceId: string;
  label: string;
  detail?: string;
  /** Of a window's program, as a data address. */
  iconUrl?: string;
}

export type ScreenPermission = 'not-required' | 'granted' | 'denied' | 'restricted' | 'not-determined' | 'unknown';

export interface DisplaySourceListing {
  kind: DisplaySourceKind;
  sources: DisplaySource[];
  /** Why nothing of this kind can be listed, and what to do. */
  problem?: string;
  /** Of the desktop's kinds. */
  permission?: ScreenPermission;
}

export interface DisplaySessionRequest {
  /** Chosen by the page. */
  sessionId: string;
  tabId: string;
  kind: DisplaySourceKind;
  sourceId: string;
}

/** What the place of the picture needs; sizes are longest sides in pixels. */
export interface DisplayDemand {
  maxDimension: number;
  streamMaxDimension: number;
  visible: boolean;
}

/** What a pressed button revealed. */
export interface DisplayControlOutcome {
  screenLocked?: boolean;
  /** The device waits for its own PIN, pattern or password. */
  credentialPrompt?: boolean;
}

export interface DisplayFrame {
  sessionId: string;
  tabId: string;
  bytes: Uint8Array;
  mime: 'image/png' | 'image/jpeg';
  width: number;
  height: number;
  timestamp: number;
}

export type DisplayPhase = 'starting' | 'live' | 'retrying' | 'failed';

export interface DisplayCaptureState {
  sessionId: string;
  phase: DisplayPhase;
  /** Whether the target takes taps, text and keys. */
  input: boolean;
  inputProblem?: string;
  /** Why the last picture could not be taken. */
  detail?: string;
  /** What the target waits for. */
  hint?: string;
}

/** The system's leave to press and type in another program's window. */
export interface DisplayInputPermission {
  platform: string;
  granted: boolean;
  canPrompt: boolean;
  steps: string[];
  settingsName?: string;
  settingsUrl?: string;
}

/** What the panel shows. */
export interface DisplayMirroredTarget {
  kind: DisplaySourceKind;
  sourceId: string;
  /** The thread beside which it is shown. */
  threadId?: string;
}

/** A device that an agent works on, for the panel of its thread. */
export interface DisplayOffer {
  source: DisplaySource;
  threadId: string;
  projectId?: string;
}

/** An agent began or ended its work on a device. */
export interface DisplayActivity {
  threadId: string;
  working: boolean;
}

export interface DisplayPresence {
  /** A device was seen on this computer. */
  available: boolean;
  /** What agents have asked to show and not released, for a page that is loaded anew. */
  offers: DisplayOffer[];
}

export const isDisplaySourceKind = (value: unknown): value is DisplaySourceKind =>
  DISPLAY_SOURCE_KINDS.some((kind) => kind === value);

export const isDisplayControlAction = (value: unknown): value is DisplayControlAction =>
  DISPLAY_CONTROL_ACTIONS.some((action) => action === value);

export const isDisplayInputKey = (value: unknown): value is DisplayInputKey =>
  DISPLAY_INPUT_KEYS.some((key) => key === value);

export const isDisplayInputText = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= DISPLAY_INPUT_TEXT_LIMIT;

export const isFraction = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 1;

export function isDisplayInputGesture(value: unknown): value is DisplayInputGesture {
  if (!isRecord(value)) return false;
  switch (value.type) {
    case 'tap':
    case 'long-press':
      return isFraction(value.x) && isFraction(value.y);
    case 'swipe': {
      const { fromX, fromY, toX, toY, durationMs } = value;
      return (
        [fromX, fromY, toX, toY].every(isFraction) &&
        typeof durationMs === 'number' &&
        durationMs >= 0 &&
        durationMs <= MAX_SWIPE_MS
      );
    }
    case 'text':
      return isDisplayInputText(value.text);
    case 'key':
      return isDisplayInputKey(value.key);
    default:
      return false;
  }
}
