/*
 * Brings captured pictures of the screen into the draft of the current conversation, and registers
 * the shortcut that takes them. Captures go into a queue, which is worked through when one arrives
 * and whenever the open conversation changes. A picture that could not be kept returns to the
 * queue for the next such run. The outcome of registering goes into `key`, for the settings to
 * show.
 */
import type { ScreenshotCapture, ShortcutRegistration } from '../../lib/types/screenshot.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { draftFile, scopeOf } from '../composer/attachments.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { keysOf } from '../state/shortcuts.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

/** The key that works in every program. */
export const SCREENSHOT_KEY = {
  id: 'capture-region',
  title: 'Show an agent a part of the screen',
  keys: 'Mod Alt Shift S',
};

/** Pictures of the screen, on their way into the message at hand. */
export class Screenshots {
  /** Whether the system gave the app its key; null until that is known. */
  readonly key = new Store<ShortcutRegistration | null>(null);
  readonly #workspace: Workspace;
  #waiting: ScreenshotCapture[] = [];

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    const { api, notices, open, settings } = workspace;
    api.on('screenshot:captured', (capture) => {
      this.#waiting.push(capture);
      const thread = this.#addressee();
      if (!thread)
        notices.add({
          kind: 'info',
          message: 'The picture joins your message in the next conversation that you open and can write to.',
        });
      else if (workspace.navigation.place.get().sheet)
        notices.add({ kind: 'info', message: `The picture has joined your message in “${thread.title}”.` });
      void this.#attach();
    });
    open.subscribe(() => void this.#attach());
    // The keys last sent to the system. Other changes to the config also call `bind`, and must not
    // register the same keys again.
    let bound: string | undefined;
    const bind = (): void => {
      const config = settings.config.get();
      const keys = config && keysOf(SCREENSHOT_KEY, config.keybindings);
      if (keys === undefined || keys === null || keys === bound) return;
      bound = keys;
      void notices.attempt(async () =>
        this.key.set(await api.invoke('screenshot:setShortcut', acceleratorOf(keys, api.windowInfo.platform))),
      );
    };
    settings.config.subscribe(bind);
    bind();
  }

  async capture(): Promise<void> {
    const { api, notices } = this.#workspace;
    // What it was asked for from is gone once the second frame begins.
    await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
    const result = await notices.attempt(() => api.invoke('screenshot:capture'));
    // An undefined result, as after a failed attempt, ends here too.
    if (result?.status !== 'failed') return;
    const { title, reason } = result;
    notices.add({ kind: 'error', message: title ?? reason, ...(title && { details: reason }) });
  }

  /** Nobody can send what stands in a composer that another thread has locked. */
  #addressee(): Thread | undefined {
    const thread = this.#workspace.currentThread();
    return thread?.userInputLocked ? undefined : thread;
  }

  async #attach(): Promise<void> {
    const { api, drafts, notices } = this.#workspace;
    const thread = this.#addressee();
    if (!thread) return;
    // The queue is emptied before the first await, so a second run that starts meanwhile cannot
    // take the same pictures. Those put back below are not met again in this loop.
    for (const capture of this.#waiting.splice(0)) {
      const kept = await notices.attempt(() => api.invoke('screenshot:retain', scopeOf(thread), capture.path));
      if (kept === undefined) this.#waiting.push(capture);
      if (kept) drafts.attach(thread, [draftFile(kept)]);
    }
  }
}

export const screenshotsOf = perWorkspace((workspace) => new Screenshots(workspace));

/** As the desktop names keys: `Ctrl+Alt+Shift+S`. */
function acceleratorOf(keys: string, platform: string): string | null {
  // 'Mod Alt Shift S' becomes 'Meta+Alt+Shift+S' on macOS and 'Ctrl+Alt+Shift+S' elsewhere.
  return keys === '' ? null : keys.replace('Mod', platform === 'darwin' ? 'Meta' : 'Ctrl').replaceAll(' ', '+');
}
