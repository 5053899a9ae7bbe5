export interface WordPlace {
  from: number;
  to: number;
  word: string;
}

/** Code, names, addresses and references are spelled as they are. */
const CODE = /`[^`]*`?|\S*[\d_/\\@#$=<>{}[\]|~^+*&]\S*|\S+[.:]\S+/g;
const WORDS = /\p{L}+(?:['’]\p{L}+)*/gu;
/** Writing in another language, nobody wants every word marked. */
const FEW_WORDS = 4;

/** The words that look wrong, without the one that is being written. */
export function misspelled(text: string, cursor: number | null, isMisspelled: (word: string) => boolean): WordPlace[] {
  const prose = text.replace(CODE, (code) => ' '.repeat(code.length));
  const words = [...prose.matchAll(WORDS)].map(({ 0: word, index: from }) => ({ from, to: from + word.length, word }));
  const wrong = words.filter(
    ({ word, to }) => to !== cursor && word.length > 1 && !/\p{Ll}\p{Lu}/u.test(word) && isMisspelled(word),
  );
  return words.length > FEW_WORDS && wrong.length > words.length / 2 ? [] : wrong;
}
