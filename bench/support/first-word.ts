import type { AgentAtWork } from '../../test/support/agents-at-work.ts';

/** Sends a message, and answers the time from Enter until the window shows the first word of its answer. */
export async function timeFirstWord(work: AgentAtWork, round: number): Promise<number> {
  const { page, model } = work;
  const answer = `Answer ${round} is here.`;
  model.script({ text: answer });
  await page.getByRole('textbox', { name: 'Message' }).fill(`Message ${round}`);
  const watch = await page.evaluateHandle((words) => {
    const shown = async (): Promise<number> => {
      const pressed = await new Promise<number>((resolve) =>
        addEventListener('keydown', ({ timeStamp }) => resolve(timeStamp), { once: true, capture: true }),
      );
      while (!document.querySelector('main')?.textContent.includes(words)) await new Promise(requestAnimationFrame);
      return performance.now() - pressed;
    };
    return { shown: shown() };
  }, `Answer ${round}`);
  await page.keyboard.press('Enter');
  await work.answered(answer);
  return watch.evaluate(({ shown }) => shown);
}
