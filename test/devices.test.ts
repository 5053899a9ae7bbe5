import type { Locator } from 'playwright-core';
import sharp, { type Sharp } from 'sharp';
import { expect, test } from 'vitest';
import { X11Screens } from '../src/shell/chromium/x11-screens.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { StandInPhone } from './support/stand-in-phone.ts';
import { look, PATIENCE, press, see } from './support/window-steps.ts';
import { TestDesktop } from './test-desktop.ts';

/** Where the user drags on the screen. */
const REGION = { left: 100, top: 50, width: 320, height: 200 };

test.skipIf(!TestDesktop.isAvailable())(
  'the user shows an agent a part of the screen, and steps in on the phone that it works on (needs Xvfb, openbox and xdotool)',
  { timeout: 180_000 },
  async () => {
    const desktop = await TestDesktop.start();
    // Wraps the desktop so that it stops when the test ends, even after a failure. Resources are
    // released in reverse order of declaration, so the app and the phone go before the display
    // that the app draws on.
    using _desktop = { [Symbol.dispose]: () => desktop.stop() };
    using phone = await StandInPhone.start({ serials: ['PHONE1', 'PHONE2'] });
    await using work = await AgentAtWork.start('Claude Code', { DISPLAY: desktop.display, ...phone.environment });
    const { page, home } = work;
    StandInPhone.installServer(home.configRoot);

    // Another program has the focus.
    desktop.xdotool('mousemove', '700', '880', 'click', '1');
    // A chord pressed before its registration would be lost, so the app's own output is awaited
    // first.
    await expect.poll(() => work.app.output, PATIENCE).toContain('The region screenshot chord is registered');
    const windows = (): number => desktop.visible('Reroruv').length;
    // Expects the chord to open one more window and the given steps to close it again. Waiting for
    // the old count matters: the next chord or capture must not meet a selection window that is
    // still there.
    const choose = async (...steps: string[]): Promise<void> => {
      const before = windows();
      desktop.xdotool('key', 'ctrl+alt+shift+s');
      await expect.poll(windows, PATIENCE).toBe(before + 1);
      desktop.xdotool(...steps);
      await expect.poll(windows, PATIENCE).toBe(before);
    };
    await choose('key', 'Escape');
    // Taken after the cancelled selection and before the real one, as the picture that the
    // attachment has to match.
    const screen = await settled(desktop.display);
    const { left, top, width, height } = REGION;
    const corners = [left, top, left + width, top + height].map(String) as [string, string, string, string];
    const [x, y, toX, toY] = corners;
    // The drag goes from 100, 50 by way of 300, 90 to 420, 250, which is the region of 320 x 200.
    await choose('mousemove', x, y, 'mousedown', '1', 'mousemove', '300', '90', 'mousemove', toX, toY, 'mouseup', '1');
    const attached = page.getByTitle(/screenshot-.*png$/);
    await attached.waitFor(PATIENCE);
    // The title of the attachment is the path of its file. Alpha is dropped here as in the
    // reference, since raw bytes can match only with equal channels.
    const kept = sharp((await attached.getAttribute('title')) ?? '').removeAlpha();
    expect(await bytesOf(kept)).toBe(screen);

    const simulation = (device?: string) =>
      work.call('tdl_util_use', {
        utility_id: 'tdl:gateway',
        operation: 'call',
        input: { tool: 'ext_simulation', arguments: { platform: 'android', device } },
      });
    await work.ask('Try it on the phone.', simulation(), { text: 'There are two.' });
    await work.answered('There are two.');
    expect(/"device": ?"PHONE2"/.test(work.heard)).toBe(true);
    // The agent names the device in small letters and still gets PHONE2.
    await work.ask('The second.', simulation('phone2'), { text: 'You can see it.' });
    await work.answered('You can see it.');
    await page.getByRole('tab', { name: 'Display' }).click();
    const picture = page.getByRole('application', { name: /PHONE2/ });
    await expect.poll(() => phone.picturesSent, PATIENCE).toBeGreaterThan(30);
    await see(page, 'Shown by this thread’s agent.');
    // A picture in one flat colour has an entropy of zero, so this rules out an empty display.
    await expect.poll(async () => (await sharp(await picture.screenshot()).stats()).entropy).toBeGreaterThan(2);
    await tapAt(picture, 0.25, 0.75);
    // One tap makes two touches, down and up, which is why the count goes to 2 here and to 4 after
    // the turn.
    await expect.poll(() => phone.touches.length).toBe(2);
    expect(phone.touches[0]).toMatchObject({ action: 'down', width: 270, height: 600 });
    await look(work.app, 'device');
    phone.turn();
    await expect.poll(async () => isWide(picture)).toBe(true);
    await tapAt(picture, 0.25, 0.75);
    await expect.poll(() => phone.touches.length).toBe(4);
    // Compares shares of the phone's size at the time of the touch, so upright and turned touches
    // pass the same check. One decimal place allows a difference of just under 0.05.
    for (const { x: across, y: down, ...size } of phone.touches) {
      expect(across / size.width).toBeCloseTo(0.25, 1);
      expect(down / size.height).toBeCloseTo(0.75, 1);
    }

    // Without its server, stills take over, and input goes through commands.
    phone.canStream = false;
    phone.breakStream();
    await expect.poll(() => phone.runs.get('exec-out') ?? 0, PATIENCE).toBeGreaterThan(2);
    await tapAt(picture, 0.5, 0.5);
    // The phone is still turned, 600 wide and 270 high, so its middle is 300, 135.
    await expect.poll(() => phone.commands).toContain('input tap 300 135');

    await press(page, 'Show something else');
    await page.getByRole('region', { name: 'Screens' }).getByRole('button', { name: 'Screen 1' }).click();
    await expect.poll(() => page.getByRole('img', { name: 'Screen 1' }).isVisible(), PATIENCE).toBe(true);
    await look(work.app, 'screen');
    await expect.poll(() => phone.leftovers, PATIENCE).toEqual([]);
  },
);

const bytesOf = async (picture: Sharp): Promise<string> => (await picture.raw().toBuffer()).toHex();

/** What lay below a window that has gone is painted anew, which takes a busy machine a while. */
async function settled(display: string): Promise<string> {
  let last = '';
  await expect
    .poll(async () => {
      const before = last;
      // Two captures in a row must be equal. The first is compared with an empty string and cannot
      // match, so at least two are taken.
      last = await bytesOf((await pictureOf(display)).extract(REGION));
      return last === before;
    }, PATIENCE)
    .toBe(true);
  return last;
}

/** As it is now, in the way that other programs see it. */
async function pictureOf(display: string): Promise<Sharp> {
  const screens = new X11Screens(display, '');
  const [source] = await screens.list('screen');
  // Without a screen or a capture the size is zero, which sharp refuses, so the test fails instead
  // of comparing empty pictures.
  const { width, height, pixels } = (source && (await screens.capture(source.id))) ?? {
    width: 0,
    height: 0,
    pixels: Buffer.of(),
  };
  // Swaps the first and third byte of every pixel, turning 10, 20, 30, 255 into 30, 20, 10, 255.
  // The subarray shares its memory with the buffer, so reversing it changes the pixels in place.
  for (let at = 0; at < pixels.length; at += 4) pixels.subarray(at, at + 3).reverse();
  return sharp(pixels, { raw: { width, height, channels: 4 } }).removeAlpha();
}

const isWide = async (picture: Locator): Promise<boolean> => {
  const box = await picture.boundingBox();
  return box !== null && box.width > box.height;
};

/**
 * Takes shares of the picture's size, from 0 to 1, so the same call works upright and turned. A
 * picture that is not visible has no box and gets no tap; the callers notice because the expected
 * touch or command never arrives.
 */
async function tapAt(picture: Locator, x: number, y: number): Promise<void> {
  const box = await picture.boundingBox();
  if (box) await picture.click({ position: { x: box.width * x, y: box.height * y } });
}
