import type { Page } from 'playwright-core';
import type { AgentAtWork } from '../../test/support/agents-at-work.ts';

/** Presses Enter, and answers when that was and when the page showed these words, by the clock that all processes share. */
export async function sendAndSee(page: Page, words: string): Promise<{ sentAt: number; shownAt: number }> {
  const watch = await page.evaluateHandle((expected) => {
    const shown = async () => {
      const sentAt = await new Promise<number>((resolve) =>
        addEventListener('keydown', ({ timeStamp }) => resolve(performance.timeOrigin + timeStamp), {
          once: true,
          capture: true,
        }),
      );
      while (!document.querySelector('main')?.textContent.includes(expected)) await new Promise(requestAnimationFrame);
      return { sentAt, shownAt: performance.timeOrigin + performance.now() };
    };
    return { shown: shown() };
  }, words);
  await page.keyboard.press('Enter');
  return watch.evaluate(({ shown }) => shown);
}

/** Sends a message, and answers the time from Enter until the window shows the first word of its answer. */
export async function timeFirstWord(work: AgentAtWork, round: number): Promise<number> {
  const { page, model } = work;
  const answer = `Answer ${round} is here.`;
  model.script({ text: answer });
  await page.getByRole('textbox', { name: 'Message' }).fill(`Message ${round}`);
  const { sentAt, shownAt } = await sendAndSee(page, `Answer ${round}`);
  await work.answered(answer);
  return shownAt - sentAt;
}
