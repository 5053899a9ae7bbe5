/*
 * Answers what the scripts and programs that a command starts may clean, replace or read. Path
 * questions go to the OwnedPaths passed in, names are matched against the patterns, and the result
 * is one object of closures over both. What isOwnWork accepts is neither lost nor private,
 * whatever the later checks would say. The collections and the callback from the options are
 * handed on as they are, so the caller shares them with the result's user.
 */
import { isWithinDirectory, resolvePath } from '../../../lib/path-text.ts';
import type { PermissionPolicyOptions, PolicyFiles } from '../../../lib/types/permission.ts';
import { appFileMatcher } from './guarded-files.ts';
import type { OwnedPaths } from './owned-paths.ts';
import type { Script } from './program-texts.ts';
import { protectedFilesOf, protectedNameMatcher } from './protected-paths.ts';
import type { Ownership } from './script-steps.ts';

/** A line of a script, and no comment, that may name a file elsewhere. */
const LEAVES_PROJECT = /^(?!\s*#).*(?:~|\bHOME\b|\.\.|[\s"'=@:]\/)/;

/** A build may clear what it has made; what lies outside the project is not its own. Without patterns, no file is secret. */
export function ownershipOf(
  owned: OwnedPaths,
  files: PolicyFiles,
  patterns: readonly string[],
  {
    onReplaced = () => {},
    refused = [],
    addresses = new Map(),
    brought = new Set(),
  }: Pick<PermissionPolicyOptions, 'onReplaced' | 'refused' | 'addresses' | 'brought'>,
): Ownership {
  // These two are arrow functions held in fields, so they work detached; the methods below need
  // `owned` as their `this`.
  const { projectRoot, isOutside, isLostWithoutUndo } = owned;
  // The project's own are its scripts' to use.
  const secretIn = ({ text, folder }: Script): string | undefined => {
    if (patterns.length === 0) return undefined;
    // A backslash at a line's end continues the command, so `cat \` followed by `~/key` is tested
    // as one line.
    const lines = text.replace(/\\\n/g, ' ').split('\n');
    const run = lines.filter((line) => LEAVES_PROJECT.test(line)).join('\n');
    const secret = protectedFilesOf(run, folder, patterns, files).find(
      (path) => !isWithinDirectory(projectRoot, path) && !owned.isAllowedPath(path),
    );
    return secret && `uses a file that may hold secrets: ${secret}`;
  };
  const isNamed = protectedNameMatcher(patterns);
  const isSecret = (path: string): boolean =>
    isNamed(projectRoot, path) && !owned.isAllowedPath(path) && !owned.isWorkspacePath(path);

  const isAppFile = appFileMatcher();
  // The second half covers paths beyond the project that still aren't outside, as in a workspace
  // root elsewhere.
  const isOwnWork = (path: string): boolean =>
    owned.isConfinedDeletionTarget(path) || (!isOutside(path) && !isWithinDirectory(projectRoot, path));

  return {
    isOutside,
    mayClean: (folder, ignored) => owned.isConfinedCleaning(folder, ignored),
    secretIn,
    isSecret,
    isAgentsOwn: (path) => owned.isAgentCreatedPath(path),
    isAppFile,
    onReplaced,
    refused,
    addresses,
    brought,
    isOwnWork,
    // True for the project folder, a folder above it, and its .git.
    isProject: (path) => isWithinDirectory(path, projectRoot) || path === resolvePath(projectRoot, '.git'),
    isLost: (path, isReplaced = false) => !isOwnWork(path) && (isOutside(path) || isLostWithoutUndo(path, isReplaced)),
    isPrivate: (path) => !isOwnWork(path) && (isOutside(path) || owned.isIgnored(path)),
  };
}
