import { plainText } from './words.ts';

/** Latin, Greek and Cyrillic letters, Hebrew, Arabic and its digits, and what Japanese keyboards write in another width. */
const OFTEN_TYPED_PLAIN = [
  [0x00c0, 0x024f],
  [0x0370, 0x052f],
  [0x05d0, 0x06f9],
  [0x1e00, 0x1fff],
  [0xff10, 0xff9d],
] as const;
/** Accents that are stored by themselves, and vowel signs that are written or left out as one likes. */
const SIGNS = '[\u0300-\u036F\u0591-\u05C7\u0640\u064B-\u065F\u0670]*';

let otherLetters: ReadonlyMap<string, string> | undefined;

/** A pattern for ripgrep that finds plain text also where it is written with accents: "отчет" in "Отчёт", "oeuvre" in "œuvre". */
export function anySpelling(plain: string): string {
  const others = (otherLetters ??= readOtherLetters());
  const single = (letter: string) => `[${letter}${others.get(letter) ?? ''}]${SIGNS}`;
  return plain.replace(/oe|ae|ss|[\p{L}\p{N}]|[^\p{L}\p{N}]+/gu, (part) => {
    if (!/^[\p{L}\p{N}]/u.test(part)) return RegExp.escape(part);
    const letters = Array.from(part, single).join('');
    return part.length > 1 && others.has(part) ? `(?:${letters}|${single(others.get(part) ?? '')})` : letters;
  });
}

function readOtherLetters(): ReadonlyMap<string, string> {
  const found = new Map<string, string>();
  for (const [first, last] of OFTEN_TYPED_PLAIN) {
    for (let code = first; code <= last; code += 1) {
      const letter = String.fromCharCode(code);
      const plain = plainText(letter);
      if (/[\p{L}\p{N}]/u.test(letter) && plain !== letter.toLowerCase())
        found.set(plain, (found.get(plain) ?? '') + letter);
    }
  }
  return found;
}
