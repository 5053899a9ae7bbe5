/*
 * Turns raw numbers into the short English texts that stand for them on the pages, with number
 * formatters built lazily.
 */
import { lazy } from '../../lib/async/lazy.ts';

const compact = lazy(() => new Intl.NumberFormat('en', { notation: 'compact', maximumFractionDigits: 1 }));
const rounded = lazy(() => new Intl.NumberFormat('en', { notation: 'compact', maximumFractionDigits: 0 }));
const dollars = lazy(() => new Intl.NumberFormat('en', { style: 'currency', currency: 'USD' }));

/** `184.2K`, `92.4M`. */
export const tokens = (amount: number): string => compact().format(amount);
/** Whole as long as it has the width of four digits, then `43K`. */
export const lines = (amount: number): string => (amount < 10_000 ? String(amount) : rounded().format(amount));
/**
 * Zero stays $0.00, but 0.004 would round to the same, so it reads "under $0.01".
 */
export const money = (usd: number): string => (usd > 0 && usd < 0.01 ? 'under $0.01' : dollars().format(usd));
/**
 * Takes a fraction: 0.256 gives 26%.
 */
export const percent = (share: number): string => `${Math.round(share * 100)}%`;
