/*
 * Lets pages detect editors, remember a preferred one, and open a project or one of its files in
 * an editor. Opening a project uses the stored preference, while opening a file takes the editor
 * from the page and checks it against the known IDs. IDs and paths are checked before a service
 * sees them.
 */
import { requireString, validateEntityId } from '../../lib/validation.ts';
import type { EditorService } from '../editor/editor-service.ts';
import { EDITOR_IDS } from '../editor/editor-table.ts';
import type { ProjectFilesService } from '../editor/project-files-service.ts';
import type { ProjectManager } from '../projects/project-manager.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { validateAppConfigPatch } from '../../lib/settings/settings.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';

interface EditorHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  editorService: EditorService;
  storage: StorageEngine;
  projectManager: Pick<ProjectManager, 'getProject'>;
  projectFilesService: Pick<ProjectFilesService, 'resolveForExternalEditor'>;
}

export function registerEditorHandlers({
  ipc,
  editorService,
  storage,
  projectManager,
  projectFilesService,
}: EditorHandlerContext): void {
  ipc.handle('editors:detect', () => editorService.detect());
  // No preference, stored as an empty string or not at all, is answered with null.
  ipc.handle('editors:getPreferred', async () => (await storage.getConfig()).preferredEditor || null);
  ipc.handle('editors:setPreferred', async (_event, id) => {
    // Uses the same check as any change of settings, so a refused ID is never stored.
    const patch = validateAppConfigPatch({ preferredEditor: id });
    await storage.updateConfig((config) => ({ ...config, ...patch }));
  });
  ipc.handle('project:openInEditor', async (_event, id) => {
    const project = await projectManager.getProject(validateEntityId(id, 'Project ID'));
    // A project without a folder here is passed over in silence; the page gets no error.
    if (hasFolderHere(project))
      await editorService.openInEditor((await storage.getConfig()).preferredEditor, project.path);
  });
  ipc.handle('projectFiles:openInEditorWith', async (_event, project, path, editorId, scope) => {
    // The type test comes first because the value is whatever the page sent.
    if (typeof editorId !== 'string' || !EDITOR_IDS.has(editorId)) throw new TypeError('Unknown editor');
    const file = await projectFilesService.resolveForExternalEditor(
      validateEntityId(project, 'Project ID'),
      requireString(path, 'Project file path'),
      scope == null ? undefined : validateEntityId(scope, 'Scope bucket ID'),
    );
    // Opens the path the service resolved, not the one the page gave.
    await editorService.openInEditor(editorId, file, 'file');
  });
}
