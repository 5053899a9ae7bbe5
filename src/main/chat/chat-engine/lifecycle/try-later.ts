import type { ChatEngine } from '../chat-engine.ts';

const RETRY_MS = 5_000;

/** What a full disk has refused is done once there may be room. What is left as the app ends, the next start looks at. */
export function tryLater({ state }: Pick<ChatEngine, 'state'>, again: () => void): void {
  setTimeout(() => state.isClosing || again(), RETRY_MS).unref();
}
