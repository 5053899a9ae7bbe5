import { expect, test } from 'vitest';
import { EXAMPLE_CONTENT } from '../src/lib/planning/test-spec.ts';
import { AgentAtWork } from './support/agents-at-work.ts';

const task = (id: string, title: string, dependsOn: string[] = []) => ({
  id,
  phaseId: 'build',
  title,
  description: title,
  prompt: title,
  owner: 'worker',
  dependsOn,
  expectedFiles: [`${id}.ts`],
  auditChecklist: ['It adds up'],
});
const GRAPH = {
  title: 'Currencies in exports',
  summary: 'Every export names its currency',
  phases: [{ id: 'build', title: 'Build', description: 'All of it' }],
  tasks: [task('column', 'Write the column'), task('docs', 'Describe the format', ['column'])],
};

test(
  'an idea becomes a specification that its reader has revised and approves, and that becomes tasks',
  { timeout: 300_000 },
  async () => {
    await using work = await AgentAtWork.start('Claude Code');
    const { app, page, model } = work;
    await page.getByRole('combobox', { name: 'Stages' }).click();
    await page.getByRole('menuitemcheckbox', { name: 'Specification' }).click();
    await page.getByRole('menuitemcheckbox', { name: 'Assignment' }).click();
    await page.keyboard.press('Escape');
    await work.ask(
      'Exports need a currency',
      { text: 'The exporter leaves it out.' },
      { tool: 'StructuredOutput', input: { ...EXAMPLE_CONTENT } },
    );
    const card = work.card('Specification');
    await card.getByText(EXAMPLE_CONTENT.resolutionSummary).waitFor({ timeout: 90_000 });
    await app.screenshot('plan-card');
    await card.getByRole('button', { name: 'Read it' }).click();
    const sheet = page.getByRole('article');
    await sheet.getByText('Exports lose the currency.').waitFor();

    await page.getByRole('button', { name: 'Add a note on Constraints and risks' }).click();
    await page.keyboard.type('Old spreadsheets break');
    await page.keyboard.press('Enter');
    model.script(
      work.call('tdl_util_init', { utility_id: 'tdl:engineering-spec' }),
      work.call('tdl_util_use', {
        utility_id: 'tdl:engineering-spec',
        operation: 'engineering_spec',
        input: { ...EXAMPLE_CONTENT, risks: ['Old spreadsheets'] },
      }),
      { text: 'The risk is in it now.' },
    );
    await page.getByRole('button', { name: 'Revise with 1 note' }).click();
    await sheet.getByText('Old spreadsheets', { exact: true }).waitFor({ timeout: 90_000 });
    expect(work.heard).toContain('Old spreadsheets break');
    await app.screenshot('plan-revised');
    await page.getByRole('group', { name: 'Approve version 2?' }).getByRole('button', { name: 'Approve' }).click();

    model.script({ tool: 'StructuredOutput', input: GRAPH });
    await page.getByRole('button', { name: 'Begin Assignment' }).click();
    const tasks = page.getByRole('group', { name: 'Tasks' });
    await tasks.getByRole('button', { name: 'Describe the format' }).waitFor({ timeout: 90_000 });
    await page.getByRole('group', { name: 'Sign off version 1?' }).waitFor();
    await app.screenshot('plan-tasks');
  },
);
