import { describe, expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { TestDesktop } from './test-desktop.ts';

/** What a new user does first; the second start must look as the first one was left. */
async function takeFirstSteps(display?: string): Promise<void> {
  using home = new TestHome();
  const folder = home.makeFolder('ledger-api');
  {
    await using app = await RunningApp.start(home, { dialogAnswers: [[folder]], display });
    const { page } = app;
    await page.getByRole('heading', { name: 'Open a folder to start' }).waitFor();
    const agents = page.getByRole('region', { name: 'Agents on this machine' });
    await agents
      .getByRole('listitem')
      .filter({ hasText: /Claude Code.*\d+\.\d+\.\d+/ })
      .waitFor();
    await app.screenshot('first-start');

    await page.getByRole('button', { name: /^Open a folder/ }).click();
    const project = page.getByRole('region', { name: 'ledger-api' });
    await project.getByRole('button', { name: /New Thread$/ }).click();
    // A picker had the focus last, and does not get it back from the new name.
    await page.getByRole('combobox', { name: 'Agent' }).click();
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'More', exact: true }).click();
    await page.getByRole('menuitem', { name: /^Rename/ }).click();
    await page.getByRole('menu').waitFor({ state: 'detached' });
    await page.keyboard.type('Round invoice totals');
    await page.keyboard.press('Enter');
    const heading = page.getByRole('heading', { level: 1 });
    await expect.poll(() => heading.textContent()).toContain('Round invoice totals');
    await page.getByRole('button', { name: 'More', exact: true }).click();
    await page.getByRole('menuitem', { name: 'Pin', exact: true }).click();

    await page.keyboard.press('Control+Shift+A');
    await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Side question');
    await project.getByRole('heading', { name: 'ledger-api' }).hover();
    await project.getByRole('button', { name: 'New thread in ledger-api' }).click();
    await expect.poll(() => heading.textContent()).toContain('New Thread');
    await page.keyboard.type('Totals are off by a cent when');
    await app.screenshot('half-a-message');
    expect(await app.stop()).toBe(0);
  }
  {
    await using app = await RunningApp.start(home, { display });
    const { page } = app;
    await expect
      .poll(() => page.getByRole('textbox', { name: 'Message' }).inputValue())
      .toBe('Totals are off by a cent when');
    await expect.poll(() => page.getByRole('heading', { level: 1 }).textContent()).toContain('New Thread');
    const threads = page
      .getByRole('region', { name: 'ledger-api' })
      .getByRole('button', { name: /New Thread|Round invoice totals/ });
    expect(await threads.allTextContents()).toEqual([
      expect.stringContaining('Round invoice totals'),
      expect.stringContaining('New Thread'),
    ]);
    await app.screenshot('restarted');
    expect(await app.stop()).toBe(0);
  }
}

describe('a folder, two threads, a name, a pin and half a message are still there after a restart', () => {
  test('off screen', () => takeFirstSteps());

  test.skipIf(!TestDesktop.isAvailable())('in a real window (needs Xvfb, openbox and xdotool)', async () => {
    const desktop = await TestDesktop.start();
    try {
      await takeFirstSteps(desktop.display);
    } finally {
      desktop.stop();
    }
  });
});
