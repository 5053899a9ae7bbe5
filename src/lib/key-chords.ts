/** A key pressed or released in a page; names follow the DOM's `KeyboardEvent`. */
export interface KeyInput {
  readonly type: 'keyDown' | 'keyUp';
  readonly key: string;
  readonly code: string;
  /** Tells which letter the key has in shortcuts, also on a layout that writes none of `A` to `Z`. */
  readonly keyCode: number;
  readonly control: boolean;
  readonly shift: boolean;
  readonly alt: boolean;
  readonly meta: boolean;
  readonly repeat: boolean;
  /** A withheld chord matched: the page did not see this key. */
  readonly withheld: boolean;
}

/** Matches in any case; a modifier that is left out does not matter. */
export interface KeyChord {
  readonly key: string;
  readonly control?: boolean;
  readonly shift?: boolean;
  readonly alt?: boolean;
  readonly meta?: boolean;
}

const MODIFIERS = ['control', 'shift', 'alt', 'meta'] as const;
/** What stands on keys that are not named after their character. */
const SIGNS: Readonly<Record<string, string>> = {
  Backquote: '`',
  Minus: '-',
  Equal: '=',
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Comma: ',',
  Period: '.',
  Slash: '/',
};

/** The parts of a DOM event that tell which keys are down. */
interface KeyEvent {
  readonly type: string;
  readonly key: string;
  readonly code: string;
  readonly keyCode: number;
  readonly ctrlKey: boolean;
  readonly shiftKey: boolean;
  readonly altKey: boolean;
  readonly metaKey: boolean;
  readonly repeat: boolean;
}

export const keyInputOf = (event: KeyEvent): Omit<KeyInput, 'withheld'> => ({
  type: event.type === 'keyup' ? 'keyUp' : 'keyDown',
  key: event.key,
  code: event.code,
  keyCode: event.keyCode,
  control: event.ctrlKey,
  shift: event.shiftKey,
  alt: event.altKey,
  meta: event.metaKey,
  repeat: event.repeat,
});

type Press = Pick<KeyInput, 'key' | 'code' | 'keyCode' | 'shift'> & Partial<Pick<KeyInput, 'control' | 'meta'>>;

/** What a press says in shortcuts: as it was typed and, where that is no Latin letter, as it is meant. */
export function readingsOf<Pressed extends Press>(press: Pressed): Pressed[] {
  const meant = meaningOf(press);
  return meant ? [press, { ...press, ...meant }] : [press];
}

/** The press as it is meant. */
export const readKey = <Pressed extends Press>(press: Pressed): Pressed => ({ ...press, ...meaningOf(press) });

/** The key as shortcuts name it, in lower case. */
export const keyOf = (event: KeyEvent): string => readKey(keyInputOf(event)).key.toLowerCase();

function meaningOf({ key, code, keyCode, shift, control, meta }: Press): Pick<Press, 'key' | 'shift'> | undefined {
  // A Latin letter, or a key with a name, such as F5.
  if (/^(?:[a-z ]|[A-Z][A-Za-z\d]*)$/.test(key)) return undefined;
  const own = String.fromCharCode(keyCode);
  // French and Czech keys write their digits only with Shift. Two of them write the minus and the plus that zoom.
  const isDigit = /\d/.test(own) && !shift && !(control || meta ? /[-+\d]/ : /\d/).test(key);
  if (/[A-Z]/.test(own) || isDigit) return { key: own.toLowerCase(), shift };
  if (/^(?!\p{Script=Latin})[\p{L}\p{M}]/u.test(key))
    return { key: SIGNS[code] ?? code.replace(/^(?:Key|Digit)/, '').toLowerCase(), shift };
  // Plus and equals share a key on some layouts and not on others; both zoom in.
  if (key === '+') return { key: '=', shift: false };
  // The layout may need it for the character.
  return shift && !/\p{L}/u.test(key) ? { key, shift: false } : undefined;
}

export const matchesChord = (chord: KeyChord, input: Omit<KeyInput, 'withheld'>): boolean =>
  readingsOf(input).some((reading) => isChord(chord, reading));

export const isChord = (chord: KeyChord, reading: Omit<KeyInput, 'withheld'>): boolean =>
  chord.key.toLowerCase() === reading.key.toLowerCase() &&
  MODIFIERS.every((name) => chord[name] === undefined || chord[name] === reading[name]);
