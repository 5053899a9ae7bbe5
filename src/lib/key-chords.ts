/** A key pressed or released in a page; names follow the DOM's `KeyboardEvent`. */
export interface KeyInput {
  readonly type: 'keyDown' | 'keyUp';
  readonly key: string;
  readonly code: string;
  readonly control: boolean;
  readonly shift: boolean;
  readonly alt: boolean;
  readonly meta: boolean;
  readonly repeat: boolean;
  /** A withheld chord matched: the page did not see this key. */
  readonly withheld: boolean;
}

/** Matches by `key` or `code`, in any case; a modifier that is left out does not matter. */
export interface KeyChord {
  readonly key?: string;
  readonly code?: string;
  readonly control?: boolean;
  readonly shift?: boolean;
  readonly alt?: boolean;
  readonly meta?: boolean;
}

const MODIFIERS = ['control', 'shift', 'alt', 'meta'] as const;

export function matchesChord(chord: KeyChord, input: Omit<KeyInput, 'withheld'>): boolean {
  return (
    (equalsIgnoringCase(chord.key, input.key) || equalsIgnoringCase(chord.code, input.code)) &&
    MODIFIERS.every((name) => chord[name] === undefined || chord[name] === input[name])
  );
}

const equalsIgnoringCase = (wanted: string | undefined, actual: string): boolean =>
  wanted?.toLowerCase() === actual.toLowerCase();
