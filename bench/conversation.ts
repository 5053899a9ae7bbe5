// How long a word takes from the agent's model to the screen, a message from the composer to the model, and what five conversations at once cost the main process.
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { RunningApp, TestHome, waitFor } from '../test/running-app.ts';
import { ModelServer } from '../test/support/model-server.ts';
import { printFigures } from './figures.ts';

const WORDS = 200;
const MESSAGES = 5;
const THREADS = 5;
const MEASURED_MS = 10_000;
/** In `/proc`, the kernel counts time in hundredths of a second. */
const TICKS_PER_SECOND = 100;

interface BenchWindow {
  api: { invoke(channel: string, ...args: unknown[]): Promise<unknown> };
  shownAt: Record<string, number>;
}

/** Notes when each numbered word first stands in a painted frame. */
function watchWords(page: Page): Promise<void> {
  return page.evaluate(() => {
    const shownAt: Record<string, number> = {};
    Object.assign(globalThis, { shownAt });
    new MutationObserver(() => {
      const words = document.querySelector('main')?.textContent?.match(/word\d+\b/g) ?? [];
      const fresh = words.filter((word) => !(word in shownAt));
      for (const word of fresh) shownAt[word] = Number.POSITIVE_INFINITY;
      if (fresh.length > 0) requestAnimationFrame(() => { for (const word of fresh) shownAt[word] = Date.now(); });
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
  });
}

function numberedWords(count: number): string {
  return Array.from({ length: count }, (_, index) => `word${index}`).join(' ');
}

function cpuSeconds(pid: number): number {
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? [];
  return (Number(fields[11]) + Number(fields[12])) / TICKS_PER_SECOND;
}

/** Runs expressions in the main process, as a debugger does. */
async function openMainProcess(app: RunningApp): Promise<(expression: string) => Promise<unknown>> {
  const before = app.output.length;
  app.process.kill('SIGUSR1');
  const address = await waitFor(() => /ws:\/\/127\S+/.exec(app.output.slice(before))?.[0]);
  const socket = new WebSocket(address);
  await once(socket, 'open');
  return async (expression) => {
    socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression, returnByValue: true } }));
    const [{ data }] = await once(socket, 'message') as [MessageEvent<string>];
    return (JSON.parse(data) as { result: { result: { value?: unknown } } }).result.result.value;
  };
}

await using model = await ModelServer.start();
using home = new TestHome();
await using app = await RunningApp.start(home, {
  dialogAnswers: [[home.makeFolder('project')]],
  environment: { ANTHROPIC_BASE_URL: model.url, ANTHROPIC_AUTH_TOKEN: 'token', CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1', NODE_OPTIONS: '--inspect-port=0' },
});
const { page } = app;
await page.getByRole('button', { name: /^Open a folder/ }).click();
await page.getByRole('combobox', { name: 'Agent' }).click();
await page.getByRole('option', { name: 'Claude Code' }).click();

const composer = page.getByRole('textbox', { name: 'Message' });
const toModel: number[] = [];
for (let message = 0; message < MESSAGES; message += 1) {
  const asked = model.requests.length;
  model.script({ text: `Answer ${message} is here.` });
  await composer.fill(`Message ${message}`);
  const sent = Date.now();
  await page.keyboard.press('Enter');
  const request = await waitFor(() => model.requests.slice(asked).find(({ tools }) => tools.length > 0));
  toModel.push(request.receivedAt - sent);
  await page.getByText(`Answer ${message} is here.`).waitFor();
  await page.getByRole('button', { name: 'Send' }).waitFor();
}
printFigures('sent message to the model', toModel);

await watchWords(page);
const writtenAt = new Map<string, number>();
model.onFrame = (frame) => { for (const word of frame.match(/word\d+\b/g) ?? []) if (!writtenAt.has(word)) writtenAt.set(word, Date.now()); };
model.script({ text: numberedWords(WORDS), paceMs: 20 });
await composer.fill('Write words');
await page.keyboard.press('Enter');
await page.getByText(`word${WORDS - 1}`).waitFor({ timeout: 60_000 });
await pause(200);
const shownAt = await page.evaluate(() => (globalThis as unknown as BenchWindow).shownAt);
printFigures('the model\'s word to the painted frame', [...writtenAt].map(([word, written]) => (shownAt[word] ?? Number.NaN) - written).filter(Number.isFinite));
model.onFrame = undefined;

await page.getByRole('button', { name: 'Send' }).waitFor();
model.script(...Array.from({ length: THREADS }, () => ({ text: numberedWords(5_000), paceMs: 10 })));
await page.evaluate(async (count) => {
  const { api } = globalThis as unknown as BenchWindow;
  const [first] = await api.invoke('thread:listRecent') as { projectId: string; providerId: string; settings: unknown }[];
  for (let index = 0; index < count; index += 1) {
    const thread = await api.invoke('thread:create', { projectId: first?.projectId, providerId: first?.providerId, title: `Stream ${index}` }) as { id: string };
    void api.invoke('agent:sendPrompt', first?.projectId, thread.id, first?.settings, 'Write words', []);
  }
}, THREADS);
const streaming = model.requests.length + THREADS;
await waitFor(() => (model.requests.length >= streaming - 1 ? true : undefined), 60_000);
await pause(3_000);
const inMainProcess = await openMainProcess(app);
await inMainProcess("globalThis.delays = process.getBuiltinModule('node:perf_hooks').monitorEventLoopDelay({ resolution: 1 }); delays.enable()");
const pid = app.process.pid ?? 0;
const before = cpuSeconds(pid);
await pause(MEASURED_MS);
const [delay, worstDelay] = await inMainProcess('[delays.percentile(99) / 1e6, delays.max / 1e6]') as [number, number];
const share = (cpuSeconds(pid) - before) / (MEASURED_MS / 1_000);
console.log(`main process while ${THREADS} conversations stream`.padEnd(44), `${(share * 100).toFixed(0)} % of a core`);
console.log('main thread held up meanwhile'.padEnd(44), `99 of 100 times at most ${delay.toFixed(1)} ms, worst ${worstDelay.toFixed(1)} ms (a frame has 16.7)`);
