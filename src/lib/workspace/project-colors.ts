export const PROJECT_COLORS = [
  { name: 'Slate', value: '#64748b' },
  { name: 'Gray', value: '#6b7280' },
  { name: 'Zinc', value: '#71717a' },
  { name: 'Red', value: '#ef4444' },
  { name: 'Orange', value: '#f97316' },
  { name: 'Amber', value: '#f59e0b' },
  { name: 'Yellow', value: '#eab308' },
  { name: 'Lime', value: '#84cc16' },
  { name: 'Green', value: '#22c55e' },
  { name: 'Emerald', value: '#10b981' },
  { name: 'Teal', value: '#14b8a6' },
  { name: 'Cyan', value: '#06b6d4' },
  { name: 'Sky', value: '#0ea5e9' },
  { name: 'Blue', value: '#3b82f6' },
  { name: 'Indigo', value: '#6366f1' },
  { name: 'Violet', value: '#8b5cf6' },
  { name: 'Purple', value: '#a855f7' },
  { name: 'Fuchsia', value: '#d946ef' },
  { name: 'Pink', value: '#ec4899' },
  { name: 'Rose', value: '#f43f5e' },
] as const;

/** The same text gives the same colour on every machine. */
export function pickColorForSeed(seed: string): string {
  let hash = 0;
  // Only the shift wraps to 32 bits; wrapping the sum too would change the colours people already have.
  for (let index = 0; index < seed.length; index++) hash = seed.charCodeAt(index) + (hash << 5) - hash;
  return colorAt(Math.abs(hash) % PROJECT_COLORS.length);
}

export function pickRandomColor(): string {
  return colorAt(Math.floor(Math.random() * PROJECT_COLORS.length));
}

function colorAt(index: number): string {
  return (PROJECT_COLORS[index] ?? PROJECT_COLORS[0]).value;
}
