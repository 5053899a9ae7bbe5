/*
 * Reads and writes the clipboard of a session's process by running scripts in a hidden page, which
 * is opened at the first use and shared by later calls.
 */
import type { ClipboardContent } from '../../../lib/windows/view-layers.ts';
import type { DevToolsSession } from '../devtools-connection.ts';
import type { JarProcess } from './jar-process.ts';

/**
 * The result has to cross the protocol as plain data, so PNG bytes become base64, which WRITE
 * turns back; types other than these three are left out.
 */
const READ = `(async () => {
  const content = {};
  for (const item of await navigator.clipboard.read())
    for (const type of item.types) {
      const blob = await item.getType(type);
      if (type === 'image/png') content[type] = (await blob.bytes()).toBase64();
      else if (type === 'text/plain' || type === 'text/html') content[type] = await blob.text();
    }
  return content;
})()`;

const WRITE = `content => navigator.clipboard.write([new ClipboardItem(Object.fromEntries(
  Object.entries({ 'text/plain': '', ...content }).map(([type, data]) =>
    [type, new Blob([type === 'image/png' ? Uint8Array.fromBase64(data) : data], { type })])))])`;

/** A headless browser has a clipboard of its own, which only a page can reach. */
export class JarClipboard {
  readonly #process: JarProcess;
  #page: Promise<DevToolsSession> | undefined;

  constructor(process: JarProcess) {
    this.#process = process;
  }

  async read(): Promise<ClipboardContent> {
    return (await this.#evaluate(READ)) as ClipboardContent;
  }

  async write(content: ClipboardContent): Promise<void> {
    await this.#evaluate(`(${WRITE})(${JSON.stringify(content)})`);
  }

  async #evaluate(source: string): Promise<unknown> {
    // The promise itself is kept, so calls that overlap wait for one page instead of opening two.
    this.#page ??= this.#open();
    return (await this.#page).evaluate(source, { userGesture: true });
  }

  async #open(): Promise<DevToolsSession> {
    const { session } = await this.#process.openHiddenPage();
    // Subscribed before the page is let run, so that its load event cannot be missed.
    const loaded = new Promise<unknown>((resolve) => session.on('Page.loadEventFired', resolve));
    session.tell('Page.enable', {});
    // The clipboard API wants a focused document, which a hidden page would not be.
    session.tell('Emulation.setFocusEmulationEnabled', { enabled: true });
    session.tell('Runtime.runIfWaitingForDebugger', {});
    // Where the clipboard is there already, no load event needs to come. Otherwise a failing
    // browser ends the wait.
    if (!(await session.evaluate('!!navigator.clipboard').catch(() => false)))
      await Promise.race([loaded, this.#process.browser.failure()]);
    return session;
  }
}
