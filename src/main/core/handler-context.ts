import type { AttachmentScope } from '../../lib/ipc/page-api.ts';
import { ASSISTANT_SPACE_ID, type Project } from '../../lib/types/project.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { validateEntityId } from '../../lib/validation.ts';

interface HandlerFunctionServices {
  projectManager: { getProject(projectId: string): Promise<Project | null | undefined> };
  threadManager: {
    getThread(projectId: string, threadId: string): Thread | null | undefined | Promise<Thread | null | undefined>;
  };
  threadCreation: { requireReady(threadId: string): Promise<void> };
  /** Verified folders; a scope that left the board answers the default scope's. */
  scopeRoots: {
    resolveCompatibilityRoot(projectId: string, scopeBucketId: string): Promise<string | null | undefined>;
  };
  threadAttachmentDirectory(
    project: Project | undefined,
    scope: AttachmentScope & { assistantId?: string },
  ): string | Promise<string>;
}

/** What many handler families need in exactly the same form. */
export interface HandlerFunctions {
  /**
   * The checked ids, once the thread's row exists. A page calls thread-scoped channels before its new thread is stored.
   */
  readonly waitForThreadReady: (
    projectId: unknown,
    threadId: unknown,
    projectLabel?: string,
    threadLabel?: string,
  ) => Promise<{ projectId: string; threadId: string }>;
  /** The folder that git and file operations of a project, or of one of its scopes, act on. */
  readonly resolveProjectPath: (projectId: string, scopeBucketId?: string) => Promise<string>;
  /** Where a thread's attachments are kept. */
  readonly attachmentStorageDirectory: (scope: AttachmentScope) => Promise<string>;
}

export function createHandlerFunctions(services: HandlerFunctionServices): HandlerFunctions {
  return {
    async waitForThreadReady(projectId, threadId, projectLabel = 'Project ID', threadLabel = 'Thread ID') {
      const ids = {
        projectId: validateEntityId(projectId, projectLabel),
        threadId: validateEntityId(threadId, threadLabel),
      };
      await services.threadCreation.requireReady(ids.threadId);
      return ids;
    },

    async resolveProjectPath(projectId, scopeBucketId) {
      if (scopeBucketId) {
        const folder = await services.scopeRoots.resolveCompatibilityRoot(projectId, scopeBucketId);
        if (!folder) throw new Error(`Scope root unavailable: ${projectId}:${scopeBucketId}`);
        return folder;
      }
      const project = await services.projectManager.getProject(projectId);
      if (!project?.path) throw new Error(`Project not found: ${projectId}`);
      if (project.source === 'ssh') throw new Error(`${project.name} lies on another machine`);
      return project.path;
    },

    async attachmentStorageDirectory(scope) {
      const project = (await services.projectManager.getProject(scope.projectId)) ?? undefined;
      const thread =
        scope.projectId === ASSISTANT_SPACE_ID
          ? await services.threadManager.getThread(scope.projectId, scope.threadId)
          : undefined;
      return services.threadAttachmentDirectory(project, {
        ...scope,
        ...(thread?.assistantId && { assistantId: thread.assistantId }),
      });
    },
  };
}
