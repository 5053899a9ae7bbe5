import type { InstallMethod } from '../../lib/types/harness.ts';

export type Command = readonly [command: string, ...args: string[]];
export type Commands = Partial<Record<InstallMethod, Command>>;
export type ByPlatform<T> = Partial<Record<string, T>>;

/** How an agent comes onto a machine, as its maker documents it. */
export interface Installation {
  pageUrl: string;
  /** For each system. */
  commands: ByPlatform<Commands>;
  /** Where the package manager's own command does not do. */
  uninstall?: Commands;
}

/** Where the newest published version of a program is told. */
export type UpdateSource =
  | { kind: 'npm'; package: string }
  /** A maker's installer script names the release it installs. */
  | { kind: 'installer'; url: string }
  /** `owner/name`. */
  | { kind: 'github'; repo: string };

export const npm = (name: string): Command => ['npm', 'install', '-g', name];
export const piped = (address: string, shell: string): Command => ['sh', '-lc', `curl -fsSL ${address} | ${shell}`];
export const windowsPiped = (address: string): Command => [
  'powershell',
  '-NoProfile',
  '-Command',
  `irm ${address} | iex`,
];
export const unix = <T>(value: T): ByPlatform<T> => ({ darwin: value, linux: value });
export const everywhere = <T>(value: T): ByPlatform<T> => ({ darwin: value, linux: value, win32: value });

/** The address goes into a shell's command line, and what it serves is run. */
export function siteOf(setting: string | undefined): string | undefined {
  const site = setting?.replace(/\/+$/, '') ?? '';
  return /^(https:\/\/[\w.-]+|http:\/\/(127\.0\.0\.1|localhost))(:\d+)?(\/[\w./-]*)?$/.test(site) ? site : undefined;
}
