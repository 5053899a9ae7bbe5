const MAX_EXTERNAL_URL_LENGTH = 2_048;
const SCHEME = /^[a-z][a-z\d+.-]{1,63}$/;
/** What the browser shows itself, and what makes the desktop open files or run code. */
const DENIED_SCHEME =
  /^(https?|wss?|about|blob|data|file|filesystem|javascript|vbscript|view-source|devtools|chrome(-.+)?|appfile|jar|res|shell|smb|afp|nfs|search-ms|ms-msdt|ms-officecmd|ms-appinstaller)$/;

/** The address as another program may be given it; null for every other. */
export function externalProtocolTarget(raw: unknown): string | null {
  if (typeof raw !== 'string' || raw.length > MAX_EXTERNAL_URL_LENGTH || /\p{Cc}/u.test(raw)) return null;
  const url = URL.parse(raw);
  const scheme = url?.protocol.slice(0, -1) ?? '';
  return url && SCHEME.test(scheme) && !DENIED_SCHEME.test(scheme) ? url.href : null;
}
