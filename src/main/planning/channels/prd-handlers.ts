import { exportPrdMarkdown, parseGeneratedPrdContent } from '../../../lib/planning/prd-content.ts';
import { PRD_ENTRY_CHOICES } from '../../../lib/types/planning/prd.ts';
import { requireString, validateEntityId } from '../../../lib/validation.ts';
import { threadIds } from '../../ipc/validation/fields.ts';
import type { ChatEnginePrd } from '../prd/chat-engine-prd.ts';
import type { PrdEngine } from '../prd/prd-engine.ts';
import { documentRef, type DocumentChannels, versionRef, writeMarkdownFile } from './document-channels.ts';
import { oneOf, validatePrdAnnotationInput, validatePrdProvenance } from './document-input.ts';

interface PrdChannels extends DocumentChannels {
  prds: PrdEngine;
  /** What runs in the conversation. */
  turns: Pick<ChatEnginePrd, 'choosePrdEntry'>;
  /** The user is content with the document, so its stage is done. */
  approved: (projectId: string, threadId: string) => void;
}

const LABEL = 'PRD ID';

export function registerPrdHandlers({ ipc, prds, turns, approved, openInEditor }: PrdChannels): void {
  ipc.handle('prd:ensureWorkflow', (_event, ...thread) => prds.ensureWorkflow(...threadIds(...thread)));
  ipc.handle('prd:getWorkflow', (_event, ...thread) => prds.getWorkflowState(...threadIds(...thread)));
  ipc.handle('prd:chooseEntry', (_event, project, thread, choice) =>
    turns.choosePrdEntry(
      ...threadIds(project, thread),
      oneOf(choice, PRD_ENTRY_CHOICES, 'PRD entry choice is invalid'),
    ),
  );
  ipc.handle('prd:beginDrafting', (_event, ...thread) => prds.beginDrafting(...threadIds(...thread)));
  ipc.handle('prd:getActive', (_event, ...thread) => prds.getActive(...threadIds(...thread)));
  ipc.handle('prd:listVersions', (_event, project, thread, id) =>
    prds.listVersions(...documentRef(project, thread, id, LABEL)),
  );

  ipc.handle('prd:createDraft', (_event, project, thread, content, provenance) =>
    prds.createDraft(
      ...threadIds(project, thread),
      parseGeneratedPrdContent(content),
      validatePrdProvenance(provenance),
    ),
  );
  ipc.handle('prd:saveDraft', (_event, project, thread, id, version, content) =>
    prds.saveDraft(...versionRef(project, thread, id, version, LABEL), parseGeneratedPrdContent(content)),
  );
  ipc.handle('prd:createVersion', (_event, project, thread, id, content, provenance) =>
    prds.createVersion(
      ...documentRef(project, thread, id, LABEL),
      parseGeneratedPrdContent(content),
      validatePrdProvenance(provenance),
    ),
  );

  ipc.handle('prd:addAnnotation', (_event, project, thread, id, version, input) =>
    prds.addAnnotation(...versionRef(project, thread, id, version, LABEL), validatePrdAnnotationInput(input)),
  );
  ipc.handle('prd:updateAnnotation', (_event, project, thread, id, version, annotation, body) =>
    prds.updateAnnotation(
      ...versionRef(project, thread, id, version, LABEL),
      validateEntityId(annotation, 'Annotation ID'),
      requireString(body, 'PRD annotation body'),
    ),
  );
  ipc.handle('prd:resolveAnnotation', (_event, project, thread, id, version, annotation) =>
    prds.resolveAnnotation(
      ...versionRef(project, thread, id, version, LABEL),
      validateEntityId(annotation, 'Annotation ID'),
    ),
  );
  ipc.handle('prd:finalize', async (_event, project, thread, id, version) => {
    const document = await prds.finalize(...versionRef(project, thread, id, version, LABEL));
    approved(document.projectId, document.threadId);
    return document;
  });

  const preparePrdMarkdown = async (...address: unknown[]): Promise<string> => {
    const [project, thread, id, version] = address;
    const ref = versionRef(project, thread, id, version, LABEL);
    const document = prds.getVersion(...ref);
    if (!document) throw new Error('PRD version not found');
    return writeMarkdownFile(await prds.markdownPath(...ref), exportPrdMarkdown(document));
  };
  ipc.handle('prd:openInEditor', async (_event, ...address) => {
    const path = await preparePrdMarkdown(...address);
    await openInEditor(path);
    return path;
  });
  ipc.handle('prd:revealInFiles', (_event, ...address) => preparePrdMarkdown(...address));
}
