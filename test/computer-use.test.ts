/*
 * Lets a scripted agent operate a dialog of another program on a virtual desktop, while the app
 * shows the user a picture of that work. The agent first fails because the driver is missing, then
 * the settings page finds it and switches it on, and two further turns fill in the dialog and
 * confirm it. Later calls take their window ids and element tokens from what the model has heard
 * so far, so each turn looks at the window before it acts. The two helpers at the end measure the
 * picture and pick the elements out of that text.
 */
import type { Locator } from 'playwright-core';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { isRecord, type UnknownRecord } from '../src/lib/validation.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { AccessibleDesktop } from './support/computer-use-driver.ts';
import { look, see } from './support/window-steps.ts';

const CUA = { utility_id: 'tdl:cua-driver' };

test.skipIf(!AccessibleDesktop.isAvailable())(
  'an agent fills in a dialog of another program while the user watches (needs Xvfb, openbox, xdotool, zenity and at-spi2-core)',
  { timeout: 240_000 },
  async () => {
    // Declared first and therefore disposed last, so the display outlives the app that draws on
    // it.
    using desktop = await AccessibleDesktop.start();
    await using work = await AgentAtWork.start('Claude Code', { DISPLAY: desktop.display });
    const { page, home } = work;
    // Left pending: the answer comes only when the dialog is confirmed, and it is awaited near the
    // end of the test.
    const told = desktop.ask('Order', 'Name', 'Place');

    await work.ask('Fill in the order.', work.call('tdl_util_init', CUA), { text: 'I cannot see it.' });
    await work.answered('I cannot see it.');
    expect(work.heard).toContain('Utility is unavailable');

    await page.keyboard.press('Control+,');
    await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Utilities' }).click();
    await page.getByRole('tab', { name: 'Computer use' }).click();
    await see(page, 'Cua Driver was not found');
    await look(work.app, 'computer-use-missing');
    // The driver arrives while the app is running, which is why the page has to look again before
    // it reports it ready.
    await desktop.installDriver(home.folder);
    await page.getByRole('button', { name: 'Look again' }).click();
    await see(page, 'The driver is ready.');
    await page.getByRole('checkbox', { name: 'Switched on' }).click();
    await page.getByRole('checkbox', { name: 'Switched on', checked: true }).waitFor();
    await look(work.app, 'computer-use');
    await page.getByRole('button', { name: 'Settings', exact: true }).first().click();

    // The input is a function because window ids and tokens are known only from the answers to
    // earlier calls, so they can't be written down when the turn is scripted.
    const use = (operation: string, input: () => UnknownRecord) =>
      work.call('tdl_util_use', () => ({ ...CUA, operation, input: input() }));
    /** As a model reads them from the latest answers. */
    const window = () => {
      // Without a match both ids become NaN instead of throwing here.
      const [, windowId, pid] = /window_id=(\d+) pid=(\d+) "Order"/.exec(work.heard) ?? [];
      return { pid: Number(pid), window_id: Number(windowId) };
    };
    // The text may list the same label from several looks, and the last one wins because an older
    // token may no longer be valid.
    const tokenOf = (label: string) =>
      elementsIn(work.heard).findLast((element) => element['label'] === label)?.['element_token'];
    await work.ask(
      'And now?',
      work.call('tdl_util_init', CUA),
      use('list_windows', () => ({})),
      use('get_window_state', window),
      // This takes a look of its own, after which the driver knows the model's names of the elements no more.
      use('zoom', () => ({ ...window(), x1: 0, y1: 0, x2: 100, y2: 100 })),
      use('set_value', () => ({ ...window(), element_token: tokenOf('Place'), value: 'Heron Lake' })),
      { text: 'The place is in.' },
    );
    await work.answered('The place is in.');
    expect(work.heard).toContain("read back 'Heron Lake'");
    const picture = page.getByRole('region', { name: 'An agent works in Zenity' });
    await picture.locator('.pointer').waitFor();
    // The app's own window covers the dialog until now.
    await expect.poll(() => coloursIn(picture.locator('img'))).toBeGreaterThan(10);
    await picture.getByRole('button', { name: 'Bring Zenity to the front' }).click();
    await expect.poll(() => desktop.frontWindow).toBe('Order');
    await look(work.app, 'computer-use-picture');

    await work.ask(
      'Send it.',
      use('get_window_state', window),
      // Of a look that this turn was never shown.
      use('click', () => ({ ...window(), element_token: 's00000099:0' })),
      use('click', () => ({ ...window(), element_token: tokenOf('OK') })),
      { text: 'The order is out.' },
    );
    await work.answered('The order is out.');
    // The made-up token must be refused, while the dialog's own answer in the next check shows
    // that the click with the real token went through.
    expect(work.heard).toContain('is not one the gateway handed out for this window');
    expect(await told).toContain('Heron Lake');
    await picture.waitFor({ state: 'detached' });
  },
);

/**
 * Returns the largest standard deviation among the colour channels. A picture of one flat colour
 * gives 0, so a higher number means that something is drawn on it. The source is a data URL, and
 * what follows its comma is the base64 content.
 */
async function coloursIn(image: Locator): Promise<number> {
  const [, data = ''] = (await image.getAttribute('src'))?.split(',') ?? [];
  const { channels } = await sharp(Buffer.from(data, 'base64')).stats();
  return Math.max(...channels.map(({ stdev }) => stdev));
}

/**
 * Finds JSON objects inside running text by their element_token key. The pattern allows for braces
 * nested one level deep on either side of that key.
 */
function elementsIn(text: string): UnknownRecord[] {
  return [...text.matchAll(/\{[^{}]*(?:\{[^{}]*\}[^{}]*)*"element_token"[^{}]*(?:\{[^{}]*\}[^{}]*)*\}/g)].flatMap(
    ([json]) => {
      // Braces inside a string can yield a piece that isn't valid JSON. Such a piece is dropped,
      // so one bad match doesn't cost the others.
      try {
        const element: unknown = JSON.parse(json);
        return isRecord(element) ? [element] : [];
      } catch {
        return [];
      }
    },
  );
}
