/*
 * Runs the real app against a scripted model and measures where Arabic text lands on the screen,
 * instead of trusting styles or attributes. Two probes work inside the page: one tells at which
 * edge a text starts, the other gives a word's horizontal position. The first test walks one
 * conversation through question, renaming, permission, diff and search, so its steps depend on
 * those before them. The second types into the editor and reads the saved file to learn where the
 * caret was.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn } from './support/person.ts';

const ASKED = 'أصلح مجموع الفواتير في التقرير الشهري قبل نهاية الأسبوع';
/** Short enough to be seen whole everywhere. */
const TITLE = 'أصلح المجموع';
/**
 * Between the two Arabic words stand only a quote, spaces and a hash, which have no direction of
 * their own. Without care for code, the bidirectional algorithm joins all of it into one
 * right-to-left run and swaps the words.
 */
const CODE = "echo 'المجموع' # الشهري";
const ANSWER = `المجموع مقرّب مرتين في \`src/totals.ts\`، وهذا ما يجب فعله:

1. احذف التقريب الأول.
2. شغّل \`npm test\` ثم اقرأ النتيجة!

\`\`\`sh
${CODE}
\`\`\`

| البند | السعر بالجنيه |
|---|---|
| ورق | 12 |

Round once, in the sum.`;

/** At which side of its place the first line of a text begins. */
const beginsAt = (text: Locator) =>
  text.first().evaluate((element) => {
    // Only the first text node counts, so a locator must name an element whose visible text starts
    // there.
    const letters = document.createTreeWalker(element, NodeFilter.SHOW_TEXT).nextNode();
    const { left, right, top } = element.getBoundingClientRect();
    const style = getComputedStyle(element);
    // Half a font size below the padding falls into the first line: top 100, padding 8 and font
    // size 16 give 116.
    const y = top + Number.parseFloat(style.paddingTop) + Number.parseFloat(style.fontSize) / 2;
    const begins = (x: number): boolean => {
      const caret = document.caretPositionFromPoint(x, y);
      // Offsets 0 and 1 are the two sides of the first character, and a point 2 pixels inside the
      // edge may fall on either.
      return caret?.offsetNode === letters && caret?.offset < 2;
    };
    return begins(right - 2) ? 'right' : begins(left + 2) ? 'left' : 'out of sight';
  });

/** Where a word begins, seen from the left. */
const leftOf = (text: Locator, word: string) =>
  text.evaluate((element, wanted) => {
    const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const node = texts.currentNode;
      const at = node.textContent?.indexOf(wanted) ?? -1;
      // The word must lie whole within one text node; index 0 is a find, too.
      if (at < 0) continue;
      const range = document.createRange();
      range.setStart(node, at);
      range.setEnd(node, at + wanted.length);
      return range.getBoundingClientRect().left;
    }
    // An error, since a made-up position could let a comparison pass by chance.
    throw new Error(`${wanted} is not there`);
  }, word);

test('Arabic is read from the right in messages, answers, titles and cards, and code as it is written', async () => {
  // Disposal runs backwards: the app ends first, then its home goes, and the model server closes
  // last.
  await using model = await ModelServer.start();
  using home = new TestHome();
  const work = home.makeFolder('دفاتر المحل');
  writeFileSync(join(work, 'rates.csv'), '1,2');
  await using app = await RunningApp.start(home, { paths: [work], environment: model.claudeEnvironment });
  const { page } = app;
  await page.setViewportSize({ width: 1100, height: 900 });
  await choose(page, 'Agent', 'Claude Code');
  const options = ['في المجموع', 'في كل سطر'].map((label) => ({ label, description: 'كما في السنة الماضية' }));
  const question = { question: 'أين نقرّب؟', header: 'Sum', multiSelect: false, options };
  // One reply brings both the answer and the question, so the conversation and the card can be
  // measured side by side.
  model.script({ text: ANSWER, tool: 'AskUserQuestion', input: { questions: [question] } });
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill(ASKED);
  await page.keyboard.press('Enter');
  const conversation = conversationIn(page);
  await conversation.getByText('Round once, in the sum.').waitFor();
  const card = page.getByRole('region', { name: 'Question' });
  await card.and(page.locator(':not([data-unread])')).waitFor();
  await page.getByRole('textbox', { name: 'Message', exact: true }).press('F2');
  await page.getByRole('textbox', { name: 'New name' }).fill(TITLE);
  await page.keyboard.press('Enter');
  await page.locator('h1', { hasText: TITLE }).waitFor();
  await app.screenshot('arabic');
  const sides = {
    title: beginsAt(page.locator('h1')),
    line: beginsAt(page.locator('.threads .item .name', { hasText: 'أصلح' })),
    asked: beginsAt(conversation.locator('.ask p')),
    answer: beginsAt(conversation.locator('.read p')),
    step: beginsAt(conversation.locator('.read li')),
    code: beginsAt(conversation.locator('.read pre')),
    english: beginsAt(conversation.getByText('Round once, in the sum.')),
    question: beginsAt(card.locator('h3')),
    option: beginsAt(card.locator('.option > span')),
  };
  // All sides are gathered before comparing, so a failure shows every wrong place at once.
  const found = Object.fromEntries(
    await Promise.all(Object.entries(sides).map(async ([name, side]) => [name, await side])),
  );
  expect(found).toEqual({
    title: 'right',
    line: 'right',
    asked: 'right',
    answer: 'right',
    step: 'right',
    code: 'left',
    english: 'left',
    question: 'right',
    option: 'right',
  });
  const isInOrder = async (code: Locator) => (await leftOf(code, 'المجموع')) < (await leftOf(code, 'الشهري'));
  expect(await isInOrder(conversation.locator('.read pre'))).toBe(true);
  const table = conversation.locator('.read table');
  // Both cells must align to the right. If the column ends at 500, a heading word 30 wide starts
  // at 470 and the narrower 12 at about 486; aligned to the left, the number would start before
  // the word.
  expect(await leftOf(table, '12')).toBeGreaterThan(await leftOf(table, 'السعر'));

  // Scripted before the question is answered, because the answer sets the model going again. The
  // written file is what the diff shows later; the command is what asks for permission.
  model.script(
    { tool: 'Write', input: { file_path: join(work, 'sum.sh'), content: CODE } },
    { run: "rm -r tmp; mv قديم 'نسخة جديدة'" },
  );
  await card.locator('.option').first().click();
  await page.keyboard.press('Enter');
  const permission = page.getByRole('region', { name: 'Permission request' });
  await permission.waitFor();
  // The arguments stand from left to right as typed, but the two words within the quoted name read
  // from the right. So the old name comes first, then the second word of the new name, then its
  // first.
  const inOrder = async (command: Locator) => {
    const [from, to, end] = [
      await leftOf(command, 'قديم'),
      await leftOf(command, 'جديدة'),
      await leftOf(command, 'نسخة'),
    ];
    return from < to && to < end;
  };
  expect(await inOrder(permission.locator('.steps'))).toBe(true);
  await permission.getByRole('button', { name: /^Reject/ }).click();
  await permission.waitFor({ state: 'detached' });
  expect(await inOrder(conversation.locator('.tool summary', { hasText: 'قديم' }))).toBe(true);
  expect(await beginsAt(conversation.locator('.tool .note', { hasText: 'في المجموع' }))).toBe('right');
  await page.keyboard.press('Control+Shift+D');
  expect(await beginsAt(page.locator('.back > .cut', { hasText: TITLE }))).toBe('right');
  expect(await isInOrder(page.locator('.diff .add code'))).toBe(true);
  // A name does not tear apart the time behind it.
  await page.keyboard.press('Control+k');
  await page.keyboard.type(TITLE);
  // The pattern wants a colon after the folder's name, so it picks a hit that shows a time as
  // well.
  const where = page.locator('.hit .where', { hasText: /دفاتر.*:/ }).first();
  expect(await leftOf(where, ':')).toBeGreaterThan(await leftOf(where, 'دفاتر'));
});

test('Home and End lead to the first and the last word of an Arabic row in the editor', async () => {
  using home = new TestHome();
  const note = join(home.makeFolder('recipes'), 'note.md');
  // Over 200 characters in mixed directions, meant to wrap into several rows, with a number at the
  // very end.
  const long = `الإجمالي 250 ${'ثم نتركها لتبرد مع cream '.repeat(8)}250`;
  writeFileSync(note, `السعر 250\n${long}`);
  await using app = await RunningApp.start(home, { paths: [note] });
  const { keyboard } = app.page;
  await app.page.getByRole('textbox', { name: 'Text of' }).getByText('السعر').click();
  // The digits mark where the caret stood. In the long line Home and End are pressed twice: the
  // first press may stop at the edge of the wrapped row, the second has to reach the edge of the
  // whole line.
  for (const key of ['End', '1', 'Home', '2', 'Control+End', 'Home', 'Home', '3', 'End', 'End', '4', 'Control+s'])
    await keyboard.press(key);
  // Saving goes on after the key press returns, so the file is read until it matches.
  await expect.poll(() => readFileSync(note, 'utf8')).toBe(`2السعر 2501\n3${long}4`);
});
