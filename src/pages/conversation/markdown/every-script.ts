import { Tokenizer, type TokenizerObject } from 'marked';
import { addressAlone, TOUCHING_LETTER } from '../../../lib/browser/address-alone.ts';

const SIGN = String.raw`[\p{P}\p{S}]`;
const BOLD = /^\*\*(?![\s*])(?:\\.|[^\\*])+(?<!\s)\*\*(?!\*)/u;
const STRUCK = /^~~(?![\s~])(?:\\.|[^\\~])+(?<!\s)~~(?!~)/u;
/** As in `**合計：**400`, which is no sum. */
const WIDE_SIGN = String.raw`[[\u3000-\u303F\uFF00-\uFFEF]&&[\p{P}\p{S}]]`;
const MARKS = String.raw`(?:\*\*|~~)`;
const SIGN_AT_AN_EDGE = new RegExp(
  [
    `^[${TOUCHING_LETTER}]${MARKS}${SIGN}`,
    `${SIGN}${MARKS}[${TOUCHING_LETTER}]$`,
    String.raw`^[\p{L}\p{N}]${MARKS}${WIDE_SIGN}`,
    String.raw`${WIDE_SIGN}${MARKS}[\p{L}\p{N}]$`,
  ].join('|'),
  'v',
);

/** The words between two marks that Markdown takes for text, as a letter touches one of them. In `masked`, code is blank. */
function between(marks: RegExp, text: string, masked: string, before = ''): string | undefined {
  const length = marks.exec(masked.slice(masked.length - text.length))?.[0].length;
  if (length === undefined || !SIGN_AT_AN_EDGE.test(before + text.slice(0, length + 1))) return undefined;
  return text.slice(2, length - 2);
}

/** Markdown knows bold and struck words and addresses by the spaces around them, which many scripts don't write. */
export const EVERY_SCRIPT: TokenizerObject = {
  emStrong(text, masked, before) {
    const inner = between(BOLD, text, masked, before);
    if (inner === undefined) return false;
    return { type: 'strong', raw: `**${inner}**`, text: inner, tokens: this.lexer.inlineTokens(inner) };
  },
  del(text, masked, before) {
    const inner = between(STRUCK, text, masked, before);
    if (inner === undefined) return false;
    return { type: 'del', raw: `~~${inner}~~`, text: inner, tokens: this.lexer.inlineTokens(inner) };
  },
  url(text) {
    const [address = ''] = /^\S*/.exec(text) ?? [];
    const alone = addressAlone(address);
    return alone !== address && Tokenizer.prototype.url.call(this, alone);
  },
};
