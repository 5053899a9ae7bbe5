import { hash } from 'node:crypto';

export interface Fault {
  /** The truth that does not hold, and what was seen in its place. */
  broken: string;
  what: string;
  /** The step behind which it showed. */
  at: number;
  /** What was done until then, where the steps alone don't tell. */
  did?: readonly string[];
}

/** The same number between 0 and 1 for the same words. */
export function chance(words: string): number {
  return hash('md5', words, 'buffer').readUInt32LE() / 2 ** 32;
}

export function one<T>(list: readonly T[], pick: number): T | undefined {
  return list[Math.floor(pick * list.length)];
}

/** For what else the same number leaves open. */
export const another = (pick: number): number => (pick * 7) % 1;

/** Those with a higher weight come more often. */
export function oneByWeight<Name extends string>(all: Record<Name, { weight: number }>, pick: number): Name {
  const names = (Object.keys(all) as Name[]).flatMap((name) => Array<Name>(all[name].weight).fill(name));
  return names[Math.floor(pick * names.length)] as Name;
}

/** The same seed plans the same steps: a deed, a number that decides whatever it leaves open, and the pause behind it. */
export function planSteps<Name extends string>(
  deeds: Record<Name, { weight: number }>,
  seed: number,
  length: number,
  longestPauseMs: number,
): [deed: Name, pick: number, pauseMs: number][] {
  const draw = (what: string, index: number): number => Math.floor(chance(`${seed} ${index} ${what}`) * 100) / 100;
  return Array.from({ length }, (_, index) => [
    oneByWeight(deeds, chance(`${seed} ${index}`)),
    draw('pick', index),
    Math.floor(draw('pause', index) ** 3 * longestPauseMs),
  ]);
}

/** The same fault with as few steps as still lead to it. Ever smaller pieces are left out, several of them side by side. */
export async function shorten<Step>(
  steps: readonly Step[],
  { broken, at }: Fault,
  play: (steps: readonly Step[]) => Promise<Fault | undefined>,
  atOnce: number,
): Promise<readonly Step[]> {
  const breaks = async (fewer: readonly Step[]): Promise<boolean> => (await play(fewer))?.broken === broken;
  let shortest = steps.slice(0, at + 1);
  for (let size = shortest.length >> 1; size > 0;) {
    let found: Step[] | undefined;
    for (let from = 0; from < shortest.length && !found; from += atOnce * size) {
      const starts = Array.from({ length: atOnce }, (_, index) => from + index * size);
      const shorter = starts.filter((start) => start < shortest.length).map((start) => shortest.toSpliced(start, size));
      found = shorter[(await Promise.all(shorter.map(breaks))).indexOf(true)];
    }
    if (found) shortest = found;
    else size >>= 1;
  }
  return shortest;
}
