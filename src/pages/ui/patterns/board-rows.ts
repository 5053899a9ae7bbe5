export interface Waiting {
  id: string;
  /** What it waits for. */
  after?: readonly string[] | undefined;
}

/** A row for each tile of a graph whose columns are given, so that most lines run straight and none runs upwards. */
export function rowsOf(columns: readonly (readonly Waiting[])[]): ReadonlyMap<string, number> {
  const rows = new Map<string, number>();
  for (const column of columns) {
    const here = new Set(column.map(({ id }) => id));
    const wantedRow = ({ after = [] }: Waiting): number => {
      const before = after.flatMap((id) => (here.has(id) ? [] : (rows.get(id) ?? [])));
      return before.length ? before.reduce((sum, row) => sum + row, 0) / before.length : Infinity;
    };
    const taken = new Set<number>();
    let last = '';
    let left = column.map((tile) => ({ tile, wanted: wantedRow(tile) })).toSorted((a, b) => a.wanted - b.wanted);
    while (left.length > 0) {
      const free = left.filter(({ tile: { after = [] } }) => !left.some(({ tile }) => after.includes(tile.id)));
      const follows = free.find(({ tile, wanted }) => wanted === free[0]?.wanted && tile.after?.includes(last));
      // Tiles that wait for each other in a circle come in their order.
      const next = follows ?? free[0] ?? left[0];
      if (!next) break;
      left = left.filter((each) => each !== next);
      const below = Math.max(
        -1,
        ...(next.tile.after ?? []).flatMap((id) => (here.has(id) ? (rows.get(id) ?? []) : [])),
      );
      let row = Math.max(below + 1, next.wanted === Infinity ? 0 : Math.round(next.wanted));
      while (taken.has(row)) row += 1;
      taken.add(row);
      rows.set(next.tile.id, row);
      last = next.tile.id;
    }
  }
  return rows;
}
