import { errorText } from '../../lib/error-text.ts';
import { fetchBounded, type FetchBoundedOptions } from './fetch-bounded.ts';
import { Logger } from './logger.ts';

const MAX_ICON_BYTES = 256 * 1024;
export const FAVICON_TIMEOUT_MS = 5_000;
export const BROWSER_UA =
  'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36';

/** Over the first bytes, read as Latin-1. */
const SIGNATURES: readonly (readonly [RegExp, string])[] = [
  [/^\xff\xd8\xff/, 'image/jpeg'],
  [/^\x89PNG/, 'image/png'],
  [/^GIF89a/, 'image/gif'],
  [/^\0\0\cA\0/, 'image/x-icon'],
  [/^RIFF.{4}WEBP/s, 'image/webp'],
  [/^\s*<(svg|\?xml)/i, 'image/svg+xml'],
];

/** The app's pages load nothing from the web, so a small picture reaches them inlined. Null for every failure. */
export async function fetchImageAsDataUrl(
  url: string,
  limits: Partial<Pick<FetchBoundedOptions, 'admit' | 'maxBytes' | 'timeoutMs'>> = {},
): Promise<string | null> {
  if (url.startsWith('data:')) return url.startsWith('data:image/') && url.length <= MAX_ICON_BYTES ? url : null;
  try {
    const { status, headers, body, truncated } = await fetchBounded(url, {
      maxBytes: MAX_ICON_BYTES,
      timeoutMs: FAVICON_TIMEOUT_MS,
      ...limits,
      wholeOnly: true,
      headers: { 'user-agent': BROWSER_UA, accept: 'image/*,*/*' },
    });
    const type = status < 300 && !truncated && body.length > 0 && sniffImage(body, headers.get('content-type') ?? '');
    return type ? `data:${type};base64,${body.toString('base64')}` : null;
  } catch (error) {
    Logger.dev(`Favicon image fetch failed for ${url}:`, errorText(error));
    return null;
  }
}

export function sniffImage(body: Buffer, contentType: string): string | null {
  const declared = contentType.replace(/;.*/s, '').trim().toLowerCase();
  if (/^image\/[\w.+-]+$/.test(declared)) return declared;
  const start = body.toString('latin1', 0, 256);
  return SIGNATURES.find(([signature]) => signature.test(start))?.[1] ?? null;
}
