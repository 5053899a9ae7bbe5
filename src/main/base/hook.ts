import { Logger } from './logger.ts';

/** Something that happens and that others follow. They run side by side; one that fails is logged and stops nobody. */
export class Hook<Arguments extends unknown[] = []> {
  readonly #name: string;
  readonly #listeners: ((...args: Arguments) => unknown)[] = [];

  constructor(name: string) {
    this.#name = name;
  }

  add(listener: (...args: Arguments) => unknown): void {
    this.#listeners.push(listener);
  }

  /** Never rejects. */
  async run(...args: Arguments): Promise<void> {
    await Promise.all(
      this.#listeners.map(async (listener) => {
        try {
          await listener(...args);
        } catch (error) {
          Logger.error(`A listener failed: ${this.#name}`, error);
        }
      }),
    );
  }
}
