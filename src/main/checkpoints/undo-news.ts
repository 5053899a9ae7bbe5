export type Side = 'before' | 'after';
type Move = [path: string, side: Side, turnId: string];

// What was undone of a thread's work is stored with the thread, until its agent has heard of it.

/** What went back and came again meanwhile is no news, but for what other turns did to the same file. */
export function withMoves(stored: string | null, turnId: string, paths: Iterable<string>, side: Side): string | null {
  const moves = parse(stored);
  for (const path of paths) {
    const at = moves.findIndex(([moved, , by]) => moved === path && by === turnId);
    if (at < 0) moves.push([path, side, turnId]);
    else if (moves[at]?.[1] !== side) moves.splice(at, 1);
  }
  return moves.length > 0 ? JSON.stringify(moves) : null;
}

export function readMoves(stored: string): { undone: string[]; redone: string[] } {
  const to = (side: Side) => new Set(parse(stored).flatMap(([path, went]) => (went === side ? path : [])));
  const undone = to('before');
  return { undone: [...undone], redone: [...to('after').difference(undone)] };
}

// Only `withMoves` writes them.
const parse = (stored: string | null): Move[] => (stored ? (JSON.parse(stored) as Move[]) : []);
