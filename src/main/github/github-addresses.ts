/*
 * Decides which hosts the GitHub API and the sign-in are reached at: the usual ones, unless an
 * environment variable names another.
 */
import { GITHUB_WEB_URL } from '../../lib/github/github-remote.ts';
import { Logger } from '../base/logger.ts';

export const GITHUB_API_BASE_URL = 'https://api.github.com';
export const PROVIDER_API_BASE_URL_ENV = 'RERORUV_GITHUB_API_URL';
const SIGN_IN_BASE_URL_ENV = 'RERORUV_GITHUB_SIGN_IN_URL';

export function resolveProviderBaseUrl(): string {
  return baseFrom(PROVIDER_API_BASE_URL_ENV, GITHUB_API_BASE_URL);
}

export function resolveSignInBaseUrl(): string {
  return baseFrom(SIGN_IN_BASE_URL_ENV, GITHUB_WEB_URL);
}

/** Tokens go there, so only this machine is spoken to without encryption. */
function baseFrom(variable: string, usual: string): string {
  const given = process.env[variable]?.trim();
  if (!given) return usual;
  const base = given.replace(/\/+$/, '');
  if (/^(https?:\/\/localhost(:\d+)?|https:\/\/[^/\s]+)$/.test(base)) return base;
  Logger.error(`${variable} is not an explicit verified HTTPS host; ignoring "${given}"`);
  return usual;
}
