import type { ReactNode } from 'react';
import { isRightToLeft, showMarks } from '../../lib/direction-marks.ts';

/** What a shell takes for one word, with the quotes around its spaces. */
const WORD = /((?:"[^"]*"|'[^']*'|\\.|[^\s"'\\;&|<>()])+)/s;

/** A command, whose words follow each other from the left in every script: what is moved stands before the place it goes to. */
export function CommandText({ text }: { text: string }): ReactNode {
  const shown = showMarks(text);
  if (!isRightToLeft(shown)) return shown;
  return shown.split(WORD).map((piece, index) =>
    index % 2 ? (
      <bdi key={index} dir="ltr">
        {piece}
      </bdi>
    ) : (
      piece
    ),
  );
}
