import { Tokenizer, type TokenizerObject } from 'marked';
import { addressAlone, TOUCHING_LETTER } from '../../../lib/browser/address-alone.ts';

const SIGN = String.raw`[\p{P}\p{S}]`;
const BOLD = /^\*\*(?![\s*])(?:\\.|[^\\*])+(?<!\s)\*\*(?!\*)/u;
const SIGN_AT_AN_EDGE = new RegExp(String.raw`^[${TOUCHING_LETTER}]\*\*${SIGN}|${SIGN}\*\*[${TOUCHING_LETTER}]$`, 'v');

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
    const alone = addressAlone(address);
    return alone !== address && Tokenizer.prototype.url.call(this, alone);
  },
};
