/*
 * Types the calls behind a thread's planning: the lifecycle with its stages, and the requirements,
 * brainstorm, assignment, specification and audit documents. A caller usually finds a document
 * through the thread with a `getActive` call, lists its versions by document id, and then names
 * one version to annotate, save or close it. Annotation calls answer with the whole document, not
 * with the annotation, so the caller swaps in the new copy. The three aliases build on one another
 * to keep the leading arguments in the same order, and `channel` receives them as types alone, so
 * nothing here checks a call at run time.
 */
import type { PromptAttachment } from '../types/driver.ts';
import type {
  AssignmentAnnotationInput,
  AssignmentModel,
  AssignmentPlan,
  AssignmentPlanContent,
  AssignmentValidation,
  AssignmentWorkerScope,
} from '../types/planning/assignment.ts';
import type { AuditAnnotationInput, AuditReport, AuditReportContent } from '../types/planning/audit-report.ts';
import type {
  BrainstormAnnotationInput,
  BrainstormContent,
  BrainstormDecisionAction,
  BrainstormDocument,
  BrainstormEntryChoice,
  BrainstormWorkflow,
} from '../types/planning/brainstorm.ts';
import type { DocumentAuthor } from '../types/planning/document.ts';
import type {
  EngineeringLifecycleDecision,
  EngineeringLifecycleStage,
  EngineeringLifecycleState,
  EngineeringLifecycleStep,
} from '../types/planning/lifecycle.ts';
import type {
  PrdAnnotationInput,
  PrdAuthor,
  PrdContent,
  PrdDocument,
  PrdEntryChoice,
  PrdWorkflowState,
} from '../types/planning/prd.ts';
import type {
  EngineeringSpec,
  EngineeringSpecContent,
  SpecAnnotationInput,
  SpecAuthor,
  SpecContextReference,
  SpecDecisionAction,
  SpecValidation,
  SpecValidationIssue,
} from '../types/planning/spec.ts';
import type { Thread } from '../types/thread.ts';
import { channel } from './channel.ts';

/** Calls name what they are about first: a thread, one of its documents, or a version of that. */
type OfThread<Answer, More extends unknown[] = []> = (projectId: string, threadId: string, ...more: More) => Answer;
/**
 * Adds the document's id by putting it at the head of `More` and handing the longer tuple to
 * `OfThread`. `OfDocument<PrdDocument[]>` becomes `(projectId, threadId, documentId) =>
 * PrdDocument[]`. Since the id goes in front of whatever the call brings along, a change to the
 * order here reaches the versioned calls as well.
 */
type OfDocument<Answer, More extends unknown[] = []> = OfThread<Answer, [documentId: string, ...More]>;
/**
 * Goes one step further and puts the version right after the document's id.
 * `OfVersion<PrdDocument, [annotationId: string, body: string]>` passes `[version, annotationId,
 * body]` to `OfDocument`, which passes `[documentId, version, annotationId, body]` to `OfThread`,
 * giving `(projectId, threadId, documentId, version, annotationId, body) => PrdDocument`. The
 * version is required, so a caller has to say which one it means and cannot leave it out to get
 * the latest.
 */
type OfVersion<Answer, More extends unknown[] = []> = OfDocument<Answer, [version: number, ...More]>;

/**
 * The families look alike but are not addressed alike. `prd:saveDraft` names a version, while
 * `assignment:saveDraft` names only the thread; `prd:openInEditor` takes ids, `spec:openInEditor`
 * a whole specification, and `assignment:openInEditor` the content and a version. `audit:save`
 * takes its ids in one object. `engineeringLifecycle:cancel` wants the literal `true`, so a plain
 * boolean does not compile until it has been narrowed. Of the audit calls, `complete`, `retract`
 * and `dismiss` answer with the thread, but `restoreOffer`, `beginRework` and `returnToOffer` with
 * the assignment plan, so a caller must update a different thing after each kind.
 */
export const invokeEngineeringContract = {
  'engineeringLifecycle:get': channel<OfThread<EngineeringLifecycleState | null>>(),
  'engineeringLifecycle:select':
    channel<OfThread<EngineeringLifecycleState, [selection: { stages: EngineeringLifecycleStage[] }]>>(),
  'engineeringLifecycle:inherit':
    channel<
      (
        projectId: string,
        sourceThreadId: string,
        destinationThreadId: string,
        staged?: { stages: EngineeringLifecycleStage[] },
      ) => Thread | null
    >(),
  'engineeringLifecycle:start': channel<OfThread<EngineeringLifecycleStep, [stage?: EngineeringLifecycleStage]>>(),
  'engineeringLifecycle:complete': channel<OfThread<EngineeringLifecycleState, [stage: EngineeringLifecycleStage]>>(),
  'engineeringLifecycle:resume':
    channel<OfThread<EngineeringLifecycleStep, [resumeToken: string, decision: EngineeringLifecycleDecision]>>(),
  'engineeringLifecycle:retry': channel<OfThread<EngineeringLifecycleState, [resumeToken: string]>>(),
  'engineeringLifecycle:cancel': channel<OfThread<EngineeringLifecycleState, [confirmed: true]>>(),
  'prd:ensureWorkflow': channel<OfThread<PrdWorkflowState>>(),
  'prd:getWorkflow': channel<OfThread<PrdWorkflowState | null>>(),
  'prd:chooseEntry': channel<OfThread<PrdWorkflowState, [choice: PrdEntryChoice]>>(),
  'prd:beginDrafting': channel<OfThread<PrdWorkflowState>>(),
  'prd:getActive': channel<OfThread<PrdDocument | null>>(),
  'prd:listVersions': channel<OfDocument<PrdDocument[]>>(),
  'prd:createDraft': channel<OfThread<PrdDocument, [content: PrdContent, provenance: PrdAuthor]>>(),
  'prd:saveDraft': channel<OfVersion<PrdDocument, [content: PrdContent]>>(),
  'prd:createVersion': channel<OfDocument<PrdDocument, [content: PrdContent, provenance: PrdAuthor]>>(),
  'prd:addAnnotation': channel<OfVersion<PrdDocument, [input: PrdAnnotationInput]>>(),
  'prd:updateAnnotation': channel<OfVersion<PrdDocument, [annotationId: string, body: string]>>(),
  'prd:resolveAnnotation': channel<OfVersion<PrdDocument, [annotationId: string]>>(),
  'prd:finalize': channel<OfVersion<PrdDocument>>(),
  'prd:openInEditor': channel<OfVersion<string>>(),
  'prd:revealInFiles': channel<OfVersion<string>>(),
  'prototypePreview:getOrigin': channel<() => string | null>(),
  'brainstorm:ensureWorkflow': channel<OfThread<BrainstormWorkflow>>(),
  'brainstorm:getWorkflow': channel<OfThread<BrainstormWorkflow | null>>(),
  /** Begins the work on the chosen document and answers at its end: null when an interview comes first. */
  'brainstorm:chooseEntry':
    channel<OfThread<BrainstormDocument | EngineeringSpec | null, [choice: BrainstormEntryChoice]>>(),
  'brainstorm:resetWorkflow': channel<OfThread<void>>(),
  'brainstorm:getActive': channel<OfThread<BrainstormDocument | null>>(),
  'brainstorm:listVersions': channel<OfDocument<BrainstormDocument[]>>(),
  'brainstorm:createDraft':
    channel<OfThread<BrainstormDocument, [content: BrainstormContent, provenance: DocumentAuthor]>>(),
  'brainstorm:saveDraft': channel<OfVersion<BrainstormDocument, [content: BrainstormContent]>>(),
  'brainstorm:createVersion':
    channel<
      OfDocument<BrainstormDocument, [content: BrainstormContent, provenance: DocumentAuthor, baseVersion?: number]>
    >(),
  'brainstorm:addAnnotation': channel<OfVersion<BrainstormDocument, [input: BrainstormAnnotationInput]>>(),
  'brainstorm:updateAnnotation': channel<OfVersion<BrainstormDocument, [annotationId: string, body: string]>>(),
  'brainstorm:resolveAnnotation': channel<OfVersion<BrainstormDocument, [annotationId: string]>>(),
  'brainstorm:addDecisionComment':
    channel<OfVersion<BrainstormDocument, [action: BrainstormDecisionAction, body: string]>>(),
  'brainstorm:implement': channel<OfVersion<BrainstormDocument>>(),
  /** The specification when the thread goes on with it at once. */
  'brainstorm:finalize': channel<OfVersion<BrainstormDocument | EngineeringSpec, [note?: string]>>(),
  'assignment:getActive': channel<OfThread<AssignmentPlan | null>>(),
  'assignment:listVersions': channel<OfDocument<AssignmentPlan[]>>(),
  /** What the last check of a task printed; null before there is one. */
  'assignment:readCheck': channel<OfThread<string | null, [taskId: string]>>(),
  'assignment:saveDraft':
    channel<OfThread<AssignmentPlan, [content: AssignmentPlanContent, provenance: DocumentAuthor]>>(),
  'assignment:addAnnotation': channel<OfVersion<AssignmentPlan, [input: AssignmentAnnotationInput]>>(),
  'assignment:updateAnnotation': channel<OfVersion<AssignmentPlan, [annotationId: string, body: string]>>(),
  'assignment:resolveAnnotation': channel<OfVersion<AssignmentPlan, [annotationId: string]>>(),
  'assignment:updateUnlinkedWorkerModel': channel<OfThread<AssignmentPlan, [taskId: string, model: AssignmentModel]>>(),
  'assignment:updateUnlinkedPhaseModel': channel<OfThread<AssignmentPlan, [phaseId: string, model: AssignmentModel]>>(),
  'assignment:updateUnlinkedWorkerScope':
    channel<OfThread<AssignmentPlan, [taskId: string, scope: AssignmentWorkerScope]>>(),
  'assignment:updateWorkerScope': channel<OfThread<AssignmentPlan, [scope: AssignmentWorkerScope]>>(),
  'assignment:validate': channel<(content: AssignmentPlanContent) => AssignmentValidation>(),
  'assignment:openInEditor': channel<OfThread<string, [content: AssignmentPlanContent, version: number]>>(),
  'assignment:revealInFiles': channel<OfThread<string, [content: AssignmentPlanContent, version: number]>>(),
  'spec:addAnnotation': channel<OfVersion<EngineeringSpec, [input: SpecAnnotationInput]>>(),
  'spec:addDecisionComment': channel<OfVersion<EngineeringSpec, [action: SpecDecisionAction, body: string]>>(),
  'spec:approve': channel<OfVersion<EngineeringSpec>>(),
  /** Asks for a file when no path is given; null when the user picks none. */
  'spec:captureContext':
    channel<
      OfVersion<EngineeringSpec | null, [type: Exclude<SpecContextReference['type'], 'memory'>, path?: string]>
    >(),
  'spec:createDraft': channel<OfThread<EngineeringSpec, [content: EngineeringSpecContent, provenance: SpecAuthor]>>(),
  'spec:createVersion':
    channel<OfDocument<EngineeringSpec, [content: EngineeringSpecContent, provenance: SpecAuthor]>>(),
  'spec:dismissValidationIssue': channel<OfVersion<EngineeringSpec, [issue: SpecValidationIssue]>>(),
  'spec:exportMarkdown': channel<(spec: EngineeringSpec) => string | null>(),
  'spec:getActive': channel<OfThread<EngineeringSpec | null>>(),
  'spec:getContextAttachments': channel<OfVersion<PromptAttachment[]>>(),
  'spec:importMarkdown': channel<OfThread<EngineeringSpec | null, [specId?: string]>>(),
  'spec:listVersions': channel<OfDocument<EngineeringSpec[]>>(),
  'spec:openInEditor': channel<(spec: EngineeringSpec) => string>(),
  'spec:revealInFiles': channel<(spec: EngineeringSpec) => string>(),
  'spec:resolveAnnotation': channel<OfVersion<EngineeringSpec, [annotationId: string]>>(),
  'spec:updateAnnotation': channel<OfVersion<EngineeringSpec, [annotationId: string, body: string]>>(),
  'spec:saveDraft': channel<OfVersion<EngineeringSpec, [content: EngineeringSpecContent]>>(),
  'spec:setContext': channel<OfVersion<EngineeringSpec, [context: SpecContextReference[]]>>(),
  'spec:setReview': channel<OfVersion<EngineeringSpec>>(),
  'spec:validate': channel<OfVersion<SpecValidation>>(),
  'audit:getActive': channel<OfThread<AuditReport | null>>(),
  'audit:listVersions': channel<OfDocument<AuditReport[]>>(),
  'audit:save':
    channel<
      (
        report: Pick<AuditReport, 'projectId' | 'threadId' | 'id' | 'version'>,
        content: AuditReportContent,
      ) => AuditReport
    >(),
  'audit:addAnnotation': channel<OfVersion<AuditReport, [input: AuditAnnotationInput]>>(),
  'audit:updateAnnotation': channel<OfVersion<AuditReport, [annotationId: string, body: string]>>(),
  'audit:resolveAnnotation': channel<OfVersion<AuditReport, [annotationId: string]>>(),
  'audit:complete': channel<OfThread<Thread>>(),
  'audit:retract': channel<OfThread<Thread>>(),
  'audit:dismiss': channel<OfThread<Thread>>(),
  'audit:restoreOffer': channel<OfThread<AssignmentPlan>>(),
  'audit:beginRework': channel<OfThread<AssignmentPlan>>(),
  'audit:returnToOffer': channel<OfThread<AssignmentPlan>>(),
  'audit:openInEditor': channel<OfVersion<string>>(),
  'audit:revealInFiles': channel<OfVersion<string>>(),
  'brainstorm:openInEditor': channel<OfVersion<string>>(),
  'brainstorm:revealInFiles': channel<OfVersion<string>>(),
};
