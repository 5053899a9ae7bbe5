import type { DocumentAnnotationInput, DocumentAuthor, DraftedDocument } from './document.ts';

/** In the order of the document. Content written under an earlier wording of a title stays valid. */
export const BRAINSTORM_SECTION_DEFINITIONS = [
  { id: 'context', title: 'What We Learned', legacyTitle: 'Context', required: true },
  { id: 'goals', title: 'What We Are Building', legacyTitle: 'Goals', required: true },
  { id: 'decisions', title: 'Aligned Decisions', legacyTitle: 'Decisions', required: true },
  { id: 'open_questions', title: 'Still to Decide', legacyTitle: 'Open Questions', required: true },
  { id: 'constraints', title: 'Boundaries', legacyTitle: 'Constraints', required: true },
  { id: 'proposed_direction', title: 'Agreed Direction', legacyTitle: 'Proposed Direction', required: true },
  { id: 'additional_info', title: 'Additional Notes', legacyTitle: 'Additional Information', required: false },
] as const;
export type BrainstormSectionId = (typeof BRAINSTORM_SECTION_DEFINITIONS)[number]['id'];

export interface BrainstormSection {
  id: BrainstormSectionId;
  title: string;
  markdown: string;
}

export const PROTOTYPE_FIDELITIES = ['lofi', 'hifi'] as const;
export type PrototypeFidelity = (typeof PROTOTYPE_FIDELITIES)[number];

/** A clickable draft of an interface, as it lies in the feature's folder. */
export interface PrototypeArtifact {
  /** `L1`, `L2` … for a sketch, `H1` … for a finished look. */
  id: string;
  fidelity: PrototypeFidelity;
  title: string;
  /** The sketch that it is based on. */
  parentPrototypeId?: string;
  entryFile: string;
  /** Relative to the project. */
  artifactPath: string;
  previewPath: string;
  /** SHA-256 in hexadecimal. */
  contentHash: string;
  createdAt: number;
}

export interface BrainstormContent {
  title: string;
  summary: string;
  sections: BrainstormSection[];
  /** Never empty when present. */
  prototypes?: PrototypeArtifact[];
}

export type BrainstormAnnotationInput = DocumentAnnotationInput<BrainstormSectionId>;

export const BRAINSTORM_DECISION_ACTIONS = ['review', 'finalize'] as const;
export type BrainstormDecisionAction = (typeof BRAINSTORM_DECISION_ACTIONS)[number];

export interface BrainstormDecisionComment {
  id: string;
  action: BrainstormDecisionAction;
  body: string;
  createdAt: number;
}

/** One version of a thread's Brainstorm. */
export interface BrainstormDocument extends DraftedDocument<BrainstormContent, BrainstormSectionId, DocumentAuthor> {
  decisionComments: BrainstormDecisionComment[];
}

export const BRAINSTORM_ENTRY_CHOICES = ['brainstorm', 'spec'] as const;
/** An interview first, or straight to the specification. */
export type BrainstormEntryChoice = (typeof BRAINSTORM_ENTRY_CHOICES)[number];

export type BrainstormStage = 'choice_pending' | 'drafting' | 'skipped' | 'finalized';

/** Where a thread stands with its Brainstorm. */
export interface BrainstormWorkflow {
  projectId: string;
  threadId: string;
  entryChoice?: BrainstormEntryChoice;
  stage: BrainstormStage;
  activeBrainstormId?: string;
  activeBrainstormVersion?: number;
  finalizedBrainstormVersion?: number;
  /** What exactly was finalized. */
  finalizedInputHash?: string;
  updatedAt: number;
}

/** Names a finalized Brainstorm as the input of a later document. */
export interface BrainstormInput {
  brainstormId: string;
  brainstormVersion: number;
  brainstormInputHash: string;
}
