/*
 * Takes a task plan from a first message to running work by way of the app's window. `begin` has
 * to come first, since it sets the page and the two ids that the other methods use. After it the
 * draft can be changed, then signed off, and `reach` waits for the tasks to get somewhere.
 */
import type { Page } from 'playwright-core';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import type { AssignmentWorkerScope } from '../../src/lib/types/planning/assignment.ts';
import { type RunningApp, waitFor } from '../running-app.ts';
import type { ModelServer } from './model-server.ts';
import { choose, conversationIn, say } from './person.ts';

/**
 * Exists inside the page only, where the callbacks given to `evaluate` run; they see no variables
 * from here, so values travel as arguments.
 */
declare const api: PageApi;

/** The Assignment of the first thread, as the window that is open now knows it. */
export class Led {
  /**
   * Read anew at each call, so another window can be put here while the ids stay.
   */
  page!: Page;
  ids: [projectId: string, threadId: string] = ['', ''];

  readonly active = () => this.page.evaluate((of) => api.invoke('assignment:getActive', ...of), this.ids);
  readonly threads = () => this.page.evaluate((projectId) => api.invoke('thread:list', projectId), this.ids[0]);
  /**
   * In the order of the tasks, parted by spaces; undefined without an Assignment, empty for one
   * without tasks.
   */
  readonly statuses = async () => (await this.active())?.content.tasks.map(({ status }) => status).join(' ');

  async reach(wanted: string): Promise<void> {
    // After a failed wait the statuses are read once more, so the message tells where the tasks
    // stand by then.
    await waitFor(async () => ((await this.statuses()) === wanted ? true : undefined), 90_000).catch(async () => {
      throw new Error(`The tasks are ${await this.statuses()}, not ${wanted}`);
    });
  }

  /** Answers when the draft is there. */
  async begin({ page }: RunningApp, model: ModelServer): Promise<void> {
    this.page = page;
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    await choose(page, 'Agent', 'Claude Code');
    await choose(page, 'Permissions', 'Full Access');
    // Must be set before the message is sent. It also replaces steps scripted before `begin`.
    model.script({ text: 'Which totals?' });
    await say(page, 'Mend the totals');
    await conversationIn(page).getByText('Which totals?').waitFor();
    this.ids = await page.evaluate(async (): Promise<[string, string]> => {
      const [thread] = await api.invoke('thread:listRecent');
      if (!thread?.settings) throw new Error('There is a thread');
      const of: [string, string] = [thread.projectId, thread.id];
      await api.invoke('agent:generateAssignmentDraft', ...of, { ...thread.settings, assignmentMode: true });
      return of;
    });
    await waitFor(async () => (await this.active()) ?? undefined, 90_000);
  }

  async signOff(): Promise<void> {
    // The result is dropped inside the page, so nothing has to be serialised on the way back.
    await this.page.evaluate((of) => api.invoke('agent:startAssignment', ...of).then(() => undefined), this.ids);
  }

  /** Chosen while the plan is a draft. */
  async letWorkersRunIn(workerScope: AssignmentWorkerScope): Promise<void> {
    await this.page.evaluate(
      async ([of, scope]) => {
        const plan = await api.invoke('assignment:getActive', ...of);
        if (!plan) throw new Error('There is a draft');
        const content = { ...plan.content, workerScope: scope };
        await api.invoke('assignment:saveDraft', ...of, content, { source: 'manual', actor: 'user' });
      },
      [this.ids, workerScope] as const,
    );
  }
}
