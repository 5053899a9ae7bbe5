/*
 * Follows one design through the app's window while a scripted model plays the agent. The model's
 * file writes and design calls create screens and checkpoints, the test acts as the person in the
 * Studio, and the outcome is read from the window, from the files on disk and from what the model
 * was told. It is one long test because the stages build on each other: undo needs the
 * checkpoints, the export must hold the state that undo left, and the rename must carry the
 * history along.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { AgentAtWork } from './support/agents-at-work.ts';
import { Browsing } from './support/browsing.ts';
import { say } from './support/person.ts';

const FOLDER = '.tdl/designs/billing';
const pageOf = (title: string, body: string): string =>
  `<!doctype html><html lang="en"><title>${title}</title><body style="margin:0">${body}</body></html>`;
/**
 * Fills the whole viewport, so a click or a colour probe at fixed coordinates is sure to hit it.
 * Its green is the one value that the agent changes later.
 */
const BUTTON = '<button id="pay" style="all:unset;display:block;width:100%;height:100vh;background:#0f0">Pay</button>';
/**
 * The picture on the last screen has no alternative text on purpose, which gives the lint step
 * something to report. The Studio's tiles are named after the files, as in "Pay", while the
 * browser shows the title of the page, "Pay by card".
 */
const SCREENS = {
  'index.html': pageOf('Invoices', '<h1>All invoices</h1>'),
  'pay.html': pageOf('Pay by card', BUTTON),
  'paid.html': pageOf('Receipt', '<h1>Paid</h1><img src="logo.png">'),
};

test(
  'screens that an agent designs appear, a comment on an element reaches it, steps are restored, and an export opens',
  { timeout: 300_000 },
  async () => {
    await using work = await AgentAtWork.start('Claude Code');
    const { app, page, folder } = work;
    const file = (name: string): string => join(folder, FOLDER, name);
    // Only describes a call for the scripted model to make; nothing happens until the model's turn
    // reaches it. The folder is filled in for each operation.
    const design = (operation: string, input: object) =>
      work.call('tdl_util_use', { utility_id: 'tdl:design', operation, input: { directory: FOLDER, ...input } });
    const write = (name: string, content: string) => ({ tool: 'Write', input: { file_path: file(name), content } });

    await work.ask(
      '@tdl-design Screens to pay an invoice',
      ...Object.entries(SCREENS).map(([name, content]) => write(name, content)),
      design('preview', { entry: 'pay.html' }),
      design('lint', { entry: 'paid.html' }),
      design('checkpoint', { entry: 'pay.html', label: 'First draft' }),
      { text: 'Three screens are ready.' },
    );
    await work.answered('Three screens are ready.');
    // The lint result goes back to the model, so the name of the broken rule must turn up in what
    // it was told.
    expect(work.heard.includes('image-alt')).toBe(true);
    await page.getByRole('button', { name: 'Show in the Studio' }).click();
    const tiles = page.getByRole('group', { name: 'Screens' });
    for (const name of ['Index', 'Pay', 'Paid']) await tiles.getByTitle(name, { exact: true }).waitFor();
    await expect.poll(() => tiles.locator('img').count()).toBe(3);
    const order = () =>
      tiles.locator('[data-tile]').evaluateAll((all) => all.map((each) => each.getAttribute('title') ?? ''));
    const [first = '', second = '', last = ''] = await order();
    const tile = (name: string) => tiles.getByTitle(name, { exact: true });
    // Dropping near the left edge of the first tile puts the dragged one before it. The test
    // starts from the order it finds, so it does not depend on how the tiles are sorted at first.
    await tile(last).dragTo(tile(first), { targetPosition: { x: 5, y: 20 } });
    await expect.poll(order).toEqual([last, first, second]);
    await app.screenshot('studio-dock');

    // On the page itself, a person points at the button.
    await tiles.getByTitle('Pay', { exact: true }).click();
    const browsing = new Browsing(page);
    await browsing.shows('Pay by card');
    await page.getByRole('button', { name: 'Comment on an element' }).click();
    const picking = page.getByRole('button', { name: 'Stop picking elements' });
    await picking.waitFor();
    await browsing.click(100, 100);
    await page.getByRole('dialog', { name: /Comment on button/ }).waitFor();
    await page.keyboard.type('Make it blue');
    // It closes only a card without new words.
    await page.keyboard.press('Escape');
    // The card is still open after Escape because it holds new words, and Enter now submits them.
    await page.keyboard.press('Enter');
    await picking.click();
    await app.screenshot('studio-comment');
    const blue = SCREENS['pay.html'].replace('#0f0', '#00f');
    // The steps are queued without sending a message, since this time the person writes it in the
    // window, where the comment is waiting to go along. They must be queued before that message is
    // sent.
    work.model.script(write('pay.html', blue), design('checkpoint', { entry: 'pay.html', label: 'A blue button' }), {
      text: 'It is blue now.',
    });
    await say(page, 'Please change this');
    await work.answered('It is blue now.');
    await page.getByText(/^On the page, button .*: Make it blue$/).waitFor();
    // A failure would print all that the agent was told.
    for (const told of ['Element: button#pay', `File: ${FOLDER}/pay.html`, 'Comment: Make it blue'])
      expect([told, work.heard.includes(told)]).toEqual([told, true]);
    // The page that is shown follows the file.
    await expect.poll(() => browsing.colourAt(50, 150)).toBe('#00f');

    // Undo puts back the content of the earlier checkpoint on disk, and the page on show follows,
    // so both are checked. Redo then returns to the blue version.
    await page.getByRole('button', { name: 'Undo this screen’s last step' }).click();
    await expect.poll(() => readFileSync(file('pay.html'), 'utf8')).toBe(SCREENS['pay.html']);
    await expect.poll(() => browsing.colourAt(50, 150)).toBe('#0f0');
    await page.getByRole('button', { name: 'Redo' }).click();
    await expect.poll(() => readFileSync(file('pay.html'), 'utf8')).toBe(blue);
    // What another program writes is a step of its own.
    writeFileSync(file('pay.html'), SCREENS['index.html']);
    // Had the foreign write not been recorded, undo would go from blue to green. Ending at blue
    // shows that just that write was taken back.
    await page.keyboard.press('Control+z');
    await expect.poll(() => readFileSync(file('pay.html'), 'utf8')).toBe(blue);

    await page.getByRole('button', { name: 'More tabs' }).click();
    await page.getByRole('menuitem', { name: 'Studio' }).click();
    await page.getByRole('button', { name: 'Wide view' }).click();
    await page.getByRole('button', { name: 'Export', exact: true }).first().click();
    await page.getByRole('menuitem', { name: 'ZIP with all files' }).click();
    await page.getByText(/^Exported to /).waitFor();
    await expect.poll(() => tiles.locator('img').count()).toBe(3);
    await app.screenshot('studio-page');
    // The names are relative to the project folder, so the archive is found wherever in it the
    // export put it. The page inside must be the blue one, the state after the last undo.
    const archive = readdirSync(folder, { recursive: true, encoding: 'utf8' }).find((name) => name.endsWith('.zip'));
    expect(execFileSync('unzip', ['-p', join(folder, archive ?? ''), 'pay.html'], { encoding: 'utf8' })).toBe(blue);

    // A new name keeps the history.
    await page.getByRole('button', { name: 'More', exact: true }).last().click();
    await page.getByRole('menuitem', { name: 'Rename…' }).click();
    await page.keyboard.type('payments');
    await page.keyboard.press('Enter');
    await expect.poll(() => existsSync(join(folder, '.tdl/designs/payments/pay.html'))).toBe(true);
    // The label of the second checkpoint was given under the old folder name, so seeing it here
    // means that the steps moved with the design.
    await page.getByText('A blue button').waitFor();
  },
);
