/** What the scrcpy server on an Android device and this computer write each other, in its version 4.1. Numbers are big-endian. */

const CODEC_ID_H264 = 0x68_32_36_34;
const DUMMY_BYTES = 1;
const CODEC_BYTES = 4;
const HEADER_BYTES = 12;
const SESSION_FLAG = 0x80;
const CONFIG_FLAG = 0x40;
const KEY_FRAME_FLAG = 0x20;
const TIME_BITS = 0x1f_ff_ff_ff;
const MAX_PACKET_BYTES = 32 * 1024 * 1024;

export type VideoEvent =
  | { type: 'session'; width: number; height: number }
  | {
      type: 'packet';
      /** It carries what a decoder must know before any picture. */
      config: boolean;
      key: boolean;
      ptsUs: number;
      /** A view of what was received: copy it to keep it. */
      data: Buffer;
    };

/** Cuts the bytes of one video connection into packets. */
export class ScrcpyVideoParser {
  #rest: Buffer = Buffer.alloc(0);
  #stage: 'dummy' | 'codec' | 'packets' = 'dummy';

  /** Everything that is complete by now. */
  push(chunk: Buffer): VideoEvent[] {
    const bytes = this.#rest.length > 0 ? Buffer.concat([this.#rest, chunk]) : chunk;
    const events: VideoEvent[] = [];
    let at = 0;
    if (this.#stage === 'dummy' && bytes.length >= DUMMY_BYTES) {
      at += DUMMY_BYTES;
      this.#stage = 'codec';
    }
    if (this.#stage === 'codec' && bytes.length - at >= CODEC_BYTES) {
      const codec = bytes.readUInt32BE(at);
      if (codec !== CODEC_ID_H264) throw new Error(`The device encoder did not produce H.264 (codec id ${codec})`);
      at += CODEC_BYTES;
      this.#stage = 'packets';
    }
    while (this.#stage === 'packets' && bytes.length - at >= HEADER_BYTES) {
      const [flags = 0] = bytes.subarray(at);
      const last = bytes.readUInt32BE(at + 8);
      if (flags & SESSION_FLAG) {
        events.push({ type: 'session', width: bytes.readUInt32BE(at + 4), height: last });
        at += HEADER_BYTES;
        continue;
      }
      if (last > MAX_PACKET_BYTES) throw new Error(`Corrupt video packet of ${last} bytes`);
      const end = at + HEADER_BYTES + last;
      if (bytes.length < end) break;
      events.push({
        type: 'packet',
        config: (flags & CONFIG_FLAG) !== 0,
        key: (flags & KEY_FRAME_FLAG) !== 0,
        ptsUs: (bytes.readUInt32BE(at) & TIME_BITS) * 2 ** 32 + bytes.readUInt32BE(at + 4),
        data: bytes.subarray(at + HEADER_BYTES, end),
      });
      at = end;
    }
    // A copy, so that a few bytes do not keep a large chunk.
    this.#rest = Buffer.from(bytes.subarray(at));
    return events;
  }
}

const SEQUENCE_PARAMETERS = 7;

/** How a decoder is told what it will get: the profile, the constraints and the level of an H.264 stream. */
export function avcCodecString(config: Uint8Array): string | undefined {
  for (let at = 0; at + 6 < config.length; at++) {
    const isStart = config[at] === 0 && config[at + 1] === 0 && config[at + 2] === 1;
    if (!isStart || ((config[at + 3] ?? 0) & 0x1f) !== SEQUENCE_PARAMETERS) continue;
    return `avc1.${Buffer.from(config.subarray(at + 4, at + 7)).toString('hex')}`;
  }
  return undefined;
}

const TYPE_INJECT_KEYCODE = 0;
const TYPE_INJECT_TEXT = 1;
const TYPE_INJECT_TOUCH_EVENT = 2;
const TYPE_INJECT_SCROLL_EVENT = 3;
const TYPE_RESET_VIDEO = 17;
const POINTER_ID_MOUSE = 0xff_ff_ff_ff_ff_ff_ff_ffn;
const BUTTON_PRIMARY = 1;
const FULL_PRESSURE = 0xff_ff;
const TEXT_MAX_BYTES = 300;
const MAX_NOTCHES = 16;
const NOTCH = 2048;
const MAX_SCROLL = 0x7f_ff;

export const DOWN = 0;
export const UP = 1;
export const MOVE = 2;

/** A point in pixels of the video, with the size that the video has now: the device drops a touch of another size. */
export interface VideoPlace {
  x: number;
  y: number;
  width: number;
  height: number;
}

export function encodeTouch(action: typeof DOWN | typeof UP | typeof MOVE, place: VideoPlace): Buffer {
  const message = Buffer.alloc(32);
  message.writeUInt8(TYPE_INJECT_TOUCH_EVENT, 0);
  message.writeUInt8(action, 1);
  message.writeBigUInt64BE(POINTER_ID_MOUSE, 2);
  writePlace(message, 10, place);
  message.writeUInt16BE(action === UP ? 0 : FULL_PRESSURE, 22);
  message.writeUInt32BE(action === MOVE ? 0 : BUTTON_PRIMARY, 24);
  message.writeUInt32BE(action === UP ? 0 : BUTTON_PRIMARY, 28);
  return message;
}

export function encodeText(text: string): Buffer {
  const whole = Buffer.from(text);
  let length = Math.min(whole.length, TEXT_MAX_BYTES);
  // Not into the middle of a character.
  while (length > 0 && length < whole.length && ((whole[length] ?? 0) & 0xc0) === 0x80) length--;
  const message = Buffer.alloc(5 + length);
  message.writeUInt8(TYPE_INJECT_TEXT, 0);
  message.writeUInt32BE(length, 1);
  whole.copy(message, 5, 0, length);
  return message;
}

/** In notches of a wheel. */
export function encodeScroll(place: VideoPlace, horizontal: number, vertical: number): Buffer {
  const message = Buffer.alloc(21);
  message.writeUInt8(TYPE_INJECT_SCROLL_EVENT, 0);
  writePlace(message, 1, place);
  message.writeInt16BE(scrollValue(horizontal), 13);
  message.writeInt16BE(scrollValue(vertical), 15);
  return message;
}

export function encodeKeycode(action: typeof DOWN | typeof UP, code: number): Buffer {
  const message = Buffer.alloc(14);
  message.writeUInt8(TYPE_INJECT_KEYCODE, 0);
  message.writeUInt8(action, 1);
  message.writeUInt32BE(code, 2);
  return message;
}

export const encodeResetVideo = (): Buffer => Buffer.of(TYPE_RESET_VIDEO);

function writePlace(message: Buffer, at: number, { x, y, width, height }: VideoPlace): void {
  message.writeInt32BE(Math.round(x), at);
  message.writeInt32BE(Math.round(y), at + 4);
  message.writeUInt16BE(width, at + 8);
  message.writeUInt16BE(height, at + 10);
}

function scrollValue(notches: number): number {
  return Math.min(Math.trunc(Math.min(Math.max(notches, -MAX_NOTCHES), MAX_NOTCHES) * NOTCH), MAX_SCROLL);
}
