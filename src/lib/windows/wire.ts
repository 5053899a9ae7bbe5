import { parse, stringify } from 'devalue';
import type { KeyChord, KeyInput } from '../key-chords.ts';

/** What a window's page is given before any of its scripts run; the page half of the bridge takes it away. */
export interface BridgeSeed {
  post(text: string): void;
  /** `--name=value` switches of the window. */
  readonly arguments: readonly string[];
  readonly platform: string;
}

/** What the main process calls in the page; it takes this away as well. */
export interface BridgeReceiver {
  text(text: string): void;
  file(id: number): unknown;
  /** The field for files that the next drag carries out of the window. */
  offered(): unknown;
  /** Where the page can open a socket for large messages. */
  openSideRoad(address: string): void;
}

/** What the page half of the bridge tells the main process. */
export type FromPage =
  | { readonly kind: 'ready' }
  | { readonly kind: 'invoke'; readonly id: number; readonly channel: string; readonly args: readonly unknown[] }
  | { readonly kind: 'send'; readonly channel: string; readonly args: readonly unknown[] }
  | { readonly kind: 'key'; readonly input: KeyInput }
  | { readonly kind: 'open'; readonly url: string }
  /** Where on disk is the file that the page keeps under this number? */
  | { readonly kind: 'path'; readonly id: number };

/**
 * What the page says where it needs a socket for large messages. This and the answer wait for no other message, of which one may be
 * lying behind the socket that is missing.
 */
export const ASK_FOR_SIDE_ROAD = '#';

/** What the main process tells the page half of the bridge. */
export type ToPage =
  | { readonly kind: 'event'; readonly channel: string; readonly args: readonly unknown[] }
  | { readonly kind: 'result'; readonly id: number; readonly value: unknown }
  | { readonly kind: 'failure'; readonly id: number; readonly message: string }
  | { readonly kind: 'withhold'; readonly chords: readonly KeyChord[] }
  | { readonly kind: 'path'; readonly id: number; readonly path: string };

/** Byte arrays beyond this size are kept out of the text. */
const INLINE_BYTES = 16 * 1024;
/** The main road is shared by all windows: a longer text would hold up the others. */
const LONG_TEXT = 256 * 1024;

/** A cloned value: text, and beside it the large byte arrays that it refers to. */
export interface Parcel {
  readonly text: string;
  readonly bytes: readonly Uint8Array[];
}

/** Begins a text that is plain JSON. */
const PLAIN = '=';
/** A value that is deeper, or has more in it, may go in circles. */
const DEEPEST_PLAIN = 200;
const MOST_PLAIN = 1_000_000;

/** Most messages lose nothing as JSON, which takes a tenth of the time. */
export function encode(value: unknown): Parcel {
  if (isPlain(value, { left: MOST_PLAIN })) return { text: PLAIN + JSON.stringify(value), bytes: [] };
  const bytes: Uint8Array[] = [];
  const text = stringify(value, {
    // A view may show a few bytes of a large shared buffer: only what it shows may leave.
    Bytes: (thing: unknown) => {
      if (!(thing instanceof Uint8Array)) return false;
      return thing.byteLength > INLINE_BYTES ? bytes.push(thing) : [thing.toBase64()];
    },
    Error: (thing: unknown) => thing instanceof Error && { name: thing.name, message: thing.message },
    Instance: (thing: unknown) => isClassInstance(thing) && { ...thing },
  });
  return { text, bytes };
}

export function decode({ text, bytes }: Parcel): unknown {
  if (text.startsWith(PLAIN)) return JSON.parse(text.slice(PLAIN.length));
  return parse(text, {
    Bytes: (place: number | [string]) =>
      typeof place === 'number' ? bytes[place - 1] : Uint8Array.fromBase64(place[0]),
    Error: ({ name, message }: Error) => Object.assign(new Error(message), { name }),
    Instance: (fields: object) => fields,
  });
}

/** Whether the parcel has to take the side road, which carries bytes as they are and holds up nobody. */
export const isLarge = ({ text, bytes }: Parcel): boolean => bytes.length > 0 || text.length > LONG_TEXT;

/** One parcel as one binary message: its number, then each part behind its length; the text comes first. */
export function toFrame(number: number, { text, bytes }: Parcel): Uint8Array<ArrayBuffer> {
  const parts = [new TextEncoder().encode(text), ...bytes];
  const frame = new Uint8Array(parts.reduce((size, part) => size + 4 + part.byteLength, 4));
  const view = new DataView(frame.buffer);
  view.setUint32(0, number);
  let offset = 4;
  for (const part of parts) {
    view.setUint32(offset, part.byteLength);
    frame.set(part, offset + 4);
    offset += 4 + part.byteLength;
  }
  return frame;
}

function fromFrame(frame: Uint8Array): { readonly number: number; readonly parcel: Parcel } {
  const view = new DataView(frame.buffer, frame.byteOffset, frame.byteLength);
  const parts: Uint8Array[] = [];
  for (let offset = 4; offset < frame.byteLength;) {
    const length = view.getUint32(offset);
    parts.push(frame.slice(offset + 4, offset + 4 + length));
    offset += 4 + length;
  }
  return { number: view.getUint32(0), parcel: { text: new TextDecoder().decode(parts[0]), bytes: parts.slice(1) } };
}

/**
 * Puts messages of both roads back into the order in which they were sent. The main road carries text, and in the
 * place of each parcel that went by the side road a `#` with its number; no encoded value begins with one.
 */
export class OrderedInbox {
  readonly #deliver: (message: unknown) => void;
  readonly #inNextTask: (run: () => void) => void;
  readonly #arrived = new Map<number, Parcel>();
  readonly #waiting: string[] = [];
  #scheduled = false;

  /** Each message gets a task of its own, so that whoever awaits a reply goes on before the next event comes. */
  constructor(deliver: (message: unknown) => void, inNextTask: (run: () => void) => void) {
    this.#deliver = deliver;
    this.#inNextTask = inNextTask;
  }

  text(text: string): void {
    this.#waiting.push(text);
    if (!this.#scheduled) this.#deliverNext();
  }

  frame(frame: Uint8Array): void {
    const { number, parcel } = fromFrame(frame);
    this.#arrived.set(number, parcel);
    if (!this.#scheduled) this.#deliverNext();
  }

  #deliverNext(): void {
    const [text] = this.#waiting;
    if (text === undefined) return;
    const number = text.startsWith('#') ? Number(text.slice(1)) : undefined;
    const parcel = number === undefined ? { text, bytes: [] } : this.#arrived.get(number);
    if (!parcel) return;
    if (number !== undefined) this.#arrived.delete(number);
    this.#waiting.shift();
    if (this.#waiting.length) {
      this.#scheduled = true;
      this.#inNextTask(() => {
        this.#scheduled = false;
        this.#deliverNext();
      });
    }
    this.#deliver(decode(parcel));
  }
}

export const placeOf = (number: number): string => `#${number}`;

function isPlain(value: unknown, budget: { left: number }, depth = 0): boolean {
  budget.left -= 1;
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return true;
    case 'number':
      return Number.isFinite(value) && !Object.is(value, -0);
    case 'object':
      break;
    default:
      return false;
  }
  if (value === null) return true;
  if (budget.left < 0 || depth > DEEPEST_PLAIN) return false;
  // An index rather than `every`, which passes over holes.
  if (Array.isArray(value)) {
    for (let index = 0; index < value.length; index += 1) if (!isPlain(value[index], budget, depth + 1)) return false;
    return true;
  }
  if (Object.getPrototypeOf(value) !== Object.prototype) return false;
  return Object.values(value).every((each) => isPlain(each, budget, depth + 1));
}

function isClassInstance(thing: unknown): thing is object {
  if (typeof thing !== 'object' || thing === null) return false;
  const prototype: unknown = Object.getPrototypeOf(thing);
  return (
    prototype !== Object.prototype &&
    prototype !== null &&
    prototype !== Array.prototype &&
    Object.prototype.toString.call(thing) === '[object Object]'
  );
}
