import type { PendingQuestionRequest } from '../../../../lib/types/pending-question.ts';
import type {
  BrainstormContent,
  BrainstormDocument,
  BrainstormEntryChoice,
} from '../../../../lib/types/planning/brainstorm.ts';
import type { PrdContent, PrdDocument } from '../../../../lib/types/planning/prd.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';

/** The units of Brainstorms and product requirements. */
export interface PlanningUnits {
  brainstorm?: {
    /** What the thread implements when it has no specification. */
    implementationBrainstormContract(projectId: string, threadId: string): Promise<BrainstormDocument | null>;
    /** Begins the interview, or writes the specification at once. */
    chooseBrainstormEntry(projectId: string, threadId: string, choice: BrainstormEntryChoice): Promise<unknown>;
    /** Writes the first report when there is none. */
    createBrainstormSessionReport(projectId: string, threadId: string, note: string): Promise<BrainstormDocument>;
  };
  'brainstorm-review'?: {
    /** An answered card, or a dismissed one without answers, may decide on a document. */
    /** What the agent must do before it may ask for a document; undefined where it may. */
    missingForDocument(request: PendingQuestionRequest): Promise<string | undefined>;
    takeDocumentAnswer(request: PendingQuestionRequest, answers?: readonly string[][]): Promise<void>;
  };
  'brainstorm-generate'?: {
    generateBrainstormContent(
      projectId: string,
      threadId: string,
      settings: ThreadSettings,
      instructions: string,
    ): Promise<BrainstormContent>;
  };
  prd?: {
    createPrdDraftFromContent(input: {
      projectId: string;
      threadId: string;
      content: PrdContent;
      harnessId?: string;
      providerId?: string;
      modelId?: string;
    }): Promise<PrdDocument>;
    /** Goes on with those that the end of the app cut short. */
    resumeInterruptedPrds(): void;
  };
}
