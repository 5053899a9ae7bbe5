import type { JarProcess } from './jar-process.ts';

const SETTINGS_PAGE = 'chrome://extensions/';

interface Batch {
  /** They settle when the engine has the twin. */
  readonly ids: Promise<string>[];
  readonly done: Promise<unknown>;
}

/**
 * The engine lets an unpacked extension read every file of the disk until it is told not to, and forgets that with its
 * process.
 */
export class FileBarrier {
  readonly #process: JarProcess;
  /** By id. */
  readonly #barred = new Map<string, Promise<void>>();
  /** Extensions that are loaded together share the settings page, which takes longer than all else. */
  #next: Batch | undefined;

  constructor(process: JarProcess) {
    this.#process = process;
  }

  /** Before an extension's files are loaded for the first time. Its twin has the same id, and no code. */
  bar(id: string, makeTwin: () => Promise<string>): Promise<void> {
    return this.#barred.getOrInsertComputed(id, () => {
      const barred = this.#bar(id, makeTwin);
      barred.catch(() => this.#barred.delete(id));
      return barred;
    });
  }

  /** The engine has forgotten it, too. */
  forget(id: string): void {
    this.#barred.delete(id);
  }

  async #bar(id: string, makeTwin: () => Promise<string>): Promise<void> {
    const next = (this.#next ??= this.#openSettings());
    const twin = this.#loadTwin(id, makeTwin);
    next.ids.push(twin);
    await Promise.all([twin, next.done]);
  }

  async #loadTwin(id: string, makeTwin: () => Promise<string>): Promise<string> {
    const twin = await this.#process.root.send('Extensions.loadUnpacked', { path: await makeTwin() });
    if (twin.id !== id) throw new Error('its files belong to another extension');
    return id;
  }

  #openSettings(): Batch {
    const ids: Promise<string>[] = [];
    const leave = (): void => {
      if (this.#next?.ids === ids) this.#next = undefined;
    };
    const done = this.#process.askBrowserPage(SETTINGS_PAGE, async () => {
      leave();
      const known = (await Promise.allSettled(ids)).flatMap((each) => (each.status === 'fulfilled' ? each.value : []));
      return `Promise.all(${JSON.stringify(known)}.map((extensionId) =>
        chrome.developerPrivate.updateExtensionConfiguration({ extensionId, fileAccess: false })))`;
    });
    done.catch(leave);
    return { ids, done };
  }
}
