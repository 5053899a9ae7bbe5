import { createRequire } from 'node:module';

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
  ChangeWindowAttributes(window: number, attributes: { readonly eventMask: number }): void;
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
  readonly screen: readonly { readonly root: number; readonly pixel_width: number; readonly pixel_height: number }[];
}

interface X11 {
  readonly eventMask: Readonly<
    Record<'SubstructureNotify' | 'SubstructureRedirect' | 'StructureNotify' | 'FocusChange' | 'PropertyChange', number>
  >;
  readonly eventTypes: { readonly ClientMessage: number };
  createClient(options: { readonly display: string }, ready: Answer<XDisplay>): XClient;
}
