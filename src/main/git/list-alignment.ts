/** Where each path of a list stood in an earlier one. */
export interface ListAlignment {
  /** The earlier index of each path, or -1. */
  places: Int32Array;
  /** Earlier paths that the list lacks, with their earlier index. */
  missing: ReadonlyMap<string, number>;
}

/** Lists of one folder differ in few places, so only what lies between their common beginning and end is looked up. */
export function alignLists(earlier: readonly string[], paths: readonly string[]): ListAlignment {
  const shorter = Math.min(earlier.length, paths.length);
  let start = 0;
  while (start < shorter && earlier[start] === paths[start]) start += 1;
  let tail = 0;
  while (tail < shorter - start && earlier[earlier.length - 1 - tail] === paths[paths.length - 1 - tail]) tail += 1;
  const shift = earlier.length - paths.length;
  const between = new Map(earlier.slice(start, earlier.length - tail).map((path, index) => [path, start + index]));
  const places = new Int32Array(paths.length);
  for (let index = 0; index < paths.length; index += 1) {
    if (index < start) places[index] = index;
    else if (index >= paths.length - tail) places[index] = index + shift;
    else {
      const path = paths[index] ?? '';
      places[index] = between.get(path) ?? -1;
      between.delete(path);
    }
  }
  return { places, missing: between };
}

/** The list with what it lacks at its end. */
export function withMissing(
  paths: readonly string[],
  { places, missing }: ListAlignment,
): { paths: readonly string[]; places: Int32Array } {
  if (missing.size === 0) return { paths, places };
  const all = new Int32Array(places.length + missing.size);
  all.set(places);
  all.set([...missing.values()], places.length);
  return { paths: [...paths, ...missing.keys()], places: all };
}
