import type { ShellSegment } from '../../../lib/commands/shell-segments.ts';

/** They stand before the command that counts. */
const BEFORE_COMMAND =
  /^(?:then|do|else|if|while|until|!|\{|\(|time|sudo|env|exec|command|nohup|xargs|npx|cross-env|\w+=.*)$/s;

/** The words of the command that a step runs, wherever it stands. */
export function commandWordsOf({ tokens }: Pick<ShellSegment, 'tokens'>): string[] {
  const words = tokens.map((token, at) => (at === 0 ? token.replace(/^\(+(?=.)/, '') : token));
  const start = words.findIndex((word) => !BEFORE_COMMAND.test(word));
  return start < 0 ? [] : words.slice(start).map((word) => word.replace(/(?<=[^(])\)+$/, ''));
}
