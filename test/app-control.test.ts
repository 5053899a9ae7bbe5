/*
 * Runs the app with a scripted agent at work in it and checks what the agent's tool calls did,
 * both in the window and in what the agent was told back. Each test queues one message of a person
 * with the steps the agent takes on it, waits for the closing text, and only then looks at
 * `work.heard` and the page. Nearly all calls go through one gateway tool, so a test names the
 * inner tool and its arguments. The tests cover steering with and without the tag, diagnosis at
 * Full Access, and artifacts with cited files.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { UnknownRecord } from '../src/lib/validation.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { choose } from './support/person.ts';

declare const api: PageApi;

const LONG = { timeout: 300_000 };
/**
 * Serves both as what the agent sends and as what the stored note must match, so a field added
 * here is checked at once.
 */
const NOTE = { title: 'Done', color: '#ffcc00', iconType: null, customSvg: null, imagePath: null };

/**
 * The input may be a function because some arguments, such as ids, are known only from earlier
 * answers. It is called inside the closure handed to `work.call`, not while the list of steps is
 * being written.
 */
const through = (work: AgentAtWork, tool: string, input: UnknownRecord | (() => UnknownRecord)) =>
  work.call('tdl_util_use', () => ({
    utility_id: 'tdl:gateway',
    operation: 'call',
    input: { tool, arguments: typeof input === 'function' ? input() : input },
  }));

test(
  'after the tag an agent opens a panel, calls a channel and sees the window, but gains no rights',
  LONG,
  async () => {
    await using work = await AgentAtWork.start('Claude Code');
    const { page } = work;
    const steer = (input: UnknownRecord | (() => UnknownRecord)) => through(work, 'tdl_app_call', input);
    // Takes the ids of project and thread from what the agent heard:
    // `"context":{"projectId":"p","threadId":"t"}` gives p and t, as `slice(1)` drops the whole
    // match. `[^}]*` keeps both ids within one context object.
    const own = () => /"context":\{"projectId":"([^"]+)"[^}]*"threadId":"([^"]+)"/.exec(work.heard)?.slice(1) ?? [];

    // The same panel call that works below is refused here, as this message lacks the tag.
    await work.ask('Open the files', steer({ action: 'panel.open', params: { panel: 'files' } }), {
      text: 'I may not.',
    });
    await work.answered('I may not.');
    expect(work.heard).toContain('not granted');

    // The steps that use `own()` are functions, so the ids come from what was heard before them.
    // Forbidden calls stand among permitted ones, which shows that a refusal does not end the
    // agent's turn.
    await work.ask(
      '@tdl-hey Open the files',
      through(work, 'tdl_app_catalog', { domain: 'thread' }),
      steer({ action: 'panel.open', params: { panel: 'files' } }),
      steer(() => ({ channel: 'thread:update', args: [...own(), { title: 'Named by the agent' }] })),
      steer({ channel: 'thread:get', args: ['../x', 'y'] }),
      steer(() => ({ channel: 'thread:updateSettings', args: [...own(), { permissionLevel: 'full_access' }] })),
      steer({ channel: 'agent:replyPermission' }),
      steer({ channel: 'note:listSticky' }),
      steer({ channel: 'note:createSticky', args: [NOTE, 'All tests pass'] }),
      steer({ capture: true }),
      { text: 'Steered.' },
    );
    await work.answered('Steered.');
    await page.getByRole('tab', { name: 'Files', selected: true }).waitFor();
    await page.getByRole('navigation', { name: 'Threads' }).getByText('Named by the agent').waitFor();
    // One refusal for each forbidden step: the id `../x`, the raised permission level, the reply
    // to a permission request, and the listing of notes.
    for (const words of [
      'Project ID is not a valid id',
      'cannot raise a permission level',
      '"agent:replyPermission" is not available to an agent by design',
      '"note:listSticky" is not available to an agent by design',
    ])
      expect(work.heard).toContain(words);
    // The page may list the notes although the agent may not, so the test finds the agent's note
    // this way and reads its body by id.
    const [note] = await page.evaluate(() => api.invoke('note:listSticky'));
    expect(await page.evaluate((id = '') => api.invoke('note:getSticky', id), note?.id)).toMatchObject({
      ...NOTE,
      body: 'All tests pass',
    });
    expect(work.heard).toMatch(/"type":"image","source":\{[^}]*"image\/(png|jpeg)"/);
  },
);

// The first query recurses without an end condition, so only the app's own limit can end it. The
// calls queued after it show that the app still answers.
test('at Full Access an agent steers the app and looks into it; an endless query harms nothing', LONG, async () => {
  await using work = await AgentAtWork.start('Codex CLI');
  const { page } = work;
  const diagnose = (input: UnknownRecord) => through(work, 'tdl_util_diagnose', input);
  await choose(page, 'Permission', /^Full Access/);
  await work.ask(
    'Why is the quince slow?',
    diagnose({
      action: 'query_sql',
      sql: 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n',
    }),
    diagnose({ action: 'query_sql', sql: 'DELETE FROM threads' }),
    diagnose({ action: 'query_sql', sql: 'SELECT upper(name) AS name FROM projects' }),
    diagnose({ action: 'search_threads', query: 'quince' }),
    through(work, 'tdl_app_call', { action: 'panel.open', params: { panel: 'context' } }),
    { text: 'Looked.' },
  );
  await work.answered('Looked.');
  // In the order of the diagnoses: the stopped query, the refused DELETE, the SELECT and the
  // search. The capitals can only come from `upper(name)`, so that query really ran; the search
  // word stands in the message just sent.
  for (const words of ['was stopped after 10 seconds', 'accepts read-only', 'LEDGER-API', '"projectName":"ledger-api"'])
    expect(work.heard).toContain(words);
  await page.getByRole('tab', { name: 'Context', selected: true }).waitFor();
});

test('an artifact wears the window’s colours and runs no script, and a cited file opens', LONG, async () => {
  await using work = await AgentAtWork.start('Claude Code');
  const { page, folder, conversation } = work;
  // Two ways to run code are tried, a script element and the error handler of a broken image.
  // Either would rename the window's document, which is checked below.
  const chart = `<h3 style="margin:0;color:var(--ink-3)">Retries by day</h3><div style="height:120px;width:60%;background:var(--ink)"></div>
    <script>parent.document.title = 'ran'</script><img src="x" onerror="parent.document.title = 'ran'" hidden>`;
  writeFileSync(join(folder, 'chart.html'), chart);
  writeFileSync(join(work.home.makeFolder('ledger-api/docs'), 'report.md'), '# Retries\nAll retries are counted.');
  const use = (utility_id: string, operation: string, input: UnknownRecord) =>
    work.call('tdl_util_use', { utility_id, operation, input });
  await work.ask(
    'How do the retries go?',
    use('tdl:artifact', 'render', { path: 'chart.html' }),
    use('tdl:cite-report', 'cite_report', { paths: ['docs/report.md', 'docs'] }),
    { text: 'There it is, see `docs/report.md:2`.' },
  );
  await work.answered('There it is');
  const frame = conversation.locator('iframe');
  // The bar alone is 120 pixels high, so a greater height means that the frame has grown to hold
  // the heading too.
  await expect.poll(async () => (await frame.boundingBox())?.height).toBeGreaterThan(120);
  // Compares computed colours, not a fixed value, so the test holds in whichever theme the app
  // runs. The bar takes `--ink` inside the frame, and the body's text colour is its counterpart in
  // the window.
  const [bar, ink] = await frame.evaluate((element: HTMLIFrameElement) => [
    getComputedStyle(element.contentDocument?.querySelector('div') ?? element).backgroundColor,
    getComputedStyle(document.body).color,
  ]);
  expect(bar).toBe(ink);
  expect(await page.title()).not.toBe('ran');
  await conversation.getByRole('button', { name: /^report\.md/ }).click();
  await page.getByText('All retries are counted.').waitFor();
  await conversation.getByRole('button', { name: 'docs/report.md:2' }).click();
  await expect.poll(() => page.locator('.cm-activeLine').innerText()).toBe('All retries are counted.');
  await work.app.screenshot('artifact');
});
