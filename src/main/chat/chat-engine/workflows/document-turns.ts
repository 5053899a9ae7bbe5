import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import type { TurnUtility } from '../../../utilities/utility-orchestration-service/turn-state.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { PlanningPromptPieces } from '../prompts/system-prompt.ts';

/** A turn that is being prepared. */
export interface StartingTurn {
  thread: Thread;
  sessionId: string;
  settings: ThreadSettings;
}

/** What the agent of a turn gets whose talk leads to a planning document. */
export interface DocumentTurn {
  /** Takes the place of what an ordinary turn is told. */
  prompt: PlanningPromptPieces;
  /** Capabilities for this turn alone. */
  utilities?: readonly TurnUtility[];
}

/** Turns whose talk leads to one kind of document. */
export interface DocumentTurnKind {
  /** Asked for every turn on this machine that implements nothing. Undefined for a turn of another kind. */
  begin(turn: StartingTurn): Promise<DocumentTurn | undefined>;
  /**
   * Asked for every turn that ended well, also for one that began before the app was started anew. True when the turn led to
   * something, and the thread has its status from that.
   */
  end(record: SessionRecord, messages: readonly AgentMessage[]): Promise<boolean>;
}

/** Every kind is asked, so that each forgets an earlier turn of the session. */
export async function beginDocumentTurn(
  { state, threadManager }: ChatEngine,
  turn: StartingTurn,
): Promise<DocumentTurn | undefined> {
  const turns = await Promise.all(state.documentTurnKinds.map((kind) => kind.begin(turn)));
  // A stage may have begun with it. Pages read that when they hear of the thread.
  const thread = threadManager.findThread(turn.thread.id);
  if (thread?.engineering) state.announceThread(thread);
  return turns.find((candidate) => candidate !== undefined);
}

/** Never rejects: a turn must end. */
export async function endDocumentTurn(
  { state, log }: ChatEngine,
  record: SessionRecord,
  messages: readonly AgentMessage[],
): Promise<boolean> {
  for (const kind of state.documentTurnKinds) {
    try {
      if (await kind.end(record, messages)) return true;
    } catch (error) {
      log.error('What a planning turn led to was lost:', { threadId: record.threadId }, error);
    }
  }
  return false;
}
