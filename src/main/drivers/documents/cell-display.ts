const DAY_MS = 86_400_000;
/** Day 0 of workbooks; they take 1900 for a leap year, which is right from March of that year on. */
const EPOCH_1900 = Date.UTC(1899, 11, 30);
const EPOCH_1904 = Date.UTC(1904, 0, 1);
const MAX_DATE_SERIAL = 2_958_466;

const BUILT_IN: Readonly<Record<number, string>> = {
  1: '0',
  2: '0.00',
  3: '#,##0',
  4: '#,##0.00',
  9: '0%',
  10: '0.00%',
  11: '0.00E+00',
  14: 'yyyy-mm-dd',
  15: 'yyyy-mm-dd',
  16: 'yyyy-mm-dd',
  17: 'yyyy-mm-dd',
  18: 'h:mm',
  19: 'h:mm:ss',
  20: 'h:mm',
  21: 'h:mm:ss',
  22: 'yyyy-mm-dd h:mm',
  37: '#,##0',
  38: '#,##0',
  39: '#,##0.00',
  40: '#,##0.00',
  41: '#,##0',
  42: '#,##0',
  43: '#,##0.00',
  44: '#,##0.00',
  45: 'h:mm:ss',
  46: '[h]:mm:ss',
  47: 'h:mm:ss',
  48: '0.0E+0',
};

/** In Chinese, Japanese and Korean workbooks these are dates and times, each language has its own. What is less than a day is a time. */
const isEastAsian = (format: number): boolean => (format >= 27 && format <= 36) || (format >= 50 && format <= 58);

/** A number as its format shows it; dates are written the same way in every language. */
export function cellDisplay(text: string, format: string | number, countsFrom1904 = false): string {
  const value = Number(text);
  if (text.trim() === '' || !Number.isFinite(value)) return text;
  const code = typeof format === 'string' ? format : builtIn(format, value);
  // Positive and negative numbers may have formats of their own. What stands in quotes or brackets is text, a colour or a condition.
  const pattern = code.split(';', 1)[0]?.replace(/"[^"]*"|\\.|_.|\*./g, '') ?? '';
  const isElapsed = /\[[hms]+\]/i.test(pattern);
  const plain = pattern.replace(/\[[^\]]*\]/g, '');
  if (isElapsed) return elapsed(value);
  if (/general/i.test(plain)) return general(value);
  if (/[ymdhs]/i.test(plain) && value >= 0 && value < MAX_DATE_SERIAL) return dateAndTime(value, plain, countsFrom1904);
  return `${currencyOf(code)}${number(value, plain)}`;
}

function builtIn(format: number, value: number): string {
  if (isEastAsian(format)) return value < 1 ? 'h:mm:ss' : 'yyyy-mm-dd';
  return BUILT_IN[format] ?? 'General';
}

/** All the digits that a workbook keeps: article numbers have more than a narrow column shows. */
function general(value: number): string {
  return String(Number(value.toPrecision(15)));
}

function number(value: number, pattern: string): string {
  const [whole = '', fraction = ''] = pattern.replace(/e[+-].*|[^0#?.]/gi, '').split('.');
  const decimals = Math.min(20, fraction.length);
  if (/e[+-]/i.test(pattern)) return value.toExponential(decimals).toUpperCase();
  if (!/[0#?]/.test(pattern) || pattern.includes('/')) return general(value);
  const isPercent = pattern.includes('%');
  const shown = new Intl.NumberFormat('en-US', {
    // Postcodes begin with zeros.
    minimumIntegerDigits: Math.min(21, Math.max(1, whole.replaceAll(/[^0]/g, '').length)),
    minimumFractionDigits: Math.min(decimals, fraction.lastIndexOf('0') + 1),
    maximumFractionDigits: decimals,
    useGrouping: /[#0],[#0]/.test(pattern),
    // As Excel counts, 28.5 and not a trace less.
  }).format(isPercent ? Number((value * 100).toPrecision(15)) : value);
  return isPercent ? `${shown}%` : shown;
}

/** `[$€-407]` or `"$"` before the number. */
function currencyOf(code: string): string {
  return /\[\$([^\]-]*)[^\]]*\]|"(\p{Sc})"|(\p{Sc})/u.exec(code)?.slice(1).find(Boolean) ?? '';
}

function dateAndTime(serial: number, pattern: string, countsFrom1904: boolean): string {
  const date = new Date(
    (countsFrom1904 ? EPOCH_1904 : EPOCH_1900) + Math.round((serial * DAY_MS) / 1_000) * 1_000,
  ).toISOString();
  const time = date.slice(11, /s/i.test(pattern) ? 19 : 16);
  const [hasDate, hasTime] = [/[yd]/i.test(pattern) || !/[hs]/i.test(pattern), /[hs]/i.test(pattern)];
  return [hasDate && date.slice(0, 10), hasTime && time].filter((part) => part !== false).join(' ');
}

function elapsed(value: number): string {
  const seconds = Math.round((Math.abs(value) * DAY_MS) / 1_000);
  const two = (part: number): string => String(part).padStart(2, '0');
  return `${value < 0 ? '-' : ''}${Math.floor(seconds / 3_600)}:${two(Math.floor(seconds / 60) % 60)}:${two(seconds % 60)}`;
}
