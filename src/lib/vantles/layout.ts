import { APP_SLUG, ORG_SLUG } from '../brand.ts';

// Where things lie on another machine, below its user's home. Threads remember these paths, so they never change.

const DATA_ROOT = ['.config', ORG_SLUG, APP_SLUG, 'vantles'];

/** Where npm installs harnesses for the app, below the home folder; their programs are in its `bin`. */
export const VANTLE_NPM_PREFIX = [...DATA_ROOT, 'harnesses', 'npm'].join('/');
/** The machine's own identity for GitHub, which the user gave it; it wins over the mirrored one. */
export const VANTLE_GIT_IDENTITY = '.ssh/reroruv-github';
/** A copy of the identity that the user's computer has for GitHub; with `.pub` when only an agent holds the key. */
export const VANTLE_MIRRORED_GIT_IDENTITY = '.ssh/reroruv-local-github';
/** GitHub's host keys as the user's computer trusts them. */
export const VANTLE_MIRRORED_KNOWN_HOSTS = '.ssh/reroruv-local-github-known-hosts';
/** Variables of a terminal wait here for its start, below the home folder. */
export const VANTLE_VARIABLES_FOLDER = [...DATA_ROOT, 'terminals'].join('/');
/** Copies of the user's sign-ins, below the home folder. */
export const VANTLE_ACCOUNTS_FOLDER = [...DATA_ROOT, 'accounts'].join('/');
/** What the user deletes in a checkout, below the home folder. */
export const VANTLE_TRASH_FOLDER = [...DATA_ROOT, 'trash'].join('/');
export const VANTLE_SERVICE_FILE = 'service.mjs';

/** Where the service, its runs and all other data of the app are. */
export function vantleDataRoot(home: string): string {
  return below(home, ...DATA_ROOT);
}

export function vantleSessionsRoot(home: string): string {
  return below(home, ...DATA_ROOT, 'sessions');
}

/** The checkout of one scope of one project. */
export function vantleScopeRoot(home: string, projectId: string, scopeId: string): string {
  return below(home, ...DATA_ROOT, 'scopes', folderName(projectId), folderName(scopeId));
}

/** A folder there as a person names it. */
export function vantleFolder(home: string, path: string): string {
  return path === '~' || path.startsWith('~/') ? below(home, ...path.slice(1).split('/').filter(Boolean)) : path;
}

/** The machine's separator, which its home folder tells. */
function below(home: string, ...names: string[]): string {
  const separator = home.startsWith('/') ? '/' : '\\';
  return [home.replace(/[\\/]+$/, ''), ...names].join(separator);
}

/** An id is one folder below its parent, whatever it is. */
function folderName(id: string): string {
  if (!/^[A-Za-z0-9_][A-Za-z0-9._-]*$/.test(id)) throw new Error(`Not a folder name: ${id}`);
  return id;
}
