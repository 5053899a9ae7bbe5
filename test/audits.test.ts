import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { EXAMPLE_AUDIT, EXAMPLE_FAILED_AUDIT } from '../src/lib/planning/test-audit.ts';
import { RunningApp, TestHome, waitFor } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';
import { filesWith } from './support/window-steps.ts';

declare const api: PageApi;

test(
  'an Achievement whose app is killed in the middle of an audit goes on until an audit passes',
  { timeout: 400_000 },
  async () => {
    await using model = await ModelServer.start();
    using home = new TestHome();
    const options = { dialogAnswers: [[home.makeFolder('ledger-api')]], environment: model.claudeEnvironment };
    const submit = (report: object) => ({ tool: 'StructuredOutput', input: { ...report } });
    const check = { run: 'echo npm test: 12 tests pass' };
    const ids = await (async (): Promise<[string, string]> => {
      await using app = await RunningApp.start(home, options);
      const { page } = app;
      await page.getByRole('button', { name: /^Open a folder/ }).click();
      await choose(page, 'Agent', 'Claude Code');
      await choose(page, 'Permissions', 'Full Access');
      model.script({ text: 'Hello.' });
      await say(page, 'Hello');
      await conversationIn(page).getByText('Hello.').waitFor();
      await page.getByText('No agent at work').waitFor();
      model.script({ text: 'The export is built.' }, check, { text: 'The tests pass, and now', hang: true });
      const of = await page.evaluate(async (): Promise<[string, string]> => {
        const [thread] = await api.invoke('thread:listRecent');
        if (!thread?.settings) throw new Error('There is a thread');
        const { projectId, id, settings } = thread;
        await api.invoke('agent:sendPrompt', projectId, id, { ...settings, loopMode: true }, 'Build the export', []);
        return [projectId, id];
      });
      await waitFor(() => model.requests.some(({ text }) => text.includes('12 tests pass')) || undefined, 60_000);
      // The app hears of the check beside the model, and can keep only what it has heard.
      await waitFor(() => filesWith(home, /"output":"npm test: 12 tests pass/)[0]);
      await app.stop('SIGKILL');
      return of;
    })();

    model.script(submit(EXAMPLE_FAILED_AUDIT), { text: 'The last line stays.' }, check, submit(EXAMPLE_AUDIT));
    await using app = await RunningApp.start(home, options);
    const { page } = app;
    const thread = () => page.evaluate((of) => api.invoke('thread:get', ...of), ids);
    await waitFor(async () => (await thread())?.settings?.loopMode === false || undefined, 240_000);
    const reports = await page.evaluate(async (of) => {
      const active = await api.invoke('audit:getActive', ...of);
      return active ? api.invoke('audit:listVersions', ...of, active.id) : [];
    }, ids);
    expect(reports).toMatchObject([
      // The check that ran before the end counts.
      { version: 1, outcome: 'rework_required', evidenceValidation: 'complete' },
      { version: 2, outcome: 'passed', evidenceValidation: 'complete', provenance: { harnessId: 'claude-code' } },
    ]);
    await conversationIn(page).getByText('The last line stays.').waitFor();
    await app.screenshot('achievement');
  },
);
