// Kills the app at random moments of a real turn and compares what was shown with what is there afterwards: `npm run bench kills 40`.
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { isThreadBusyStatus } from '../src/lib/workspace/thread-status.ts';
import { launch, RunningApp, TestHome, waitFor } from '../test/running-app.ts';
import { ModelServer } from '../test/support/model-server.ts';
import { choose, say } from '../test/support/person.ts';

/**
 * Holds one conversation and in each round sends a message, kills the app, starts it again on the
 * same home and looks for what was there before. The scripted model gives each message a file and
 * then sixty words, all numbered after the kill, so that a missing piece can be named. Words and
 * files count as lost only if the window showed them or the disk held them before the restart, not
 * because the turn would have produced them. Losses are gathered over all rounds, and one is
 * enough for exit code 1.
 */
declare const api: PageApi;

const KILLS = Number(process.argv[2] ?? 8);
const WORDS = 60;
const MOMENTS = ['just after Enter', 'while streaming', 'while finishing', 'during the next start'] as const;
/** Recovery and the turn that it resumes are over when the thread has rested this long. */
const REST_MS = 1_000;

/**
 * The closing x keeps one word from being found inside another: k1w1 is part of k1w10, but k1w1x
 * is not part of k1w10x. It also keeps a word that is only half streamed from counting as shown.
 */
const wordsOf = (kill: number): string[] => Array.from({ length: WORDS }, (_, index) => `k${kill}w${index}x`);

/** Every numbered word that has stood in the window. */
async function watchWords(page: Page): Promise<Set<string>> {
  // The set lives in this process and keeps filling after the function has returned, so it
  // outlasts the page that is killed.
  const shown = new Set<string>();
  page.on('console', (message) => {
    for (const word of message.text().match(/\bk\d+w\d+x/g) ?? []) shown.add(word);
  });
  // Each change in the body logs the text of main, which the listener above picks up. textContent
  // joins neighbouring elements without a gap, so the space put before every k gives the pattern
  // the word boundary it needs.
  await page.evaluate(() => {
    new MutationObserver(() =>
      console.debug(document.querySelector('main')?.textContent.replaceAll('k', ' k')),
    ).observe(document.body, { subtree: true, childList: true, characterData: true });
  });
  return shown;
}

function readThread(page: Page) {
  // The conversation comes back as one JSON string so that callers can look for words with
  // includes. The files are the paths that the checkpoints of all listed turns recorded as
  // changed.
  return page.evaluate(async () => {
    const [thread] = await api.invoke('thread:listRecent');
    if (!thread) throw new Error('The thread is gone');
    const { messages } = await api.invoke('thread:loadMessages', thread.projectId, thread.id, undefined, 40);
    const turns = await api.invoke('checkpoint:list', thread.projectId, thread.id);
    const files = turns.flatMap(({ changes }) => changes.map(({ path }) => path));
    return { status: thread.status, conversation: JSON.stringify(messages), files };
  });
}

async function atRest(page: Page): ReturnType<typeof readThread> {
  // Each poll that finds the thread busy moves this forward, so a short pause between recovery and
  // the resumed turn does not end the wait. Starting from now means that even a thread idle from
  // the outset is watched for more than REST_MS.
  let busyAt = Date.now();
  return waitFor(async () => {
    const thread = await readThread(page);
    if (isThreadBusyStatus(thread.status)) busyAt = Date.now();
    await pause(100);
    return Date.now() - busyAt > REST_MS ? thread : undefined;
  }, 90_000);
}

await using model = await ModelServer.start();
using home = new TestHome();
const project = home.makeFolder('project');
execFileSync('git', ['init', '-q'], { cwd: project });
/** What was said last decides: a message has its file written, and the file has the message's own words said. */
model.decide = ({ body }) => {
  const conversation = JSON.stringify(body['messages']);
  // The last match wins. After "Message number 3 of the user" the answer is a Write of file-3.txt;
  // the result of that tool names the file, becomes the last match and brings the words of kill 3.
  // The answer rests on the conversation alone, so a turn resumed after a restart is answered in
  // the same way.
  const [last] = [
    ...conversation.matchAll(/Message number (\d+) of the user|result","content":"[^"]*file-(\d+)\.txt/g),
  ].slice(-1);
  if (!last) return { text: 'Ready.' };
  const [message, asked, written] = last;
  if (written) return { text: wordsOf(Number(written)).join(' '), paceMs: 8 };
  return { tool: 'Write', input: { file_path: join(project, `file-${asked}.txt`), content: message } };
};
const options = { dialogAnswers: [[project]], environment: model.claudeEnvironment };
let app = await RunningApp.start(home, options);
await app.page.getByRole('button', { name: /^Open a folder/ }).click();
await choose(app.page, 'Agent', 'Claude Code');
await say(app.page, 'Begin');
await app.page.getByText('Ready.').waitFor();
await atRest(app.page);

const counts = { messages: 0, 'back in the composer': 0, words: 0, files: 0 };
const losses: string[] = [];
for (let kill = 0; kill < KILLS; kill += 1) {
  // The moments take turns: the default of 8 kills goes through all four twice, and kill 5 falls
  // while streaming.
  const moment = MOMENTS[kill % MOMENTS.length];
  const message = `Message number ${kill} of the user`;
  const file = `file-${kill}.txt`;
  const words = wordsOf(kill);
  const shown = await watchWords(app.page);
  const isShown = (index: number) => waitFor(() => shown.has(words[index] ?? '') || undefined, 90_000);
  // As a person's last words, these come too late for the draft's next save.
  await app.page.getByRole('textbox', { name: 'Message' }).fill(message.slice(0, 7));
  await say(app.page, message);
  // The cube favours short pauses: half of them are under 12.5 ms, and none reaches 100.
  if (moment === 'just after Enter') await pause(Math.random() ** 3 * 100);
  else if (moment === 'while finishing') await isShown(WORDS - 1).then(() => pause(Math.random() * 300));
  else await isShown(Math.floor(Math.random() * (WORDS - 10)));
  await app.stop('SIGKILL');
  // Looked up before the next start, because a resumed turn could write the file itself and hide
  // that it was not there.
  const wasWritten = existsSync(join(project, file));
  if (moment === 'during the next start') {
    // Uses launch because RunningApp.start would wait for the app, and this kill is meant to fall
    // anywhere in the first 2.5 seconds of starting.
    const { child } = launch(home, options);
    await pause(Math.random() * 2_500);
    child.kill('SIGKILL');
    await once(child, 'exit');
    // Its browser may still be starting, and would write its own port where the next one's is looked for.
    await waitFor(() => (home.browsers().length > 0 ? undefined : true));
  }

  app = await RunningApp.start(home, options);
  const composer = app.page.getByRole('textbox', { name: 'Message' });
  await composer.waitFor();
  const { conversation, files } = await atRest(app.page);
  const isStored = conversation.includes(message);
  const draft = await composer.inputValue();
  // Only the killed page feeds this set, so words that first appear after the restart are not
  // counted.
  const own = words.filter((word) => shown.has(word));
  // A message is kept if it is stored or stands whole in the composer. A file that was written
  // must both be listed in a checkpoint and still hold the exact message.
  const lost = [
    ...(isStored || draft === message ? [] : ['the message']),
    ...own.filter((word) => !conversation.includes(word)),
    ...(wasWritten && !(files.includes(file) && readFileSync(join(project, file), 'utf8') === message) ? [file] : []),
  ];
  if (lost.length > 0) losses.push(`kill ${kill}, ${moment}: ${lost.join(', ')}`);
  // The reverse of a loss: a message that is stored and also left as a draft could be sent a
  // second time.
  if (isStored && draft !== '') losses.push(`kill ${kill}, ${moment}: sent, and "${draft}" is in the composer too`);
  counts.messages += 1;
  counts['back in the composer'] += Number(!isStored && draft === message);
  counts.words += own.length;
  counts.files += Number(wasWritten);
}
await app.stop();
for (const [name, count] of Object.entries(counts)) console.log(name.padEnd(44), String(count).padStart(13));
console.log(`kills that lost something`.padEnd(44), `${String(losses.length).padStart(13)} of ${KILLS}`);
for (const loss of losses) console.log(`  ${loss}`);
if (losses.length > 0) process.exitCode = 1;
