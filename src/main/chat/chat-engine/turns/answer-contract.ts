import type { JsonSchema } from '../../../../lib/gateway/tool-definition.ts';
import type { BudgetContext } from '../../../utilities/utility-orchestration-service/turn-state.ts';
import type { UtilityTurn } from '../utilities/chat-engine-utilities.ts';

/** For a turn on a thread whose answer the app reads. No other prompt follows it by itself, unless to go on with it. */
export interface AnswerContract {
  /** Takes the place of what an ordinary turn is told. */
  systemPrompt: string;
  /** The answer is JSON of this schema. */
  schema: JsonSchema;
  /** By their shared names. */
  allowedTools: readonly string[];
  /** Answers what the agent is told of its tools. */
  prepareTools(turn: UtilityTurn, budget: BudgetContext): Promise<string | undefined>;
}
