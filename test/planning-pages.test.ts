/*
 * Takes the planning stages through the app's own pages while a scripted model supplies the
 * agent's replies. Each test starts its own AgentAtWork, hands over replies through ask or
 * model.script, and then works with cards, sheets and dialogs found by role and name. Replies have
 * to be scripted before the click that makes the agent need them, and most steps wait for a
 * visible sentence before the next one begins. The fixtures at the top are the structured output
 * of the assignment and of the brainstorm, while the specification and the audits come from
 * imported examples.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { brainstormDocumentQuestion } from '../src/lib/planning/brainstorm-question.ts';
import { EXAMPLE_CONTENT } from '../src/lib/planning/test-spec.ts';
import { EXAMPLE_AUDIT, EXAMPLE_FAILED_AUDIT } from '../src/lib/planning/test-audit.ts';
import { BRAINSTORM_SECTION_DEFINITIONS } from '../src/lib/types/planning/brainstorm.ts';
import { AgentAtWork } from './support/agents-at-work.ts';

/**
 * Fills in a whole task from an id and a title, so that GRAPH shows only what differs. The id also
 * names the expected file: 'column' gives column.ts. phaseId is fixed to the id of the one phase
 * in GRAPH, so renaming that phase means changing it here as well.
 */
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
/**
 * The second task names the first by its id in dependsOn, so the two have to be renamed together.
 * The title 'Describe the format' is what the test looks for among the tasks.
 */
const GRAPH = {
  title: 'Currencies in exports',
  summary: 'Every export names its currency',
  phases: [{ id: 'build', title: 'Build', description: 'All of it' }],
  tasks: [task('column', 'Write the column'), task('docs', 'Describe the format', ['column'])],
};

const NOTES = 'tdl:brainstorm-alignment';
/**
 * Built from the app's own section definitions, so a section that becomes required later turns up
 * here without an edit, and optional ones stay out. The prototype id L1 is also a folder name in
 * the path that the Brainstorm test writes to, and the summary is the sentence it waits for on the
 * card.
 */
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

test(
  'an idea becomes a specification that its reader has revised and approves, and that becomes tasks',
  { timeout: 300_000 },
  async () => {
    // The declaration disposes of the work when the function is left, also after a failed
    // expectation, which is why no test here ends with a cleanup.
    await using work = await AgentAtWork.start('Claude Code');
    const { app, page, model } = work;
    await page.getByRole('combobox', { name: 'Stages' }).click();
    await page.getByRole('menuitemcheckbox', { name: 'Specification' }).click();
    await page.getByRole('menuitemcheckbox', { name: 'Assignment' }).click();
    // The menu stays open while its entries are ticked, so it needs an Escape before the message
    // can be written.
    await page.keyboard.press('Escape');
    // The two replies belong to different moments. The text answers this message, and the
    // structured output is left for the request that follows the click on 'Write the
    // specification'.
    await work.ask(
      'Exports need a currency',
      { text: 'The exporter leaves it out.' },
      { tool: 'StructuredOutput', input: { ...EXAMPLE_CONTENT } },
    );
    const card = work.card('Specification');
    await card.getByRole('button', { name: 'Write the specification' }).click();
    await card.getByText(EXAMPLE_CONTENT.resolutionSummary).waitFor({ timeout: 90_000 });
    await app.screenshot('plan-card');
    await card.getByRole('button', { name: 'Read it' }).click();
    const sheet = page.getByRole('article');
    await sheet.getByText('Exports lose the currency.').waitFor();

    // What is changed waits for its writer while they look elsewhere.
    await page.getByRole('button', { name: 'Edit', exact: true }).click();
    const problem = page.getByRole('textbox', { name: 'Problem' });
    await problem.fill('Nobody sees the currency.');
    await page.keyboard.press('Escape');
    await card.getByRole('button', { name: 'Read it' }).click();
    // Reads the field again until it matches, because the sheet has only just been reopened.
    await expect.poll(() => problem.inputValue()).toBe('Nobody sees the currency.');
    // The second half of a double click falls on what took the place of the button, and approves nothing.
    await page.getByRole('button', { name: 'Save', exact: true }).hover();
    // The two presses are made by hand because the test has to wait between them until the
    // approval has replaced Save. The mouse does not move, so the second press hits the same spot.
    // clickCount 2 marks it as the second half of a double click, which the page can read from the
    // detail of the event.
    await page.mouse.down({ clickCount: 1 });
    await page.mouse.up({ clickCount: 1 });
    await page.getByRole('group', { name: 'Approve version 1?' }).waitFor();
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
    await sheet.getByText('Nobody sees the currency.').waitFor();

    // The note is typed without naming a field, so this step also relies on the button moving the
    // focus into the new note, and on Enter keeping it.
    await page.getByRole('button', { name: 'Add a note on Constraints and risks' }).click();
    await page.keyboard.type('Old spreadsheets break');
    await page.keyboard.press('Enter');
    // One revision takes three replies: opening the utility, handing in the whole content with
    // other risks, and a closing sentence.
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
    // The exact match matters: the note 'Old spreadsheets break' contains the same words and would
    // otherwise pass for the new risk.
    await sheet.getByText('Old spreadsheets', { exact: true }).waitFor({ timeout: 90_000 });
    expect(work.heard).toContain('Old spreadsheets break');
    await app.screenshot('plan-revised');
    // Saving an edit by hand left the number at 1, while the agent's revision raised it to 2.
    await page.getByRole('group', { name: 'Approve version 2?' }).getByRole('button', { name: 'Approve' }).click();

    model.script({ tool: 'StructuredOutput', input: GRAPH });
    await page.getByRole('button', { name: 'Begin Assignment' }).click();
    const tasks = page.getByRole('group', { name: 'Tasks' });
    await tasks.getByRole('button', { name: 'Describe the format' }).waitFor({ timeout: 90_000 });
    // Tasks are counted in versions of their own, so they begin at 1 although the specification is
    // at 2.
    await page.getByRole('group', { name: 'Sign off version 1?' }).waitFor();
    await app.screenshot('plan-tasks');
  },
);

test(
  'the first message of a Brainstorm begins its interview, whose prototype opens in the browser',
  { timeout: 300_000 },
  async () => {
    await using work = await AgentAtWork.start('Claude Code');
    const { app, page, folder } = work;
    // Takes the first folder under .tdl/specs, which is enough with a single plan. It is a
    // function because readdirSync throws when the folder is not there, so it may only run once
    // the stage has made it.
    const slug = () => readdirSync(join(folder, '.tdl/specs'))[0] ?? '';
    await page.getByRole('combobox', { name: 'Stages' }).click();
    await page.getByRole('menuitemcheckbox', { name: 'Brainstorm' }).click();
    await page.keyboard.press('Escape');
    // The whole interview is scripted at once, since the stage runs on from the first message:
    // notes, question, prototype, report. It pauses at AskUserQuestion until the answer is clicked
    // below. The question's wording comes from the app's own function, so both sides use the same
    // sentence.
    await work.ask(
      'Families want to share a ledger',
      work.call('tdl_util_init', { utility_id: NOTES }),
      work.call('tdl_util_use', {
        utility_id: NOTES,
        operation: 'save_notes',
        input: { markdown: 'Everybody writes, also offline.' },
      }),
      {
        tool: 'AskUserQuestion',
        input: {
          questions: [
            {
              question: brainstormDocumentQuestion(1),
              header: 'Choice',
              multiSelect: false,
              options: ['Create document (Recommended)', 'Continue discussion'].map((label) => ({
                label,
                description: label,
              })),
            },
          ],
        },
      },
      { text: 'Then it will be written.' },
      {
        tool: 'Write',
        // A getter puts off the path until the input is read, when the plan's folder exists. A
        // plain property would call slug while the script is still being put together.
        get input() {
          const file_path = join(folder, '.tdl/specs', slug(), 'prototypes/L1/index.html');
          return { file_path, content: '<title>One page for all</title>' };
        },
      },
      { tool: 'StructuredOutput', input: REPORT },
    );
    const question = work.card('Question');
    // Each option repeats its label as its description, so the text matches more than once, and a
    // click on several matches would be an error without first().
    await question.getByText('Create document').first().click({ timeout: 60_000 });
    await question.getByRole('button', { name: 'Answer' }).click();
    const card = work.card('Brainstorm');
    await card.getByText('Families keep one ledger.').waitFor({ timeout: 90_000 });
    await card.getByRole('button', { name: 'Read it' }).click();
    await page.getByRole('region', { name: 'Prototypes' }).getByRole('button', { name: 'Open' }).click();
    // This name is the title inside the written HTML, not the prototype's title 'One page' from
    // REPORT, so it shows that the file itself was loaded.
    await page.getByRole('button', { name: 'One page for all', exact: true }).waitFor();
    await app.screenshot('plan-prototype');

    await card.getByRole('button', { name: 'Finalize' }).click();
    await card.getByRole('button', { name: 'Write the specification' }).waitFor();
    // It would begin a stage in which nothing can be written.
    await page.getByRole('combobox', { name: 'Stages' }).click();
    await expect.poll(() => page.getByRole('menuitemcheckbox', { name: 'Brainstorm' }).isDisabled()).toBe(true);
  },
);

test(
  'the work of an ordinary thread is audited, sent back with a word, and accepted',
  { timeout: 300_000 },
  async () => {
    await using work = await AgentAtWork.start('Claude Code');
    const { app, page, model } = work;
    // The audit runs a command before it reports. The echo prints what a test run might print, so
    // no npm project is needed.
    const check = { run: 'echo npm test: 12 tests pass' };
    const submit = (report: object) => ({ tool: 'StructuredOutput', input: { ...report } });
    await work.ask('Build the export', { text: 'The export is built.' });
    await work.answered('The export is built.');

    model.script(check, submit(EXAMPLE_FAILED_AUDIT));
    // Found by the thread's title, which is its first message, so that 'More' is looked up in this
    // header alone. The second audit uses it again.
    const head = page.getByRole('banner').filter({ has: page.getByRole('heading', { name: 'Build the export' }) });
    await head.getByRole('button', { name: 'More', exact: true }).click();
    await page.getByRole('menuitem', { name: 'Have its work audited' }).click();
    const card = work.card('Audit');
    await card.getByText(EXAMPLE_FAILED_AUDIT.executiveSummary).waitFor({ timeout: 90_000 });
    await card.getByRole('button', { name: 'Read the report' }).click();
    await page
      .getByRole('article')
      .getByText(EXAMPLE_FAILED_AUDIT.findings[0]?.title ?? '')
      .waitFor();
    await app.screenshot('plan-audit');

    model.script({ text: 'The last line stays now.' });
    // Two buttons share this name: this one opens the dialog, and the one looked up inside the
    // dialog sends the work back.
    await page.getByRole('button', { name: 'Send it back' }).click();
    await page.getByRole('textbox', { name: 'What else it should know' }).fill('Only the last line');
    await page.getByRole('dialog').getByRole('button', { name: 'Send it back' }).click();
    // The dialog has to be gone first, or the Escape meant for the report beneath could go to the
    // dialog instead.
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    await page.keyboard.press('Escape');
    await work.answered('The last line stays now.');
    expect(work.heard).toContain('Only the last line');
    await app.screenshot('plan-reworked');

    model.script(check, submit(EXAMPLE_AUDIT));
    await head.getByRole('button', { name: 'More', exact: true }).click();
    await page.getByRole('menuitem', { name: 'Have its work audited' }).click();
    // The long timeout covers the audit itself, since no step before this waits for its report.
    // The locator is resolved afresh, so it finds the card of the second audit.
    await card.getByRole('button', { name: 'Accept' }).click({ timeout: 90_000 });
    await card.waitFor({ state: 'detached' });
  },
);
