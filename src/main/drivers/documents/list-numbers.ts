/**
 * Writes a count as letters, Roman numerals or plain digits, depending on the format's name, with
 * the Roman pairs kept from largest to smallest because they are subtracted in that order.
 */
const ROMAN: readonly (readonly [string, number])[] = Object.entries({
  m: 1_000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
});

/** In a format that isn't known, as an ordinary number. */
export function writtenNumber(count: number, format: string): string {
  switch (format) {
    case 'lowerLetter':
    case 'upperLetter': {
      // After z come aa and bb.
      const letter = String.fromCharCode(97 + ((count - 1) % 26)).repeat(
        Math.min(100, Math.max(0, Math.ceil(count / 26))),
      );
      return format === 'upperLetter' ? letter.toUpperCase() : letter;
    }
    case 'lowerRoman':
    case 'upperRoman': {
      let [left, digits] = [Math.min(count, 10_000), ''];
      // For 14, x leaves 4 and iv leaves 0, which gives xiv; zero or less gives an empty text.
      for (const [digit, value] of ROMAN) for (; left >= value; left -= value) digits += digit;
      return format === 'upperRoman' ? digits.toUpperCase() : digits;
    }
    case 'decimalZero':
      return String(count).padStart(2, '0');
    case 'none':
      return '';
    default:
      return String(count);
  }
}
