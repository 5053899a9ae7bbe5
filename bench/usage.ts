// How long the Usage page takes to show 30 days and a year of a ledger with 200,000 rows.
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import type { UsageEvent } from '../src/lib/types/usage.ts';
import { insertEventStatement } from '../src/main/database/repositories/usage-ledger-statements.ts';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { printFigures } from './figures.ts';

const ROWS = 200_000;
/**
 * The rows are spread evenly over this span, about 157 seconds apart, for a chart that shows a
 * year as 365 bars.
 */
const YEAR_MS = 364 * 86_400_000;
const ROUNDS = 7;
/**
 * Repeated entries give weight: three of seven events are `main`, two are `subagent`.
 */
const FEATURES = ['main', 'main', 'main', 'subagent', 'subagent', 'title', 'web'] as const;

/**
 * Everything follows from the index, so the ledger differs between runs only in its times. A
 * thread gets 200 events in a row, which makes 1,000 threads, and one event in fifty has failed.
 */
function eventOf(index: number, now: number): UsageEvent {
  // Of five events, three have a known cost, one an estimated one and the last none. Cost and
  // provenance are null together for that one, while the others cost between 0.02 and 0.07
  // dollars.
  const costStatus = (['known', 'estimated', 'known', 'known', 'unavailable'] as const)[index % 5] ?? 'known';
  const isPriced = costStatus !== 'unavailable';
  const feature = FEATURES[index % FEATURES.length] ?? 'main';
  const createdAt = Math.floor(now - YEAR_MS + (index / ROWS) * YEAR_MS);
  return {
    id: `event-${index}`,
    threadId: `thread-${Math.floor(index / 200)}`,
    projectId: `project-${index % 13}`,
    parentTurnId: `turn-${index}`,
    featureCallId: 'call',
    attempt: 1,
    feature,
    harnessId: index % 3 ? 'claude-code' : 'codex',
    providerId: index % 3 ? 'anthropic' : 'openai',
    modelId: `model-${index % 6}`,
    thinkingLevel: 'medium',
    utilityId: feature === 'web' ? 'tdl:web' : null,
    rawProviderUsage: {
      input_tokens: 900,
      cache_read_input_tokens: 40_000,
      output_tokens: 700,
      service_tier: 'standard',
    },
    tokens: { uncachedInput: 900, cachedInput: 40_000, cacheWrite: 300, output: 700, reasoning: null },
    rawTotal: null,
    totalSemantics: 'unavailable',
    costStatus,
    costUsd: isPriced ? 0.02 + Math.sin(index / 900) ** 2 / 20 : null,
    pricingProvenance: isPriced ? { source: 'provider', currency: 'USD', capturedAt: createdAt } : null,
    toolFeeUsd: null,
    success: index % 50 > 0,
    retryCause: null,
    durationMs: 30_000,
    createdAt,
  };
}

function storeEvents(home: TestHome): void {
  using database = new DatabaseSync(join(home.configRoot, 'reroruv.db'));
  const now = Date.now();
  // The first event provides the SQL for all; the loop takes only the parameters from each further
  // statement, so the text must not depend on the event.
  const insert = database.prepare(insertEventStatement(eventOf(0, now), 'fail').sql);
  // All rows go in with one commit. A commit for each of the 200,000 would take far longer.
  database.exec('BEGIN');
  for (let index = 0; index < ROWS; index++)
    insert.run(...(insertEventStatement(eventOf(index, now), 'fail').params ?? []));
  database.exec('COMMIT');
}

/** From the click to the painted chart with so many days. */
function show(page: Page, label: string, days: number): Promise<number> {
  return page.evaluate(
    async ([name, bars]) => {
      const began = performance.now();
      [...document.querySelectorAll<HTMLElement>('[role=radio]')].find((each) => each.textContent === name)?.click();
      // The number of bars is the only sign that the new span is there, and a missing chart counts
      // as not yet. The wait has no deadline of its own.
      while (document.querySelector('.days-chart .bars')?.children.length !== bars)
        await new Promise((resolve) => requestAnimationFrame(resolve));
      // The timer set within a frame runs after that frame's own work, so the time includes
      // drawing the chart.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      return performance.now() - began;
    },
    [label, days] as const,
  );
}

using home = new TestHome();
/**
 * This start creates the database. It has to stop before the rows are written, and a second start
 * then finds them.
 */
const first = await RunningApp.start(home);
await first.page.getByRole('button', { name: /^Open a folder/ }).waitFor();
await first.stop();
storeEvents(home);
const app = await RunningApp.start(home);
await app.page.getByRole('button', { name: /^Open a folder/ }).waitFor();
await app.page.keyboard.press('Control+,');
await app.page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Usage' }).click();
await app.page.locator('.days-chart').waitFor();
const month: number[] = [];
const year: number[] = [];
for (let round = 0; round < ROUNDS; round++) {
  // The two spans take turns because `show` would return almost at once if the wanted number of
  // bars stood there already. So each month starts from 365 bars, and each year after the first
  // from 30.
  year.push(await show(app.page, 'A year', 365));
  month.push(await show(app.page, '30 days', 30));
}
await app.stop();
// The limits are part of the printed names; nothing here compares the figures with them.
printFigures('30 days (within 300)', month);
printFigures('a year (within 1,500)', year);
