/**
 * Sorts a copy of the measurements and takes the one that lies the given share of the way through.
 * A share of 0.5 is the median, the upper of the middle two for an even number, and 1 is held to
 * the last index, the worst. Without measurements the answer is NaN.
 */
const sharedBy = (values: readonly number[], share: number): number => {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN;
};

export const medianOf = (values: readonly number[]): number => sharedBy(values, 0.5);

/** One line: the median and the worst of many measurements. */
export function printFigures(name: string, values: readonly number[], unit = 'ms', digits = 0): void {
  const at = (share: number): string => sharedBy(values, share).toFixed(digits).padStart(6);
  console.log(`${name.padEnd(44)} median ${at(0.5)} ${unit}   worst ${at(1)} ${unit}`);
}
