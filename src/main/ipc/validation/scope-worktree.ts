/*
 * Checks the input for creating a worktree for a scope and for adopting a folder that already
 * exists. Creation starts from a source branch or from a pull request, never from both, and
 * adoption needs an absolute path. Branch, remote and setup command rules come from the
 * neighbouring validators, so they hold here as they do elsewhere.
 */
import { posix, win32 } from 'node:path';
import { ENVIRONMENT_MODES } from '../../../lib/types/scope.ts';
import type { ScopeWorktreeAdoptInput, ScopeWorktreeCreateInput } from '../../../lib/types/scope-worktree.ts';
import {
  assertEnum,
  MAX_GITHUB_NUMERIC_ID,
  validateBoolean,
  validateBoundedInteger,
  validateBoundedString,
} from '../../../lib/validation.ts';
import { optional, recordOf } from './fields.ts';
import { validateBranchName, validateRemoteName } from './git.ts';
import { validateSetupCommands } from './scope.ts';

export function validateScopeWorktreeCreateInput(value: unknown): ScopeWorktreeCreateInput {
  const input = recordOf(value, 'Scope worktree create input', [
    'title',
    'runSetup',
    'environmentMode',
    'baseBranch',
    'setupCommands',
    'pullRequest',
  ]);
  // Validated ahead of the other fields because the conflict check below needs it. The result is
  // an object to spread, which is why the property is read from it.
  const pullRequest = optional(input, 'pullRequest', validatePullRequestSource);
  // The test is against undefined alone, so a `baseBranch` of null beside a pull request is a
  // conflict too.
  if (pullRequest.pullRequest && input['baseBranch'] !== undefined) {
    throw new TypeError('A PR review cannot also specify a source branch');
  }
  return {
    title: validateBoundedString(input['title'], 'Scope title', 1, 120),
    runSetup: validateBoolean(input['runSetup'], 'Run setup'),
    environmentMode: assertEnum(input['environmentMode'], ENVIRONMENT_MODES, 'environment mode'),
    ...optional(input, 'baseBranch', (branch) => validateBranchName(branch, 'Source branch')),
    ...optional(input, 'setupCommands', validateSetupCommands),
    ...pullRequest,
  };
}

export function validateScopeAdoptInput(value: unknown): ScopeWorktreeAdoptInput {
  const input = recordOf(value, 'Scope worktree adopt input', ['sourcePath', 'runSetup']);
  return {
    sourcePath: validateSourcePath(input['sourcePath']),
    runSetup: validateBoolean(input['runSetup'], 'Run setup'),
  };
}

/** The absolute path of a folder; on Windows it may be written either way. */
export function validateSourcePath(value: unknown, platform: NodeJS.Platform = process.platform): string {
  // `platform` is a parameter so that the Windows rule can be exercised on another system; callers
  // that leave it out get the running one.
  const path = validateBoundedString(value, 'Worktree path', 1, 4_096);
  // A leading slash is accepted on every platform, the Windows forms only on win32. `C:\work`
  // passes there and is refused on Linux, `/work` passes on both, and `work/tree` on neither.
  if (!posix.isAbsolute(path) && !(platform === 'win32' && win32.isAbsolute(path)))
    throw new TypeError('Worktree path must be absolute');
  return path;
}

/**
 * Both parts are required once a pull request is given, as the number alone does not tell which
 * remote it belongs to.
 */
function validatePullRequestSource(value: unknown): { number: number; remote: string } {
  const source = recordOf(value, 'Pull request', ['number', 'remote']);
  return {
    number: validateBoundedInteger(source['number'], 'Pull request number', 1, MAX_GITHUB_NUMERIC_ID),
    remote: validateRemoteName(source['remote']),
  };
}
