/*
 * Runs web searches and page fetches for a turn and fits their text into the room that the
 * conversation has left. `invoke` resolves the credentials, calls the provider, trims the text and
 * reports the token counts to the request. Failures are reported there too, and then thrown on to
 * the caller.
 */
import { budgetToolResult, DEFAULT_PROMPT_BUDGET } from '../../../lib/conversation/prompt-budget.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { Utility } from '../../../lib/types/utility.ts';
import { credentialEnvironment } from '../registry/credential-environment.ts';
import type { UtilityExecutor } from '../utility-orchestration-service/gateway-executors.ts';
import type { BudgetContext } from '../utility-orchestration-service/turn-state.ts';
import { webSourceIndex } from './web-output.ts';
import { executeWebTool } from './web-providers.ts';
import { WEB_SCHEMAS } from './web-schemas.ts';

const CUT_TO_FIT = 'Cut short: the conversation has no room for the whole answer.';

/** Serves the utilities of the kinds `web_search` and `web_fetch`. The kind decides what a call does, not its operation. */
export function webExecutor(resolveSecret: (ref: string) => Promise<string>): UtilityExecutor {
  return {
    // The kind is the one operation offered, and it also picks the schemas.
    capability(_, utility) {
      const { kind } = webUtility(utility);
      return { operations: [kind], ...WEB_SCHEMAS[kind] };
    },
    async invoke(turn, utility, operation, input) {
      const { kind, id: utilityId, config, credentials } = webUtility(utility);
      const { request } = turn;
      // The sequence is raised with each call, so two equal calls in a turn get different IDs:
      // after 2, the next for turn `t` and utility `u` is `t:u:web_search:3`.
      const call = { featureCallId: [turn.id, utilityId, operation, ++turn.attributionSequence].join(':'), utilityId };
      try {
        // Stands inside the `try`, so a credential that cannot be resolved is reported as a failed
        // call as well.
        const environment = await credentialEnvironment(credentials, resolveSecret);
        // The signal of the turn's end goes along with the request, so that a call need not
        // outlast its turn.
        const text = await executeWebTool(kind, input, config, environment, { signal: turn.ended });
        const { content, reinjectedTokens, truncatedTokens } = withinContext(text, request.budgetContext);
        request.attributeReinjectedResult({
          ...call,
          reinjectedTokens,
          truncatedTokens,
          success: true,
          retryCause: null,
        });
        return { content: [{ type: 'text', text: content }] };
      } catch (error) {
        const retryCause = errorText(error);
        request.attributeReinjectedResult({
          ...call,
          reinjectedTokens: 0,
          truncatedTokens: 0,
          success: false,
          retryCause,
        });
        // Reporting does not settle the error; the caller still has to answer it.
        throw error;
      }
    },
  };
}

/** When a result is cut, its sources go first, so that the model keeps every address. */
function withinContext(text: string, { selectedModelInputTokens, composedTurnTokens }: BudgetContext) {
  const { outputReserveTokens, toolHeadroomTokens } = DEFAULT_PROMPT_BUDGET;
  // The window passed on is the model's input tokens plus both reserves, thus larger than
  // `selectedModelInputTokens` by their sum.
  const budget = {
    contextWindow: selectedModelInputTokens + outputReserveTokens + toolHeadroomTokens,
    turnTokens: composedTurnTokens,
  };
  const result = budgetToolResult(text, budget);
  if (!result.truncated) return result;
  // The index is read from the uncut text, since JSON that was cut no longer parses. It is empty
  // for an answer that is no JSON, and the filter then keeps it from leaving a blank paragraph.
  const head = [CUT_TO_FIT, webSourceIndex(text)].filter(Boolean);
  // Budgets the whole text anew behind the notice and the sources, so the token counts reported
  // are those of this second pass.
  return budgetToolResult([...head, text].join('\n\n'), budget);
}

/**
 * Throws for any other kind, which also narrows the type for both callers. In `invoke` this
 * happens before the call has an ID, so nothing is attributed.
 */
function webUtility(utility: Utility) {
  if (utility.kind !== 'web_search' && utility.kind !== 'web_fetch')
    throw new Error(`Utility \`${utility.name}\` is no web tool`);
  return utility;
}
