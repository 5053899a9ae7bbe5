import type { AssignmentPlanContent } from './assignment.ts';
import type { BrainstormInput } from './brainstorm.ts';
import type { DocumentAnnotation, DocumentAnnotationInput, VersionOrigin } from './document.ts';

export const FILE_OPERATIONS = ['create', 'edit', 'delete'] as const;
export type FileOperationKind = (typeof FILE_OPERATIONS)[number];

export interface SpecCheckpoint {
  id: string;
  description: string;
  /** What shows that the checkpoint is reached. */
  evidence: string;
}

export interface SpecFileOperation {
  /** Relative to the project. */
  path: string;
  operation: FileOperationKind;
  reason: string;
}

export interface SpecPhase {
  id: string;
  title: string;
  objective: string;
  checkpoints: SpecCheckpoint[];
  fileOperations: SpecFileOperation[];
  /** The message of the phase's commit. */
  commit: string;
}

/** What an engineering specification says. Texts are Markdown. */
export interface EngineeringSpecContent {
  problem: string;
  resolutionSummary: string;
  phases: SpecPhase[];
  successCriteria: string[];
  testStrategy: string;
  documentationRequirements: string[];
  /** Never empty when present. */
  additionalInfo?: string;
  commitPattern: string;
  constraints: string[];
  risks: string[];
  /** The task graph that was written with it. */
  assignment?: AssignmentPlanContent;
}

/** The parts of a specification that remarks and issues point at. */
export const SPEC_SECTIONS = [
  'problem',
  'resolution',
  'success_criteria',
  'test_strategy',
  'documentation',
  'commit_pattern',
  'constraints_risks',
] as const;
export type SpecSection = (typeof SPEC_SECTIONS)[number];

export type SpecAnnotationInput = DocumentAnnotationInput<SpecSection>;
export type SpecAnnotation = DocumentAnnotation<SpecSection>;

export const SPEC_DECISION_ACTIONS = ['review', 'implement'] as const;
export type SpecDecisionAction = (typeof SPEC_DECISION_ACTIONS)[number];

export interface SpecDecisionComment {
  id: string;
  action: SpecDecisionAction;
  body: string;
  createdAt: number;
}

export const SPEC_VALIDATION_ISSUE_CODES = ['required', 'duplicate_id', 'missing_evidence', 'invalid_path'] as const;

/** Something that keeps a specification from its approval. */
export interface SpecValidationIssue {
  code: (typeof SPEC_VALIDATION_ISSUE_CODES)[number];
  section: SpecSection;
  /** Into the record, such as `content.phases[1].commit`. */
  path: string;
  message: string;
}

/** One that the user chose to ignore for this version. */
export interface DismissedSpecValidationIssue extends SpecValidationIssue {
  dismissedAt: number;
}

export interface SpecValidation {
  valid: boolean;
  issues: SpecValidationIssue[];
}

export const SPEC_CONTEXT_TYPES = ['project_file', 'project_rule', 'attachment', 'memory'] as const;

/** Material that the specification was written from. */
export interface SpecContextReference {
  id: string;
  type: (typeof SPEC_CONTEXT_TYPES)[number];
  label: string;
  /** Relative to the project, with forward slashes. */
  path?: string;
  /** SHA-256 in hexadecimal. */
  contentHash?: string;
  /** A memory's text as it was then; only memories carry theirs. */
  content?: string;
  selectedAt: number;
}

export const SPEC_SOURCES = ['agent', 'manual', 'markdown_import'] as const;

/** Who made a version, and from what. */
export interface SpecAuthor extends Partial<BrainstormInput> {
  source: (typeof SPEC_SOURCES)[number];
  actor: string;
  harnessId?: string;
  providerId?: string;
  modelId?: string;
  importedFilename?: string;
}

export type SpecOrigin = VersionOrigin<SpecAuthor>;

export const SPEC_STATUSES = ['draft', 'in_review', 'approved', 'superseded'] as const;
export type SpecStatus = (typeof SPEC_STATUSES)[number];

/** One version of an engineering specification. */
export interface EngineeringSpec {
  schemaVersion: 1;
  /** Shared by all versions. */
  id: string;
  projectId: string;
  threadId: string;
  version: number;
  status: SpecStatus;
  content: EngineeringSpecContent;
  annotations: SpecAnnotation[];
  dismissedValidationIssues: DismissedSpecValidationIssue[];
  decisionComments: SpecDecisionComment[];
  context: SpecContextReference[];
  provenance: SpecOrigin;
  createdAt: number;
  updatedAt: number;
  /** When the user changed its text last. */
  editedAt?: number | undefined;
  approvedAt?: number;
}

export type SpecStage = 'spec_drafting' | 'spec_review' | 'spec_approved';

/** Where a thread stands with its specification. */
export interface SpecWorkflowState {
  projectId: string;
  threadId: string;
  stage: SpecStage;
  activeSpecId?: string;
  activeSpecVersion?: number;
  approvedSpecVersion?: number;
  updatedAt: number;
}
