/*
 * Creates an assistant from a brief, together with a conversation that holds its setup. The name
 * and the model are checked before anything is created; then the assistant manager creates the
 * assistant and calls back to open its thread. That thread takes over the requester's settings and
 * records the requester as its origin, which lets the new teammate introduce itself there. A
 * failed introduction is only logged, while an error in an earlier step fails the hire.
 */
import { ASSISTANT_SETUP_TITLE, assistantIsBuiltin } from '../../../lib/assistants/assistant.ts';
import { modelSelectionFromThreadSettings } from '../../../lib/assistants/thread-settings.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { Assistant } from '../../../lib/types/assistant.ts';
import { ASSISTANT_SPACE_ID, type Thread, type ThreadAddress, type ThreadSettings } from '../../../lib/types/thread.ts';
import { type Log, Logger } from '../../base/logger.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { AssistantManager } from '../assistant-manager.ts';
import { withThreadLink } from '../delegations/assistant-line.ts';
import { delegationAuthor } from '../delegations/orvo-delegations.ts';
import { type RecruitBrief, recruitedAssistantKnowledge } from './recruited-knowledge.ts';
import { teammateAuthor, writeTeammateLine } from './teammate-lines.ts';

interface RecruitmentServices {
  /**
   * Narrow picks of the managers, so that a test can pass in just these methods.
   */
  manager: Pick<AssistantManager, 'listAssistants' | 'createWithConversation'>;
  threadManager: Pick<ThreadManager, 'getThread' | 'prepareCreateThread' | 'upsertMessages'>;
  announceThread: (thread: Thread) => void;
  broadcastChanged: () => void;
  log?: Log;
}

export interface RecruitedAssistant {
  assistantId: string;
  name: string;
  /** In which its instructions can be changed. */
  threadId: string;
}

interface RecruitedConversation {
  assistant: Assistant;
  purpose: string;
  settings: ThreadSettings;
  /** Who asked for the hire. */
  initiator?: ThreadAddress;
}

/** Orvo builds its own team: a hired assistant has its instructions already and can work at once. */
export class Recruitment {
  readonly #with: RecruitmentServices;

  constructor(services: RecruitmentServices) {
    this.#with = services;
  }

  async createAssistant(brief: RecruitBrief, requester: ThreadAddress): Promise<RecruitedAssistant> {
    const { manager, threadManager, broadcastChanged } = this.#with;
    // Built-in assistants are passed over, so their names do not block a hire. ' kim' collides
    // with an existing 'Kim'.
    const namesake = manager
      .listAssistants()
      .find((assistant) => !assistantIsBuiltin(assistant) && nameKey(assistant.name) === nameKey(brief.name));
    if (namesake)
      throw new Error(
        `There is already an assistant called ${namesake.name}. Dispatch the work to it instead of hiring a second one.`,
      );
    // Asked first: an assistant that is there already would be in the way of the next attempt.
    const settings = (await threadManager.getThread(requester.projectId, requester.threadId))?.settings;
    // The new assistant runs on the model of the conversation that asked for it. Without one the
    // hire is refused, since there would be nothing to fill `primary` with.
    const primary = modelSelectionFromThreadSettings(settings);
    if (!settings || !primary) throw new Error('This conversation has no model to give the new assistant');
    const { name, purpose } = brief;
    const input = {
      name,
      description: purpose,
      knowledge: recruitedAssistantKnowledge(brief),
      agents: { primary, fallbacks: [] },
      scheduled: false,
    };
    // The callback broadcasts as soon as the assistant exists, before its thread is opened. The
    // broadcast in `finally` follows on success and on failure alike, so listeners also hear of
    // the list as a failed hire leaves it.
    const { assistant, thread } = await manager
      .createWithConversation(input, (hired) => {
        broadcastChanged();
        return this.#openRecruitedAssistantConversation({ assistant: hired, purpose, settings, initiator: requester });
      })
      .finally(broadcastChanged);
    return { assistantId: assistant.id, name: assistant.name, threadId: thread.id };
  }

  /** Hosts the instructions for later changes. Nothing is written there and no model is asked. */
  async #openRecruitedAssistantConversation({
    assistant,
    purpose,
    settings: { orvoIntroAskedAt: _asked, stoppedByUserAt: _stopped, formerDirectories: _left, ...settings },
    initiator,
  }: RecruitedConversation): Promise<Thread> {
    // The three settings taken out in the parameter list describe the requester's own past, such
    // as whether its introduction was asked for. Copied along, they would claim the same of the
    // new thread; everything else, the model included, carries over.
    const { threadManager, announceThread, log = Logger } = this.#with;
    const { id: assistantId, name } = assistant;
    const { thread, finalize } = threadManager.prepareCreateThread(
      {
        projectId: ASSISTANT_SPACE_ID,
        providerId: settings.providerId ?? '',
        title: ASSISTANT_SETUP_TITLE,
        titleSource: 'manual',
        settings,
        assistantId,
        assistantGettingStarted: true,
        ...(initiator && {
          dispatchOrigin: {
            initiatorProjectId: initiator.projectId,
            initiatorThreadId: initiator.threadId,
            at: Date.now(),
            assistantId,
            assistantName: name,
            author: delegationAuthor(assistant),
          },
        }),
      },
      {
        // Concerns older threads that could not be evicted. It is logged and does not fail the
        // hire.
        onEviction({ evictedId, failedIds, error }) {
          if (failedIds.length > 0)
            log.error('Recruited assistant thread eviction failed', {
              assistantId,
              evictedId,
              failedIds: failedIds.join(','),
              error: errorText(error),
            });
        },
      },
    );
    // Awaited before the announcement, so a thread whose creation fails is never announced and the
    // hire rejects.
    await finalize();
    announceThread(thread);
    await this.#announceRecruitedTeammate(thread, name, purpose);
    return thread;
  }

  /** The teammate introduces itself in the conversation that asked for it. Never rejects: it is hired already. */
  async #announceRecruitedTeammate(thread: Thread, name: string, purpose: string): Promise<void> {
    // Without an author there is nobody to sign the line, so the introduction is skipped and the
    // hire still counts.
    const author = teammateAuthor(thread);
    if (!author) return;
    // One closing full stop is dropped because the sentence brings its own: 'Counts letters.'
    // reads 'I was built for this: Counts letters.' and not with two stops. A blank purpose
    // becomes 'the work you brought'.
    const introduction = `I'm ${name.trim() || author.name}. I was built for this: ${purpose.trim().replace(/\.$/, '') || 'the work you brought'}.`;
    const text = withThreadLink(
      `${introduction} My instructions are written and I am ready to take the request. `,
      thread.id,
    );
    try {
      // The id is derived from the new thread, so each hire has its own introduction message.
      await writeTeammateLine(this.#with.threadManager, { author, thread, id: `orvo-hire-${thread.id}`, text });
    } catch (error) {
      (this.#with.log ?? Logger).dev('Hire announcement skipped', { threadId: thread.id, error: errorText(error) });
    }
  }
}

/**
 * The locale is fixed so that the comparison does not change with the language of the machine.
 */
const nameKey = (name: string): string => name.trim().toLocaleLowerCase('en-US');
