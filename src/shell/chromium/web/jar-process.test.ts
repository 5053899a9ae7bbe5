/*
 * Starts a real browser on a temporary profile and loads an extension whose single page serves
 * both as offscreen document and as pop-up. The offscreen document is created while a pop-up is
 * awaited, so the test shows that `JarProcess` tells the two apart although their address is the
 * same. Only afterwards is the button really pressed, and the awaited page must then arrive.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser } from '../browser-program.ts';
import type { DevToolsSession } from '../devtools-connection.ts';
import { JarProcess } from './jar-process.ts';

test('an extension’s document that nobody sees may write to the clipboard, and is not its pop-up', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-jar-'));
  const source = join(folder, 'copier');
  mkdirSync(source);
  const files = {
    'manifest.json': JSON.stringify({
      manifest_version: 3,
      name: 'Copier',
      version: '1',
      permissions: ['offscreen', 'clipboardWrite'],
      action: { default_popup: 'copy.html' },
      background: { service_worker: 'worker.js' },
    }),
    'worker.js': '',
    'copy.html': '<!doctype html><script src="copy.js"></script>',
    'copy.js': `chrome.runtime.onMessage.addListener((text, _from, answer) => {
      navigator.clipboard.writeText(text).then(() => answer('copied'), ({ message }) => answer(message));
      return true;
    });`,
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(source, name), text);
  const program = findBrowser(undefined, undefined, process.env['PATH']);
  const jar = new JarProcess({ program, userAgent: 'Test' }, join(folder, 'profile'));
  // Registered before the start, so that it also runs if starting fails. The browser has to end
  // before its profile folder can be removed.
  onTestFinished(async () => {
    await jar.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  });
  await jar.start();
  // Subscribed before the extension is loaded, because the worker may be announced while that
  // command is still running.
  const worker = new Promise<DevToolsSession>((resolve) =>
    jar.serviceWorker.subscribe(({ session }) => session.on('Inspector.workerScriptLoaded', () => resolve(session))),
  );
  await jar.root.send('Extensions.loadUnpacked', { path: source });
  const told = new Promise((resolve) => jar.unseenCopy.subscribe(() => resolve(true)));
  // The extension's button is later pressed for an active tab, so there has to be an ordinary
  // page.
  const page = await jar.openPage();
  page.session.tell('Runtime.runIfWaitingForDebugger', {});
  // It is not taken for the pop-up that is on its way.
  const pressed = Promise.withResolvers<unknown>();
  // The press hangs on `pressed`, which keeps the jar waiting for a pop-up while the offscreen
  // document is created.
  const popup = jar.openPopup(() => pressed.promise);
  // The message's answer comes from `copy.js`: 'copied', or the error's text if the clipboard
  // refused.
  const copied = (await worker).evaluate(`
    chrome.offscreen.createDocument({ url: 'copy.html', reasons: ['CLIPBOARD'], justification: 'Copies' })
      .then(() => chrome.runtime.sendMessage('secret'))`);
  expect(await copied).toBe('copied');
  expect(await told).toBe(true);

  const { targetInfos } = await jar.root.send('Target.getTargets', { filter: [{ type: 'tab' }] });
  const { targetId = '' } = targetInfos.find(({ embedderData }) => embedderData?.tabActive) ?? {};
  const id = String(await (await worker).evaluate('chrome.runtime.id'));
  // Resolving with the command's promise makes `openPopup` wait for the command itself, and a
  // failure of it rejects `popup`.
  pressed.resolve(jar.root.send('Extensions.triggerAction', { id, targetId }));
  const { session } = await popup;
  session.tell('Runtime.runIfWaitingForDebugger', {});
  // Polled because the page has only just been told to run and may not have reached its address
  // yet.
  await expect.poll(() => session.evaluate('location.pathname')).toBe('/copy.html');
});
