import type { PreviewType } from './preview-types.ts';

/** Both ends are part of it. */
export interface ByteRange {
  start: number;
  end: number;
}

/** The part of a file that a `Range` header asks for, the whole without one; null for a header that names none or several. */
export function byteRange(value: string | null | undefined, size: number): ByteRange | null {
  if (!value) return { start: 0, end: size - 1 };
  const [, from = '', to = ''] = /^bytes=([0-9]*)-([0-9]*)$/.exec(value.trim()) ?? [];
  const [first, last] = [Number(from), Number(to)];
  if (!Number.isSafeInteger(first) || !Number.isSafeInteger(last)) return null;
  if (from === '') return last < 1 ? null : { start: Math.max(0, size - last), end: size - 1 };
  const end = to === '' ? size - 1 : Math.min(last, size - 1);
  return first >= size || end < first ? null : { start: first, end };
}

/** The policy keeps a picture that holds scripts from running them. */
function previewHeaders(
  { extension, mime }: Pick<PreviewType, 'extension' | 'mime'>,
  contentLength: number,
): Record<string, string> {
  return {
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'no-store',
    'Content-Disposition': `inline; filename="preview${extension}"`,
    'Content-Length': String(contentLength),
    'Content-Security-Policy':
      "default-src 'none'; script-src 'none'; object-src 'none'; connect-src 'none'; base-uri 'none'; form-action 'none'",
    'Content-Type': mime,
    'Referrer-Policy': 'no-referrer',
    'X-Content-Type-Options': 'nosniff',
  };
}

export interface RangeAnswer extends ByteRange {
  headers: Record<string, string>;
  /** 206 when a range was asked for. */
  status: 200 | 206;
}

/** The head of the answer for a file of this size; null when the range cannot be served. */
export function rangeAnswer(
  type: Pick<PreviewType, 'extension' | 'mime'>,
  size: number,
  range: string | null | undefined,
): RangeAnswer | null {
  const part = byteRange(range, size);
  if (!part) return null;
  const headers = previewHeaders(type, part.end - part.start + 1);
  if (range == null) return { ...part, headers, status: 200 };
  return { ...part, headers: { ...headers, 'Content-Range': `bytes ${part.start}-${part.end}/${size}` }, status: 206 };
}
