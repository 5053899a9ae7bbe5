/** To the hundredth: `0:15.40`. */
export function filmTime(seconds: number): string {
  const hundredths = Math.max(0, Math.round(seconds * 100));
  const [minutes, rest] = [Math.floor(hundredths / 6_000), hundredths % 6_000];
  return `${minutes}:${(rest / 100).toFixed(2).padStart(5, '0')}`;
}

/** Also takes plain seconds. Nothing for what is no time. */
export function readFilmTime(text: string): number | undefined {
  const [, minutes = '0', seconds] = /^(?:(\d+):)?(\d+(?:[.,]\d*)?)\s*s?$/.exec(text.trim()) ?? [];
  return seconds === undefined ? undefined : Number(minutes) * 60 + Number(seconds.replace(',', '.'));
}
