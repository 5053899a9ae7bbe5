/*
 * Builds the table of units through which the parts of the chat engine reach each other, and
 * derives its type. The required units are constructed together, each with the same `host`, and
 * are found by string keys such as `host.units['turns-send-prompt']`. The optional ones are merely
 * declared here: their entries are absent after the build and come in later, as through
 * `engine.addUnits`. Callers therefore have to ask for them with `?.` and must cope with
 * `undefined`. They are imported as types, so this module loads no code of theirs.
 */
import type { MessageReference } from '../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import type { ChatEngine } from './chat-engine.ts';
import { ChatEngineDirectReply } from './side-chats/chat-engine-direct-reply.ts';
import { ChatEngineChannels } from './lifecycle/engine-channels.ts';
import { ChatEngineMediaVisual } from './media/chat-engine-media-visual.ts';
import { ChatEngineMessagesLoad } from './messages/chat-engine-messages-load.ts';
import { ChatEngineMessagesWrite } from './messages/chat-engine-messages-write.ts';
import { ChatEnginePermissions } from './cards/chat-engine-permissions.ts';
import { ChatEngineProcesses } from './processes/chat-engine-processes.ts';
import { ChatEngineProvidersAccounts } from './providers/chat-engine-providers-accounts.ts';
import { ChatEngineProvidersCatalog } from './providers/chat-engine-providers-catalog.ts';
import { ChatEngineProvidersHarness } from './providers/chat-engine-providers-harness.ts';
import { ChatEngineQuestionsAsk } from './cards/chat-engine-questions-ask.ts';
import { ChatEngineQuestions } from './cards/chat-engine-questions.ts';
import { ChatEngineRuntimeAgents } from './processes/chat-engine-runtime-agents.ts';
import { ChatEngineSecrets } from './cards/chat-engine-secrets.ts';
import { ChatEngineSubagents } from './subagents/chat-engine-subagents.ts';
import { ChatEngineTemporaryChats } from './side-chats/chat-engine-temporary-chats.ts';
import { ChatEngineThreadsDelete } from './threads/chat-engine-threads-delete.ts';
import { ChatEngineThreadsTitle } from './threads/chat-engine-threads-title.ts';
import { ChatEngineTranscripts } from './messages/chat-engine-transcripts.ts';
import { ChatEngineTurnsSendPrompt } from './turns/chat-engine-turns-send-prompt.ts';
import { ChatEngineTurnsSteer } from './turns/chat-engine-turns-steer.ts';
import { ChatEngineTurnsStream } from './messages/chat-engine-turns-stream.ts';
import { ChatEngineTurns } from './turns/chat-engine-turns.ts';
import type { ChatEngineDeliverables } from './utilities/chat-engine-deliverables.ts';
import type { ChatEngineSearchNudges } from './utilities/chat-engine-search-nudges.ts';
import type { ChatEngineUtilities } from './utilities/chat-engine-utilities.ts';
import type { AssignmentUnits } from './workflows/assignment-units.ts';
import type { AssistantUnits } from './workflows/assistant-units.ts';
import type { SpecUnits } from './workflows/spec-units.ts';
import type { PlanningUnits } from './workflows/planning-units.ts';

/** Units that an installation may do without; their callers leave the feature out. */
export interface OptionalUnits extends AssignmentUnits, AssistantUnits, PlanningUnits, SpecUnits {
  misc?: {
    /** The next round of a loop. Handles its own failure. */
    continueLoop(projectId: string, threadId: string): Promise<void>;
  };
  memory?: {
    /** What the agent of the thread is told of memory; empty where nothing is remembered. */
    responseInstruction(thread: Thread): Promise<string>;
    /**
     * Six of the nine parameters are plain strings, so the compiler does not notice when two of
     * them change places, say `projectId` and `threadId`. Check the order at the call whenever
     * this list changes.
     */
    proposeMemoryFromCompletedTurn(
      userMessage: string,
      response: string,
      projectId: string,
      threadId: string,
      parentTurnId: string,
      driver: AgentDriver,
      projectPath: string,
      settings: ThreadSettings,
      references: readonly MessageReference[],
    ): Promise<void>;
  };
  /**
   * Without it `grantsTool` and `turnGatewayId` yield `undefined` at their callers:
   * `visualCorrection` then asks for no further turn, and the search nudges stay silent.
   */
  utilities?: ChatEngineUtilities;
  'search-nudges'?: ChatEngineSearchNudges;
  deliverables?: ChatEngineDeliverables;
}

/** Built once with the engine, in this order. */
export function buildChatEngineUnits(host: ChatEngine) {
  // Empty at run time, but the annotation matters: the spread below carries the optional keys into
  // the inferred return type. With a bare `{}` an access such as `host.units.utilities` would no
  // longer compile.
  const optional: OptionalUnits = {};
  // The entries are evaluated from top to bottom, and the object exists once the last constructor
  // has returned. A constructor can thus not reach a sibling through this result; such lookups
  // belong in methods that run later.
  return {
    ...optional,
    'providers-accounts': new ChatEngineProvidersAccounts(host),
    turns: new ChatEngineTurns(host),
    'threads-title': new ChatEngineThreadsTitle(host),
    'threads-delete': new ChatEngineThreadsDelete(host),
    channels: new ChatEngineChannels(host),
    'questions-ask': new ChatEngineQuestionsAsk(host),
    questions: new ChatEngineQuestions(host),
    secrets: new ChatEngineSecrets(host),
    processes: new ChatEngineProcesses(host),
    'providers-catalog': new ChatEngineProvidersCatalog(host),
    'providers-harness': new ChatEngineProvidersHarness(host),
    'messages-load': new ChatEngineMessagesLoad(host),
    transcripts: new ChatEngineTranscripts(host),
    'messages-write': new ChatEngineMessagesWrite(host),
    'turns-steer': new ChatEngineTurnsSteer(host),
    'turns-send-prompt': new ChatEngineTurnsSendPrompt(host),
    'media-visual': new ChatEngineMediaVisual(host),
    'direct-reply': new ChatEngineDirectReply(host),
    'temporary-chats': new ChatEngineTemporaryChats(host),
    'runtime-agents': new ChatEngineRuntimeAgents(host),
    permissions: new ChatEnginePermissions(host),
    'turns-stream': new ChatEngineTurnsStream(host),
    subagents: new ChatEngineSubagents(host),
  };
}

/**
 * Inferred from the builder, so that a unit added to or renamed in the literal above changes the
 * type for every caller without a second list to keep in step.
 */
export type ChatEngineUnits = ReturnType<typeof buildChatEngineUnits>;
