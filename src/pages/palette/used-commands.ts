const KEY = 'commands-used';
const MOST = 20;

/** The titles of the commands that were run here, the last one first. */
export const usedLast = (): string[] => localStorage.getItem(KEY)?.split('\n') ?? [];

export function noteUse(title: string): void {
  const others = usedLast().filter((each) => each !== title);
  localStorage.setItem(KEY, [title, ...others].slice(0, MOST).join('\n'));
}
