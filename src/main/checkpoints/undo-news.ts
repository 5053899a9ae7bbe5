type Side = 'before' | 'after';
type Moves = [path: string, side: Side][];

// What was undone of a thread's work is stored with the thread, until its agent has heard of it.

/** What went back and came again meanwhile is no news. */
export function withMoves(stored: string | null, paths: Iterable<string>, side: Side): string | null {
  const moves = new Map(parse(stored));
  for (const path of paths) {
    const earlier = moves.get(path);
    if (earlier && earlier !== side) moves.delete(path);
    else moves.set(path, side);
  }
  return moves.size > 0 ? JSON.stringify([...moves]) : null;
}

export function readMoves(stored: string): { undone: string[]; redone: string[] } {
  const to = (side: Side) => parse(stored).flatMap(([path, went]) => (went === side ? path : []));
  return { undone: to('before'), redone: to('after') };
}

// Only `withMoves` writes them.
const parse = (stored: string | null): Moves => (stored ? (JSON.parse(stored) as Moves) : []);
