export interface Source {
  text: string;
  language: string;
}

/** Some words of a text, and what kind they are. */
export interface Piece {
  text: string;
  kind?: string;
}

/** The pieces of each line; words that run over several lines, such as comments, are cut at their ends. */
export function piecesByLine(pieces: readonly Piece[]): Piece[][] {
  const lines: Piece[][] = [[]];
  for (const piece of pieces) {
    for (const [index, part] of piece.text.split('\n').entries()) {
      if (index) lines.push([]);
      if (part) lines.at(-1)?.push({ ...piece, text: part });
    }
  }
  return lines;
}

/** The pieces of an earlier text as far as this one begins with them, and its rest without a kind. */
export function fittedTo(text: string, earlier: readonly Piece[]): Piece[] {
  const pieces: Piece[] = [];
  let at = 0;
  for (const piece of earlier) {
    if (!text.startsWith(piece.text, at)) break;
    pieces.push(piece);
    at += piece.text.length;
  }
  return at < text.length ? [...pieces, { text: text.slice(at) }] : pieces;
}
