/*
 * Plays through a stretch of ordinary work in one thread: a new project, dropped files, a long
 * answer that is searched, a message written anew, and a task list with a command that the user
 * rejects. The steps build on each other, since the dropped folder's path stays part of the
 * message that is later sent and edited. The scripted answers are shaped to make each step
 * visible, for instance by filling that pushes the searched words out of sight.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, drop } from './support/person.ts';

test('in a new project an agent keeps its tasks, the thread tells what it cost, and words lead back to their place', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const work = home.makeFolder('work');
  await using app = await RunningApp.start(home, { dialogAnswers: [[work]], environment: model.claudeEnvironment });
  const { page } = app;
  // The bounds for the found words further down are in pixels and count on this height of 800.
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.getByRole('button', { name: 'New project' }).click();
  await page.getByRole('textbox', { name: 'Name' }).fill('ledger-api');
  await page.getByRole('button', { name: 'Choose' }).click();
  await page.getByRole('button', { name: 'Create' }).click();
  await choose(page, 'Agent', 'Claude Code');
  expect(existsSync(join(work, 'ledger-api'))).toBe(true);

  const files = ['totals.csv', 'rates.csv', 'days.csv'].map((name) => join(work, name));
  for (const file of files) writeFileSync(file, '1,2');
  const years = home.makeFolder('work/years');
  // Files and a folder go in one drop, so the app has to tell them apart within it.
  await drop(page, ...files, years);
  for (const file of files) await page.getByRole('button', { name: `Remove ${basename(file)}` }).waitFor();
  // A folder can't be attached.
  const message = page.getByRole('textbox', { name: 'Message' });
  // The path is quoted and followed by a space, ready for more words to be typed behind it.
  await expect.poll(() => message.inputValue()).toBe(`"${years}" `);

  // Sixty paragraphs on either side keep the zebra out of view at both the top and the end of the
  // answer.
  const filling = 'Nothing of note.\n\n'.repeat(60);
  model.script({ text: `${filling}A zebra stands here.\n\n${filling}- [x] Rounded` });
  // Puts the caret behind the path, so that the typed words don't land in front of it.
  await message.press('End');
  await page.keyboard.type('Mend the totals');
  await page.keyboard.press('Enter');
  const conversation = conversationIn(page);
  await conversation.getByRole('checkbox', { name: 'Done' }).waitFor();
  await page.getByRole('button', { name: /\$0\.\d\d Context 1%/ }).waitFor();

  await page.keyboard.press('Control+k');
  await page.keyboard.type('zebra');
  await page.getByRole('option', { name: 'zebra stands' }).click();
  await expect
    .poll(async () => {
      // Words that aren't rendered have no box. They count as 0, which is outside the bounds, and
      // the poll tries again.
      const top = (await conversation.getByText('A zebra stands here.').boundingBox())?.y ?? 0;
      return top > 80 && top < 700;
    })
    .toBe(true);
  await app.screenshot('found-words');

  await conversation.getByRole('button', { name: 'More for this message' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Write it anew' }).click();
  // Letters typed while the menu is still open would go to the menu and not to the message.
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await page.keyboard.type(' now');
  await expect.poll(() => message.inputValue()).toBe(`"${years}" Mend the totals now`);

  // The tool for tasks is looked up before it is called. The command comes last because it needs
  // permission and holds the turn while the list and the notice are checked.
  model.script(
    { tool: 'ToolSearch', input: { query: 'select:TaskCreate' } },
    { tool: 'TaskCreate', input: { subject: 'Round once', description: 'In the sum' } },
    { run: 'rm -r old' },
  );
  await page.keyboard.press('Enter');
  await conversation.getByRole('list', { name: 'Tasks, 0 of 1 done' }).waitFor();
  await conversation.getByText('Rejected 5 min after you leave').waitFor();
  await page
    .getByRole('main')
    .getByText(/^Context \d/)
    .waitFor();
  await conversation.getByRole('button', { name: /^Reject/ }).click();
  // The rejection ends the turn, and only then is the command's summary read.
  await page.getByRole('main').getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  await expect.poll(() => conversation.locator('summary', { hasText: 'rm -r old' }).textContent()).toMatch(/^Run/);
});
