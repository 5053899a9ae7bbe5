/*
 * Leads a thread from requirements through a specification to the achievement stage, mostly by
 * calling the app's api inside the page instead of clicking. A chat message makes the agent call
 * tdl_create_prd; the test then waits at each human gate, checks the document and approves it,
 * which sets the next stage going. Replies have to be scripted before the call that starts their
 * stage.
 */
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { EXAMPLE_CONTENT } from '../src/lib/planning/test-spec.ts';
import { PRD_SECTION_DEFINITIONS } from '../src/lib/types/planning/prd.ts';
import { waitFor } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';

/**
 * Only the type checker sees this. The object itself lives in the page, so it can be used just
 * inside functions given to evaluate.
 */
declare const api: PageApi;

const REQUIREMENTS = {
  title: 'Ledgers for families',
  summary: 'Everybody sees the same numbers.',
  sections: PRD_SECTION_DEFINITIONS.map(({ id, title }) => ({ id, title, markdown: `About ${id}` })),
};

test(
  'an agent has the requirements written that the user asks for, and the run goes on once they are approved',
  { timeout: 240_000 },
  async () => {
    await using work = await AgentAtWork.start('Claude Code');
    const { page, model } = work;
    await work.ask('Families want to share a ledger', { text: 'That sounds useful.' });
    await work.answered('That sounds useful.');
    // The pair of project and thread ids is returned as a tuple, so that later calls can spread it
    // as their first two arguments.
    const ids = await page.evaluate(async (): Promise<[string, string]> => {
      const [thread] = await api.invoke('thread:listRecent');
      if (!thread) throw new Error('There is a thread');
      const of: [string, string] = [thread.projectId, thread.id];
      await api.invoke('engineeringLifecycle:select', ...of, { stages: ['prd', 'spec', 'achievement'] });
      return of;
    });
    const state = () => page.evaluate((of) => api.invoke('engineeringLifecycle:get', ...of), ids);
    // The callback gives undefined and not false while the gate is another one, which tells
    // waitFor to go on.
    const waitsAt = (gate: string) =>
      waitFor(async () => ((await state())?.humanGate === gate ? true : undefined), 90_000);

    // The first two replies finish the chat turn; the third goes to the writing that the tool call
    // set off.
    await work.ask(
      'Write the requirements down',
      work.call('tdl_util_use', {
        utility_id: 'tdl:gateway',
        operation: 'call',
        input: { tool: 'tdl_create_prd', arguments: { instructions: 'Children only read' } },
      }),
      { text: 'They are being written.' },
      { tool: 'StructuredOutput', input: REQUIREMENTS },
    );
    await waitsAt('prd_finalization');
    expect(work.heard).toContain('Children only read');
    const prd = await page.evaluate((of) => api.invoke('prd:getActive', ...of), ids);
    expect(prd).toMatchObject({ version: 1, content: { title: 'Ledgers for families' } });

    // Finalizing the requirements begins the specification, so its content has to be waiting
    // already.
    model.script({ tool: 'StructuredOutput', input: { ...EXAMPLE_CONTENT } });
    await page.evaluate(([of, id]) => api.invoke('prd:finalize', ...of, id, 1).then(() => undefined), [
      ids,
      prd?.id ?? '',
    ] as const);
    await waitsAt('spec_approval');
    const approved = await page.evaluate(async (of) => {
      const spec = await api.invoke('spec:getActive', ...of);
      if (!spec) throw new Error('There is a specification');
      await api.invoke('spec:setReview', ...of, spec.id, 1);
      return api.invoke('spec:approve', ...of, spec.id, 1);
    }, ids);
    expect(approved).toMatchObject({ status: 'approved', content: { problem: EXAMPLE_CONTENT.problem } });
    expect(await state()).toMatchObject({ activeStage: 'achievement', completedStages: ['prd', 'spec'] });
    expect(await page.evaluate(() => api.invoke('prototypePreview:getOrigin'))).toMatch(/^http:\/\/127\.0\.0\.1:\d+$/);
  },
);
