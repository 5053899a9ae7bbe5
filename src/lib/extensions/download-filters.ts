/** A download, as the extensions' own interface describes it. */
type Item = Readonly<Record<string, unknown>>;

const timeOf = (value: unknown): number => (Number.isNaN(Number(value)) ? Date.parse(String(value)) : Number(value));
const matches = (text: unknown, pattern: unknown): boolean => new RegExp(String(pattern)).test(String(text));
const FILTERS: Readonly<Record<string, (item: Item, value: unknown) => boolean>> = {
  startedBefore: ({ startTime }, value) => timeOf(startTime) < timeOf(value),
  startedAfter: ({ startTime }, value) => timeOf(startTime) > timeOf(value),
  totalBytesLess: ({ totalBytes }, value) => Number(totalBytes) < Number(value),
  totalBytesGreater: ({ totalBytes }, value) => Number(totalBytes) > Number(value),
  filenameRegex: ({ filename }, value) => matches(filename, value),
  urlRegex: ({ url }, value) => matches(url, value),
  finalUrlRegex: ({ finalUrl }, value) => matches(finalUrl, value),
};

/** What nobody can tell of a download fits none: extensions also erase what they have searched for. */
export const downloadFits = (item: Item, key: string, value: unknown): boolean =>
  value === undefined || (FILTERS[key]?.(item, value) ?? item[key] === value);
