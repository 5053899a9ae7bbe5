import { SteerDeliveryFailedError } from '../../../../lib/driver-errors.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { messageId } from '../../../../lib/ids.ts';
import type { SteerEvent } from '../../../../lib/types/agent-event.ts';
import type { AgentMessage, MessageReference } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver, PromptAttachment } from '../../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import { validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { hasOpenTool } from '../events/driver-event-parts.ts';
import type { HeldSteer } from '../engine-state.ts';
import { EngineUnit } from '../engine-unit.ts';
import { runningTurn } from './running-turn.ts';
import { promptContextText } from '../prompts/prompt-context.ts';
import { assignmentContextOf } from '../workflows/assignment-context.ts';
import { type PromptOptions, STOPPED_EARLY } from './turn-preparation.ts';
import { handleSessionIdleSignal, awaitSessionIdleFinalization } from './idle-signals.ts';
import { deliverWorkPrompt } from '../prompts/work-prompts.ts';

const MAX_PROMPT_LENGTH = 200_000;

/** Words on their way into a running turn. They are part of the conversation already. */
interface Steer {
  record: SessionRecord;
  driver: AgentDriver;
  settings: ThreadSettings;
  message: AgentMessage;
  /** What the user typed. */
  text: string;
  references: readonly MessageReference[];
  /** With what the user pointed at in front of the words. */
  driverText: string;
  attachments: readonly PromptAttachment[];
  /** The same words as a turn of their own. */
  sendAsTurn(): Promise<AgentMessage>;
}

/** Words of the user that join a running turn. */
export class ChatEngineTurnsSteer extends EngineUnit {
  /**
   * Resolves with the user's message, which may still be held back then. Without a running turn the words open one, and
   * only that takes other settings and a step of the planning.
   */
  async steerPrompt(
    projectId: string,
    threadId: string,
    text: string,
    options: Omit<PromptOptions, 'origin' | 'visiblePrompt'> & { settings?: ThreadSettings } = {},
  ): Promise<AgentMessage> {
    const {
      attachments = [],
      userMessageId = messageId(),
      promptContext,
      promptReferences = [],
      projectReferences = [],
      presentation,
      taskReferences = [],
    } = options;
    const { host } = this;
    const { units } = host;
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    validateBoundedString(text, 'Prompt', 0, MAX_PROMPT_LENGTH);
    units.messages.touchUserActivity();
    await host.threadCreation.awaitReady(threadId);
    await units['turns-send-prompt'].dispatchSettled(threadId);
    const thread = await host.threadManager.getThread(projectId, threadId);
    if (!thread) throw new Error(`Thread not found: ${threadId}`);
    const settings = thread.settings ?? {};
    const turn: PromptOptions = {
      attachments,
      userMessageId,
      promptContext,
      promptReferences,
      projectReferences,
      presentation,
      taskReferences,
      assignmentContext: options.assignmentContext,
      specAction: options.specAction,
    };
    const sendAsTurn = () =>
      units['turns-send-prompt'].sendPrompt(projectId, threadId, options.settings ?? settings, text, turn);
    const record = runningTurn(host, thread.sessionId);
    const driver = record && units.turns.sessionDriver(record.sessionId);
    if (!record || !driver) return sendAsTurn();
    if (!driver.steerPrompt) {
      await awaitSessionIdleFinalization(host, record.sessionId);
      return sendAsTurn();
    }

    turn.assignmentContext ??= await assignmentContextOf(host, thread, text, taskReferences);
    const context = promptContextText(turn);
    const driverText = context ? `${context}\n\nUser message:\n${text}` : text;
    const message = await units['messages-write'].persistOutboundMessage(
      projectId,
      threadId,
      userMessageId,
      text,
      driverText,
      attachments,
      promptReferences,
      projectReferences,
      presentation,
    );
    const steer: Steer = {
      record,
      driver,
      settings,
      message,
      text,
      references: promptReferences,
      driverText,
      attachments,
      sendAsTurn,
    };
    const root = this.rootSessionIdForSteer(record.sessionId);
    const isBusy = hasOpenTool(host, root);
    // A step that waits for the user's answer ends with whatever the user says.
    const questions = isBusy ? units['questions-ask'].openQuestions(root) : [];
    if (host.state.heldSteers.has(root) || (isBusy && questions.length === 0))
      this.trackHeldSteer(root, this.#held(steer));
    else await this.#deliver(steer);
    for (const question of questions) await units['questions-ask'].giveWay(question);
    return message;
  }

  /** What is held already goes first. */
  trackHeldSteer(rootSessionId: string, steer: HeldSteer): void {
    const earlier = this.host.state.heldSteers.get(rootSessionId);
    this.host.state.heldSteers.set(rootSessionId, earlier ? { ...steer, earlier } : steer);
    this.#announce('steer.held', rootSessionId, steer);
  }

  /** Nothing happens when none is held. Never rejects: the words stay in the conversation whatever becomes of them. */
  async flushHeldSteers(sessionId: string, mode: 'mid-turn' | 'after-turn'): Promise<void> {
    const root = this.rootSessionIdForSteer(sessionId);
    const held = inOrder(this.host.state.heldSteers.get(root));
    // A turn that opens now takes the later ones in, as any running turn does.
    const due = mode === 'mid-turn' ? held : held.slice(0, 1);
    this.#keep(root, held.slice(due.length));
    for (const steer of due) {
      try {
        await (mode === 'mid-turn' ? steer.deliverMidTurn() : steer.deliverAfterTurn());
        this.#announce('steer.delivered', root, steer);
      } catch (error) {
        this.host.log.error(
          mode === 'mid-turn' ? 'Held steer delivery failed:' : 'Held steer after-turn delivery failed:',
          error,
        );
        this.#announce('steer.released', root, steer);
        // No turn opened that could take the later ones in.
        if (mode === 'after-turn') return this.flushHeldSteers(root, mode);
      }
    }
  }

  /** Too late for a steer that the harness has. */
  async discardSteer(projectId: string, threadId: string, userMessageId: string): Promise<void> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    for (const [root, newest] of this.host.state.heldSteers) {
      const held = inOrder(newest);
      const steer = held.find(
        (each) =>
          each.projectId === projectId && each.conversationId === threadId && each.userMessageId === userMessageId,
      );
      if (!steer) continue;
      this.#keep(
        root,
        held.filter((each) => each !== steer),
      );
      await steer.discard();
      return this.#announce('steer.discarded', root, steer);
    }
  }

  /** Its message stays in the conversation. */
  clearHeldSteers(sessionId: string): void {
    const root = this.rootSessionIdForSteer(sessionId);
    const held = inOrder(this.host.state.heldSteers.get(root));
    this.#keep(root, []);
    for (const steer of held) this.#announce('steer.released', root, steer);
  }

  /** A sub-agent holds none of its own. */
  rootSessionIdForSteer(sessionId: string): string {
    return this.host.state.childSessionOwners.get(sessionId)?.parentSessionId ?? sessionId;
  }

  #held(steer: Steer): HeldSteer {
    const {
      record: { projectId, threadId },
      message,
    } = steer;
    return {
      projectId,
      conversationId: threadId,
      userMessageId: message.id,
      deliverMidTurn: () => this.#deliver(steer),
      deliverAfterTurn: async () => {
        await steer.sendAsTurn();
      },
      discard: () => this.host.threadManager.deleteAppMessages(projectId, threadId, [message.id]),
    };
  }

  async #deliver(steer: Steer): Promise<void> {
    const { host } = this;
    const { record, driver, settings, message, driverText, attachments } = steer;
    const { sessionId, projectId, threadId, projectPath } = record;
    const outbound = host.state.outboundMessageIdsBySession.get(sessionId) ?? new Set();
    host.state.outboundMessageIdsBySession.set(sessionId, outbound.add(message.id));
    const isTaken = await this.reachesTurn(record, driver, async () => {
      const thread = await host.threadManager.getThread(projectId, threadId);
      if (thread) await host.units.utilities?.rearmSteerUtilities({ driver, thread, sessionId, projectPath, settings });
      await deliverWorkPrompt(host, projectId, threadId, message, driverText, async (text) => {
        await driver.steerPrompt?.(projectPath, {
          sessionId,
          settings,
          text,
          attachments: [...attachments],
          userMessageId: message.id,
        });
      });
    });
    if (!isTaken) {
      await steer.sendAsTurn();
      return;
    }
    this.#addToMemoryInput(steer);
    // What the turn changes from now on is shown with these words.
    await host.checkpointManager
      .rebindActiveSource(projectId, threadId, message.id)
      .catch((error: unknown) => host.log.error('The changes of a turn could not follow the steer:', error));
  }

  /** False when the words only came too late. Their turn has settled then, and they can be sent like any others. */
  async reachesTurn(
    { sessionId, projectId, threadId, activeTurnId }: SessionRecord,
    driver: AgentDriver,
    deliver: () => Promise<void>,
  ): Promise<boolean> {
    const { host } = this;
    try {
      await deliver();
      return true;
    } catch (error) {
      if (error instanceof SteerDeliveryFailedError) throw error;
      const turnNow = host.sessionRegistry.get(sessionId)?.activeTurnId;
      // The next turn may be starting, and must not be taken for the one that is over.
      if (turnNow !== undefined && turnNow !== activeTurnId) return false;
      if (this.#holdsTurn(driver, sessionId)) throw error;
      host.log.info('A steer landed on a settled turn and is delivered as a regular send', {
        projectId,
        threadId,
        sessionId,
        error: errorText(error),
      });
    }
    host.sessionStatuses.set(sessionId, { state: 'idle' });
    handleSessionIdleSignal(host, sessionId);
    await awaitSessionIdleFinalization(host, sessionId);
    // The stop was meant for these words, too.
    if (host.state.userAbortedSessions.has(sessionId)) throw new Error(STOPPED_EARLY);
    return false;
  }

  /** What the user adds on the way may be worth remembering too. */
  #addToMemoryInput({ record: { sessionId }, settings, text, references }: Steer): void {
    const { units, state } = this.host;
    if (!units.memory) return;
    const earlier = state.pendingMemoryDecisions.get(sessionId);
    state.pendingMemoryDecisions.set(sessionId, {
      userMessage: earlier ? `${earlier.userMessage}\n\n${text}` : text,
      settings,
      references: [...(earlier?.references ?? []), ...references],
    });
  }

  #holdsTurn(driver: AgentDriver, sessionId: string): boolean {
    if (driver.hasActiveTurn) return this.host.units.turns.driverHoldsTurn(sessionId, driver.id, driver);
    const state = this.host.sessionStatuses.get(sessionId)?.state;
    return state === 'working' || state === 'waiting';
  }

  #keep(root: string, held: readonly HeldSteer[]): void {
    const newest = held.reduce<HeldSteer | undefined>((earlier, steer) => ({ ...steer, earlier }), undefined);
    if (newest) this.host.state.heldSteers.set(root, newest);
    else this.host.state.heldSteers.delete(root);
  }

  #announce(type: SteerEvent['type'], sessionId: string, { userMessageId }: HeldSteer): void {
    this.host.broadcast({ type, sessionId, userMessageId });
  }
}

/** Oldest first. */
export function inOrder(newest: HeldSteer | undefined): HeldSteer[] {
  return newest ? [...inOrder(newest.earlier), newest] : [];
}
