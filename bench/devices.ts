// What a person notices of a phone that is watched: how many of its pictures are painted, and how soon a press arrives there.
// And what it costs beside that: the main process, and a panel that nobody sees.
import { setTimeout as pause } from 'node:timers/promises';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome, waitFor } from '../test/running-app.ts';
import { StandInPhone } from '../test/support/stand-in-phone.ts';
import { printFigures } from './figures.ts';
import { MainProcess } from './support/main-process.ts';

declare const api: PageApi;

const SECONDS = 10;
const PRESSES = 30;
/** A hidden panel keeps its stream for five seconds. */
const GRACE_MS = 7_000;

using phone = await StandInPhone.start({ width: 1080, height: 2400, picturesPerSecond: 30 });
using home = new TestHome();
StandInPhone.installServer(home.configRoot);
const app = await RunningApp.start(home, {
  dialogAnswers: [[home.makeFolder('ledger-api')]],
  environment: phone.environment,
});
const { page } = app;
const main = await MainProcess.open(app);

await page.getByRole('button', { name: /^Open a folder/ }).click();
await page.getByRole('textbox', { name: 'Message', exact: true }).waitFor();
await page.evaluate(() => api.invoke('app:awaitFeatures'));
await page.keyboard.press('Control+k');
await page.keyboard.type('Watch a screen, a window or a device');
await page.keyboard.press('Enter');
await page.getByRole('button', { name: /PHONE1/ }).click();
const picture = page.getByRole('application', { name: /PHONE1/ });
// At 30 pictures a second, 60 of them are about two seconds of stream, so the figures below leave
// out the connecting. The answer undefined makes waitFor look again.
await waitFor(() => (phone.picturesSent > 60 ? true : undefined));

await page.evaluate(() => {
  // The real method is kept and called with the same canvas and arguments, so the page still
  // paints while it is counted. The patch sits on the prototype and therefore counts drawImage on
  // any 2D canvas of the page, and the count hangs on the page's global so that later evaluations
  // can read it.
  const draw = CanvasRenderingContext2D.prototype.drawImage;
  const counted = globalThis as unknown as { painted: number };
  counted.painted = 0;
  CanvasRenderingContext2D.prototype.drawImage = function (...args: unknown[]) {
    counted.painted += 1;
    Reflect.apply(draw, this, args);
  };
});
const painted = (): Promise<number> => page.evaluate(() => (globalThis as unknown as { painted: number }).painted);
/**
 * The order matters a little: here the sent count is read before the painted one, and at the end
 * the painted one before the sent. Pictures that fall into these trips to the page add to the
 * divisor alone, so they can lower the share slightly but not raise it.
 */
const [sentBefore, paintedBefore, busyBefore] = [phone.picturesSent, await painted(), main.cpuSeconds()];
await pause(SECONDS * 1_000);
/**
 * CPU seconds per second of waiting: 0.5 s of work within the 10 s gives 0.05, printed as 5.0 %.
 */
const busy = (main.cpuSeconds() - busyBefore) / SECONDS;
const share = ((await painted()) - paintedBefore) / (phone.picturesSent - sentBefore);
console.log(`${'pictures painted, of 1080 × 2400 at 30 a second'.padEnd(48)} ${(share * 100).toFixed(1)} %`);
console.log(`${'the main process meanwhile'.padEnd(48)} ${(busy * 100).toFixed(1)} % of a core`);

const delays: number[] = [];
for (let press = 0; press < PRESSES; press++) {
  // Taken before the press, this is the index at which the next touch will land, so touches of
  // earlier rounds are not mistaken for this one.
  const count = phone.touches.length;
  // Not awaited here: the promise resolves only on the press, which comes after it, and waiting
  // now would hang. The listener removes itself after one event, so that rounds do not pile up.
  const pressed = picture.evaluate(
    (element) =>
      new Promise<number>((resolve) => {
        // An event's timeStamp counts from the page's timeOrigin. Their sum is a time since the
        // epoch, which is what makes it comparable with the time noted at the phone, in another
        // process.
        const note = (event: Event): void => resolve(performance.timeOrigin + event.timeStamp);
        element.addEventListener('pointerdown', note, { capture: true, once: true });
      }),
  );
  await picture.click();
  const touch = await waitFor(() => phone.touches[count]);
  delays.push(touch.at - (await pressed));
}
printFigures("a press to the device's socket", delays, 'ms', 1);

await page.evaluate(() => {
  // An own property on the document hides the getter of its prototype. Setting it fires nothing by
  // itself, so the event has to be sent by hand.
  Object.defineProperty(document, 'visibilityState', { value: 'hidden', configurable: true });
  document.dispatchEvent(new Event('visibilitychange'));
});
await pause(GRACE_MS);
/**
 * Both ways of getting a picture are counted, the stream and single runs of exec-out. A stream
 * that went on would show about 150 in the five seconds, and a panel at rest shows 0.
 */
const [sent, runs] = [phone.picturesSent, phone.runs.get('exec-out') ?? 0];
await pause(5_000);
const taken = phone.picturesSent - sent + (phone.runs.get('exec-out') ?? 0) - runs;
console.log(`${'pictures of a hidden panel in 5 s, behind its grace'.padEnd(48)} ${taken}`);
// The app has to be gone before the leftovers are read, or what it still uses would be listed too.
await app.stop();
console.log(`${'left on the device behind the app'.padEnd(48)} ${phone.leftovers.join(', ') || 'nothing'}`);
