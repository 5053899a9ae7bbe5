import { randomUUID } from 'node:crypto';
import { begunInWords } from '../../../../lib/conversation/unanswered-questions.ts';
import type { PendingQuestion } from '../../../../lib/types/pending-question.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { JsonStore } from '../../../storage/json-store.ts';
import type { ChatEngine } from '../chat-engine.ts';

interface Begun {
  projectId: string;
  threadId: string;
  text: string;
}

/** An app that dies takes its cards along. Until they are closed, what was begun on them lies on the disk. */
export class BegunAnswers {
  readonly #host: ChatEngine;
  /** Tells the cards of this start from those that an earlier one has left. */
  readonly #run = randomUUID();
  readonly #store: JsonStore<Record<string, Begun>>;

  constructor(host: ChatEngine) {
    this.#host = host;
    this.#store = new JsonStore(host.storage, {
      path: 'begun-answers.json',
      parse: (value) => (isRecord(value) ? (value as Record<string, Begun>) : {}),
      empty: () => ({}),
      damaged: 'aside',
    });
  }

  /** Never rejects. */
  async note({ request }: PendingQuestion): Promise<void> {
    const { requestId, projectId, threadId, questions, answers } = request;
    const text = begunInWords(questions, answers);
    await this.#change(requestId, text ? { projectId, threadId, text } : undefined);
  }

  /** The card is closed, and whoever closed it has seen to what was begun there. Never rejects. */
  forget(requestId: string): Promise<void> {
    return this.#change(requestId, undefined);
  }

  /** What was begun as the app died joins what stands in the composer. No other instance may be running. Never rejects. */
  async returnLeft(): Promise<void> {
    const { threadManager, log } = this.#host;
    try {
      for (const [key, { projectId, threadId, text }] of Object.entries(await this.#store.read())) {
        if (key.startsWith(this.#run)) continue;
        const draft = JSON.stringify({ text, files: [] });
        if (threadManager.isStaying(threadId))
          await threadManager.setDraftState(projectId, threadId, true, draft, { known: '' });
        await this.#store.update(({ [key]: _returned, ...others }) => others);
      }
    } catch (error) {
      log.error('What was begun on cards as the app ended is not in the composer yet:', error);
    }
  }

  async #change(requestId: string, begun: Begun | undefined): Promise<void> {
    const key = `${this.#run} ${requestId}`;
    await this.#store
      .update(({ [key]: before, ...others }) => (begun ? { ...others, [key]: begun } : before && others))
      .catch((error: unknown) => this.#host.log.error('What was begun on a card could not be written down:', error));
  }
}
