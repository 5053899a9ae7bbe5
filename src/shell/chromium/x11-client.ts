import { createRequire } from 'node:module';
import type { Bounds } from '../windows.ts';

/** The part of the X11 client that the shell uses; the package has no types of its own. */
export const x11 = createRequire(import.meta.url)('x11') as X11;

export interface XEvent {
  readonly name: string;
  readonly wid: number;
  readonly overrideRedirect?: boolean;
  /** Of focus events. */
  readonly detail?: number;
  readonly mode?: number;
  /** Of events about what was copied. */
  readonly selection?: number;
  readonly requestor?: number;
  readonly target?: number;
  readonly property?: number;
  readonly time?: number;
  /** Of events about a window's properties: which one, and whether it is gone. */
  readonly atom?: number;
  readonly state?: number;
  /** Of keys, with the modifiers that are held. */
  readonly keycode?: number;
  readonly buttons?: number;
}

export interface ClientMessage {
  readonly type: number;
  readonly seq: number;
  readonly format: 32;
  readonly wid: number;
  readonly message_type: number;
  readonly data: readonly number[];
}

export interface SelectionNotify {
  readonly name: 'SelectionNotify';
  readonly requestor: number;
  readonly selection: number;
  readonly target: number;
  readonly property: number;
  readonly time: number;
}

type Answer<T> = (error: Error | null, result: T) => void;

export interface XClient {
  on(name: 'event', listener: (event: XEvent) => void): void;
  on(name: 'error' | 'end', listener: (error?: Error) => void): void;
  off(name: 'event', listener: (event: XEvent) => void): void;
  InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
  GetProperty(
    remove: 0 | 1,
    window: number,
    name: number,
    type: number,
    offset: number,
    length: number,
    answer: Answer<{ readonly type: number; readonly data: Buffer }>,
  ): void;
  ChangeProperty(
    mode: 0,
    window: number,
    name: number,
    type: number,
    units: 8 | 32,
    data: readonly number[] | Buffer,
  ): void;
  ChangeWindowAttributes(
    window: number,
    attributes: { readonly eventMask: number } | { readonly overrideRedirect: 0 | 1 },
  ): void;
  MoveResizeWindow(window: number, x: number, y: number, width: number, height: number): void;
  RaiseWindow(window: number): void;
  SetInputFocus(window: number, revertTo: 0 | 1 | 2): void;
  QueryPointer(window: number, answer: Answer<{ readonly rootX: number; readonly rootY: number }>): void;
  GetGeometry(window: number, answer: Answer<Bounds>): void;
  GetImage(
    format: 2,
    from: number,
    x: number,
    y: number,
    width: number,
    height: number,
    planes: number,
    answer: Answer<{ readonly depth: number; readonly data: Buffer }>,
  ): void;
  GetKeyboardMapping(firstKey: number, count: number, answer: Answer<number[][]>): void;
  GrabKey(
    window: number,
    ownerEvents: 0 | 1,
    modifiers: number,
    key: number,
    pointerMode: 1,
    keyboardMode: 1,
    answer: Answer<void>,
  ): void;
  UngrabKey(window: number, key: number, modifiers: number): void;
  /** Extensions of the server. */
  require<Extension>(name: 'randr' | 'composite' | 'shm', answer: Answer<Extension>): void;
  SendEvent(window: number, propagate: 0 | 1, eventMask: number, event: ClientMessage | SelectionNotify): void;
  AllocID(): number;
  CreateWindow(
    window: number,
    parent: number,
    x: number,
    y: number,
    width: number,
    height: number,
    border: number,
    depth: number,
    kind: number,
    visual: number,
    values: object,
  ): void;
  SetSelectionOwner(window: number, selection: number): void;
  ConvertSelection(window: number, selection: number, target: number, property: number): void;
  DestroyWindow(window: number): void;
  MapWindow(window: number): void;
  UnmapWindow(window: number): void;
  close(): void;
}

export interface XDisplay {
  readonly client: XClient;
  readonly min_keycode: number;
  readonly max_keycode: number;
  readonly screen: readonly { readonly root: number; readonly pixel_width: number; readonly pixel_height: number }[];
}

interface X11 {
  readonly eventMask: Readonly<
    Record<'SubstructureNotify' | 'SubstructureRedirect' | 'StructureNotify' | 'FocusChange' | 'PropertyChange', number>
  >;
  readonly eventTypes: { readonly ClientMessage: number };
  createClient(options: { readonly display: string }, ready: Answer<XDisplay>): XClient;
}

/** How and how much of a picture is read: whole pixels, every bit. */
export const PIXMAP = 2;
export const ALL_PLANES = 0xff_ff_ff_ff;

const ANY_TYPE = 0;
/** Of a property's length, in units of four bytes. */
const WHOLE = 2 ** 26;

/** A connection of its own; `ended` hears when the server has gone. */
export function connectX(display: string, ended: () => void): Promise<XDisplay> {
  return new Promise((resolve, reject) => {
    const client = x11.createClient({ display }, (error, connected) => (error ? reject(error) : resolve(connected)));
    // Windows of other programs may go away while they are looked at.
    client.on('error', reject);
    client.on('end', ended);
  });
}

export function answerOf<T>(ask: (answer: Answer<T>) => void): Promise<T> {
  return new Promise((resolve, reject) => ask((error, result) => (error ? reject(error) : resolve(result))));
}

/** Empty where the window has none. */
export async function propertyOf(client: XClient, window: number, name: string): Promise<Buffer> {
  const atom = await answerOf<number>((answer) => client.InternAtom(false, name, answer));
  return await answerOf<{ data: Buffer }>((answer) =>
    client.GetProperty(0, window, atom, ANY_TYPE, 0, WHOLE, answer),
  ).then(
    ({ data }) => data,
    () => Buffer.alloc(0),
  );
}
