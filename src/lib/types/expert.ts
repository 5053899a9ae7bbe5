import type { DesignAssignmentOutput, AgentModelSelection } from './app-config.ts';
import type { AuthoredWorkKind } from './thread.ts';

/** Whether a thread's session may use the experts: the models the user put on its crafts. */
export type ExpertChoice = 'all' | 'off';

/** The user's answer on a thread's experts card. */
export interface ExpertDecision {
  choice: ExpertChoice;
  silent: boolean;
  /** Of the experts there were at that moment; with others, the card asks again. */
  signature: string;
  decidedAt: number;
}

export interface ExpertDecisionInput {
  choice: ExpertChoice;
  silent?: boolean;
}

export interface ExpertSummary {
  id: string;
  label: string;
  produces: DesignAssignmentOutput;
  craftLabel: string;
  /** What the craft makes, as a sentence names it. */
  craftWork: string;
  craftDescription: string;
  /** Only for text. */
  selection?: AgentModelSelection;
  /** Only for media. */
  mediaModel?: string;
  /** May be empty. */
  instructions: string;
}

export interface ExpertState {
  threadId: string;
  /** Null before the thread's first answer. */
  decision: ExpertDecision | null;
  signature: string;
  experts: ExpertSummary[];
  session: AuthoredWorkKind | null;
}
