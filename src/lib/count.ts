/**
 * Puts a number before its noun: `1 file`, `1,200 files`.
 */
export const count = (number: number, one: string, many = `${one}s`): string =>
  `${number.toLocaleString('en')} ${number === 1 ? one : many}`;
