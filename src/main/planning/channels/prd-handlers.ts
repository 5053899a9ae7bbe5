/*
 * Registers the IPC channels for a thread's PRD: its workflow, drafts, versions, annotations,
 * approval and opening as a file. Arguments are checked while the engine call is being put
 * together, so bad input throws before the engine is reached. Listing, changing and resolving
 * annotations and writing the file come from the helpers shared with other documents.
 */
import { exportPrdMarkdown, parseGeneratedPrdContent } from '../../../lib/planning/prd-content.ts';
import { PRD_ENTRY_CHOICES } from '../../../lib/types/planning/prd.ts';
import { threadIds } from '../../ipc/validation/fields.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { ChatEnginePrd } from '../prd/chat-engine-prd.ts';
import type { PrdEngine } from '../prd/prd-engine.ts';
import { awaitDecision, type DocumentChannels, fileHandlers, versionHandlers } from './document-channels.ts';
import { oneOf, validatePrdAnnotationInput, validatePrdProvenance } from './document-input.ts';

interface PrdChannels extends DocumentChannels {
  prds: PrdEngine;
  threadManager: Pick<ThreadManager, 'getThread' | 'setStatus'>;
  /** What runs in the conversation. */
  turns: Pick<ChatEnginePrd, 'choosePrdEntry'>;
  /** The user is content with the document, so its stage is done. */
  approved: (projectId: string, threadId: string) => void;
}

export function registerPrdHandlers({ ipc, prds, threadManager, turns, approved, openInEditor }: PrdChannels): void {
  // `documentRef` checks project, thread and document id; `versionRef` checks the version as well.
  const { documentRef, versionRef, ...versions } = versionHandlers(prds, 'PRD', 'PRD annotation body');

  ipc.handle('prd:ensureWorkflow', (_event, ...thread) => prds.ensureWorkflow(...threadIds(...thread)));
  ipc.handle('prd:getWorkflow', (_event, ...thread) => prds.getWorkflowState(...threadIds(...thread)));
  // Goes to the conversation's engine and not to `prds`, since the choice affects what runs in the
  // chat.
  ipc.handle('prd:chooseEntry', (_event, project, thread, choice) =>
    turns.choosePrdEntry(
      ...threadIds(project, thread),
      oneOf(choice, PRD_ENTRY_CHOICES, 'PRD entry choice is invalid'),
    ),
  );
  ipc.handle('prd:beginDrafting', (_event, ...thread) => prds.beginDrafting(...threadIds(...thread)));
  ipc.handle('prd:getActive', (_event, ...thread) => prds.getActive(...threadIds(...thread)));
  ipc.handle('prd:listVersions', versions.listVersions);

  ipc.handle('prd:createDraft', (_event, project, thread, content, provenance) =>
    prds.createDraft(
      ...threadIds(project, thread),
      parseGeneratedPrdContent(content),
      validatePrdProvenance(provenance),
    ),
  );
  // Saving names an exact version, whereas `prd:createVersion` below names only the document.
  ipc.handle('prd:saveDraft', (_event, project, thread, id, version, content) =>
    prds.saveDraft(...versionRef(project, thread, id, version), parseGeneratedPrdContent(content)),
  );
  ipc.handle('prd:createVersion', (_event, project, thread, id, content, provenance) =>
    prds.createVersion(
      ...documentRef(project, thread, id),
      parseGeneratedPrdContent(content),
      validatePrdProvenance(provenance),
    ),
  );

  ipc.handle('prd:addAnnotation', (_event, project, thread, id, version, input) =>
    prds.addAnnotation(...versionRef(project, thread, id, version), validatePrdAnnotationInput(input)),
  );
  ipc.handle('prd:updateAnnotation', versions.updateAnnotation);
  ipc.handle('prd:resolveAnnotation', versions.resolveAnnotation);
  // The order matters: if `finalize` fails, neither the thread's status nor the lifecycle gate is
  // touched. The ids handed to `approved` come from the finalized document.
  ipc.handle('prd:finalize', async (_event, project, thread, id, version) => {
    const document = await prds.finalize(...versionRef(project, thread, id, version));
    await awaitDecision(threadManager, document);
    approved(document.projectId, document.threadId);
    return document;
  });

  // Binds the PRD's Markdown exporter, so opening and revealing both go through the same writing
  // step.
  const file = fileHandlers(openInEditor, (...address) => versions.writeFile(exportPrdMarkdown, ...address));
  ipc.handle('prd:openInEditor', file.openInEditor);
  ipc.handle('prd:revealInFiles', file.revealInFiles);
}
