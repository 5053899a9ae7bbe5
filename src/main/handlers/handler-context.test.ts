/*
 * Tests how handler functions wait for threads and find folders, which roots and files the path
 * scopes open, and how opened paths are granted. Each test builds small fakes with ids that stand
 * for one case each, such as "lost" or "failing", and then checks what comes out for them. The
 * tests share just the project helpers below and the real Logger, whose error method two of them
 * replace.
 */
import { mkdtempDisposableSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import type { Project } from '../../lib/types/project.ts';
import type { ScopeBoard } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Logger } from '../base/logger.ts';
import { createHandlerFunctions } from '../core/handler-context.ts';
import { isInside } from '../base/contained-path.ts';
import { testDatabase } from '../database/test-database.ts';
import { keepAside } from '../market/skills/skill-copies.ts';
import { ThreadCreationCoordinator } from '../threads/thread-creation-coordinator.ts';
import { createPathScopes, grantOpenedPaths } from './path-scopes.ts';

// Puts Logger.error back, so that a test's silent replacement does not swallow or count the errors
// of the next.
afterEach(() => vi.restoreAllMocks());

/**
 * Holds just the fields these tests need, hence the cast. An empty path can be passed for a
 * project without a folder.
 */
const project = (id: string, path = `/home/maria/${id}`) => ({ id, path, source: 'local' }) as Project;
/**
 * A project on another machine: its path looks like a local one, so its source must be what keeps
 * it out.
 */
const elsewhere = { ...project('elsewhere', '/home'), name: 'Shed', source: 'ssh' as const };

it('waits for a new thread, finds folders and says what is missing', async () => {
  // The test holds the resolver, so the creation of "new" stays unfinished until it says
  // otherwise.
  const created = Promise.withResolvers<void>();
  const threadCreation = new ThreadCreationCoordinator(Logger);
  threadCreation.begin('new', () => created.promise);
  // Reserved and then abandoned, "failed" stands for a creation that ended without a thread;
  // waiting for it must reject instead of hanging.
  threadCreation.reserve('failed');
  threadCreation.abandon('failed');
  const { waitForThreadReady, resolveProjectPath, attachmentStorageDirectory } = createHandlerFunctions({
    projectManager: {
      getProject: async (id) =>
        ({ p: project('p'), empty: project('empty', ''), assistant: project('assistant', ''), elsewhere })[id],
    },
    threadManager: { getThread: (_projectId, id) => ({ id, assistantId: 'helper' }) as Thread },
    threadCreation,
    scopeRoots: {
      // Leaves "lost" without a root, which must become an error rather than a fall back to the
      // project's own folder.
      resolveCompatibilityRoot: async (projectId, id) => (id === 'lost' ? undefined : `/scopes/${projectId}/${id}`),
    },
    // Builds a readable string from its arguments, so the expectations below can see which owner,
    // assistant and thread were passed.
    threadAttachmentDirectory: (owner, scope) => `${owner?.id}/${scope.assistantId}/${scope.threadId}`,
  });

  let ready = false;
  const waiting = waitForThreadReady('p', 'new').then((ids) => {
    ready = true;
    return ids;
  });
  // Lets queued promise callbacks run, so the check after it is made with the wait already under
  // way.
  await Promise.resolve();
  expect(ready).toBe(false);
  created.resolve();
  expect(await waiting).toEqual({ projectId: 'p', threadId: 'new' });
  await expect(waitForThreadReady('p', 'failed')).rejects.toThrow(
    'Thread not found: failed (its creation did not complete)',
  );
  // "../x" is not a valid id, and the message must use the label given by the caller.
  await expect(waitForThreadReady('p', '../x', 'Project ID', 'Source thread ID')).rejects.toThrow(/Source thread ID/);

  expect([await resolveProjectPath('p'), await resolveProjectPath('p', 's')]).toEqual(['/home/maria/p', '/scopes/p/s']);
  await expect(resolveProjectPath('p', 'lost')).rejects.toThrow('Scope root unavailable: p:lost');
  // A project that exists but has an empty path is reported as not found.
  await expect(resolveProjectPath('empty')).rejects.toThrow('Project not found: empty');
  await expect(resolveProjectPath('elsewhere')).rejects.toThrow('Shed lies on another machine');

  // The fake thread has the assistant "helper" in both cases, yet it is passed on for a chat only;
  // a project scope gets undefined.
  expect(await attachmentStorageDirectory({ kind: 'project', projectId: 'p', threadId: 't' })).toBe('p/undefined/t');
  expect(await attachmentStorageDirectory({ kind: 'chat', projectId: 'assistant', threadId: 't' })).toBe(
    'assistant/helper/t',
  );
});

it('opens projects, their healthy worktrees and attached files, whatever one damaged board holds', async () => {
  using database = await testDatabase();
  // The one granted file. Below, plot.png is approved through this row, while other.png in the
  // same folder is not.
  database.run(`INSERT INTO attachment_grants VALUES ('m', 't', '/home/maria/Pictures/plot.png', 0)`);
  const error = vi.spyOn(Logger, 'error').mockImplementation(() => undefined);
  const worktree = (id: string) => ({ id, root: { kind: 'worktree', directoryName: `dir-${id}` } });
  // The fakes can fail in separate places, a board that cannot be read and a health check that
  // throws, and neither may stop the rest of the roots from being listed.
  const scopes = createPathScopes({
    configRoot: '/config',
    database,
    projectManager: { listProjects: () => [project('damaged'), project('inbox', ''), elsewhere, project('p')] },
    scopeManager: {
      getBoardSnapshot: async (id) => {
        if (id === 'damaged') throw new Error('Could not read scope board');
        return {
          buckets: [
            { id: 'default', root: { kind: 'project' } },
            worktree('good'),
            worktree('sick'),
            worktree('failing'),
          ],
        } as ScopeBoard;
      },
    },
    scopeWorktrees: {
      health: async (projectId, id) => {
        if (id === 'failing') throw new Error('git is missing');
        return { category: projectId === 'p' && id === 'good' ? 'healthy' : 'missing' };
      },
    },
    getScopeRootPath: (projectId, name) => `/config/projects/${projectId}/scope/${name}`,
  });
  // "damaged" keeps its own folder although its board is unreadable. "inbox" has no path and
  // "elsewhere" is remote, so both are absent. Of the worktrees only "good" is healthy, and its
  // root uses the directory name "dir-good", not the id.
  expect(await scopes.projectRoots()).toEqual([
    '/home/maria/damaged',
    '/home/maria/p',
    '/config/projects/p/scope/dir-good',
  ]);
  expect(error).toHaveBeenCalledOnce();
  // arrayContaining leaves room for further roots; these two must be among them.
  expect(await scopes.appArtifactRoots()).toEqual(
    expect.arrayContaining(['/config/chats', '/config/projects/p/threads']),
  );
  const isApproved = (name: string) => scopes.isApprovedFile?.(`/home/maria/Pictures/${name}`);
  expect([await isApproved('plot.png'), await isApproved('other.png')]).toEqual([true, false]);
});

it('shows what a person had changed in a skill that was replaced', async () => {
  // Declared with using, so the folder is removed when the test ends, even if it fails.
  using folder = mkdtempDisposableSync(join(tmpdir(), 'replaced-'));
  const kept = await keepAside({ storage: { resolve: (path) => join(folder.path, path) } }, 'notes', { text: 'Mine' });
  const services = { configRoot: folder.path, projectManager: { listProjects: () => [] } };
  const scopes = createPathScopes(services as unknown as Parameters<typeof createPathScopes>[0]);
  // Checks containment rather than one exact root, so the place of the kept copy may move as long
  // as some root still covers it.
  expect((await scopes.appArtifactRoots()).some((root) => isInside(root, kept))).toBe(true);
});

it('goes on granting opened paths after one that failed', async () => {
  const error = vi.spyOn(Logger, 'error').mockImplementation(() => undefined);
  // Rejects the first call, for "/a", and resolves the later ones.
  const file = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('gone')).mockResolvedValue();
  const folder = vi.fn<() => Promise<void>>().mockResolvedValue();
  grantOpenedPaths({ registerUserSelectedFile: file, registerUserSelectedRoot: folder }, [
    { kind: 'file', path: '/a' },
    { kind: 'directory', path: '/b' },
    { kind: 'file', path: '/c' },
  ]);
  // The grants run on after grantOpenedPaths has returned, so the test polls until the last path
  // arrives. That "/c" is reached at all shows that the failure of "/a" did not end the run.
  await vi.waitFor(() => expect(file).toHaveBeenLastCalledWith('/c'));
  expect(folder).toHaveBeenCalledExactlyOnceWith('/b');
  expect(error).toHaveBeenCalledExactlyOnceWith('Opened-path scope grant failed:', new Error('gone'));
});
