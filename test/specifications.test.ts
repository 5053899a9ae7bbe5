/*
 * Follows one specification from the talk that leads to it, through rejected drafts, to a second
 * version handed in by the agent. The model's replies are scripted, good and bad ones alike, and
 * the results are read in two places: from the app through its page api, and from the files in the
 * project's .tdl/specs folder. The steps build on one another, as the thread, its selected stage
 * and the first version are each needed by what follows.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { EXAMPLE_CONTENT } from '../src/lib/planning/test-spec.ts';
import { waitFor } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';

declare const api: PageApi;

const UTILITY = 'tdl:engineering-spec';

test(
  'an agent writes the specification that a request asks for, and revises it in the talk about it',
  {
    timeout: 240_000,
  },
  async () => {
    await using work = await AgentAtWork.start('Claude Code');
    const { page, folder } = work;
    await work.ask('Hello', { text: 'Hello, what shall we build?' });
    await work.answered('Hello, what shall we build?');
    // The first turn has made the thread. Just its two ids are brought back, since functions sent
    // to the page cannot see this test's variables and need them as arguments.
    const ids = await page.evaluate(async (): Promise<[string, string]> => {
      const [thread] = await api.invoke('thread:listRecent');
      if (!thread) throw new Error('There is a thread');
      await api.invoke('engineeringLifecycle:select', thread.projectId, thread.id, { stages: ['spec'] });
      return [thread.projectId, thread.id];
    });
    const threadNow = () => page.evaluate(([projectId, id]) => api.invoke('thread:get', projectId, id), ids);
    const activeSpec = () => page.evaluate((of) => api.invoke('spec:getActive', ...of), ids);
    const submit = (content: object) => ({ tool: 'StructuredOutput', input: { ...content } });
    // Cut after 300 characters, so the JSON breaks off before its closing brace and cannot be
    // parsed.
    const cut = { text: JSON.stringify(EXAMPLE_CONTENT).slice(0, 300) };

    // The agent asks something in its own way, and nothing is written until the user wants it.
    await work.ask('Exports need a currency', { text: 'The exporter leaves it out. Tell me which ones you use.' });
    const write = page.getByRole('button', { name: 'Write the specification' });
    await write.waitFor();
    // Waits for the announcement to be in the document, whether or not it can be seen.
    const heard = page.locator('body > .spoken', { hasText: 'The specification is not written yet. Have it written' });
    await heard.waitFor({ state: 'attached' });
    await work.app.screenshot('specification-talked-over');
    // Another session writes: its first answer is cut short, twice, and the next is incomplete.
    work.model.script(cut, cut, submit({ ...EXAMPLE_CONTENT, problem: ' ' }), submit(EXAMPLE_CONTENT));
    await write.click();
    const written = await waitFor(async () => (await activeSpec()) ?? undefined, 90_000);
    expect(written).toMatchObject({
      version: 1,
      status: 'draft',
      content: EXAMPLE_CONTENT,
      provenance: { source: 'agent', harnessId: 'claude-code' },
    });
    // Turns false into undefined, the value on which waitFor keeps trying. The slug is read after
    // this.
    await waitFor(async () => (await threadNow())?.status === 'spec' || undefined);
    const feature = join(folder, '.tdl/specs', (await threadNow())?.featureSlug ?? '');
    const rejected = (name: string): unknown => JSON.parse(readFileSync(join(feature, 'err-spec', name), 'utf8'));
    // The two cut replies are filed as one attempt, so the draft with the blank problem, though
    // third in the script, is attempt 2.
    expect(rejected('attempt-1-json.json')).toMatchObject({ rejectedOutput: cut.text, harnessId: 'claude-code' });
    expect(rejected('attempt-2-structured.json')).toMatchObject({
      diagnostic: 'The specification is missing its problem',
    });
    // The session is told where its rejected draft lies, so that it can mend it.
    expect(work.heard).toContain('err-spec/attempt-2-structured.json');

    // In the talk about it, the agent hands in the next version itself, and hears at once what is wrong.
    const revision = (risks: unknown) =>
      work.call('tdl_util_use', {
        utility_id: UTILITY,
        operation: 'engineering_spec',
        input: { ...EXAMPLE_CONTENT, risks },
      });
    await work.ask(
      'Old spreadsheets break',
      work.call('tdl_util_init', { utility_id: UTILITY }),
      revision('Many'),
      revision(['Old spreadsheets']),
      { text: 'The risk is in it now.' },
    );
    await work.answered('The risk is in it now.');
    // Version 2 and not 3: the refused revision has not used up a number.
    expect(await activeSpec()).toMatchObject({ version: 2, content: { risks: ['Old spreadsheets'] } });
    await waitFor(async () => (await threadNow())?.status === 'spec' || undefined);
    expect(work.heard).toContain('missing its risks');
    expect(readFileSync(join(feature, 'spec.md'), 'utf8')).toContain('Specification v2');

    // Words about it leave it up for review, as they found it.
    await work.ask('Is that all?', { text: 'That is all.' });
    await work.answered('That is all.');
    // An answer without a revision must bring the thread back to the same status.
    await waitFor(async () => (await threadNow())?.status === 'spec' || undefined);
  },
);
