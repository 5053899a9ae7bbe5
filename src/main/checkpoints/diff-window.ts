const LINE_FEED = 10;

export interface DiffWindow {
  before?: string;
  after?: string;
  /** The number of the line a text begins with, from 1. */
  beforeStartLine?: number;
  afterStartLine?: number;
  /** Either side has more than is shown. */
  truncated: boolean;
}

/** At most `windowBytes` of both sides, around what differs between them. */
export function decodeDiffWindow(
  before: Uint8Array | undefined,
  after: Uint8Array | undefined,
  windowBytes: number,
  contextBytes: number,
): DiffWindow {
  if (!before || !after) {
    const side = before ?? after;
    if (!side) return { truncated: false };
    const text = decode(side.subarray(0, windowBytes));
    return {
      ...(before ? { before: text, beforeStartLine: 1 } : { after: text, afterStartLine: 1 }),
      truncated: side.length > windowBytes,
    };
  }
  const shorter = Math.min(before.length, after.length);
  const longer = Math.max(before.length, after.length);
  let changeStart = 0;
  while (changeStart < shorter && before[changeStart] === after[changeStart]) changeStart += 1;
  let tail = 0;
  while (tail < shorter - changeStart && before[before.length - 1 - tail] === after[after.length - 1 - tail]) tail += 1;
  const changeEnd = longer - tail;

  const fits = changeEnd - changeStart + 2 * contextBytes <= windowBytes;
  let start = Math.max(
    0,
    fits
      ? changeStart - contextBytes
      : changeStart + Math.floor((changeEnd - changeStart) / 2) - Math.floor(windowBytes / 2),
  );
  const lineStart = startOfLine(before, start);
  if (lineStart + windowBytes >= changeEnd) start = lineStart;
  const end = Math.min(start + windowBytes, longer);
  const [earlier, later] = [before, after].map((side) => {
    const [at, line] = [Math.min(start, side.length), startOfLine(side, start)];
    // A line may be as long as its file.
    const from = at - line > contextBytes ? at : line;
    return { text: decode(side.subarray(from, end)), line: lineAt(side, from) };
  });
  return {
    before: earlier?.text ?? '',
    after: later?.text ?? '',
    beforeStartLine: earlier?.line ?? 1,
    afterStartLine: later?.line ?? 1,
    truncated: start > 0 || longer > end,
  };
}

/** Where the line begins that holds a position; one past the end counts as the end. */
function startOfLine(content: Uint8Array, position: number): number {
  const at = Math.min(position, content.length);
  return at === 0 ? 0 : content.lastIndexOf(LINE_FEED, at - 1) + 1;
}

function lineAt(content: Uint8Array, position: number): number {
  let line = 1;
  for (let at = content.indexOf(LINE_FEED); at !== -1 && at < position; at = content.indexOf(LINE_FEED, at + 1))
    line += 1;
  return line;
}

function decode(content: Uint8Array): string {
  return new TextDecoder('utf-8', { ignoreBOM: true }).decode(content);
}
