/** What the shell and a window's page tell each other about the web pages that the window shows as layers. */

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Rectangle extends Point, Size {}

export interface Modifiers {
  readonly control?: boolean;
  readonly shift?: boolean;
  readonly alt?: boolean;
  readonly meta?: boolean;
}

export type MouseButton = 'left' | 'middle' | 'right' | 'back' | 'forward';

export interface MouseAction extends Point, Modifiers {
  readonly type: 'move' | 'down' | 'up' | 'wheel';
  /** Of a move: the one that is held. */
  readonly button?: MouseButton;
  readonly clickCount?: number;
  /** Positive scrolls right and down. */
  readonly deltaX?: number;
  readonly deltaY?: number;
}

/** Names follow the DOM's `KeyboardEvent`. */
export interface KeyAction extends Modifiers {
  readonly type: 'down' | 'up' | 'char';
  readonly key: string;
  readonly code: string;
  /** Without it the page's editing and navigation keys do nothing. */
  readonly keyCode: number;
  /** What the key types; Enter submits a form only with a carriage return here. */
  readonly text?: string;
  readonly location?: number;
  readonly repeat?: boolean;
}

/** What the person does in a layer. Points count from its corner. */
export type LayerInput =
  | { readonly kind: 'mouse'; readonly action: MouseAction }
  | { readonly kind: 'key'; readonly action: KeyAction }
  /** An accent or a word of an input method that is not final yet. */
  | { readonly kind: 'compose'; readonly text: string }
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'drop'; readonly at: Point; readonly files: readonly string[]; readonly text: string };

/** By media type; a picture in Base64. */
export type ClipboardContent = Partial<Record<'text/plain' | 'text/html' | 'image/png', string>>;

export interface LayerMenuEntry {
  readonly id: number;
  readonly label: string;
  readonly disabled: boolean;
  readonly apart: boolean;
  readonly checked?: boolean;
  readonly icon?: string;
  readonly entries?: readonly LayerMenuEntry[];
}

export interface FieldPicker {
  /** An `input` element's: `date`, `time`, `color` … */
  readonly type: string;
  readonly value: string;
  readonly min: string;
  readonly max: string;
  readonly step: string;
}

export interface PageDialog {
  /** The engine asks the first four for the page, the shell the others. */
  readonly type: 'alert' | 'confirm' | 'prompt' | 'beforeunload' | 'sign-in' | 'send-again';
  /** Who asks. */
  readonly host: string;
  readonly message: string;
  readonly defaultText: string;
}

export interface PageDialogAnswer {
  readonly accept: boolean;
  /** What a prompt was answered with, or the user name. */
  readonly text?: string;
  readonly password?: string;
}

/** What the window's page is asked for, with what it answers; null when the person chose nothing. */
export interface LayerQuestions {
  /** Without an anchor at the pointer. */
  menu: { ask: { entries: readonly LayerMenuEntry[]; anchor?: Rectangle }; answer: number };
  picker: { ask: { picker: FieldPicker; anchor: Rectangle }; answer: string };
  dialog: { ask: { layer: number; dialog: PageDialog; label: string | null }; answer: PageDialogAnswer };
  clipboard: { ask: Record<never, never>; answer: ClipboardContent };
}

export type LayerQuestion = {
  [Kind in keyof LayerQuestions]: { readonly kind: Kind } & Readonly<LayerQuestions[Kind]['ask']>;
}[keyof LayerQuestions];

/** The size is that of the window's page. */
export interface LayerScreen extends Size {
  /** Device pixels to a pixel of the window's page. */
  readonly scale: number;
  readonly dark: boolean;
  readonly visible: boolean;
}

export type ToLayers =
  /** A layer that was not there lies on top. */
  | { readonly kind: 'place'; readonly layer: number; readonly bounds: Rectangle; readonly isFull: boolean }
  | { readonly kind: 'remove'; readonly layer: number }
  | { readonly kind: 'focus' | 'blur'; readonly layer: number }
  /** The whole picture that was fetched does not come. */
  | { readonly kind: 'unfetched'; readonly layer: number }
  | { readonly kind: 'hover'; readonly layer: number; readonly cursor: string; readonly title: string }
  | { readonly kind: 'say'; readonly words: string }
  | { readonly kind: 'copy'; readonly content: ClipboardContent }
  | { readonly kind: 'ask'; readonly id: number; readonly question: LayerQuestion }
  | { readonly kind: 'withdraw'; readonly id: number };

export type FromLayers =
  | { readonly kind: 'screen'; readonly screen: LayerScreen }
  | { readonly kind: 'drawn'; readonly layer: number }
  /** On a fine screen only small drafts come by themselves. */
  | { readonly kind: 'fetch'; readonly layer: number }
  | { readonly kind: 'focus'; readonly layer: number; readonly focused: boolean }
  | { readonly kind: 'input'; readonly layer: number; readonly input: LayerInput }
  | { readonly kind: 'answer'; readonly id: number; readonly answer: unknown };

/** The event that tells a window's page where to connect. */
export const LAYERS_CHANNEL = 'window:layers';

/** One picture of a layer, as JPEG in the screen's own pixels; a draft in those of the window's page. */
export interface LayerPicture {
  readonly layer: number;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

const HEAD_BYTES = 4;

export function packPicture({ layer, bytes }: LayerPicture): Uint8Array {
  const packed = new Uint8Array(HEAD_BYTES + bytes.length);
  new DataView(packed.buffer).setUint32(0, layer);
  packed.set(bytes, HEAD_BYTES);
  return packed;
}

export function unpackPicture(packed: ArrayBuffer): LayerPicture {
  return { layer: new DataView(packed).getUint32(0), bytes: new Uint8Array(packed, HEAD_BYTES) };
}
