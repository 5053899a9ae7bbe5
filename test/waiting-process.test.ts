/*
 * Checks that writing a message already gets an agent process started, and that the turn still
 * runs with the settings and instructions in force when it is sent. Each ask notes the waiting
 * process, changes something if told to, and sends. When the model is called, model.decide records
 * the processes alive at that moment in answering. Comparing the two shows whether the waiting
 * process took the turn or was replaced.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { waitFor } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { choose } from './support/person.ts';

const PATIENCE_MS = 60_000;

test('whoever writes finds the process of the turn started, and gets the turn that is asked for', async () => {
  await using at = await AgentAtWork.start('Claude Code', {}, ['codex']);
  const { page, home, model, folder } = at;
  const composer = page.getByRole('textbox', { name: 'Message', exact: true });
  /** Those of turns: small jobs have no tools of the app. */
  const processes = () =>
    home.processes().filter((pid) => {
      try {
        // Linux separates the arguments in cmdline by zero bytes, so the pattern matches whole
        // arguments. The s flag lets it pass over line breaks inside them.
        return /\0--permission-prompt-tool\0.*\0--mcp-config\0/s.test(readFileSync(`/proc/${pid}/cmdline`, 'utf8'));
      } catch {
        // A process may end between being listed and being read, and then does not count.
        return false;
      }
    });
  let answering: number[] = [];
  // Returning undefined leaves the answer to the script.
  model.decide = () => {
    answering = processes();
    return undefined;
  };
  // Those that took part in the last turn are left out, so this finds a process started since.
  const waits = () => waitFor(() => processes().find((pid) => !answering.includes(pid)), PATIENCE_MS);
  /** Writes, changes something while a process waits, and sends. */
  const ask = async (words: string, change = async () => {}) => {
    await composer.pressSequentially(words);
    const waiting = await waits();
    await change();
    model.script({ text: `Answer to: ${words}` });
    await composer.press('Enter');
    await at.answered(`Answer to: ${words}`);
    // Small jobs may repeat the words but carry no tools, so they are passed over.
    const request = model.requests.findLast(({ text, tools }) => tools.length > 0 && text.includes(words));
    return { request, wasReady: answering.includes(waiting) };
  };

  const toldOfTools = { text: expect.stringContaining('Reroruv utilities') };
  expect(await ask('First')).toMatchObject({ wasReady: true, request: toldOfTools });
  const second = await ask('Second');
  expect(second).toMatchObject({ wasReady: true, request: toldOfTools });
  // The process is a new one, yet it has to know the earlier conversation.
  expect(second.request?.text).toContain('First');

  // Whoever has just written may paste what comes next.
  const expecting = await waits();
  model.script({ text: 'Answer to the log.' });
  await page.keyboard.insertText('See this log');
  await composer.press('Enter');
  await at.answered('Answer to the log.');
  expect(answering).toContain(expecting);

  // The waiting process was started before these instructions were written, so it must not answer.
  const told = await ask('Third', async () => writeFileSync(join(folder, 'CLAUDE.md'), 'Speak like a pirate.'));
  expect(told).toMatchObject({ wasReady: false, request: { text: expect.stringContaining('like a pirate') } });

  const stronger = await ask('Fourth', () => choose(page, 'Model', /Opus/));
  expect(stronger).toMatchObject({ wasReady: false, request: { body: { model: expect.stringContaining('opus') } } });

  const elsewhere = await ask('Fifth', async () => {
    await choose(page, 'Agent', 'Codex CLI');
    await choose(page, 'Model', 'GPT-5.5');
  });
  expect(elsewhere.request?.path).toContain('/responses');
  // With another agent chosen, no process of the former one is left waiting.
  expect(processes()).toEqual([]);
});

test('the rights of a turn are those that it is sent with', async () => {
  await using at = await AgentAtWork.start('Claude Code');
  const composer = at.page.getByRole('textbox', { name: 'Message', exact: true });
  await composer.pressSequentially('Clean up');
  // Chosen after the words are typed, when a process with the earlier rights may already be
  // waiting.
  await choose(at.page, 'Permission', /^Full Access/);
  at.model.script({ run: 'touch cleaned && rm cleaned' }, { text: 'All is clean.' });
  await composer.press('Enter');
  await at.answered('All is clean.');
});
