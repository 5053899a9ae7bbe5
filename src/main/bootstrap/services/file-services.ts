/*
 * Builds the index and the service behind the project files, and sets up the protocol that shows
 * previews of files. createFileServices has to run first, because startFilePreviews needs the
 * service it returns. A change in the index goes out to each open window, and what the two
 * functions start is handed to the shutdown pipeline to be stopped with the workers.
 */
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../../lib/types/project.ts';
import type { Shell } from '../../../shell/index.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { installFilePreviewProtocol } from '../../editor/file-preview-protocol.ts';
import { ProjectFileIndexService } from '../../editor/project-file-index-service.ts';
import { ProjectFilesService, treeOfKey } from '../../editor/project-files-service.ts';
import type { ProjectFilesOptions } from '../../editor/project-files-service.ts';
import { grantOpenedPaths } from '../../handlers/path-scopes.ts';
import type { PrivilegedIpcValidator } from '../../ipc/privileged-ipc-validator.ts';
import { sendToRenderer } from '../../ipc/renderer-delivery.ts';
import type { OpenWithService } from '../../workspaces/open-with-service.ts';
import { bootDataGate } from '../boot-gate.ts';
import type { ShutdownPipeline } from '../shutdown.ts';
import { resolveThreadPath } from '../../chat/chat-engine/threads/thread-paths.ts';

interface FileServiceOptions extends Pick<ProjectFilesOptions, 'projects' | 'backgroundIo' | 'scopeRoots'> {
  shell: Pick<Shell, 'windows'>;
  pipeline: ShutdownPipeline;
  /** Made after the files it works with. */
  later: { readonly chatEngine: ChatEngine };
}

/** The files of projects and conversations, searched and watched on a thread of their own. */
export function createFileServices({ shell, pipeline, later, ...options }: FileServiceOptions): {
  projectFilesService: ProjectFilesService;
} {
  const fileIndex = new ProjectFileIndexService({
    onChange: (key, directories) => {
      // treeOfKey turns the key of the index into the fields of a tree, and directories is added
      // last, so it would win over a field of the same name.
      for (const { contents } of shell.windows.all())
        sendToRenderer(contents, 'projectFiles:changed', { ...treeOfKey(key), directories });
    },
  });
  pipeline.add('workers', 'project file index', () => fileIndex.stop());
  // Reads later.chatEngine only when a path is asked for. Taking the engine out of later while
  // this function runs would be too early.
  const workspaceOf = (projectId: string) => ({
    resolve: (threadId: string) => resolveThreadPath(later.chatEngine, projectId, threadId),
  });
  const projectFilesService = new ProjectFilesService({
    ...options,
    fileIndex,
    threadWorkspaces: {
      chatWorkspace: workspaceOf(INBOX_PROJECT_ID),
      assistant: workspaceOf(ASSISTANT_SPACE_ID),
      browser: workspaceOf(GLOBAL_BROWSER_PROJECT_ID),
    },
  });
  return { projectFilesService };
}

interface FilePreviewServices {
  shell: Pick<Shell, 'protocol'>;
  pipeline: ShutdownPipeline;
  configRoot: string;
  projectFilesService: ProjectFilesService;
  openWith: OpenWithService;
  validator: Pick<
    PrivilegedIpcValidator,
    'resolveScopedPath' | 'registerUserSelectedFile' | 'registerUserSelectedRoot'
  >;
}

/** Pages ask for pictures as soon as they load; the answers wait until the stores are open. */
export function startFilePreviews({
  shell,
  pipeline,
  configRoot,
  projectFilesService,
  openWith,
  validator,
}: FilePreviewServices): void {
  grantOpenedPaths(validator, openWith.grantedPaths());
  openWith.onPaths((paths) => grantOpenedPaths(validator, paths));
  const mediaServer = installFilePreviewProtocol({
    protocol: shell.protocol,
    configRoot,
    // A function and not a list, so each call also sees the files opened since the start.
    openedPaths: () => openWith.grantedPaths(),
    resolveScopedPath: (path) => validator.resolveScopedPath(path),
    // Only this lookup waits for the gate; installing the protocol does not. If the gate fails,
    // the lookup fails with it and no service is handed out.
    projectFiles: async () => {
      await bootDataGate.read();
      return projectFilesService;
    },
  });
  pipeline.add('workers', 'media server', () => mediaServer.stop());
}
