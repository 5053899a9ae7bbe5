import { isUnpackagedLaunch } from '../base/config-root.ts';

const MAX_BASE_URL_LENGTH = 2_048;
const LOCALHOST = /^((.+\.)?localhost|127(\.\d+){3}|0\.0\.0\.0|::1?|::ffff:7f\w\w:\w+)$/;
/** The names reserved for examples, and those that guides tell their readers to replace. */
const INVENTED_HOST = /(^|\.)(example\.(com|net|org)|example|invalid|test|your-?(domain|host|server)\.\w+)$/;

export type BaseUrlValidation = { ok: true; baseUrl: string } | { ok: false; baseUrl: null; reason: string };

/** The address of a self-hosted platform, to which a token will be sent. */
export function validateBaseUrl(raw: string, { development }: { development: boolean }): BaseUrlValidation {
  const text = raw.trim();
  if (text === '') return refused('must not be empty');
  if (text.length > MAX_BASE_URL_LENGTH) return refused(`must be at most ${MAX_BASE_URL_LENGTH} characters`);
  const url = URL.parse(text);
  if (!url) return refused('must be an absolute URL with a host');
  if (url.protocol !== 'http:' && url.protocol !== 'https:') return refused('must use http or https');
  if (url.username || url.password) return refused('must not contain credentials');
  if (url.search || url.hash) return refused('must be a base URL without a query or fragment');
  const host = url.hostname.replace(/^\[|\]$|\.$/g, '');
  if (LOCALHOST.test(host)) {
    if (!development) return refused('localhost is only permitted in development');
  } else if (url.protocol === 'http:') return refused('non-localhost hosts must use https');
  if (INVENTED_HOST.test(host)) return refused('host looks invented or is a reserved placeholder');
  // Built from its parts, since a bare "?" would turn every path behind it into a query.
  return { ok: true, baseUrl: (url.origin + url.pathname).replace(/\/+$/, '') };
}

export function validateProviderBaseUrl(value: unknown, kind: string): string {
  if (typeof value !== 'string') throw new TypeError(`${kind} base URL must be a string`);
  const checked = validateBaseUrl(value, { development: isUnpackagedLaunch() });
  if (!checked.ok) throw new TypeError(`Invalid ${kind} base URL: ${checked.reason}`);
  return checked.baseUrl;
}

function refused(reason: string): BaseUrlValidation {
  return { ok: false, baseUrl: null, reason };
}
