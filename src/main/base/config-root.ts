import { existsSync, lstatSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, posix, relative, resolve, sep, win32 } from 'node:path';
import { APP_SLUG, ORG_SLUG } from '../../lib/brand.ts';
import { isMissing } from '../../lib/error-code.ts';
import { INSTALL_MARKER } from './config-layout.ts';
import { isInside } from './contained-path.ts';

const SAFE_DIRECTORY_NAME = /^[A-Za-z0-9_][A-Za-z0-9._-]{0,127}$/;

export interface ConfigRootChoice {
  root: string;
  /** What became of `RERORUV_CONFIG_ROOT`; absent when it is not set. */
  redirect?: 'followed' | 'ignored';
}

/** Where the configuration root is, and whether the environment moved it there. */
export function chooseConfigRoot(
  environment: NodeJS.ProcessEnv = process.env,
  unpackaged = isUnpackagedLaunch(),
): ConfigRootChoice {
  const root = join(homedir(), '.config', ORG_SLUG, APP_SLUG);
  const redirected = environment['RERORUV_CONFIG_ROOT'];
  if (redirected === undefined || redirected === '') return { root };
  const allowed = isAbsolute(redirected) && (unpackaged || Boolean(environment['RERORUV_SMOKE_OUTPUT']));
  return allowed ? { root: resolve(redirected), redirect: 'followed' } : { root, redirect: 'ignored' };
}

export function getConfigRoot(): string {
  return chooseConfigRoot().root;
}

/** Whether this process runs from a source tree and not from an installed build. */
export function isUnpackagedLaunch(): boolean {
  return !existsSync(join(import.meta.dirname, INSTALL_MARKER));
}

export function getProjectPath(projectId: string): string {
  return join(getConfigRoot(), 'projects', plainSegment(projectId, 'project id'));
}

/** The absolute path of a relative one, which can neither name nor follow a link to a place outside the root. */
export function resolveWithinRoot(root: string, relativePath: string): string {
  if (posix.isAbsolute(relativePath) || win32.isAbsolute(relativePath) || /^[A-Za-z]:/.test(relativePath)) {
    throw new Error(`Storage path must be relative: "${relativePath}"`);
  }
  if (hasParentSegment(relativePath))
    throw new Error(`Storage path cannot contain parent traversal: "${relativePath}"`);
  const base = resolve(root);
  const target = resolve(base, relativePath);
  if (!isInside(base, target)) throw new Error(`Storage path escapes the config root: "${relativePath}"`);

  let prefix = base;
  for (const segment of relative(base, target).split(sep).filter(Boolean)) {
    prefix = join(prefix, segment);
    const entry = lstatSync(prefix, { throwIfNoEntry: false });
    if (!entry) break;
    // What is no link stays where it is. Logs come through here with every line, so nothing more is asked of the disk.
    if (!entry.isSymbolicLink()) continue;
    // A link whose target is missing could be made to lead anywhere later.
    const canonical = realPathOr(prefix, undefined);
    if (canonical === undefined || !isInside(realPathOr(base, base), canonical)) {
      throw new Error(`Storage path follows a symlink outside the config root: "${relativePath}"`);
    }
  }
  return target;
}

export function validateScopeDirectoryName(name: string): string {
  if (!SAFE_DIRECTORY_NAME.test(name)) throw new Error(`Managed scope directory name is not path-safe: "${name}"`);
  return name;
}

/** The folder of a managed worktree, spelled as git registers it: with the links above it followed. */
export function getScopeRootPath(projectId: string, directoryName: string): string {
  const logical = join(getProjectPath(projectId), 'scope', validateScopeDirectoryName(directoryName));
  const missing: string[] = [];
  for (let ancestor = logical; ; ancestor = dirname(ancestor)) {
    if (existsSync(ancestor)) {
      try {
        return join(realpathSync(ancestor), ...missing);
      } catch {
        return logical;
      }
    }
    if (dirname(ancestor) === ancestor) return logical;
    missing.unshift(basename(ancestor));
  }
}

function plainSegment(value: string, label: string): string {
  if (!/^[^./\\\0][^/\\\0]*$/.test(value)) throw new Error(`This is not a ${label}: "${value}"`);
  return value;
}

function hasParentSegment(path: string): boolean {
  return path.split(/[/\\]+/).includes('..');
}

function realPathOr<T>(path: string, fallback: T): string | T {
  try {
    return realpathSync(path);
  } catch (error) {
    if (isMissing(error)) return fallback;
    throw error;
  }
}
