// How long the first word of an answer takes, to a message that is typed and to one that is pasted, beside the agent's program alone, and each further word from the model to the screen; and what twenty conversations at once cost the window and the main process: node bench/conversation.ts [messages]
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { RunningApp, TestHome, waitFor } from '../test/running-app.ts';
import { TestRepository } from '../test/support/git-repository.ts';
import { ModelServer } from '../test/support/model-server.ts';
import { medianOf, printFigures } from './figures.ts';
import { sendAndSee } from './support/first-word.ts';
import { MainProcess } from './support/main-process.ts';
import { printFrames, wordsToScreen, workClockOf } from './support/window.ts';

const WORDS = 200;
/**
 * The first argument sets the messages of each kind, typed and pasted, so twice as many are sent
 * in all.
 */
const MESSAGES = Number(process.argv[2] ?? 10);
/** Who copies the next message from elsewhere has read the answer. */
const READING_MS = 3_000;
/** Between the keys of a person who writes. */
const KEY_MS = 70;
const THREADS = 20;
/** Between the words of each answer: about sixty in a second. */
const PACE_MS = 16;
/** The first ones still write when the last agent has started. */
const LONG_ANSWER = 20_000;
const MEASURED_MS = 10_000;

interface BenchWindow {
  api: { invoke(channel: string, ...args: unknown[]): Promise<unknown> };
}

/**
 * The numbers let the bench wait for one certain word. A full stop and a new paragraph follow
 * word39, word79 and so on, so 200 words make five paragraphs.
 */
function numberedWords(count: number): string {
  return Array.from({ length: count }, (_, index) => `word${index}${index % 40 === 39 ? '.\n\n' : ' '}`)
    .join('')
    .trim();
}

/** The time between the painted frames of the window, which shows one of the answers as it grows. */
function watchFrames(page: Page, duration: number): Promise<number[]> {
  // The function runs in the page and can't see the variables out here, so the duration is handed
  // over as an argument.
  return page.evaluate(async (length) => {
    const frames: number[] = [];
    const frame = () =>
      new Promise<number>((resolve) => {
        requestAnimationFrame(resolve);
      });
    const began = await frame();
    // The gaps are between the frames' own timestamps. The loop ends with the first frame at or
    // past the duration, so a long last frame is kept whole.
    for (let last = began; last - began < length;) {
      const now = await frame();
      frames.push(now - last);
      last = now;
    }
    return frames;
  }, duration);
}

// What is declared with "using" ends in reverse order: the app first, then its home, and the model
// last, so the app has its server for as long as it runs.
await using model = await ModelServer.start();
using home = new TestHome();
TestRepository.create(home.makeFolder('project')).commit('First', { 'README.md': 'A ledger.\n' });
await using app = await RunningApp.start(home, {
  dialogAnswers: [[home.makeFolder('project')]],
  environment: {
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_AUTH_TOKEN: 'token',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    NODE_OPTIONS: '--inspect-port=0',
  },
});
const { page } = app;
await page.getByRole('button', { name: /^Open a folder/ }).click();
await page.getByRole('combobox', { name: 'Agent' }).click();
await page.getByRole('option', { name: 'Claude Code' }).click();

/** From the start of the program, which has one small tool server, to the first word that it prints. */
async function askProgram(text: string): Promise<number> {
  const server = { command: process.execPath, args: [join(import.meta.dirname, '../test/support/tool-server.ts')] };
  const tools = ['--strict-mcp-config', '--mcp-config', JSON.stringify({ mcpServers: { greeter: server } })];
  const printed = ['--output-format', 'stream-json', '--verbose', '--include-partial-messages'];
  // Taken before the program is started, so loading it and its tool server is part of the figure.
  const began = Date.now();
  const program = spawn('claude', ['-p', text, ...printed, ...tools], {
    cwd: home.makeFolder('project'),
    env: { ...process.env, HOME: home.folder, ...model.claudeEnvironment },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Listening starts before the output is read. The exit can come while the loop still runs, and a
  // listener added after it would wait in vain.
  const ended = once(program, 'exit');
  let output = '';
  let firstWord = Number.NaN;
  for await (const chunk of program.stdout) {
    // The text is gathered because a chunk can end in the middle of the marker. Reading goes on
    // after the first word, so the program can write to its end. Without any word the result stays
    // NaN.
    output += String(chunk);
    if (Number.isNaN(firstWord) && output.includes('"text_delta"')) firstWord = Date.now() - began;
  }
  await ended;
  return firstWord;
}

const composer = page.getByRole('textbox', { name: 'Message' });
const alone: number[] = [];
const toModel: number[] = [];
const inApp: Record<'typed' | 'pasted', number[]> = { typed: [], pasted: [] };
// Even rounds are typed and odd ones pasted. The program alone is asked just before a typed
// message, so both meet the machine in much the same state.
for (let message = 0; message < 2 * MESSAGES; message += 1) {
  const way = message % 2 === 0 ? 'typed' : 'pasted';
  if (way === 'typed') {
    model.script({ text: 'An answer.' });
    alone.push(await askProgram(`Question ${message}`));
  } else await pause(READING_MS);
  // The number of requests so far. The search below starts there, so it can't find a request of
  // the program alone or of an earlier message.
  const asked = model.requests.length;
  model.script({ text: `Answer ${message} is here.` });
  const words = `What is this project about, ${message}?`;
  if (way === 'typed') await composer.pressSequentially(words, { delay: KEY_MS });
  else await page.keyboard.insertText(words);
  const { sentAt, shownAt } = await sendAndSee(page, `Answer ${message} is`);
  inApp[way].push(shownAt - sentAt);
  // A request that offers tools is taken as the one for this message; others that the agent may
  // send beside it are passed over.
  const request = await waitFor(() => model.requests.slice(asked).find(({ tools }) => tools.length > 0));
  toModel.push(request.receivedAt - sentAt);
  // The button is back when the answer has ended. The next message would otherwise reach an agent
  // that is still at work.
  await page.getByRole('button', { name: 'Send' }).waitFor();
}
printFigures('the program alone', alone);
for (const [way, took] of Object.entries(inApp)) {
  printFigures(`a ${way} message to the first word`, took);
  printFigures(`  beside the program alone`, [medianOf(took) / medianOf(alone)], 'times', 2);
}
printFigures('sent message to the model', toModel);
// The first typed message again, on its own, because it opens the thread. It is also part of the
// typed figures above.
printFigures('the first message of a thread', inApp.typed.slice(0, 1));

/**
 * The watching starts before the message is sent, and the function it returns gives the times
 * afterwards.
 */
const toScreen = await wordsToScreen(page, model);
// 200 words at 20 ms take about four seconds, slow enough to follow them one by one.
model.script({ text: numberedWords(WORDS), paceMs: 20 });
await composer.fill('Write words');
await page.keyboard.press('Enter');
await page.getByText(`word${WORDS - 1}`).waitFor({ timeout: 60_000 });
await pause(200);
printFigures("the model's word to the painted frame", await toScreen());

await page.getByRole('button', { name: 'Send' }).waitFor();
// 20,000 words at 16 ms last 320 seconds. That is longer than the 200 seconds allowed for the
// start, the pause and the ten measured seconds together, so the answers still grow during the
// measurement.
model.script(...Array.from({ length: THREADS }, () => ({ text: numberedWords(LONG_ANSWER), paceMs: PACE_MS })));
await page.evaluate(async (count) => {
  const { api } = globalThis as unknown as BenchWindow;
  // The new threads take project, agent and settings from the first thread in the list, so they
  // ask in the same way as the conversation above.
  const [first] = (await api.invoke('thread:listRecent')) as {
    projectId: string;
    providerId: string;
    settings: unknown;
  }[];
  for (let index = 0; index < count; index += 1) {
    const thread = (await api.invoke('thread:create', {
      projectId: first?.projectId,
      providerId: first?.providerId,
      title: `Stream ${index}`,
    })) as { id: string };
    // Not awaited, so the next thread is made without waiting for this prompt's outcome, and the
    // answers overlap.
    void api.invoke('agent:sendPrompt', first?.projectId, thread.id, first?.settings, `Stream ${index}`, []);
  }
}, THREADS);
const streaming = model.requests.length + THREADS;
await waitFor(() => (model.requests.length >= streaming - 1 ? true : undefined), 200_000);
await pause(3_000);
await page.getByRole('button', { name: `Stream ${THREADS - 1}` }).click();
// The word boundary keeps word90 from passing for word9. Once it is there, the growing answer is
// on screen and the frames below show its cost.
await page
  .getByRole('region', { name: 'Conversation' })
  .getByText(/word9\b/)
  .waitFor();
const main = await MainProcess.open(app);
// The histogram is made inside the main process and kept on its global object, so that the later
// evaluation can read the same one.
await main.evaluate(
  "globalThis.delays = process.getBuiltinModule('node:perf_hooks').monitorEventLoopDelay({ resolution: 1 }); delays.enable()",
);
const pageWorked = await workClockOf(page);
/**
 * Both clocks are read right before and right after the frames are watched, so all three figures
 * describe the same ten seconds.
 */
const before = [main.cpuSeconds(), await pageWorked()] as const;
const frames = await watchFrames(page, MEASURED_MS);
/**
 * The page's clock is divided by 1,000, which puts both results in seconds for the loop that
 * prints them.
 */
const [mainWork, pageWork] = [main.cpuSeconds() - before[0], ((await pageWorked()) - before[1]) / 1_000];
/**
 * The histogram counts in nanoseconds, so a million of them make one millisecond.
 */
const [delay, worstDelay] = (await main.evaluate('[delays.percentile(99) / 1e6, delays.max / 1e6]')) as [
  number,
  number,
];
printFrames(`frames while ${THREADS} conversations stream`, frames);
for (const [name, seconds] of [
  ['main process meanwhile', mainWork],
  ['page meanwhile', pageWork],
] as const) {
  // Four seconds of work in 10,000 ms are 40 % of a core.
  console.log(name.padEnd(44), `${((seconds / MEASURED_MS) * 100_000).toFixed(0)} % of a core`);
}
console.log(
  'main thread held up meanwhile'.padEnd(44),
  `99 of 100 times at most ${delay.toFixed(1)} ms, worst ${worstDelay.toFixed(1)} ms (a frame has 16.7)`,
);
