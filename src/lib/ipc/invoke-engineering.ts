import type {
  AssignmentAnnotationInput,
  AssignmentAuthor,
  AssignmentModel,
  AssignmentPlan,
  AssignmentPlanContent,
  AssignmentValidation,
  AssignmentWorkerScope,
} from '../types/planning/assignment.ts';
import type {
  BrainstormAnnotationInput,
  BrainstormContent,
  BrainstormDecisionAction,
  BrainstormDocument,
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
  'brainstorm:chooseEntry': channel(),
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
  'brainstorm:finalize': channel(),
  'assignment:getActive': channel<(projectId: string, coordinatorThreadId: string) => AssignmentPlan | null>(),
  'assignment:listVersions':
    channel<(projectId: string, coordinatorThreadId: string, assignmentId: string) => AssignmentPlan[]>(),
  'assignment:saveDraft':
    channel<
      (
        projectId: string,
        coordinatorThreadId: string,
        content: AssignmentPlanContent,
        provenance: AssignmentAuthor,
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
  'spec:addAnnotation': channel(),
  'spec:addDecisionComment': channel(),
  'spec:approve': channel(),
  'spec:captureContext': channel(),
  'spec:createDraft': channel(),
  'spec:createVersion': channel(),
  'spec:dismissValidationIssue': channel(),
  'spec:exportMarkdown': channel(),
  'spec:getActive': channel(),
  'spec:getContextAttachments': channel(),
  'spec:importMarkdown': channel(),
  'spec:listVersions': channel(),
  'spec:openInEditor': channel(),
  'spec:revealInFiles': channel(),
  'spec:resolveAnnotation': channel(),
  'spec:updateAnnotation': channel(),
  'spec:saveDraft': channel(),
  'spec:setContext': channel(),
  'spec:setReview': channel(),
  'spec:validate': channel(),
  'audit:getActive': channel(),
  'audit:listVersions': channel(),
  'audit:save': channel(),
  'audit:addAnnotation': channel(),
  'audit:updateAnnotation': channel(),
  'audit:resolveAnnotation': channel(),
  'audit:complete': channel(),
  'audit:retract': channel(),
  'audit:dismiss': channel(),
  'audit:restoreOffer': channel(),
  'audit:beginRework': channel(),
  'audit:returnToOffer': channel(),
  'audit:openInEditor': channel(),
  'audit:revealInFiles': channel(),
  'brainstorm:openInEditor':
    channel<(projectId: string, threadId: string, brainstormId: string, version: number) => string>(),
  'brainstorm:revealInFiles':
    channel<(projectId: string, threadId: string, brainstormId: string, version: number) => string>(),
};
