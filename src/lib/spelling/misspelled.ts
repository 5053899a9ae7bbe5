export interface WordPlace {
  from: number;
  to: number;
  word: string;
}

/** Code, names, addresses and references are spelled as they are. */
const CODE = /`[^`]*`?|\S*[\d_/\\@#$=<>{}[\]|~^+*&]\S*|\S+[.:]\S+/g;
const WORDS = /[\p{L}\p{M}]+(?:['’][\p{L}\p{M}]+)*/gu;
/** English has no such letters, so its words tell nothing about these. */
const FOREIGN = /[^a-z'’]/i;
/** Writing in another language, nobody wants every word marked. */
const FEW_WORDS = 4;

/** The words that look wrong, without the one that is being written. */
export function misspelled(text: string, cursor: number | null, isMisspelled: (word: string) => boolean): WordPlace[] {
  const prose = text.replace(CODE, (code) => ' '.repeat(code.length));
  const words = [...prose.matchAll(WORDS)].map(({ 0: word, index: from }) => ({ from, to: from + word.length, word }));
  const wrong = words.filter(
    ({ word, to }) =>
      to !== cursor && word.length > 1 && !/\p{Ll}\p{Lu}/u.test(word) && (FOREIGN.test(word) || isMisspelled(word)),
  );
  return words.length > FEW_WORDS && wrong.length > words.length / 2
    ? []
    : wrong.filter(({ word }) => !FOREIGN.test(word));
}
