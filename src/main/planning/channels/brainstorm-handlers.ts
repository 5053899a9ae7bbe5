/*
 * Connects the brainstorm IPC channels to their engine. Plain document work, such as drafts,
 * versions and annotations, goes straight to the engine, while choosing an entry and finalizing go
 * through the chat unit because they concern the running conversation. Every handler checks its
 * arguments first, using the shared version helpers where a document or version is addressed.
 * Implementing is the one action that spans several services: it checks the lifecycle, finalizes
 * the document, closes the stages and marks the thread.
 */
import { parseGeneratedBrainstormContent } from '../../../lib/planning/brainstorm-content.ts';
import { exportBrainstormMarkdown } from '../../../lib/planning/brainstorm-markdown.ts';
import {
  BRAINSTORM_DECISION_ACTIONS,
  BRAINSTORM_ENTRY_CHOICES,
  type BrainstormDocument,
} from '../../../lib/types/planning/brainstorm.ts';
import { requireString, requireVersion } from '../../../lib/validation.ts';
import type { EngineeringLifecycleEngine } from '../../threads/engineering-lifecycle-engine.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import { threadIds } from '../../ipc/validation/fields.ts';
import type { BrainstormEngine } from '../brainstorm/brainstorm-engine.ts';
import type { ChatEngineBrainstorm } from '../brainstorm/chat-engine-brainstorm.ts';
import { type DocumentChannels, fileHandlers, versionHandlers, type VersionRef } from './document-channels.ts';
import { oneOf, validateBrainstormAnnotationInput, validateBrainstormProvenance } from './document-input.ts';

interface BrainstormChannels extends DocumentChannels {
  brainstorms: BrainstormEngine;
  lifecycle: EngineeringLifecycleEngine;
  threadManager: Pick<ThreadManager, 'updateThread'>;
  /** What runs in the conversation. */
  turns: Pick<ChatEngineBrainstorm, 'chooseBrainstormEntry' | 'finalizeBrainstorm'>;
  /** Before a page shows the document. */
  showPrototypes: (document: BrainstormDocument) => void;
}

export function registerBrainstormHandlers(channels: BrainstormChannels): void {
  const { ipc, brainstorms, turns, showPrototypes, openInEditor } = channels;
  // The helpers are bound to this engine and its labels. The two address checkers are taken out by
  // name because handlers here spread their results; the rest stays together as ready-made
  // handlers.
  const { documentRef, versionRef, ...versions } = versionHandlers(
    brainstorms,
    'Brainstorm',
    'Brainstorm annotation body',
  );
  // Hands back the same document, so it can wrap a return value or serve as a map callback. Null
  // passes through without a call, which covers a thread that has no brainstorm yet.
  const shown = <Document extends BrainstormDocument | null>(document: Document): Document => {
    if (document) showPrototypes(document);
    return document;
  };

  ipc.handle('brainstorm:ensureWorkflow', (_event, ...thread) => brainstorms.ensureWorkflow(...threadIds(...thread)));
  ipc.handle('brainstorm:getWorkflow', (_event, ...thread) => brainstorms.getWorkflowState(...threadIds(...thread)));
  ipc.handle('brainstorm:chooseEntry', (_event, project, thread, choice) =>
    turns.chooseBrainstormEntry(
      ...threadIds(project, thread),
      oneOf(choice, BRAINSTORM_ENTRY_CHOICES, 'Brainstorm entry choice is invalid'),
    ),
  );
  ipc.handle('brainstorm:resetWorkflow', (_event, ...thread) => brainstorms.resetWorkflow(...threadIds(...thread)));
  ipc.handle('brainstorm:getActive', (_event, ...thread) => shown(brainstorms.getActive(...threadIds(...thread))));
  // Every listed version goes through the preview step, not just the active one, since the page
  // may show any of them.
  ipc.handle('brainstorm:listVersions', (...call) => versions.listVersions(...call).map(shown));

  // Takes no document ID, unlike createVersion below, because the draft is addressed by its thread
  // alone.
  ipc.handle('brainstorm:createDraft', (_event, project, thread, content, provenance) => {
    const [projectId, threadId] = threadIds(project, thread);
    return brainstorms.createDraft({
      projectId,
      threadId,
      content: parseGeneratedBrainstormContent(content),
      provenance: validateBrainstormProvenance(provenance),
    });
  });
  ipc.handle('brainstorm:saveDraft', (_event, project, thread, id, version, content) =>
    brainstorms.saveDraft(...versionRef(project, thread, id, version), parseGeneratedBrainstormContent(content)),
  );
  ipc.handle('brainstorm:createVersion', (_event, project, thread, id, content, provenance, base) => {
    const [projectId, threadId, brainstormId] = documentRef(project, thread, id);
    // The base version is optional. Null and undefined both leave the key out, so the engine sees
    // no base at all; any other value must be a proper version or the call throws.
    return brainstorms.createVersion({
      projectId,
      threadId,
      brainstormId,
      ...(base !== undefined && base !== null && { baseVersion: requireVersion(base) }),
      content: parseGeneratedBrainstormContent(content),
      provenance: validateBrainstormProvenance(provenance),
    });
  });

  ipc.handle('brainstorm:addAnnotation', (_event, project, thread, id, version, input) =>
    brainstorms.addAnnotation(...versionRef(project, thread, id, version), validateBrainstormAnnotationInput(input)),
  );
  ipc.handle('brainstorm:updateAnnotation', versions.updateAnnotation);
  ipc.handle('brainstorm:resolveAnnotation', versions.resolveAnnotation);
  ipc.handle('brainstorm:addDecisionComment', (_event, project, thread, id, version, requested, body) => {
    const refusal = 'Brainstorm decision action must be review or finalize';
    // The action is checked before the address and the comment, so a wrong action is the error
    // that gets reported when several arguments are bad.
    const action = oneOf(requested, BRAINSTORM_DECISION_ACTIONS, refusal);
    const ref = versionRef(project, thread, id, version);
    return brainstorms.addDecisionComment(...ref, action, requireString(body, 'Brainstorm decision comment'));
  });
  // The note may be left out: null and undefined become an empty string, so finalizeBrainstorm
  // gets a string in every case.
  ipc.handle('brainstorm:finalize', (_event, project, thread, id, version, note) =>
    turns.finalizeBrainstorm(
      ...versionRef(project, thread, id, version),
      note === undefined || note === null ? '' : requireString(note, 'Brainstorm finalize note', true),
    ),
  );
  ipc.handle('brainstorm:implement', (_event, ...address) => implementBrainstorm(channels, versionRef(...address)));

  const file = fileHandlers(openInEditor, (...address) => versions.writeFile(exportBrainstormMarkdown, ...address));
  ipc.handle('brainstorm:openInEditor', file.openInEditor);
  ipc.handle('brainstorm:revealInFiles', file.revealInFiles);
}

/** The thread goes on with the Brainstorm itself, without further documents. */
async function implementBrainstorm(
  { brainstorms, lifecycle, threadManager }: BrainstormChannels,
  ref: VersionRef,
): Promise<BrainstormDocument> {
  // Only the project and the thread are needed for the lifecycle and the thread update; the full
  // reference, with document and version, goes to finalize.
  const [projectId, threadId] = ref;
  const { activeStage, humanGate } = lifecycle.ensure(projectId, threadId);
  // No stage and no gate is fine, and so is the brainstorm stage with either of its two gates.
  // With the stage brainstorm and the gate prototype_selection the result is false and the work
  // goes on; any other stage or any other gate blocks it. The test runs before finalize, so a
  // refusal leaves the document as it was.
  const isElsewhere =
    (activeStage && activeStage !== 'brainstorm') ||
    (humanGate && humanGate !== 'brainstorm_finalization' && humanGate !== 'prototype_selection');
  if (isElsewhere) throw new Error('Finish the active Engineering stage before implementing the Brainstorm');
  // Awaited before the lifecycle is touched: if finalizing fails, the stages and the thread are
  // not changed by the steps below.
  const finalized = await brainstorms.finalize(...ref);
  // After the check above, a stage that is set here can only be brainstorm. When none is active
  // the key is left out, so no stage is reported as completed.
  lifecycle.advance(projectId, threadId, { ...(activeStage && { completedStage: activeStage }), terminal: true });
  // The empty list is what leaves the thread without further documents. It is set after the
  // advance, which still reports the stage that was active.
  lifecycle.select(projectId, threadId, { stages: [] });
  // The thread points to the ID and version that finalize returned, not to those the page sent, so
  // the link matches the finalized document.
  await threadManager.updateThread(projectId, threadId, {
    implementationBrainstorm: { id: finalized.id, version: finalized.version },
  });
  return finalized;
}
