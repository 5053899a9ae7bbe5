import { plainText } from '../search/words.ts';

/** What somebody typed for a number or a time, in plain digits and signs: Arabic and Japanese keyboards have their own. */
export const plainDigits = (typed: string): string => plainText(typed.normalize('NFKC')).trim();

export const typedNumber = (typed: string): number => Number(plainDigits(typed));
