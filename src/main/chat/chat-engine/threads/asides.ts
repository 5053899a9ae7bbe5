import type { ChatEngine } from '../chat-engine.ts';

/** What a model is asked about a thread beside its turns, such as for its title. */
export interface Aside {
  threadId: string;
  /** The one that it is asked about, if it is not about all of the thread. */
  messageId?: string;
  stop: AbortController;
  over: Promise<void>;
}

/** Answers nothing for a thread or message that is deleted: then nobody is asked, or no more. `ask` ends with its signal. */
export async function askAside<T>(
  { state: { asides }, threadManager }: ChatEngine,
  { threadId, messageId }: Pick<Aside, 'threadId' | 'messageId'>,
  ask: (signal: AbortSignal) => Promise<T>,
): Promise<T | undefined> {
  const stop = new AbortController();
  const { signal } = stop;
  const { promise: over, resolve } = Promise.withResolvers<void>();
  const aside = { threadId, ...(messageId && { messageId }), stop, over };
  // Whoever deletes the thread hides it first and then ends these, so that one of both is seen.
  asides.add(aside);
  try {
    if (!threadManager.isStaying(threadId)) return undefined;
    const answer = await ask(signal);
    return signal.aborted ? undefined : answer;
  } catch (error) {
    if (signal.aborted) return undefined;
    throw error;
  } finally {
    asides.delete(aside);
    resolve();
  }
}

/** Settles once nothing of the thread, or of these messages in it, goes to a model any more. */
export async function endAsides(
  { state: { asides } }: ChatEngine,
  threadId: string,
  messages?: ReadonlySet<string>,
): Promise<void> {
  const isOver = ({ messageId = '' }: Aside): boolean => !messages || messages.has(messageId);
  const own = [...asides].filter((aside) => aside.threadId === threadId && isOver(aside));
  for (const { stop } of own) stop.abort();
  await Promise.all(own.map(({ over }) => over));
}
