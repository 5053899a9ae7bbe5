/*
 * Shows a text as coloured code with a button that copies the plain text. The pieces from
 * `usePieces` are cut into lines, and the lines into blocks that are memoised one by one, so that
 * growing text renders anew only the blocks that changed.
 */
import { Copy } from 'lucide-react';
import { memo } from 'react';
import { IconButton } from '../ui/icon-button.tsx';
import { piecesByLine, type Piece } from './pieces.ts';
import { usePieces } from './use-pieces.ts';

/** The browser lays out so many lines anew when a word is added, instead of all. */
const LINES_AT_ONCE = 16;

export const Code = memo(function Code({ text, language }: { text: string; language: string }) {
  const lines = piecesByLine(usePieces(text, language));
  // For 40 lines this gives 0, 16 and 32; the last block then holds 8 lines.
  const starts = Array.from({ length: Math.ceil(lines.length / LINES_AT_ONCE) }, (_, index) => index * LINES_AT_ONCE);
  return (
    <div className="code">
      <pre tabIndex={0}>
        {starts.map((start) => (
          <Lines
            key={start}
            lines={lines.slice(start, start + LINES_AT_ONCE)}
            goesOn={start + LINES_AT_ONCE < lines.length}
          />
        ))}
      </pre>
      <IconButton label="Copy" icon={Copy} onClick={() => void navigator.clipboard.writeText(text)} />
    </div>
  );
});

type Line = readonly Piece[];

/**
 * `slice` makes a new array on each render, so the usual comparison of props would never find two
 * equal. The contents are compared instead.
 */
const Lines = memo(
  function Lines({ lines, goesOn }: { lines: readonly Line[]; goesOn: boolean }) {
    // Splitting took the line breaks out; they return here after each line except the very last of
    // the text.
    const pieces = lines.flatMap((line, index) =>
      goesOn || index < lines.length - 1 ? [...line, { text: '\n' }] : line,
    );
    return (
      <code>
        {pieces.map(({ text, kind }, index) =>
          kind ? (
            <span key={index} className={kind}>
              {text}
            </span>
          ) : (
            text
          ),
        )}
      </code>
    );
  },
  (before, now) =>
    before.goesOn === now.goesOn &&
    before.lines.length === now.lines.length &&
    before.lines.every((line, index) => isSame(line, now.lines[index] ?? [])),
);

const isSame = (one: Line, other: Line): boolean =>
  one.length === other.length &&
  one.every(({ text, kind }, index) => text === other[index]?.text && kind === other[index].kind);
