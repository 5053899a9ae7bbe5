import {
  type DisplayControlAction,
  type DisplayInputKey,
  isDisplayControlAction,
  isDisplayInputKey,
  isDisplayInputText,
  isFraction,
} from '../types/display.ts';
import { isRecord } from '../validation.ts';

/** Tells the page's bridge of a stream and where to connect; pages themselves get a message port. */
export const DISPLAY_STREAM_CHANNEL = 'display:streamPort';
/** The `type` of the window message that brings the port. */
export const DISPLAY_STREAM_PORT_MESSAGE = 'tdl-display-stream-port';

export interface StreamAnnouncement {
  sessionId: string;
}

/** What the program beside a device tells the page. */
export type StreamOutbound =
  | { type: 'state'; phase: 'starting' | 'live' }
  | { type: 'state'; phase: 'ended'; detail: string }
  | { type: 'config'; codec: string; width: number; height: number }
  | { type: 'chunk'; key: boolean; timestampUs: number; data: Uint8Array };

const POINTER_ACTIONS = ['down', 'move', 'up', 'cancel'] as const;
export type PointerAction = (typeof POINTER_ACTIONS)[number];

/** What the page asks of it. Places are fractions of the picture. */
export type StreamInbound =
  | { type: 'pointer'; action: PointerAction; x: number; y: number }
  | { type: 'key'; key: DisplayInputKey }
  | { type: 'text'; text: string }
  /** In notches of the wheel. */
  | { type: 'scroll'; x: number; y: number; dx: number; dy: number }
  | { type: 'control'; action: DisplayControlAction }
  | { type: 'refresh' }
  | { type: 'abort'; reason: string };

export function isStreamInbound(value: unknown): value is StreamInbound {
  if (!isRecord(value)) return false;
  switch (value.type) {
    case 'pointer':
      return POINTER_ACTIONS.some((action) => action === value.action) && isFraction(value.x) && isFraction(value.y);
    case 'key':
      return isDisplayInputKey(value.key);
    case 'text':
      return isDisplayInputText(value.text);
    case 'scroll':
      return isFraction(value.x) && isFraction(value.y) && Number.isFinite(value.dx) && Number.isFinite(value.dy);
    case 'control':
      return isDisplayControlAction(value.action);
    case 'refresh':
      return true;
    case 'abort':
      return typeof value.reason === 'string';
    default:
      return false;
  }
}

const HEAD_BYTES = 9;

/** A picture as it travels: whether it stands alone, its time, its bytes. All else travels as JSON. */
export function packChunk({ key, timestampUs, data }: Extract<StreamOutbound, { type: 'chunk' }>): Uint8Array {
  const packed = new Uint8Array(HEAD_BYTES + data.length);
  const head = new DataView(packed.buffer);
  head.setUint8(0, key ? 1 : 0);
  head.setFloat64(1, timestampUs);
  packed.set(data, HEAD_BYTES);
  return packed;
}

export function unpackChunk(packed: ArrayBuffer): Extract<StreamOutbound, { type: 'chunk' }> {
  const head = new DataView(packed);
  return {
    type: 'chunk',
    key: head.getUint8(0) === 1,
    timestampUs: head.getFloat64(1),
    data: new Uint8Array(packed, HEAD_BYTES),
  };
}
