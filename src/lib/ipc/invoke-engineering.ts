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
  BrainstormInput,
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

type PrdAuthor = DocumentAuthor & Partial<BrainstormInput>;

export const invokeEngineeringContract = {
  'engineeringLifecycle:get': channel<(projectId: string, threadId: string) => EngineeringLifecycleState | null>(),
  'engineeringLifecycle:select':
    channel<
      (
        projectId: string,
        threadId: string,
        selection: { stages: EngineeringLifecycleStage[] },
      ) => EngineeringLifecycleState
    >(),
  'engineeringLifecycle:inherit':
    channel<
      (
        projectId: string,
        sourceThreadId: string,
        destinationThreadId: string,
        staged?: { stages: EngineeringLifecycleStage[] },
      ) => Thread | null
    >(),
  'engineeringLifecycle:start':
    channel<(projectId: string, threadId: string, stage?: EngineeringLifecycleStage) => EngineeringLifecycleStep>(),
  'engineeringLifecycle:complete':
    channel<(projectId: string, threadId: string, stage: EngineeringLifecycleStage) => EngineeringLifecycleState>(),
  'engineeringLifecycle:resume':
    channel<
      (
        projectId: string,
        threadId: string,
        resumeToken: string,
        decision: EngineeringLifecycleDecision,
      ) => EngineeringLifecycleStep
    >(),
  'engineeringLifecycle:retry':
    channel<(projectId: string, threadId: string, resumeToken: string) => EngineeringLifecycleState>(),
  'engineeringLifecycle:cancel':
    channel<(projectId: string, threadId: string, confirmed: true) => EngineeringLifecycleState>(),
  'prd:ensureWorkflow': channel<(projectId: string, threadId: string) => PrdWorkflowState>(),
  'prd:getWorkflow': channel<(projectId: string, threadId: string) => PrdWorkflowState | null>(),
  'prd:chooseEntry': channel<(projectId: string, threadId: string, choice: PrdEntryChoice) => PrdWorkflowState>(),
  'prd:beginDrafting': channel<(projectId: string, threadId: string) => PrdWorkflowState>(),
  'prd:getActive': channel<(projectId: string, threadId: string) => PrdDocument | null>(),
  'prd:listVersions': channel<(projectId: string, threadId: string, prdId: string) => PrdDocument[]>(),
  'prd:createDraft':
    channel<(projectId: string, threadId: string, content: PrdContent, provenance: PrdAuthor) => PrdDocument>(),
  'prd:saveDraft':
    channel<
      (projectId: string, threadId: string, prdId: string, version: number, content: PrdContent) => PrdDocument
    >(),
  'prd:createVersion':
    channel<
      (projectId: string, threadId: string, prdId: string, content: PrdContent, provenance: PrdAuthor) => PrdDocument
    >(),
  'prd:addAnnotation':
    channel<
      (projectId: string, threadId: string, prdId: string, version: number, input: PrdAnnotationInput) => PrdDocument
    >(),
  'prd:updateAnnotation':
    channel<
      (
        projectId: string,
        threadId: string,
        prdId: string,
        version: number,
        annotationId: string,
        body: string,
      ) => PrdDocument
    >(),
  'prd:resolveAnnotation':
    channel<
      (projectId: string, threadId: string, prdId: string, version: number, annotationId: string) => PrdDocument
    >(),
  'prd:finalize': channel<(projectId: string, threadId: string, prdId: string, version: number) => PrdDocument>(),
  'prd:openInEditor': channel<(projectId: string, threadId: string, prdId: string, version: number) => string>(),
  'prd:revealInFiles': channel<(projectId: string, threadId: string, prdId: string, version: number) => string>(),
  'prototypePreview:getOrigin': channel<() => string | null>(),
  'brainstorm:ensureWorkflow': channel<(projectId: string, threadId: string) => BrainstormWorkflow>(),
  'brainstorm:getWorkflow': channel<(projectId: string, threadId: string) => BrainstormWorkflow | null>(),
  /** Begins the work on the chosen document and answers at its end: null when an interview comes first. */
  'brainstorm:chooseEntry':
    channel<
      (
        projectId: string,
        threadId: string,
        choice: BrainstormEntryChoice,
      ) => BrainstormDocument | EngineeringSpec | null
    >(),
  'brainstorm:resetWorkflow': channel<(projectId: string, threadId: string) => void>(),
  'brainstorm:getActive': channel<(projectId: string, threadId: string) => BrainstormDocument | null>(),
  'brainstorm:listVersions':
    channel<(projectId: string, threadId: string, brainstormId: string) => BrainstormDocument[]>(),
  'brainstorm:createDraft':
    channel<
      (
        projectId: string,
        threadId: string,
        content: BrainstormContent,
        provenance: DocumentAuthor,
      ) => BrainstormDocument
    >(),
  'brainstorm:saveDraft':
    channel<
      (
        projectId: string,
        threadId: string,
        brainstormId: string,
        version: number,
        content: BrainstormContent,
      ) => BrainstormDocument
    >(),
  'brainstorm:createVersion':
    channel<
      (
        projectId: string,
        threadId: string,
        brainstormId: string,
        content: BrainstormContent,
        provenance: DocumentAuthor,
        baseVersion?: number,
      ) => BrainstormDocument
    >(),
  'brainstorm:addAnnotation':
    channel<
      (
        projectId: string,
        threadId: string,
        brainstormId: string,
        version: number,
        input: BrainstormAnnotationInput,
      ) => BrainstormDocument
    >(),
  'brainstorm:updateAnnotation':
    channel<
      (
        projectId: string,
        threadId: string,
        brainstormId: string,
        version: number,
        annotationId: string,
        body: string,
      ) => BrainstormDocument
    >(),
  'brainstorm:resolveAnnotation':
    channel<
      (
        projectId: string,
        threadId: string,
        brainstormId: string,
        version: number,
        annotationId: string,
      ) => BrainstormDocument
    >(),
  'brainstorm:addDecisionComment':
    channel<
      (
        projectId: string,
        threadId: string,
        brainstormId: string,
        version: number,
        action: BrainstormDecisionAction,
        body: string,
      ) => BrainstormDocument
    >(),
  'brainstorm:implement':
    channel<(projectId: string, threadId: string, brainstormId: string, version: number) => BrainstormDocument>(),
  /** The specification when the thread goes on with it at once. */
  'brainstorm:finalize':
    channel<
      (
        projectId: string,
        threadId: string,
        brainstormId: string,
        version: number,
        note?: string,
      ) => BrainstormDocument | EngineeringSpec
    >(),
  'assignment:getActive': channel<(projectId: string, coordinatorThreadId: string) => AssignmentPlan | null>(),
  'assignment:listVersions':
    channel<(projectId: string, coordinatorThreadId: string, assignmentId: string) => AssignmentPlan[]>(),
  'assignment:saveDraft':
    channel<
      (
        projectId: string,
        coordinatorThreadId: string,
        content: AssignmentPlanContent,
        provenance: DocumentAuthor,
      ) => AssignmentPlan
    >(),
  'assignment:addAnnotation':
    channel<
      (
        projectId: string,
        coordinatorThreadId: string,
        assignmentId: string,
        version: number,
        input: AssignmentAnnotationInput,
      ) => AssignmentPlan
    >(),
  'assignment:updateAnnotation':
    channel<
      (
        projectId: string,
        coordinatorThreadId: string,
        assignmentId: string,
        version: number,
        annotationId: string,
        body: string,
      ) => AssignmentPlan
    >(),
  'assignment:resolveAnnotation':
    channel<
      (
        projectId: string,
        coordinatorThreadId: string,
        assignmentId: string,
        version: number,
        annotationId: string,
      ) => AssignmentPlan
    >(),
  'assignment:updateUnlinkedWorkerModel':
    channel<
      (projectId: string, coordinatorThreadId: string, taskId: string, model: AssignmentModel) => AssignmentPlan
    >(),
  'assignment:updateUnlinkedPhaseModel':
    channel<
      (projectId: string, coordinatorThreadId: string, phaseId: string, model: AssignmentModel) => AssignmentPlan
    >(),
  'assignment:updateUnlinkedWorkerScope':
    channel<
      (projectId: string, coordinatorThreadId: string, taskId: string, scope: AssignmentWorkerScope) => AssignmentPlan
    >(),
  'assignment:updateWorkerScope':
    channel<(projectId: string, coordinatorThreadId: string, scope: AssignmentWorkerScope) => AssignmentPlan>(),
  'assignment:validate': channel<(content: AssignmentPlanContent) => AssignmentValidation>(),
  'assignment:openInEditor':
    channel<(projectId: string, coordinatorThreadId: string, content: AssignmentPlanContent) => string>(),
  'assignment:revealInFiles':
    channel<(projectId: string, coordinatorThreadId: string, content: AssignmentPlanContent) => string>(),
  'spec:addAnnotation':
    channel<
      (
        projectId: string,
        threadId: string,
        specId: string,
        version: number,
        input: SpecAnnotationInput,
      ) => EngineeringSpec
    >(),
  'spec:addDecisionComment':
    channel<
      (
        projectId: string,
        threadId: string,
        specId: string,
        version: number,
        action: SpecDecisionAction,
        body: string,
      ) => EngineeringSpec
    >(),
  'spec:approve': channel<(projectId: string, threadId: string, specId: string, version: number) => EngineeringSpec>(),
  /** Asks for a file when no path is given; null when the user picks none. */
  'spec:captureContext':
    channel<
      (
        projectId: string,
        threadId: string,
        specId: string,
        version: number,
        type: Exclude<SpecContextReference['type'], 'memory'>,
        path?: string,
      ) => EngineeringSpec | null
    >(),
  'spec:createDraft':
    channel<
      (projectId: string, threadId: string, content: EngineeringSpecContent, provenance: SpecAuthor) => EngineeringSpec
    >(),
  'spec:createVersion':
    channel<
      (
        projectId: string,
        threadId: string,
        specId: string,
        content: EngineeringSpecContent,
        provenance: SpecAuthor,
      ) => EngineeringSpec
    >(),
  'spec:dismissValidationIssue':
    channel<
      (
        projectId: string,
        threadId: string,
        specId: string,
        version: number,
        issue: SpecValidationIssue,
      ) => EngineeringSpec
    >(),
  'spec:exportMarkdown': channel<(spec: EngineeringSpec) => string | null>(),
  'spec:getActive': channel<(projectId: string, threadId: string) => EngineeringSpec | null>(),
  'spec:getContextAttachments':
    channel<(projectId: string, threadId: string, specId: string, version: number) => PromptAttachment[]>(),
  'spec:importMarkdown': channel<(projectId: string, threadId: string, specId?: string) => EngineeringSpec | null>(),
  'spec:listVersions': channel<(projectId: string, threadId: string, specId: string) => EngineeringSpec[]>(),
  'spec:openInEditor': channel<(spec: EngineeringSpec) => string>(),
  'spec:revealInFiles': channel<(spec: EngineeringSpec) => string>(),
  'spec:resolveAnnotation':
    channel<
      (projectId: string, threadId: string, specId: string, version: number, annotationId: string) => EngineeringSpec
    >(),
  'spec:updateAnnotation':
    channel<
      (
        projectId: string,
        threadId: string,
        specId: string,
        version: number,
        annotationId: string,
        body: string,
      ) => EngineeringSpec
    >(),
  'spec:saveDraft':
    channel<
      (
        projectId: string,
        threadId: string,
        specId: string,
        version: number,
        content: EngineeringSpecContent,
      ) => EngineeringSpec
    >(),
  'spec:setContext':
    channel<
      (
        projectId: string,
        threadId: string,
        specId: string,
        version: number,
        context: SpecContextReference[],
      ) => EngineeringSpec
    >(),
  'spec:setReview':
    channel<(projectId: string, threadId: string, specId: string, version: number) => EngineeringSpec>(),
  'spec:validate': channel<(projectId: string, threadId: string, specId: string, version: number) => SpecValidation>(),
  'audit:getActive': channel<(projectId: string, threadId: string) => AuditReport | null>(),
  'audit:listVersions': channel<(projectId: string, threadId: string, reportId: string) => AuditReport[]>(),
  'audit:save':
    channel<
      (
        report: Pick<AuditReport, 'projectId' | 'threadId' | 'id' | 'version'>,
        content: AuditReportContent,
      ) => AuditReport
    >(),
  'audit:addAnnotation':
    channel<
      (
        projectId: string,
        threadId: string,
        reportId: string,
        version: number,
        input: AuditAnnotationInput,
      ) => AuditReport
    >(),
  'audit:updateAnnotation':
    channel<
      (
        projectId: string,
        threadId: string,
        reportId: string,
        version: number,
        annotationId: string,
        body: string,
      ) => AuditReport
    >(),
  'audit:resolveAnnotation':
    channel<
      (projectId: string, threadId: string, reportId: string, version: number, annotationId: string) => AuditReport
    >(),
  'audit:complete': channel<(projectId: string, threadId: string) => Thread>(),
  'audit:retract': channel<(projectId: string, threadId: string) => Thread>(),
  'audit:dismiss': channel<(projectId: string, threadId: string) => Thread>(),
  'audit:restoreOffer': channel<(projectId: string, threadId: string) => AssignmentPlan>(),
  'audit:beginRework': channel<(projectId: string, threadId: string) => AssignmentPlan>(),
  'audit:returnToOffer': channel<(projectId: string, threadId: string) => AssignmentPlan>(),
  'audit:openInEditor': channel<(projectId: string, threadId: string, reportId: string, version: number) => string>(),
  'audit:revealInFiles': channel<(projectId: string, threadId: string, reportId: string, version: number) => string>(),
  'brainstorm:openInEditor':
    channel<(projectId: string, threadId: string, brainstormId: string, version: number) => string>(),
  'brainstorm:revealInFiles':
    channel<(projectId: string, threadId: string, brainstormId: string, version: number) => string>(),
};
