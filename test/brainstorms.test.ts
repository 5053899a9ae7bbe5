import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { brainstormDocumentQuestion } from '../src/lib/planning/brainstorm-question.ts';
import { BRAINSTORM_SECTION_DEFINITIONS } from '../src/lib/types/planning/brainstorm.ts';
import { PRD_SECTION_DEFINITIONS } from '../src/lib/types/planning/prd.ts';
import { waitFor } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';

declare const api: PageApi;

const NOTES = 'tdl:brainstorm-alignment';
const REPORT = {
  title: 'Shared ledgers',
  summary: 'Families keep one ledger.',
  sections: BRAINSTORM_SECTION_DEFINITIONS.filter(({ required }) => required).map(({ id, title }) => ({
    id,
    title,
    markdown: id === 'context' ? '- Verified: there is one file for each ledger.' : `About ${id}`,
  })),
  prototypes: [{ id: 'L1', title: 'One page' }],
};
const REQUIREMENTS = {
  title: 'Ledgers for families',
  summary: 'Everybody sees the same numbers.',
  sections: PRD_SECTION_DEFINITIONS.map(({ id, title }) => ({ id, title, markdown: `About ${id}` })),
};

test(
  'an agent interviews the user, writes the Brainstorm they approved, and the product requirements after it',
  { timeout: 300_000 },
  async () => {
    await using work = await AgentAtWork.start('Claude Code');
    const { page, folder, model } = work;
    await work.ask('Families want to share a ledger', { text: 'That sounds useful.' });
    await work.answered('That sounds useful.');
    const question = (text: string, ...labels: string[]) => ({
      tool: 'AskUserQuestion',
      input: {
        questions: [
          {
            question: text,
            header: 'Choice',
            multiSelect: false,
            options: labels.map((label) => ({ label, description: label })),
          },
        ],
      },
    });
    const write = (path: string) => ({
      tool: 'Write',
      input: { file_path: join(folder, path), content: '<h1>One page</h1>' },
    });
    const feature = () => join(folder, '.tdl/specs/', slug);
    let slug = '';

    model.script(
      question('Who writes?', 'Everybody', 'One person'),
      work.call('tdl_util_init', { utility_id: NOTES }),
      work.call('tdl_util_use', {
        utility_id: NOTES,
        operation: 'save_notes',
        input: { markdown: 'Everybody writes, also offline.' },
      }),
      question(brainstormDocumentQuestion(1), 'Create document (Recommended)', 'Continue discussion'),
      { text: 'Then it will be written.' },
      write('index.html'),
      {
        get tool() {
          return 'Write';
        },
        get input() {
          return write(`.tdl/specs/${slug}/prototypes/L1/index.html`).input;
        },
      },
      { tool: 'StructuredOutput', input: REPORT },
    );
    const ids = await page.evaluate(async (): Promise<[string, string]> => {
      const [thread] = await api.invoke('thread:listRecent');
      if (!thread) throw new Error('There is a thread');
      const of: [string, string] = [thread.projectId, thread.id];
      await api.invoke('engineeringLifecycle:select', ...of, { stages: ['brainstorm', 'prd'] });
      await api.invoke('engineeringLifecycle:start', ...of);
      await api.invoke('brainstorm:chooseEntry', ...of, 'brainstorm');
      return of;
    });
    const thread = () => page.evaluate((of) => api.invoke('thread:get', ...of), ids);
    const answer = async (asked: string, label: string) => {
      const card = work.card('Question').filter({ hasText: asked });
      await card.waitFor();
      await card.getByText(label).first().click();
      await card.getByRole('button', { name: /Answer|Send|Submit/ }).click();
    };
    await answer('Who writes?', 'Everybody');
    await work.card('Question').filter({ hasText: 'Create Brainstorm v1' }).waitFor();
    slug = (await thread())?.featureSlug ?? '';
    expect(readFileSync(join(feature(), 'align-note-1.md'), 'utf8')).toBe('Everybody writes, also offline.\n');
    await answer('Create Brainstorm v1', 'Create document');

    const report = await waitFor(
      async () => (await page.evaluate((of) => api.invoke('brainstorm:getActive', ...of), ids)) ?? undefined,
      90_000,
    );
    expect(report).toMatchObject({
      version: 1,
      content: { title: 'Shared ledgers', prototypes: [{ id: 'L1', title: 'One page' }] },
    });
    expect(existsSync(join(folder, 'index.html'))).toBe(false);
    expect(work.heard).toContain('It may change files only in');
    await waitFor(async () => (await thread())?.status === 'spec' || undefined);
    await work.conversation.getByText('The Brainstorm session report is ready.').waitFor();
    await work.app.screenshot('brainstorm-ready');

    // The requirements rest on the finalized Brainstorm, so nobody is asked again.
    model.script({ tool: 'StructuredOutput', input: REQUIREMENTS });
    await page.evaluate(
      async ([of, id]) => {
        await api.invoke('brainstorm:finalize', ...of, id, 1, 'Go on');
        await api.invoke('engineeringLifecycle:start', ...of);
        await api.invoke('prd:chooseEntry', ...of, 'start_prd');
      },
      [ids, report.id] as const,
    );
    const prd = await waitFor(
      async () => (await page.evaluate((of) => api.invoke('prd:getActive', ...of), ids)) ?? undefined,
      90_000,
    );
    expect(prd).toMatchObject({
      version: 1,
      content: { title: 'Ledgers for families' },
      provenance: { brainstormId: report.id, brainstormVersion: 1 },
    });
    // The files follow the stored version.
    await waitFor(() => existsSync(join(feature(), 'prd.md')) || undefined);
    expect(readFileSync(join(feature(), 'prd.md'), 'utf8')).toContain('# Ledgers for families');
  },
);
