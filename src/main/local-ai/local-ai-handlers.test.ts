/*
 * Calls the IPC handlers of local models as a page would. `openPage` registers them on a fake
 * shell, with logs, adoption and runtime service kept in a temporary folder that is made before a
 * test and removed after it. The tests check the answers, the text pushed to the page, and the
 * paths handed to the external opener, which are recorded in `shown`.
 */
import { appendFile, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { localAiPtyId } from '../../lib/local-ai/server-entry.ts';
import { FakeShell } from '../../shell/fake.ts';
import { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { LlamaRuntimeService } from './llama/llama-runtime-service.ts';
import { RuntimeInstall } from './llama/runtime-install.ts';
import { registerLocalAiIpc } from './local-ai-handlers.ts';
import { ModelAdoption } from './models/model-adoption.ts';
import { LocalAiLogs } from './servers/local-ai-logs.ts';

let folder: string;
let logs: LocalAiLogs;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'local-ai-handlers-'));
  logs = new LocalAiLogs(join(folder, 'logs'));
});
afterEach(async () => {
  logs.dispose();
  await rm(folder, { recursive: true, force: true });
});

async function openPage() {
  const shell = new FakeShell();
  await shell.app.start();
  const live = new Set<string>();
  const shown: string[] = [];
  const llama = new LlamaRuntimeService({ configRoot: folder });
  registerLocalAiIpc({
    ipc: new TrustedIpcMain(shell.ipc, { assertTrustedSender: () => undefined }),
    shell,
    external: {
      open: async (path) => void shown.push(`open ${path}`),
      showInFolder: async (path) => void shown.push(`show ${path}`),
    },
    logs,
    adoption: new ModelAdoption(join(folder, 'own')),
    llama,
    install: new RuntimeInstall(llama, () => undefined),
    // Reads the set at call time, so a test can bring a terminal to life after registration by
    // adding its id to `live`.
    hasPtySession: (id) => live.has(id),
  });
  const { contents } = shell.windows.create({ url: 'file:///index.html', width: 800, height: 600 });
  await sleep(0);
  return { page: contents.page, live, shown };
}

it('shows a log where the row’s terminal is, whether its server runs there or has outlived it', async () => {
  const { page, live } = await openPage();
  const terminal = localAiPtyId('my row');
  let output = '';
  page.on(`pty:data:${terminal}`, (text) => (output += String(text)));
  const { path } = (await page.invoke('localAi:readLog', 'my row')) as { path: string };
  await writeFile(path, 'loading\n');
  // The line written before the call comes back in the answer and is not pushed as well: `output`
  // later holds 'ready\n' without 'loading\n'.
  expect(await page.invoke('localAi:readLog', 'my row', true)).toEqual({ source: 'file', lines: ['loading'], path });
  await appendFile(path, 'ready\n');
  await expect.poll(() => output).toBe('ready\n');

  live.add(terminal);
  expect(await page.invoke('localAi:readLog', 'my row', true)).toEqual({ source: 'pty', lines: [], path });
  await appendFile(path, 'twice\n');
  // That nothing arrives can't be polled for, so a follower left running gets 200 ms to betray
  // itself.
  await sleep(200);
  expect(output).toBe('ready\n');
});

it('checks what a page names', async () => {
  const { page, shown } = await openPage();
  const model = join(folder, 'model.gguf');
  await writeFile(model, 'GGUF');
  expect(await page.invoke('localAi:probe', 'http://box', 80, 'mlx')).toMatchObject({ error: 'The host is not valid' });
  expect(await page.invoke('localAi:probe', 'box', 0, 'mlx')).toMatchObject({ error: 'The port is not valid' });
  expect(await page.invoke('localAi:locateModel', 'owner/name', 'a/b', 80, 'mlx')).toBeNull();
  // Reference and path pass the handler's own checks; the null comes from the adoption, since the
  // file lies in no model cache.
  expect(await page.invoke('localAi:adoptModel', 'owner/name', model)).toBeNull();
  // Four paths, two effects: the folder is opened and the file shown, while the missing path fails
  // at `stat` and the relative one is refused before it.
  for (const path of [folder, model, join(folder, 'gone'), 'model.gguf'])
    await page.invoke('localAi:revealModel', path);
  expect(shown).toEqual([`open ${folder}`, `show ${model}`]);
});
