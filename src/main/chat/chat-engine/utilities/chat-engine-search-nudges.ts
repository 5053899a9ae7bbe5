/*
 * Sends an agent that believes a capability is missing to the utility search, at most once while
 * its session lasts. A failed tool call steers the running turn, whereas a claim in the answer's
 * text yields a prompt for a further turn. Both go through `#mayNudge` and share `#nudged`, so
 * whichever comes first uses up the session's nudge until `forget` clears it.
 */
import { UTILITY_SEARCH_TOOL_NAME } from '../../../../lib/gateway/utility-tools.ts';
import type { ToolPart } from '../../../../lib/types/agent-message.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { UtilityOrchestrationService } from '../../../utilities/utility-orchestration-service/utility-orchestration-service.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { EngineUnit } from '../engine-unit.ts';
import {
  detectInAnswer,
  detectUnavailableToolCall,
  searchNudgePromptForProse,
  searchNudgePromptForToolCall,
} from './unavailability-claims.ts';
import { isStopped } from '../turns/stops.ts';

type Searches = Pick<UtilityOrchestrationService, 'hasSearched' | 'hasActivatedOnDemand'>;

/** Tells an agent that gives up on a capability, once in a session, to search the app's utilities first. */
export class ChatEngineSearchNudges extends EngineUnit {
  readonly #gateway: Searches;
  readonly #nudged = new Set<string>();

  constructor(host: ChatEngine, gateway: Searches) {
    super(host);
    this.#gateway = gateway;
    host.sessionRetired.add((sessionId) => this.forget(sessionId));
  }

  /** Steers the turn in which the call failed. */
  async nudgeUnavailableToolCall(record: SessionRecord, { tool, state }: ToolPart): Promise<void> {
    const { sessionId, projectId, threadId, activeTurnId } = record;
    // A failure of the search itself must not send the agent back to the search. The name may
    // carry a prefix, hence `includes`.
    if (tool.toLowerCase().includes(UTILITY_SEARCH_TOOL_NAME) || !this.#mayNudge(sessionId)) return;
    const error = [state.error, state.output, state.title].filter((text) => text?.trim()).join('\n');
    const claim = detectUnavailableToolCall(tool, error);
    if (!claim || !this.host.units.turns.sessionDriver(sessionId)?.steerPrompt) return;
    const settings = (await this.host.threadManager.getThread(projectId, threadId))?.settings;
    // `activeTurnId` was copied before the `await`, while `record` may have moved on to another
    // turn since.
    const stillRuns = record.activeTurnId === activeTurnId && !isStopped(this.host, sessionId);
    // Asked a second time because another failed call may have nudged during the `await`. No
    // `await` lies between this check and the mark below, so two calls can't both pass.
    if (!settings || !stillRuns || !this.#mayNudge(sessionId)) return;
    this.#nudged.add(sessionId);
    const prompt = searchNudgePromptForToolCall(claim, tool.trim(), error);
    await this.host.sendInternalPrompt(projectId, threadId, settings, prompt);
  }

  /** The prompt of a further turn, for an answer that calls a capability missing. */
  proseNudge(sessionId: string, answer: string): string | undefined {
    const claim = this.#mayNudge(sessionId) ? detectInAnswer(answer) : undefined;
    if (claim) this.#nudged.add(sessionId);
    return claim && searchNudgePromptForProse(claim);
  }

  forget(sessionId: string): void {
    this.#nudged.delete(sessionId);
  }

  #mayNudge(sessionId: string): boolean {
    const { utilities } = this.host.units;
    const id = utilities?.turnGatewayId(sessionId);
    if (id === undefined || this.#nudged.has(sessionId)) return false;
    const hasLooked = this.#gateway.hasSearched(id) || this.#gateway.hasActivatedOnDemand(id);
    return !hasLooked && utilities?.grantsTool(sessionId, UTILITY_SEARCH_TOOL_NAME) === true;
  }
}
