/** Which outside hosts a prototype may load from. */
export interface PrototypeCdnPolicy {
  /** False admits none at all. */
  allowExternalCdn: boolean;
  /** As the user typed them. */
  userOrigins: readonly string[];
}

export const STRICT_PROTOTYPE_CDN_POLICY: PrototypeCdnPolicy = { allowExternalCdn: false, userOrigins: [] };

/** Fonts, published packages and styles that a sketch can do with. */
export const APP_PROTOTYPE_CDN_ORIGINS = [
  'https://fonts.googleapis.com',
  'https://fonts.gstatic.com',
  'https://cdn.jsdelivr.net',
  'https://unpkg.com',
  'https://cdnjs.cloudflare.com',
  'https://cdn.tailwindcss.com',
] as const;

/**
 * Counts the app's own hosts as well as the user's.
 */
const MAX_ORIGINS = 50;
/**
 * Measured on the trimmed entry as typed, so a scheme and a port use up part of it.
 */
const MAX_HOST_ENTRY_LENGTH = 253;
/**
 * One to 63 characters (1 + 61 + 1), with hyphens only on the inside.
 */
const LABEL = '[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?';
/** At least two labels, of which the first may stand for any. */
const HOST = new RegExp(`^(?:\\*|${LABEL})(?:\\.${LABEL})+$`);

export function prototypeCdnPolicyFromConfig(config: {
  allowPrototypeExternalCdn?: boolean;
  prototypeCdnAllowlist?: readonly string[];
}): PrototypeCdnPolicy {
  // Only an absent setting takes the default, which admits outside hosts; an explicit false is
  // kept.
  return {
    allowExternalCdn: config.allowPrototypeExternalCdn ?? true,
    userOrigins: config.prototypeCdnAllowlist ?? [],
  };
}

/** Null for what names no public host over HTTPS, or more than a host. */
export function normalizePrototypeCdnOrigin(value: string): string | null {
  const entry = value.trim();
  if (!entry || entry.length > MAX_HOST_ENTRY_LENGTH) return null;
  // The scheme has to be added before parsing, since "a.example:8443" alone would be read as a
  // scheme "a.example:" followed by a path.
  const url = URL.parse(entry.includes('://') ? entry : `https://${entry}`);
  if (url?.protocol !== 'https:' || !isBareOrigin(url)) return null;
  const host = url.hostname.toLowerCase();
  return HOST.test(host) ? `https://${host}${url.port && `:${url.port}`}` : null;
}

/** The hosts in force: the app's own before the user's, each once. */
export function prototypeCdnOrigins({ allowExternalCdn, userOrigins }: PrototypeCdnPolicy): string[] {
  if (!allowExternalCdn) return [];
  const origins = [...APP_PROTOTYPE_CDN_ORIGINS, ...userOrigins].map(normalizePrototypeCdnOrigin);
  // Cutting comes last, after refusals and repeats are gone, so these use up no places. The user's
  // last hosts are the ones that fall away.
  return [...new Set(origins.filter((origin) => origin !== null))].slice(0, MAX_ORIGINS);
}

/** The `Content-Security-Policy` of a prototype's files. */
export function prototypePreviewCsp(policy: PrototypeCdnPolicy): string {
  const outside = prototypeCdnOrigins(policy);
  // With no outside hosts the directive stands unchanged, so the strict policy needs no branch of
  // its own. Directives below that are not widened, frame-src among them, never admit an outside
  // host.
  const widened = (directive: string) => [directive, ...outside].join(' ');
  return [
    "default-src 'self'",
    widened("script-src 'self' 'unsafe-inline' 'unsafe-eval'"),
    widened("style-src 'self' 'unsafe-inline'"),
    widened("img-src 'self' data: blob:"),
    widened("font-src 'self' data:"),
    widened("media-src 'self' data: blob:"),
    widened("connect-src 'self'"),
    widened("worker-src 'self' blob:"),
    "frame-src 'self'",
    "object-src 'none'",
    "frame-ancestors 'none'",
    "base-uri 'none'",
    "form-action 'self'",
  ].join('; ');
}

/** Tells the agent that makes a prototype what its page can load. */
export function prototypeCdnInstruction(policy: PrototypeCdnPolicy): string {
  // Drawn from the same list as the policy header, so the agent is told of exactly the hosts that
  // will load.
  const origins = prototypeCdnOrigins(policy);
  return origins.length === 0
    ? "Prototype work was explicitly requested. Generate dependency-free HTML/CSS/JavaScript without installing packages and without any external host: this project's preview blocks every CDN, so inline every style, script, font, and image. Reuse the existing project stack only when it is already available without setup."
    : `Prototype work was explicitly requested. Generate HTML/CSS/JavaScript without installing packages. These CDN origins are approved for this project's preview, and no other host will load: ${origins.join(', ')}. Use an approved CDN only when the design needs what it provides, keep every other asset inline, and reuse the existing project stack only when it is already available without setup.`;
}

const PROTOTYPE_PREVIEW_ORIGIN_ENV = 'RERORUV_PUBLIC_PROTOTYPE_PREVIEW_ORIGIN';
const MAX_ORIGIN_LENGTH = 2_048;

/** Where previews of prototypes are served from. */
export type PrototypePreviewOrigin =
  | { ready: true; origin: string; source: 'runtime' | 'build' | 'loopback' }
  | { ready: false; origin: null; source: 'runtime' | 'build' | 'missing'; reason: string };

interface PreviewOriginOptions {
  development: boolean;
  /** What the build names; empty for none. */
  bakedOrigin: string;
  /** Of the app's own server, while it runs. */
  allocatedPort?: number;
}

/**
 * Looks at the environment, then the build, then the app's own port. The first origin that is not
 * blank decides, even when it is refused, so a mistyped setting is reported instead of being
 * hidden by the next source.
 */
export function resolvePrototypePreviewOrigin(
  env: Readonly<Record<string, string | undefined>>,
  { development, bakedOrigin, allocatedPort = 0 }: PreviewOriginOptions,
): PrototypePreviewOrigin {
  const named = env[PROTOTYPE_PREVIEW_ORIGIN_ENV] ?? '';
  if (named.trim()) {
    const origin = previewOrigin(named, development);
    if (origin) return { ready: true, origin, source: 'runtime' };
    const reason = 'Prototype preview origin must be HTTPS, or loopback HTTP in development';
    return { ready: false, origin: null, source: 'runtime', reason };
  }
  if (bakedOrigin.trim()) {
    const origin = previewOrigin(bakedOrigin, development);
    if (origin) return { ready: true, origin, source: 'build' };
    const reason = 'Baked prototype preview origin is invalid for this environment';
    return { ready: false, origin: null, source: 'build', reason };
  }
  // The default port of 0 fails this test, so without a port even development ends in "missing".
  if (development && Number.isInteger(allocatedPort) && allocatedPort > 0)
    return { ready: true, origin: `http://127.0.0.1:${allocatedPort}`, source: 'loopback' };
  const reason = `${PROTOTYPE_PREVIEW_ORIGIN_ENV} must be configured with an HTTPS origin`;
  return { ready: false, origin: null, source: 'missing', reason };
}

function previewOrigin(value: string, development: boolean): string | undefined {
  // The length is taken before trimming, so surrounding blanks count. URL.parse gives null instead
  // of throwing.
  const url = value.length <= MAX_ORIGIN_LENGTH ? URL.parse(value.trim()) : null;
  if (!url || !isBareOrigin(url)) return undefined;
  const isLoopback = url.hostname === 'localhost' || url.hostname === '127.0.0.1';
  const valid = isLoopback ? url.protocol === 'http:' && development : url.protocol === 'https:';
  return valid ? url.origin : undefined;
}

function isBareOrigin({ username, password, pathname, search, hash }: URL): boolean {
  // The parser gives "/" as the path with or without a closing slash, so both spellings pass while
  // "/lib" does not.
  return !username && !password && pathname === '/' && !search && !hash;
}
