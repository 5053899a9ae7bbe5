const GRACE_MS = 8_000;
const IN_A_ROW_MS = 300_000;
export const RELAX_COOLDOWN_MS = 600_000;

/** An agent whose pages the user twice leaves at once opens its next ones off the screen for a while. */
export class AgentReveals {
  readonly #reveals = new Map<string, { readonly threadKey: string; readonly at: number; shown: boolean }>();
  /** By thread: when the user last left one at once. */
  readonly #abandonedAt = new Map<string, number>();
  readonly #relaxedUntil = new Map<string, number>();

  rememberReveal(tabId: string, threadKey: string): void {
    this.#reveals.set(tabId, { threadKey, at: Date.now(), shown: false });
  }

  markRevealShown(tabId: string): void {
    const reveal = this.#reveals.get(tabId);
    if (reveal) reveal.shown = true;
  }

  noteDepartedReveal(tabId: string): void {
    const reveal = this.#reveals.get(tabId);
    const now = Date.now();
    this.#reveals.delete(tabId);
    if (!reveal?.shown || now - reveal.at > GRACE_MS) return;
    const { threadKey } = reveal;
    if (now - (this.#abandonedAt.get(threadKey) ?? -Infinity) > IN_A_ROW_MS) {
      this.#abandonedAt.set(threadKey, now);
      return;
    }
    this.#abandonedAt.delete(threadKey);
    this.#relaxedUntil.set(threadKey, now + RELAX_COOLDOWN_MS);
  }

  isRelaxed(threadKey: string): boolean {
    return Date.now() < (this.#relaxedUntil.get(threadKey) ?? 0);
  }
}
