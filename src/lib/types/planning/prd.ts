import type { BrainstormInput } from './brainstorm.ts';
import type { DocumentAnnotationInput, DocumentAuthor, DraftedDocument } from './document.ts';

/** Every product requirements document has all of these, in this order. Only the open questions may be empty. */
export const PRD_SECTION_DEFINITIONS = [
  { id: 'problem', title: 'Problem' },
  { id: 'users', title: 'Users and Needs' },
  { id: 'goals', title: 'Goals' },
  { id: 'non_goals', title: 'Non-Goals' },
  { id: 'user_stories', title: 'User Stories' },
  { id: 'requirements', title: 'Functional Requirements' },
  { id: 'experience', title: 'User Experience' },
  { id: 'constraints', title: 'Constraints and Dependencies' },
  { id: 'success_metrics', title: 'Success Metrics' },
  { id: 'open_questions', title: 'Open Questions' },
] as const;
export type PrdSectionId = (typeof PRD_SECTION_DEFINITIONS)[number]['id'];

export interface PrdSection {
  id: PrdSectionId;
  title: string;
  markdown: string;
}

export interface PrdContent {
  title: string;
  summary: string;
  sections: PrdSection[];
}

export type PrdAnnotationInput = DocumentAnnotationInput<PrdSectionId>;

/** With the finalized Brainstorm that the document was built on, if any. */
export type PrdAuthor = DocumentAuthor & Partial<BrainstormInput>;

/** One version of a thread's product requirements document. */
export type PrdDocument = DraftedDocument<PrdContent, PrdSectionId, PrdAuthor>;

export const PRD_ENTRY_CHOICES = ['brainstorm_first', 'start_prd'] as const;
export type PrdEntryChoice = (typeof PRD_ENTRY_CHOICES)[number];

export type PrdStage = 'choice_pending' | 'brainstorming' | 'drafting' | 'finalized';

/** Where a thread stands with its product requirements. */
export interface PrdWorkflowState {
  projectId: string;
  threadId: string;
  entryChoice?: PrdEntryChoice;
  stage: PrdStage;
  activePrdId?: string;
  activePrdVersion?: number;
  finalizedPrdVersion?: number;
  finalizedInputHash?: string;
  updatedAt: number;
}

/** A conversational turn that may end with a document. */
export interface PendingPrdTurn {
  sessionId: string;
  projectId: string;
  threadId: string;
  harnessId: string;
  providerId?: string;
  modelId?: string;
}
