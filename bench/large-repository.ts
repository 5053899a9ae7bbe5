// How soon an agent is asked about a repository of 200,000 files, which the first run makes and keeps.
import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { RunningApp, TestHome, waitFor } from '../test/running-app.ts';
import { TestRepository } from '../test/support/git-repository.ts';
import { ModelServer } from '../test/support/model-server.ts';
import { printFigures } from './figures.ts';

/**
 * Opens a large Git repository in the app and times two turns in one thread, each from Enter until
 * the request reaches the scripted model. The two are printed apart, so that work done only for
 * the first shows up as the difference. The repository is built under a fixed name in the
 * temporary folder and is reused when that name exists.
 */
const FILES = 200_000;
/** Between the keys of a person who writes. */
const KEY_MS = 70;

/** Kept for the next run. */
function largeRepository(): string {
  const kept = join(tmpdir(), `reroruv-bench-${FILES}-files`);
  if (existsSync(kept)) return kept;
  // Built under a name of its own and renamed only after the commit, so a run that is broken off
  // leaves nothing that the next would take for finished.
  const folder = `${kept}-${process.pid}`;
  const repository = TestRepository.create(folder);
  for (let index = 0; index < FILES; index += 1) {
    const part = join(folder, `area-${index % 50}/part-${index % 1_000}`);
    // The first 1,000 indexes name every folder, because 50 divides 1,000: file 1,234 goes to
    // area-34/part-234, which was made at index 234. Each folder ends up with 200 files.
    if (index < 1_000) mkdirSync(part, { recursive: true });
    writeFileSync(join(part, `file-${index}.ts`), `export const value${index} = ${index};\n`);
  }
  repository.git('add', '-A');
  repository.git('commit', '-qm', 'All');
  renameSync(folder, kept);
  return kept;
}

await using model = await ModelServer.start();
using home = new TestHome();
const folder = largeRepository();
await using app = await RunningApp.start(home, { dialogAnswers: [[folder]], environment: model.claudeEnvironment });
const { page } = app;
await page.getByRole('button', { name: /^Open a folder/ }).click();
await page.getByRole('combobox', { name: 'Agent' }).click();
await page.getByRole('option', { name: 'Claude Code' }).click();
const composer = page.getByRole('textbox', { name: 'Message' });
for (const name of ['first', 'next']) {
  const asked = model.requests.length;
  model.script({ text: `The ${name} answer.` });
  await composer.pressSequentially('What is this project about?', { delay: KEY_MS });
  const sent = Date.now();
  await page.keyboard.press('Enter');
  // Looks only at requests that came after this turn began, and passes over those without tools.
  const request = await waitFor(() => model.requests.slice(asked).find(({ tools }) => tools.length > 0), 180_000);
  printFigures(`${FILES} files: Enter to the model, ${name} turn`, [request.receivedAt - sent]);
  await page.getByText(`The ${name} answer.`).waitFor();
  // The turn has to be over before the next question is typed.
  await page.getByRole('button', { name: 'Send' }).waitFor();
}
