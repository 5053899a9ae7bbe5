/**
 * Writes a byte count as short text, in steps of 1,024 up to TB: 1,536 gives `1.5 KB`.
 */
const UNITS = ['KB', 'MB', 'GB', 'TB'];

/** How much room something takes: `412 KB`, `1.2 GB`. */
export function size(bytes: number): string {
  if (bytes < 1_024) return `${Math.round(bytes)} B`;
  const step = Math.min(Math.floor(Math.log(bytes) / Math.log(1_024)), UNITS.length);
  const amount = bytes / 1_024 ** step;
  return `${amount.toFixed(amount < 10 ? 1 : 0).replace('.0', '')} ${UNITS[step - 1]}`;
}
