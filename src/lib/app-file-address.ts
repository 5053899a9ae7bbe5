const SCHEME = 'appfile://';
/** A name that can exist nowhere: the shell answers every request for it. */
export const FILE_ORIGIN = 'https://files.reroruv.invalid';

/** The form of an `appfile:` address for frames and `fetch`, which know only the web's own schemes. */
export const toWebAddress = (url: string): string => (url.startsWith(SCHEME) ? `${FILE_ORIGIN}/${url.slice(SCHEME.length)}` : url);

/** The `appfile:` address behind either form; undefined for any other address. */
export function toAppFileAddress(url: string): string | undefined {
  if (url.startsWith(SCHEME)) return url;
  return url.startsWith(`${FILE_ORIGIN}/`) ? SCHEME + url.slice(FILE_ORIGIN.length + 1) : undefined;
}
