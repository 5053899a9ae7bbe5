import { Tokenizer, type TokenizerObject } from 'marked';

/** Its words stand without spaces, or take endings that touch what is before them. */
const LETTER = String.raw`[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}\p{scx=Thai}]&&\p{L}`;
const SIGN = String.raw`[\p{P}\p{S}]`;
const BOLD = /^\*\*(?![\s*])(?:\\.|[^\\*])+(?<!\s)\*\*(?!\*)/u;
const SIGN_AT_AN_EDGE = new RegExp(String.raw`^[${LETTER}]\*\*${SIGN}|${SIGN}\*\*[${LETTER}]$`, 'v');
/** Signs that end a sentence or a quotation, and words that follow the letters of an address at once. */
const BEHIND_ADDRESS = new RegExp(
  String.raw`[、。，；：！？「」『』（）【】《》〈〉“”«»،؛؟]|(?<=[a-z\d])[${LETTER}]|(?<=\/)\p{sc=Hira}`,
  'iv',
);

/** Markdown knows bold words and addresses by the spaces around them, which many scripts don't write. */
export const EVERY_SCRIPT: TokenizerObject = {
  emStrong(text, masked, before) {
    const from = masked.length - text.length;
    const length = BOLD.exec(masked.slice(from))?.[0].length;
    if (length === undefined || !SIGN_AT_AN_EDGE.test(before + text.slice(0, length + 1))) return false;
    const inner = text.slice(2, length - 2);
    return { type: 'strong', raw: text.slice(0, length), text: inner, tokens: this.lexer.inlineTokens(inner) };
  },
  url(text) {
    const [address = ''] = /^\S*/.exec(text) ?? [];
    const end = address.search(BEHIND_ADDRESS);
    return end > 0 ? Tokenizer.prototype.url.call(this, text.slice(0, end)) : false;
  },
};
