export type Side = 'before' | 'after';
/** Files that are as a turn left them, whose words have gone, are `kept`. */
export type Whereabouts = Side | 'kept';
type Move = [path: string, where: Whereabouts, turnId: string];

// Where files are otherwise than a thread's agent knows is stored with the thread, until it has heard of it.

/** What went back and came again meanwhile is no news, but for what other turns did to the same file. */
export function withMoves(
  stored: string | null,
  turnId: string,
  paths: Iterable<string>,
  where: Whereabouts,
): string | null {
  const moves = parse(stored);
  for (const path of paths) {
    const at = moves.findIndex(([moved, , by]) => moved === path && by === turnId);
    if (at < 0) moves.push([path, where, turnId]);
    else if ((moves[at]?.[1] === 'before') !== (where === 'before')) moves.splice(at, 1);
  }
  return moves.length > 0 ? JSON.stringify(moves) : null;
}

export function readMoves(stored: string): { undone: string[]; redone: string[]; kept: string[] } {
  const at = (where: Whereabouts) => new Set(parse(stored).flatMap(([path, is]) => (is === where ? path : [])));
  const undone = at('before');
  const kept = at('kept').difference(undone);
  return { undone: [...undone], redone: [...at('after').difference(undone).difference(kept)], kept: [...kept] };
}

// Only `withMoves` writes them.
const parse = (stored: string | null): Move[] => (stored ? (JSON.parse(stored) as Move[]) : []);
