/** In a set of characters: the letters of scripts whose words stand without spaces, or take endings that touch what is before them. */
export const TOUCHING_LETTER = String.raw`[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}\p{scx=Thai}]&&\p{L}`;
/** Signs that end a sentence or a quotation, and words that follow the letters of an address at once. */
const BEHIND_ADDRESS = new RegExp(
  String.raw`[、。，；：！？「」『』（）【】《》〈〉“”«»،؛؟]|(?<=[a-z\d])[${TOUCHING_LETTER}]|(?<=\/)\p{sc=Hira}`,
  'iv',
);

/** An address that was found in a text by the spaces around it, without the words of a script that writes none. */
export function addressAlone(address: string): string {
  const end = address.search(BEHIND_ADDRESS);
  return end > 0 ? address.slice(0, end) : address;
}
