import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import { KeptTexts } from '../../src/pages/state/kept-texts.ts';
import { stubLocalStorage } from './local-storage.ts';

/** Stands in for the main process, which keeps what was typed from one page to the next. */
export class TextKeeper {
  readonly texts = new Map<string, string>();
  /** The open page hears that it is left. */
  leave = (): void => {};

  /** `former`: what lies in the browser's own storage. */
  constructor(former?: Record<string, string>) {
    stubLocalStorage(former);
  }

  nextPage(): KeptTexts {
    this.leave();
    return new KeptTexts({
      invoke: async (_channel: string, changes: Record<string, string | null> = {}) => {
        for (const [key, text] of Object.entries(changes))
          if (text === null) this.texts.delete(key);
          else this.texts.set(key, text);
        return Object.fromEntries(this.texts);
      },
      on: (channel: string, leave: () => void) => channel.startsWith('window:') && (this.leave = leave),
    } as unknown as PageApi);
  }
}
