import type { DevToolsSession } from '../devtools-connection.ts';

const BINDING = '__shellCopied';

const SCRIPT = `(() => {
  const tell = globalThis.${BINDING};
  delete globalThis.${BINDING};
  if (!tell || location.protocol !== 'chrome-extension:') return;
  for (const name of ['write', 'writeText'])
    Clipboard.prototype[name] = new Proxy(Clipboard.prototype[name], {
      apply: (original, self, args) => Reflect.apply(original, self, args).then(() => tell('')),
    });
  addEventListener('copy', () => setTimeout(() => tell('')), true);
})();`;

/** Extensions copy through documents that nobody sees. The engine refuses it to one that has no focus. */
export function letUnseenPageCopy(session: DevToolsSession, copied: () => void): void {
  session.on('Runtime.bindingCalled', ({ name }) => {
    if (name === BINDING) copied();
  });
  session.tell('Emulation.setFocusEmulationEnabled', { enabled: true });
  session.tell('Runtime.enable', {});
  session.tell('Runtime.addBinding', { name: BINDING });
  session.tell('Page.enable', {});
  session.tell('Page.addScriptToEvaluateOnNewDocument', { source: SCRIPT, runImmediately: true });
}
