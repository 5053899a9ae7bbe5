/*
 * Runs the browser service on a headless shell in a fresh temporary folder and puts the agent on
 * top of it. The caller supplies `approve` and `chooseFiles`, while the services for encryption,
 * opening files and words reject when called. The result owns the folder and the shell, so a test
 * has to dispose it to release both.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { WordList } from '../../src/lib/spelling/word-list.ts';
import { BrowserAgent, type BrowserAgentServices } from '../../src/main/browser/agent/browser-agent.ts';
import { BrowserService } from '../../src/main/browser/browser-service.ts';
import { BrowserLibrary } from '../../src/main/browser/library/browser-library.ts';
import { StorageEngine } from '../../src/main/storage/storage-engine.ts';
import { createShell } from '../../src/shell/index.ts';

/** The browser's agent on real pages, without a window or a model. */
export async function startBrowserAgent(user: Pick<BrowserAgentServices, 'approve' | 'chooseFiles'>) {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-agent-'));
  const paths = { app: folder, profile: join(folder, 'profile'), pages: folder };
  // Takes the place of ending the process: the shell reports its exit code here, and disposal
  // waits for it.
  const ended = Promise.withResolvers<number>();
  const shell = await createShell({
    name: 'AgentTest',
    version: '1.0.0',
    paths,
    headless: true,
    endProcess: ended.resolve,
  });
  await shell.app.start();
  const storage = new StorageEngine({ root: folder });
  const profilesFolder = join(folder, 'Partitions');
  // Typed as never resolving, so it fits each callback below whatever that should return. It
  // rejects only once called.
  const refuse = (): Promise<never> => Promise.reject(new Error('Not on this desktop'));
  const browser = new BrowserService({
    web: await shell.openWeb({ folder: profilesFolder, dialogs: shell.dialogs }),
    profilesFolder,
    mainWindow: () => null,
    storage,
    library: new BrowserLibrary(storage),
    dialogs: shell.dialogs,
    encryption: { isAvailable: async () => false, encrypt: refuse, decrypt: refuse },
    projects: { getProject: async (name) => ({ name }) },
    threads: { getThread: async (_, title) => ({ title }) },
    openWithSystem: refuse,
    showInFolder: refuse,
    downloadsFolder: folder,
    spelling: new WordList(refuse),
    isInstanceAlive: () => false,
  });
  await browser.lifecycle.hydrate();
  const settings = async () => ({ theme: 'dark', contrastLevel: 'normal', appFontSize: 13 }) as const;
  return {
    folder,
    browser,
    agent: new BrowserAgent(browser, { ...user, settings }),
    // The order matters: the browser closes while its shell still runs, and the folder goes only
    // after the shell has reported its end, as it may hold files there until then.
    async [Symbol.asyncDispose]() {
      await browser.lifecycle.close();
      shell.app.quit();
      await ended.promise;
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
