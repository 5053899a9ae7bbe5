/** One line: the median and the worst of many measurements. */
export function printFigures(name: string, values: readonly number[], unit = 'ms', digits = 0): void {
  const sorted = values.toSorted((a, b) => a - b);
  const at = (share: number): string =>
    (sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN).toFixed(digits).padStart(6);
  console.log(`${name.padEnd(44)} median ${at(0.5)} ${unit}   worst ${at(1)} ${unit}`);
}
