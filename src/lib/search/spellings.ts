import { plainText } from './words.ts';

/**
 * Latin, Greek and Cyrillic letters, Hebrew, Arabic and its digits, quotation marks, spaces, and what Japanese keyboards write in
 * another width.
 */
const OFTEN_TYPED_PLAIN = [
  [0x00a0, 0x024f],
  [0x0370, 0x052f],
  [0x05d0, 0x06f9],
  [0x1e00, 0x1fff],
  [0x2018, 0x202f],
  [0x3000, 0x3000],
  [0xff10, 0xff9d],
] as const;
/** Accents that are stored by themselves, and vowel signs that are written or left out as one likes. */
const SIGNS = '[\u0300-\u036F\u0591-\u05C7\u0640\u064B-\u065F\u0670]*';

let otherSpellings: ReadonlyMap<string, string> | undefined;

/** A pattern for ripgrep that finds plain text also where it is written with accents: "отчет" in "Отчёт", "oeuvre" in "œuvre". */
export const anySpelling = (plain: string): string =>
  patternWith(plain, (letters) => `[${letters}]${SIGNS}`, RegExp.escape);

/** The same for git, which may know neither classes of letters beyond ASCII nor their capitals. */
export const anySpellingForGit = (plain: string): string =>
  patternWith(
    plain,
    (letters) => `(${Array.from(letters).join('|')})`,
    (sign) => sign.replace(/[\\^$.[\]|()*+?{}]/, String.raw`\$&`),
  );

function patternWith(plain: string, oneOf: (letters: string) => string, escaped: (sign: string) => string): string {
  const others = (otherSpellings ??= readOtherSpellings());
  const single = (letter: string) => {
    const spellings =
      letter + (letter.toUpperCase() === letter ? '' : letter.toUpperCase()) + (others.get(letter) ?? '');
    return spellings === letter && !/[\p{L}\p{N}]/u.test(letter) ? escaped(letter) : oneOf(spellings);
  };
  return plain.replace(/oe|ae|ss|./gsu, (part) => {
    const letters = Array.from(part, single).join('');
    return part.length > 1 && others.has(part) ? `(${letters}|${oneOf(others.get(part) ?? '')})` : letters;
  });
}

function readOtherSpellings(): ReadonlyMap<string, string> {
  const found = new Map<string, string>();
  for (const [first, last] of OFTEN_TYPED_PLAIN) {
    for (let code = first; code <= last; code += 1) {
      const letter = String.fromCharCode(code);
      const plain = plainText(letter);
      if (plain && plain !== letter.toLowerCase()) found.set(plain, (found.get(plain) ?? '') + letter);
    }
  }
  return found;
}
