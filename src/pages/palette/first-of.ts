/** What one group of the palette lists. Its name tells whether more fits. */
export function firstOf<T>(found: readonly T[], most: number, name: string): { shown: T[]; group: string } {
  return { shown: found.slice(0, most), group: found.length > most ? `${name}, the first ${most}` : name };
}
