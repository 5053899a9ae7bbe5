/*
 * Finds the manifest of a native messaging host and decides whether an extension may talk to it.
 * Candidates come from the app's own folder, then from browser folders or, on Windows, from
 * registry keys. They are read in that order until one is valid and admits the origin. Failures
 * are passed as short reason codes, which the last function turns into text for a message.
 */
import { readFile } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import { runProgram } from '../../base/run-program.ts';

/**
 * Dot-separated parts of small letters, digits and underscores. "com.example.host" passes;
 * "com..host" and "../x" do not. The name becomes part of a file path and a registry key, so it
 * has to be tested before either is built.
 */
const HOST_NAME = /^[a-z0-9_]+(\.[a-z0-9_]+)*$/;
const HOSTS_FOLDER = 'NativeMessagingHosts';
const ORIGIN_PREFIX = 'chrome-extension://';

/**
 * "win32" and "darwin" have branches of their own; any other platform is searched like Linux.
 */
export interface NativeHostLookupOptions {
  readonly platform: string;
  /** The user's home folder. */
  readonly home: string;
  /** The app's own folder, whose hosts go before those of browsers. */
  readonly userData: string;
}

/**
 * Describes a manifest that passed the checks: the path is absolute and there is at least one
 * allowed origin.
 */
export interface NativeHost {
  name: string;
  /** Of its program. */
  path: string;
  allowedOrigins: string[];
  manifestPath: string;
}

export type NativeHostFailure =
  | 'invalid-name'
  | 'not-found'
  | 'invalid-manifest'
  | 'type-unsupported'
  | 'origin-not-allowed';

/**
 * The two forms are told apart by their keys. The searched list holds folders only, not the
 * manifests named by the registry.
 */
export type NativeHostLookup =
  | { readonly host: NativeHost }
  | { readonly reason: NativeHostFailure; readonly searched: readonly string[] };

const MACOS_BROWSERS = [
  'Google/Chrome',
  'Google/Chrome Beta',
  'Google/Chrome Dev',
  'Google/Chrome Canary',
  'Chromium',
  'BraveSoftware/Brave-Browser',
  'Microsoft Edge',
  'Vivaldi',
  'net.imput.helium',
  'zen',
];
const LINUX_BROWSERS = [
  'google-chrome',
  'chromium',
  'google-chrome-beta',
  'google-chrome-unstable',
  'BraveSoftware/Brave-Browser',
  'microsoft-edge',
  'vivaldi',
];
const WINDOWS_BROWSERS = [
  'Google\\Chrome',
  'Google\\Chrome Beta',
  'Google\\Chrome Dev',
  'Google\\Chrome SxS',
  'Chromium',
  'BraveSoftware\\Brave-Browser',
  'Microsoft\\Edge',
  'Vivaldi',
];

/** In the order in which they are searched. */
export function nativeHostSearchDirectories({ platform, home, userData }: NativeHostLookupOptions): string[] {
  // Windows has no common folders for browsers, so only the app's own is listed there and the
  // registry adds the rest. On macOS the folders under the home come before those of the whole
  // machine.
  const own = join(userData, HOSTS_FOLDER);
  if (platform === 'win32') return [own];
  if (platform === 'darwin') {
    const library = 'Library/Application Support';
    return [
      own,
      ...MACOS_BROWSERS.map((browser) => join(home, library, browser, HOSTS_FOLDER)),
      ...['Google/Chrome', 'Chromium'].map((browser) => join('/', library, browser, HOSTS_FOLDER)),
    ];
  }
  return [
    own,
    ...LINUX_BROWSERS.map((browser) => join(home, '.config', browser, HOSTS_FOLDER)),
    '/etc/opt/chrome/native-messaging-hosts',
    '/etc/chromium/native-messaging-hosts',
  ];
}

/** Windows notes there where each host's manifest lies. */
export const nativeHostRegistryKeys = (name: string, platform: string): string[] =>
  platform === 'win32'
    ? WINDOWS_BROWSERS.flatMap((product) =>
        ['HKCU', 'HKLM'].map((hive) => `${hive}\\Software\\${product}\\${HOSTS_FOLDER}\\${name}`),
      )
    : [];

/** A key's default value, if it is text. */
export async function queryWindowsRegistryValue(key: string): Promise<string | undefined> {
  // The switch /ve asks for the default value. A key that does not exist makes reg.exe exit with a
  // code other than 0, which here means no value.
  const { code, stdout } = await runProgram('reg.exe', ['query', key, '/ve'], { timeoutMs: 5_000, maxBytes: 65_536 });
  return code === 0 ? readRegistryAnswer(stdout.toString('utf8')) : undefined;
}

/**
 * An answer line such as "    (Default)    REG_SZ    C:\hosts\a.json" gives "C:\hosts\a.json". The
 * line that repeats the key has no indent and does not match, and an empty value is passed over.
 */
export const readRegistryAnswer = (output: string): string | undefined =>
  output
    .split(/\r?\n/)
    // The value's name comes in the language of Windows. No other one is asked for.
    .map((line) => /^\s+\S.*?\s+REG_SZ\s+(.*?)\s*$/.exec(line)?.[1])
    .find((value) => value);

/**
 * Answers a host or a reason code; callers tell them apart by whether it is a string. The name
 * inside the manifest has to be the one asked for, wherever the file was found.
 */
export function parseNativeHostManifest(
  raw: unknown,
  expectedName: string,
  manifestPath: string,
): NativeHost | NativeHostFailure {
  if (!isRecord(raw) || raw['name'] !== expectedName) return 'invalid-manifest';
  const { type, path, allowed_origins: origins } = raw;
  // A manifest without a type goes on as a stdio host; only another text is refused.
  if (typeof type === 'string' && type !== 'stdio') return 'type-unsupported';
  if (typeof path !== 'string' || path === '' || !Array.isArray(origins)) return 'invalid-manifest';
  const allowedOrigins = origins.filter((origin): origin is string => typeof origin === 'string' && origin !== '');
  if (allowedOrigins.length === 0) return 'invalid-manifest';
  // A relative program path counts from the manifest's folder: "bin/host" in "/a/b/x.json" becomes
  // "/a/b/bin/host".
  return {
    name: expectedName,
    path: isAbsolute(path) ? path : resolve(manifestPath, '..', path),
    allowedOrigins,
    manifestPath,
  };
}

export function originMatchesAllowedOrigins(origin: string, allowedOrigins: readonly string[]): boolean {
  const whole = (text: string): string => (text.endsWith('/') ? text : `${text}/`);
  return allowedOrigins
    .map(whole)
    .some(
      (allowed) => allowed === whole(origin) || (allowed === `${ORIGIN_PREFIX}*/` && origin.startsWith(ORIGIN_PREFIX)),
    );
}

/** The first manifest that admits the extension; without one, why the last refused it. */
export async function resolveNativeHostManifest(
  name: string,
  origin: string,
  options: NativeHostLookupOptions,
  queryRegistry = queryWindowsRegistryValue,
): Promise<NativeHostLookup> {
  const searched = nativeHostSearchDirectories(options);
  if (!HOST_NAME.test(name)) return { reason: 'invalid-name', searched };
  const candidates = searched.map((folder) => join(folder, `${name}.json`));
  // For each browser the user's hive is asked before the machine's, one key at a time. That is 16
  // queries for the 8 products, and none on other platforms.
  for (const key of nativeHostRegistryKeys(name, options.platform)) {
    const path = await queryRegistry(key);
    if (path) candidates.push(path);
  }
  let reason: NativeHostFailure = 'not-found';
  for (const path of candidates) {
    // A file that is missing or cannot be read leaves the reason alone. So "not-found" stays only
    // if no candidate could be read.
    const text = await readFile(path, 'utf8').catch(() => undefined);
    if (text === undefined) continue;
    const host = parseNativeHostManifest(parseJson(text), name, path);
    if (typeof host === 'string') reason = host;
    else if (originMatchesAllowedOrigins(origin, host.allowedOrigins)) return { host };
    else reason = 'origin-not-allowed';
  }
  return { reason, searched };
}

const FAILURES: Readonly<Record<NativeHostFailure, string>> = {
  'invalid-name': 'is not a valid native messaging host name',
  'not-found': 'is not installed',
  'invalid-manifest': 'has an invalid manifest',
  'type-unsupported': 'is not a stdio host',
  'origin-not-allowed': 'does not allow this extension',
};

/**
 * An invalid name is quoted by itself: "A b" is not a valid native messaging host name. The other
 * reasons put "the native messaging host" before it.
 */
export const describeLookupFailure = (application: string, reason: NativeHostFailure): string =>
  `${reason === 'invalid-name' ? '' : 'the native messaging host '}"${application}" ${FAILURES[reason]}`;
