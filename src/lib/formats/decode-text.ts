const UNREADABLE = '\uFFFD';
/** So many bytes tell whether every other one is empty. */
const SAMPLE_BYTES = 1_000;
const WESTERN = 'windows-1252';
/** What Windows wrote before UTF-8, by the language of the country. */
const OLD_ENCODINGS: Readonly<Record<string, string>> = {
  'windows-874': 'th',
  'windows-1250': 'bs cs hr hu pl ro sk sl sq',
  'windows-1251': 'be bg kk ky mk mn ru sr tg tt uk',
  'windows-1253': 'el',
  'windows-1254': 'az tr',
  'windows-1255': 'he',
  'windows-1256': 'ar fa ur',
  'windows-1257': 'et lt lv',
  'windows-1258': 'vi',
  big5: 'zh-TW zh-HK zh-MO zh-Hant',
  'euc-kr': 'ko',
  gb18030: 'zh',
  shift_jis: 'ja',
};

/** The text of a file in whichever encoding it was written: Windows programs still use one byte a letter, or two. */
export function decodeText(bytes: Uint8Array, locale?: string): string {
  return new TextDecoder(wideEncoding(bytes) ?? encodingOf([bytes], locale)).decode(bytes);
}

export type TextReader = (part: Uint8Array, isCut?: boolean) => string;

/**
 * Reads two versions of a text alike, as letters that can't be read look the same and would hide what changed. One that was
 * saved as UTF-8 since, or before, is read as that.
 */
export function readersOf(
  before: Uint8Array | undefined,
  after: Uint8Array | undefined,
): { readBefore: TextReader; readAfter: TextReader; isRecoded: boolean } {
  const isNew = [before, after].map((version) => version !== undefined && hasOnlyUtf8Letters(version));
  const old = encodingOf([before, after].flatMap((version, index) => (version && !isNew[index] ? [version] : [])));
  const [was = old, is = old] = isNew.map((each) => (each ? 'utf-8' : old));
  return { readBefore: readerIn(was), readAfter: readerIn(is), isRecoded: was !== is };
}

/** A cut may leave half a character at the end. */
const readerIn =
  (encoding: string): TextReader =>
  (part, isCut = false) =>
    new TextDecoder(encoding, { ignoreBOM: true }).decode(part, { stream: isCut });

/** The one in which all of these texts can be read: UTF-8, or the old one of the user's country, where it fits them. */
function encodingOf(texts: readonly Uint8Array[], locale = Intl.DateTimeFormat().resolvedOptions().locale): string {
  if (texts.every(isMostlyUtf8)) return 'utf-8';
  const { language, script, region } = new Intl.Locale(atHome(locale));
  const names = [`${language}-${script}`, `${language}-${region}`, language];
  const encodings = Object.keys(OLD_ENCODINGS);
  const found = names.flatMap((name) => encodings.filter((each) => OLD_ENCODINGS[each]?.split(' ').includes(name)))[0];
  return found && texts.every((text) => isWrittenIn(found, text)) ? found : WESTERN;
}

/** Many use their desktop in English, and only how it writes dates tells of their country. */
function atHome(locale: string): string {
  const [dates] = /^[a-z]+_[A-Z]+/.exec(process.env['LC_TIME'] ?? '') ?? [];
  return dates && locale.startsWith('en') ? dates.replace('_', '-') : locale;
}

/** A character that was cut in two doesn't make it another encoding. */
function isMostlyUtf8(bytes: Uint8Array): boolean {
  const text = new TextDecoder().decode(bytes);
  if (!text.includes(UNREADABLE)) return true;
  const letters = text.replaceAll(/[\0-\u007F]+/g, '');
  return letters.replaceAll(UNREADABLE, '').length > letters.length / 2;
}

/** Plain English is written the same way in all encodings, and tells nothing. */
function hasOnlyUtf8Letters(bytes: Uint8Array): boolean {
  const text = new TextDecoder().decode(bytes);
  return /[^\0-\u007F]/.test(text) && isMostlyUtf8(bytes) && !text.slice(0, -1).includes(UNREADABLE);
}

function isWrittenIn(encoding: string, text: Uint8Array): boolean {
  try {
    new TextDecoder(encoding, { fatal: true }).decode(text);
    return true;
  } catch {
    return false;
  }
}

function wideEncoding(bytes: Uint8Array): 'utf-16le' | 'utf-16be' | undefined {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  if (first === 0xfe && second === 0xff) return 'utf-16be';
  const sample = bytes.subarray(0, SAMPLE_BYTES);
  const empty = [0, 0];
  sample.forEach((byte, index) => {
    if (byte === 0) empty[index % 2] = (empty[index % 2] ?? 0) + 1;
  });
  const [even = 0, odd = 0] = empty;
  if (odd > sample.length / 4 && even === 0) return 'utf-16le';
  return even > sample.length / 4 && odd === 0 ? 'utf-16be' : undefined;
}
