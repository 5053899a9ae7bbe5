// What a person waits for in the window: a long conversation that opens, a key, a word of a fast answer, and a folder with 200,000 files.
import type { Page } from 'playwright-core';
import { PageHost } from '../test/pages/open-pages.ts';
import { printFigures } from './figures.ts';
import { printFrames, printTyping } from './support/window.ts';

const MESSAGES = 10_000;
const OPENINGS = 10;
const VISITS = 100;
const TOKENS_PER_SECOND = 200;

const threads = (page: Page) => page.getByRole('navigation', { name: 'Threads' });

/** Every other message is an answer with tools, code and a table, as long conversations have them. */
function fillThread(page: Page, count: number): Promise<void> {
  return page.evaluate(
    ([messages]) => {
      standIn.isMeasured = true;
      // Takes the second assistant message of this thread as the pattern. Without one, the answers
      // below get no parts.
      const [, sample] = standIn.world.messages.retries?.filter((message) => message.role === 'assistant') ?? [];
      standIn.world.messages.fastify = Array.from({ length: messages }, (_, index) => {
        const id = `long-${index}`;
        if (index % 2 === 0)
          return {
            id,
            role: 'user' as const,
            origin: 'user' as const,
            createdAt: index + 1,
            parts: [{ type: 'text' as const, id: `${id}-text`, messageID: id, text: `Question ${index}` }],
          };
        // Copies the parts of the pattern under ids of their own, such as long-3- and then the
        // part's id, so that no two messages share one.
        return {
          id,
          role: 'assistant' as const,
          createdAt: index + 1,
          parts: (sample?.parts ?? []).map((part) => ({ ...part, id: `${id}-${part.id}`, messageID: id })),
        };
      });
    },
    [count] as const,
  );
}

/** From the click to the painted frame that shows the newest answer. */
function openThread(page: Page, title: string, shown: string): Promise<number> {
  // The words must belong to the wanted thread alone. If the thread open before already shows
  // them, the wait ends at once and measures nothing.
  return page.evaluate(
    async ([name, words]) => {
      const item = [...document.querySelectorAll<HTMLElement>('.threads .item')].find((each) =>
        each.textContent?.includes(name),
      );
      const began = performance.now();
      item?.click();
      while (!document.querySelector('main')?.textContent?.includes(words))
        await new Promise((resolve) => requestAnimationFrame(resolve));
      // A frame callback runs before its frame is painted. The timeout set within it runs as a
      // later task, so the painting counts too.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      return performance.now() - began;
    },
    [title, shown] as const,
  );
}

/** What the page still holds after it has opened and left many threads, in MB. */
async function memoryAfter(page: Page, visits: number): Promise<number> {
  await page.evaluate(async (count) => {
    const items = [...document.querySelectorAll<HTMLElement>('.threads .item:not(.more)')];
    for (let visit = 0; visit < count; visit += 1) {
      // Goes round the list: with 8 items, visit 10 clicks the one at index 2.
      items[visit % items.length]?.click();
      for (let frame = 0; frame < 5; frame += 1) await new Promise((resolve) => requestAnimationFrame(resolve));
    }
  }, visits);
  // Both measurements end on this same thread, so their difference does not hold the size of
  // whichever thread came last.
  await openThread(page, 'Dark theme for the PDF', 'Say below');
  const session = await page.context().newCDPSession(page);
  // Without a collection first, the used size would also count objects that nothing refers to any
  // more.
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  return usedSize / 1_048_576;
}

/** Prose, a list, a table and a long piece of code, cut where a model would cut them. */
function longAnswer(): string[] {
  const times = (count: number, line: (index: number) => string): string =>
    Array.from({ length: count }, (_, index) => line(index)).join('');
  const prose = times(
    12,
    (at) => `${times(40, (index) => (index % 13 === 12 ? `\`name${index}\` ` : `word${at}${index} `))}end.\n\n`,
  );
  const list = times(30, (at) => `- **Point ${at}** says a few words of its own\n`);
  const table = `| File | Lines | Note |\n|---|--:|---|\n${times(30, (at) => `| file${at} | ${at * 7} | a few words |\n`)}`;
  const code = times(
    100,
    (at) =>
      `export function step${at}(value: string): number {\n  return value.length + ${at}; // counts 'letters'\n}\n`,
  );
  // Each piece is a word with the white space behind it, so the pieces joined again give the whole
  // text, line breaks included.
  return `${prose}${list}\n${table}\n\`\`\`ts\n${code}\`\`\`\n\n${prose}`.match(/\S+\s*/g) ?? [];
}

/** Words come as fast as the fastest models write. The end should stay in view, or for a reader who went back, the line that is read. */
function stream(page: Page, readsBack: boolean): Promise<{ frames: number[]; jumps: number }> {
  return page.evaluate(
    async ([words, perSecond, isBack]) => {
      const frame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
      const [sessionId, messageId, partId] = ['session-retries', 'streamed', `stream-${isBack}`];
      const scroller = document.querySelector('main .scroll');
      if (!scroller) throw new Error('No conversation is open.');
      if (isBack) {
        // An event made by a script scrolls nothing by itself. It only tells the page of a wheel,
        // and the next line does the moving.
        scroller.dispatchEvent(new WheelEvent('wheel', { bubbles: true }));
        scroller.scrollTop -= 300;
      }
      const line = [...scroller.querySelectorAll('p')].at(-4);
      // Reading back, this is the top of the watched paragraph; otherwise it is the distance from
      // the end, 0 when the end is in view.
      const place = () =>
        isBack
          ? (line?.getBoundingClientRect().top ?? Number.NaN)
          : scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight;
      // The part begins empty, and the deltas below name it by the same id. Each of the two runs
      // has its own.
      standIn.emit('agent:event', {
        type: 'message.part.updated',
        sessionId,
        part: { type: 'text', id: partId, messageID: messageId, text: '' },
      });
      const frames: number[] = [];
      const began = await frame();
      const wanted = isBack ? place() : 0;
      let jumps = 0;
      for (let [written, last] = [0, began]; written < words.length;) {
        const now = await frame();
        frames.push(now - last);
        last = now;
        // Looks at what the words of earlier frames did, before new ones are sent. The test is
        // negated because a comparison with NaN is false: a missing paragraph counts as a jump.
        if (!(Math.abs(place() - wanted) <= 2)) jumps += 1;
        // Sends what is due by the clock, not a fixed number per frame: at 200 a second, 10 words
        // are out after 50 ms, and a slow frame is followed by more words at once.
        for (; written < Math.min(words.length, ((now - began) / 1_000) * perSecond); written += 1) {
          standIn.emit('agent:event', {
            type: 'message.part.delta',
            sessionId,
            messageId,
            partId,
            field: 'text',
            delta: words[written] ?? '',
          });
        }
      }
      return { frames, jumps };
    },
    [longAnswer(), TOKENS_PER_SECOND, readsBack] as const,
  );
}

/** From the click on a folder to its files, and the frames while somebody scrolls through them. */
function openHugeFolder(page: Page): Promise<{ opened: number; frames: number[] }> {
  return page.evaluate(async () => {
    const frame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    const folder = [...document.querySelectorAll<HTMLElement>('.file-item')].find(
      (each) => each.textContent === 'fixtures',
    );
    const began = performance.now();
    folder?.click();
    while (!document.querySelector('.tree')?.textContent?.includes('invoice-1.json')) await frame();
    const opened = performance.now() - began;
    const frames: number[] = [];
    const tree = document.querySelector('.tree');
    // The first frame is awaited before the loop, so the time since the folder opened stays out of
    // the figures.
    for (let [step, last] = [0, await frame()]; step < 100; step += 1) {
      tree?.scrollBy(0, 5_000);
      const now = await frame();
      frames.push(now - last);
      last = now;
    }
    return { opened, frames };
  });
}

await using host = await PageHost.start();
const page = await host.open({ scenario: 'busy' });
await page.evaluate(() => {
  standIn.isMeasured = true;
});
// Each thread has been seen once before it counts.
const before = await memoryAfter(page, VISITS / 4);
/**
 * 25 visits came before and 100 come now, so the difference is what these hundred leave behind.
 */
const after = await memoryAfter(page, VISITS);
console.log(
  `${`more memory after ${VISITS} threads`.padEnd(44)}        ${(after - before).toFixed(1)} MB of ${before.toFixed(1)} MB`,
);
// Comes after the memory figures, which these messages would swell.
await fillThread(page, MESSAGES);
const openings: number[] = [];
for (let opening = 0; opening < OPENINGS; opening += 1) {
  // Leaves the long thread again, and this time is dropped. Otherwise the next wait would find its
  // words already shown.
  await openThread(page, 'Dark theme for the PDF', 'Say below');
  // Questions have even indexes, so with 10,000 messages the last one is Question 9998. An odd
  // count would make this wait for words that no message has.
  openings.push(await openThread(page, 'Upgrade Fastify', `Question ${MESSAGES - 2}`));
}
printFigures(`open a thread of ${MESSAGES} messages`, openings);
await printTyping(page);
await threads(page).getByRole('button', { name: 'Stop sending accepted' }).click();
await page.getByText('and then', { exact: false }).first().waitFor();
// Reading back comes second because it scrolls 300 pixels up, and the other run needs the view at
// the end.
for (const readsBack of [false, true]) {
  const { frames, jumps } = await stream(page, readsBack);
  printFrames(`frames at ${TOKENS_PER_SECOND} words a second${readsBack ? ', reading back' : ''}`, frames);
  console.log(
    (readsBack ? '  the line being read moved' : '  the end was out of view').padEnd(44),
    String(jumps).padStart(13),
  );
}
// openHugeFolder looks for the folder just once, so it has to be listed before the call.
await page.getByRole('tab', { name: 'Files' }).click();
await page.getByRole('treeitem', { name: 'fixtures' }).waitFor();
const folder = await openHugeFolder(page);
printFigures('open a folder of 200,000 files', [folder.opened]);
printFigures('frames while scrolling through it', folder.frames, 'ms', 1);
