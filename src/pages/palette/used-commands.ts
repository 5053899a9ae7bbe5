import type { Command } from '../feature.ts';

const KEY = 'commands-used';
const MOST = 20;

/** The commands that were run here, the last one first. */
export const usedLast = (): string[] => localStorage.getItem(KEY)?.split('\n') ?? [];

export function noteUse({ title, usedAs = title }: Command): void {
  const others = usedLast().filter((each) => each !== usedAs);
  localStorage.setItem(KEY, [usedAs, ...others].slice(0, MOST).join('\n'));
}
