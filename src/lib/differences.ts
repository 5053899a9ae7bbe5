/** A run that differs: what stood there before, and what stands there now. Either side may be empty. */
export interface Difference {
  fromA: number;
  toA: number;
  fromB: number;
  toB: number;
}

/** Beyond this many pairs a run counts as replaced: looking closer would take longer than a reader waits. */
const MOST_PAIRS = 1_000_000;

interface Span extends Difference {
  pairs: readonly [a: number, b: number][];
}

/** What has to change to make `b` of `a`. Lines that stand once on both sides hold the comparison together. */
export function differences<T>(a: readonly T[], b: readonly T[]): Difference[] {
  const found: Difference[] = [];
  const compare = (span: Difference): void => {
    const { fromA, toA, fromB, toB } = withoutEqualEnds(a, b, span);
    if (fromA === toA && fromB === toB) return;
    const within = { fromA, toA, fromB, toB };
    const pairs = fromA === toA || fromB === toB ? [] : anchors(a, b, within);
    if (pairs.length) between({ ...within, pairs }).forEach(compare);
    else if (fromA === toA || fromB === toB || (toA - fromA) * (toB - fromB) > MOST_PAIRS) found.push(within);
    else
      found.push(
        ...between({ ...within, pairs: longestCommon(a, b, within) }).filter(
          (each) => each.toA > each.fromA || each.toB > each.fromB,
        ),
      );
  };
  compare({ fromA: 0, toA: a.length, fromB: 0, toB: b.length });
  return found;
}

function withoutEqualEnds<T>(a: readonly T[], b: readonly T[], { fromA, toA, fromB, toB }: Difference): Difference {
  while (fromA < toA && fromB < toB && a[fromA] === b[fromB]) {
    fromA += 1;
    fromB += 1;
  }
  while (fromA < toA && fromB < toB && a[toA - 1] === b[toB - 1]) {
    toA -= 1;
    toB -= 1;
  }
  return { fromA, toA, fromB, toB };
}

/** The runs that lie between equal elements. */
function between({ fromA, toA, fromB, toB, pairs }: Span): Difference[] {
  const runs: Difference[] = [];
  let [atA, atB] = [fromA, fromB];
  for (const [x, y] of pairs) {
    runs.push({ fromA: atA, toA: x, fromB: atB, toB: y });
    [atA, atB] = [x + 1, y + 1];
  }
  return [...runs, { fromA: atA, toA, fromB: atB, toB }];
}

/** Elements that stand exactly once on either side, as many of them as keep their order. */
function anchors<T>(
  a: readonly T[],
  b: readonly T[],
  { fromA, toA, fromB, toB }: Difference,
): [a: number, b: number][] {
  const placeInB = placesOfUnique(b, fromB, toB);
  const pairs: [number, number][] = [];
  for (const [element, at] of placesOfUnique(a, fromA, toA)) {
    const other = placeInB.get(element);
    if (at >= 0 && other !== undefined && other >= 0) pairs.push([at, other]);
  }
  return longestRising(pairs.sort(([x], [y]) => x - y));
}

/** Where each element stands; -1 for one that stands there more than once. */
function placesOfUnique<T>(list: readonly T[], from: number, to: number): Map<T, number> {
  const places = new Map<T, number>();
  for (let at = from; at < to; at += 1) {
    const element = list[at];
    if (element !== undefined) places.set(element, places.has(element) ? -1 : at);
  }
  return places;
}

function longestRising(pairs: readonly [a: number, b: number][]): [number, number][] {
  interface Link {
    pair: [number, number];
    before: Link | undefined;
  }
  const ends: Link[] = [];
  for (const pair of pairs) {
    let [low, high] = [0, ends.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((ends[middle]?.pair[1] ?? 0) < pair[1]) low = middle + 1;
      else high = middle;
    }
    ends[low] = { pair, before: ends[low - 1] };
  }
  const rising: [number, number][] = [];
  for (let link = ends.at(-1); link; link = link.before) rising.push(link.pair);
  return rising.reverse();
}

function longestCommon<T>(
  a: readonly T[],
  b: readonly T[],
  { fromA, toA, fromB, toB }: Difference,
): [a: number, b: number][] {
  const width = toB - fromB + 1;
  const lengths = new Uint32Array((toA - fromA + 1) * width);
  const at = (x: number, y: number): number => lengths[(x - fromA) * width + y - fromB] ?? 0;
  for (let x = toA - 1; x >= fromA; x -= 1) {
    for (let y = toB - 1; y >= fromB; y -= 1) {
      lengths[(x - fromA) * width + y - fromB] =
        a[x] === b[y] ? at(x + 1, y + 1) + 1 : Math.max(at(x + 1, y), at(x, y + 1));
    }
  }
  const pairs: [number, number][] = [];
  for (let [x, y] = [fromA, fromB]; x < toA && y < toB;) {
    if (a[x] === b[y]) pairs.push([x++, y++]);
    else if (at(x + 1, y) >= at(x, y + 1)) x += 1;
    else y += 1;
  }
  return pairs;
}
