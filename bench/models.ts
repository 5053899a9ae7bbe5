// How soon after a start the model picker has every agent's models: from what the last run wrote down, before any agent is asked.
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { printFigures } from './figures.ts';

declare const api: PageApi;

const STARTS = 5;
const OPENINGS = 10;

/** How long the app takes to answer the page, and how many models the answer holds. */
function readSnapshot({ page }: RunningApp): Promise<{ took: number; models: Record<string, number> }> {
  return page.evaluate(async () => {
    const [project] = await api.invoke('project:list');
    const began = performance.now();
    const catalogs = await api.invoke('agent:listProviderSnapshot', project?.id ?? '');
    return {
      took: performance.now() - began,
      models: Object.fromEntries(catalogs.map(({ harnessId, models }) => [harnessId, models.length])),
    };
  });
}

/** From the press on the picker to the frame that shows its models. */
function openPicker({ page }: RunningApp): Promise<number> {
  return page.evaluate(async () => {
    const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    const picker = document.querySelector<HTMLElement>('[role=combobox][aria-label=Model]');
    const began = performance.now();
    picker?.focus();
    picker?.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true }));
    while (!document.querySelector('[role=option]')) await frame();
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - began;
  });
}

using home = new TestHome();
{
  const app = await RunningApp.start(home, { dialogAnswers: [[home.makeFolder('ledger-api')]] });
  await app.page.getByRole('button', { name: /^Open a folder/ }).click();
  await app.page.getByRole('combobox', { name: 'Model' }).waitFor();
  await app.stop();
}
const answers: number[] = [];
const openings: number[] = [];
let models: Record<string, number> = {};
for (let start = 0; start < STARTS; start += 1) {
  const app = await RunningApp.start(home);
  const snapshot = await readSnapshot(app);
  answers.push(snapshot.took);
  ({ models } = snapshot);
  await app.page.getByRole('combobox', { name: 'Model' }).waitFor();
  for (let opening = 0; opening < OPENINGS / STARTS; opening += 1) {
    openings.push(await openPicker(app));
    await app.page.keyboard.press('Escape');
    await app.page.getByRole('option').first().waitFor({ state: 'detached' });
  }
  await app.stop();
}
console.log('models:', models);
printFigures('first answer after a start, from the snapshot', answers, 'ms', 1);
printFigures('open the model picker', openings, 'ms', 1);
