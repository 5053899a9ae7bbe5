/*
 * Runs the validators for scopes, git and GitHub through two tables, one of accepted input with
 * its exact result and one of refused input with its message. A row holds the validator, the value
 * and the expectation, so a new case is usually one more row. Validators with a second argument
 * are first wrapped to take the value alone. Branch names and pictures have tests of their own,
 * because they need many names for one rule or watch the log as well as the result.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { Logger } from '../../base/logger.ts';
import {
  validateBranchName,
  validateCommitMessage,
  validateConflictResolutionContent,
  validateGitRelativePath,
  validatePushOptions,
  validateRemoteUrl,
  validateStashId,
  validateSyncPeer,
  validateSyncWithOptions,
} from './git.ts';
import { validateNotificationPageInput } from './github-notification.ts';
import { isFaviconHostname, validateGitHubAvatarRequests, validateRemoteImageUrls } from './github-picture.ts';
import { validateNewIssueInput } from './issue.ts';
import { validateEngineeringLifecycleSelectionInput } from './lifecycle.ts';
import {
  validatePrAgentAssignmentInput,
  validatePrAssigneeLogins,
  validatePrLabelNames,
  validatePrListRequest,
  validatePrNumbers,
  validatePrResolveOptions,
} from './pull-request.ts';
import { validateScopeAdoptInput, validateScopeWorktreeCreateInput, validateSourcePath } from './scope-worktree.ts';

type Check = (value: unknown) => unknown;
/**
 * The limit of 4 counts bytes, not characters: "äö" takes four bytes in UTF-8 and passes, while
 * "äöü" takes six and is refused.
 */
const conflict: Check = (value) => validateConflictResolutionContent(value, 4);
/**
 * The platform is passed in, so Windows paths can be tested on any system.
 */
const onWindows: Check = (value) => validateSourcePath(value, 'win32');
/**
 * A complete, valid base; rows spread it and add or override just the fields they are about.
 */
const worktree = { title: 'Review', runSetup: false, environmentMode: 'copy' };
const pullRequest = { number: 7, remote: 'origin' };

afterEach(() => vi.restoreAllMocks());

describe('input of scopes, git and GitHub', () => {
  // Strict equality tells an absent key from one that holds undefined, so the url given as null
  // must be gone from the result. Lists without repeats keep the first of equals: [2, 1, 2] gives
  // [2, 1], and labels are compared without case, so "Bug" wins over "bug". A name like "..b" is
  // accepted in a path because it is not the parent step "..".
  it.each<[Check, unknown, unknown]>([
    [validateSyncPeer, { kind: 'worktree', scopeBucketId: 's' }, { kind: 'worktree', scopeBucketId: 's' }],
    [validatePushOptions, { setUpstream: true, branch: 'feature/a-b' }, { setUpstream: true, branch: 'feature/a-b' }],
    [validateStashId, ' stash@{12} ', 'stash@{12}'],
    [validateStashId, undefined, undefined],
    [validateCommitMessage, 'a\r\n\r\nb ', 'a\n\nb '],
    [conflict, 'äö', 'äö'],
    [validateGitRelativePath, 'a/..b/c', 'a/..b/c'],
    [validateRemoteUrl, 'git@example.com:a/b.git', 'git@example.com:a/b.git'],
    [validateRemoteUrl, '/srv/a.git', '/srv/a.git'],
    [validateScopeWorktreeCreateInput, { ...worktree, pullRequest }, { ...worktree, pullRequest }],
    [onWindows, 'C:\\work', 'C:\\work'],
    [
      validateEngineeringLifecycleSelectionInput,
      { stages: ['spec', 'prd', 'spec'], other: 1 },
      { stages: ['spec', 'prd'] },
    ],
    [validateEngineeringLifecycleSelectionInput, [], { stages: [] }],
    [validatePrLabelNames, ['Bug', 'bug', 'UI'], ['Bug', 'UI']],
    [validatePrAssigneeLogins, ['helper[bot]'], ['helper[bot]']],
    [validatePrListRequest, { filter: 'all', sort: 'updated' }, { filter: 'all', sort: 'updated', cursor: null }],
    [validatePrAgentAssignmentInput, { kind: 'check', title: 'Tests', url: null }, { kind: 'check', title: 'Tests' }],
    [validatePrNumbers, [2, 1, 2], [2, 1]],
    [validateNewIssueInput, { title: ' A ', body: ' b ' }, { title: 'A', body: ' b ' }],
  ])('%o takes %j', (check, value, expected) => expect(check(value)).toStrictEqual(expected));

  // A text expectation matches anywhere in the message, a pattern here is tied to its start. Some
  // rows also fix the order of checks: the worktree with an empty title must fail over its source
  // branch, and the 51 labels, all undefined, must fail over their number and not over their first
  // entry.
  it.each<[Check, unknown, string | RegExp]>([
    [validateSyncPeer, { kind: 'worktree', scopeBucketId: 's', branch: 'b' }, /^sync peer/],
    [validateSyncPeer, { kind: 'root', scopeBucketId: 's' }, /^sync peer/],
    [validateSyncPeer, { kind: 'branch' }, /^Sync branch/],
    [
      validateSyncWithOptions,
      { direction: 'from', strategy: 'merge', peer: { kind: 'root' }, force: true },
      /^sync options/,
    ],
    [validateStashId, 'stash@{-1}', 'Stash id must look like stash@{0}'],
    [validateCommitMessage, '', 'Commit message must be between 1 and 65536 characters'],
    [conflict, 'äöü', 'Conflict resolution must be at most 4 bytes'],
    [validateGitRelativePath, 'a\\..\\b', 'Git file path must not escape the repository root'],
    [validateGitRelativePath, '/etc/passwd', 'Git file path must not escape the repository root'],
    [validateRemoteUrl, 'ext::sh -c id', 'Remote URL scheme "ext" is not supported'],
    [validateRemoteUrl, '--upload-pack=id:', 'Remote URL must be a valid git remote URL'],
    [
      validateScopeWorktreeCreateInput,
      { ...worktree, title: '', pullRequest, baseBranch: 'main' },
      'A PR review cannot also specify a source branch',
    ],
    [validateScopeAdoptInput, { sourcePath: 'work', runSetup: true }, 'Worktree path must be absolute'],
    [validatePrLabelNames, Array.from({ length: 51 }), 'Label names must be 50 at most'],
    [validatePrAssigneeLogins, ['a_b'], 'Invalid assignee login[0]'],
    [validatePrResolveOptions, { extra: 1 }, /^PR resolve options/],
    [
      validateNotificationPageInput,
      { tab: 'inbox', filter: 'all', page: 1, perPage: 51 },
      'Items per page must be an integer between 1 and 50',
    ],
  ])('%o refuses %j', (check, value, sentence) => {
    // Each toThrow calls the function again, so the check runs twice per row and must refuse in
    // the same way both times.
    const refused = expect(() => check(value));
    refused.toThrow(TypeError);
    refused.toThrow(sentence);
  });

  it('takes as a branch only what git takes, and never an option', () => {
    for (const name of ['main', 'feature/x.y', 'ä']) expect(validateBranchName(name)).toBe(name);
    // These break git's own rules for reference names, except "-f", which git would read as an
    // option. The name is given to expect as well, so that a failure says which one got through.
    for (const name of ['-f', 'a..b', 'a b', 'a/.b', 'a.lock', 'a/', '/a', 'a@{1}', '@', 'a:b', 'a\\b', 'a.', 'a//b']) {
      expect(() => validateBranchName(name, 'Push branch'), name).toThrow(/^Push branch/);
    }
  });

  it('skips unusable pictures and keeps the rest', () => {
    const log = vi.spyOn(Logger, 'dev').mockImplementation(() => undefined);
    // One entry for each outcome: not an object, an unusable login, a usable login with an
    // unusable address, and an entry that is kept whole.
    const accounts = [
      7,
      { login: 'a_b' },
      { login: ' ann ', avatarUrl: 'http://example.com/a' },
      { login: 'ci[bot]', avatarUrl: 'http://127.0.0.1/a' },
    ];
    // A bad address costs the account its picture but not its place: ann stays, trimmed, with
    // null. Plain HTTP is accepted for the loopback address 127.0.0.1.
    expect(validateGitHubAvatarRequests(accounts)).toEqual([
      { login: 'ann', avatarUrl: null },
      { login: 'ci[bot]', avatarUrl: 'http://127.0.0.1/a' },
    ]);
    // Comparing the full list of calls also proves that the loopback entry was not logged.
    expect(log.mock.calls).toEqual([
      ['Skipping non-object avatar entry at index 0'],
      ['Skipping non-login avatar entry at index 1'],
      ['Skipping non-HTTPS avatar URL at index 2'],
    ]);
    expect(() => validateGitHubAvatarRequests([])).toThrow('Avatar accounts must contain between 1 and 100 entries');
    // Here an address without HTTPS is left out altogether, and the repeated one appears once.
    expect(validateRemoteImageUrls(['https://a/b', 'http://a/b', 'https://a/b'])).toEqual(['https://a/b']);
    // Results stand in the order of the inputs. A port is optional and must lie between 1 and
    // 65535, so 0 and 65536 fail; an IPv6 address is written in brackets; a path, a user part or
    // an empty text is no hostname.
    expect(['a.example:443', '[::1]:80', '[::1]', 'a:0', 'a:65536', 'a/b', 'a@b', ''].map(isFaviconHostname)).toEqual([
      true,
      true,
      true,
      false,
      false,
      false,
      false,
      false,
    ]);
  });
});
