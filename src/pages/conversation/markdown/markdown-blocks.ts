import { Marked, type Token } from 'marked';
import { EVERY_SCRIPT } from './every-script.ts';

const reader = new Marked({ tokenizer: EVERY_SCRIPT });

/** What is added can still join the last block to the one before it, as the next item of a list does. */
const OPEN_BLOCKS = 2;

/** The one piece of HTML that is no text: the cells of a table have no other way to begin a line. */
export const isLineBreak = (html: string): boolean => /^<br *\/?>\s*$/i.test(html);

/** Reads a text that grows, each time only from where more words can change its meaning. */
export function makeBlockReader(): (text: string) => Token[] {
  let settled: Token[] = [];
  let settledText = '';
  return (text) => {
    let tokens = text.startsWith(settledText)
      ? [...settled, ...reader.lexer(text.slice(settledText.length))]
      : undefined;
    // The address of a link may be given anywhere in the text.
    if (!tokens || (settled.length && tokens.some(isAddress))) tokens = reader.lexer(text);
    settled = tokens.some(isAddress) ? [] : tokens.slice(0, firstOpen(tokens));
    settledText = settled.map((token) => token.raw).join('');
    return tokens;
  };
}

const isAddress = (token: Token): boolean => token.type === 'def';

function firstOpen(tokens: readonly Token[]): number {
  return tokens.flatMap((token, index) => (token.type === 'space' ? [] : [index])).at(-OPEN_BLOCKS) ?? 0;
}
