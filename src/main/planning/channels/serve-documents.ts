/*
 * Connects the engineering document channels to the running app. It builds the few callbacks that
 * need several services at once, namely gate approval, memory snapshots, prototype previews and
 * stopping a turn, and hands them to the register functions with the core and planning services.
 * The handlers themselves live in the modules it calls.
 */
import { modelKey } from '../../../lib/providers/model-key.ts';
import type { BrainstormDocument } from '../../../lib/types/planning/brainstorm.ts';
import type { EngineeringLifecycleGate } from '../../../lib/types/planning/lifecycle.ts';
import type { SpecContextReference } from '../../../lib/types/planning/spec.ts';
import { isUnderWay } from '../../../lib/workspace/thread-status.ts';
import type { Core } from '../../core/core.ts';
import type { FirstUse } from '../../core/first-use.ts';
import type { Memory } from '../../memory/memory.ts';
import type { ChatEngineBrainstorm } from '../brainstorm/chat-engine-brainstorm.ts';
import type { Planning } from '../planning.ts';
import type { ChatEnginePrd } from '../prd/chat-engine-prd.ts';
import { resolvePrototypeArtifactPaths } from '../prototypes/prototype-artifacts.ts';
import { SpecContextService } from '../specs/spec-context-service.ts';
import { registerAssignmentHandlers } from './assignment-handlers.ts';
import { registerAuditHandlers } from './audit-handlers.ts';
import { registerBrainstormHandlers } from './brainstorm-handlers.ts';
import { registerEngineeringLifecycleHandlers } from './lifecycle-handlers.ts';
import { registerPrdHandlers } from './prd-handlers.ts';
import { registerSpecificationHandlers } from './spec-handlers.ts';

interface ServedWith {
  planning: Planning;
  brainstorm: ChatEngineBrainstorm;
  prd: ChatEnginePrd;
  /** Undefined while nothing is remembered. */
  memory: FirstUse<Memory> | undefined;
}

/** All that pages ask of a thread's engineering work. */
export function serveDocuments(core: Core, { planning, brainstorm, prd, memory }: ServedWith): void {
  const { chatEngine, threadManager } = core;
  const { files, prototypePreviews } = planning;
  const lifecycle = chatEngine.engineeringLifecycle;
  // Takes the gate first and returns the callback the handlers expect. The result of `approve` is
  // discarded, so callers do not wait for it.
  const approved =
    (gate: EngineeringLifecycleGate) =>
    (projectId: string, threadId: string): void =>
      void lifecycle.approve(projectId, threadId, gate);

  const memories = async (projectId: string, threadId: string): Promise<SpecContextReference[]> => {
    if (!memory) return [];
    const thread = await threadManager.getThread(projectId, threadId);
    const { harnessId, providerId, modelId } = thread?.settings ?? {};
    // A model key needs all three parts. If one is missing the snapshot is asked for without a
    // model, by owners alone.
    const model = harnessId && providerId && modelId ? modelKey(harnessId, providerId, modelId) : undefined;
    const owners = { projectId, threadId, scopeBucketId: thread?.scopeBucketId, assistantId: thread?.assistantId };
    return (await memory.get()).memory.snapshotCurrent(owners, model);
  };
  const showPrototypes = ({ projectId, threadId, content }: BrainstormDocument): void => {
    // Most of the work is skipped for a document without prototypes, including the lookup of its
    // place on disk.
    if (!content.prototypes) return;
    const { project, slug } = files.place(projectId, threadId);
    for (const { id } of content.prototypes) {
      const { previewSlug, canonicalRoot } = resolvePrototypeArtifactPaths(project.path, slug, id);
      prototypePreviews.register(previewSlug, canonicalRoot);
    }
  };

  registerEngineeringLifecycleHandlers({
    ...core,
    lifecycle,
    stopTurn: async (projectId, threadId) => {
      await chatEngine.abort(projectId, threadId);
      // Looked up after the abort, so the audit state is the one that holds once the turn has been
      // stopped.
      const lead = threadManager.findThread(threadId);
      if (lead?.auditState !== 'running') return;
      // The auditor may be recorded on the thread, on the active assignment or on both. Status is
      // read afresh for each entry, after any earlier abort has been awaited.
      const auditors = [lead.auditorThreadId, planning.assignments.getActive(projectId, threadId)?.auditorThreadId];
      for (const id of auditors)
        if (id && isUnderWay(threadManager.findThread(id)?.status ?? 'created')) await chatEngine.abort(projectId, id);
    },
  });
  // In these calls a planning service wins over a core one of the same name, and the fields
  // written out singly win over both.
  registerBrainstormHandlers({ ...core, ...planning, lifecycle, turns: brainstorm, showPrototypes });
  registerPrdHandlers({ ...core, ...planning, turns: prd, approved: approved('prd_finalization') });
  registerSpecificationHandlers({
    ...core,
    ...planning,
    contextFiles: new SpecContextService(core.configRoot, core.projectManager),
    memories,
    approved: approved('spec_approval'),
  });
  registerAssignmentHandlers({ ...core, ...planning });
  registerAuditHandlers({ ...core, ...planning, audits: planning.auditReports });
}
