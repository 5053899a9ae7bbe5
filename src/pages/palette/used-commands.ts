import { versionOf } from '../state/unsaved.ts';

const KEY = 'commands-used';
const MOST = 20;

/** Tells the commands that were run here, the last one first. Their titles name projects and assistants, and are not kept. */
export const usedLast = (): string[] => localStorage.getItem(KEY)?.split('\n') ?? [];

export function noteUse(title: string): void {
  const used = versionOf(title);
  const others = usedLast().filter((each) => each !== used);
  localStorage.setItem(KEY, [used, ...others].slice(0, MOST).join('\n'));
}
