import { representativeLifecycleSelection } from '../../src/lib/types/planning/lifecycle.ts';
import type { EngineeringSpec, SpecAnnotation } from '../../src/lib/types/planning/spec.ts';
import { noPlans, type Plans } from './planning-fixtures.ts';
import type { Handlers, StandIn } from './stand-in.ts';

/** The engineering work of threads, as far as the pages ask for it. */
export function planningAnswers(standIn: StandIn): Handlers {
  // The first request for a thread also stores its plans, so later writes reach the same object
  // that reads return.
  const plansOf = (threadId: string): Plans => (standIn.world.plans[threadId] ??= noPlans());
  const last = <T>(versions: readonly T[]): T | null => versions.at(-1) ?? null;
  // Reads pass on the null that last gives for an empty list; writes go through here and throw,
  // since they have nothing to change.
  const require = <T>(document: T | null): T => {
    if (!document) throw new Error('There is no such document');
    return document;
  };
  const specOf = (threadId: string) => require(last(plansOf(threadId).spec));
  const planOf = (threadId: string) => require(last(plansOf(threadId).assignment));
  // Object.assign alters the listed document itself, so nothing has to be put back. The time comes
  // last and wins over an updatedAt in the change.
  const changed = <T extends { updatedAt: number }>(document: T, change: Partial<T>): T =>
    Object.assign(document, change, { updatedAt: Date.now() });
  // An id that matches no note leaves the notes as they were, but still renews the spec's
  // updatedAt.
  const editNote = (threadId: string, id: string, change: Partial<SpecAnnotation>): EngineeringSpec => {
    const spec = specOf(threadId);
    return changed(spec, {
      annotations: spec.annotations.map((note) => (note.id === id ? { ...note, ...change } : note)),
    });
  };
  return {
    'engineeringLifecycle:get': (_project, id) => plansOf(id).lifecycle,
    'engineeringLifecycle:select': (projectId, threadId, { stages }) => {
      standIn.changeThread(threadId, { engineering: true });
      // The assignment both stores the lifecycle and returns it. A new selection replaces the old
      // one whole, so completed stages start empty again.
      return (plansOf(threadId).lifecycle = {
        projectId,
        threadId,
        selection: representativeLifecycleSelection(stages),
        selectedStages: stages,
        completedStages: [],
        updatedAt: Date.now(),
      });
    },
    'engineeringLifecycle:inherit': () => null,
    'workerNames:list': () => ['Ada', 'Grace'],
    'brainstorm:getActive': (_project, id) => last(plansOf(id).brainstorm),
    'prd:getActive': (_project, id) => last(plansOf(id).prd),
    'spec:getActive': (_project, id) => last(plansOf(id).spec),
    'assignment:getActive': (_project, id) => last(plansOf(id).assignment),
    'assignment:readCheck': () => '11 passed\n1 failed\n',
    'audit:getActive': (_project, id) => last(plansOf(id).audit),
    'brainstorm:listVersions': (_project, id) => plansOf(id).brainstorm,
    'prd:listVersions': (_project, id) => plansOf(id).prd,
    'spec:listVersions': (_project, id) => plansOf(id).spec,
    'assignment:listVersions': (_project, id) => plansOf(id).assignment,
    'audit:listVersions': (_project, id) => plansOf(id).audit,
    'spec:addAnnotation': (_project, id, _spec, _version, input) => {
      const spec = specOf(id);
      // The id comes from the count before adding: with two notes present the new one is note-2.
      // This relies on notes never being removed within a version. The fields after the spread win
      // over the input's.
      const note = { ...input, id: `note-${spec.annotations.length}`, status: 'open' as const, createdAt: Date.now() };
      return changed(spec, { annotations: [note, ...spec.annotations] });
    },
    'spec:updateAnnotation': (_project, id, _spec, _version, note, body) => editNote(id, note, { body }),
    'spec:resolveAnnotation': (_project, id, _spec, _version, note) =>
      editNote(id, note, { status: 'resolved', resolvedAt: Date.now() }),
    'spec:dismissValidationIssue': (_project, id, _spec, _version, issue) => {
      const spec = specOf(id);
      // A new array is built instead of pushing, because createVersion copies the spec shallowly
      // and versions may share the old array.
      return changed(spec, {
        dismissedValidationIssues: [...spec.dismissedValidationIssues, { ...issue, dismissedAt: Date.now() }],
      });
    },
    'spec:createVersion': (_project, id, _spec, content, provenance) => {
      const spec = specOf(id);
      // The spread carries over what is not named here, such as dismissed issues, while notes
      // start empty. Version 3 yields a draft 4, and 3 stays in the list unchanged.
      const next = {
        ...spec,
        content,
        version: spec.version + 1,
        status: 'draft' as const,
        annotations: [],
        createdAt: Date.now(),
        updatedAt: Date.now(),
        provenance: { ...provenance, createdAt: Date.now() },
      };
      // From this push on, specOf finds the new version, so later notes and approvals go to it.
      plansOf(id).spec.push(next);
      return next;
    },
    'spec:setReview': (_project, id) => changed(specOf(id), { status: 'in_review' }),
    'spec:approve': (_project, id) => changed(specOf(id), { status: 'approved' }),
    'assignment:saveDraft': (_project, id, content) => {
      const plan = planOf(id);
      // Each save adds a version instead of overwriting: two saves from version 1 leave 1, 2 and 3
      // listed.
      const next = { ...plan, content, version: plan.version + 1, updatedAt: Date.now() };
      plansOf(id).assignment.push(next);
      return next;
    },
    'agent:startAssignment': (_project, id) => changed(planOf(id), { status: 'approved' }),
    'audit:save': ({ threadId }, content) => changed(require(last(plansOf(threadId).audit)), { content }),
    'agent:returnAchievementAuditToOffer': (_project, id) =>
      standIn.changeThread(id, { status: 'spec', auditState: 'offered' }),
    'audit:complete': (_project, id) => standIn.changeThread(id, { status: 'completed' }),
    'agent:submitAchievementAuditFeedback': (_project, id) =>
      standIn.changeThread(id, { status: 'executing', auditState: 'reworking' }),
  };
}
