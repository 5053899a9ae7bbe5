/*
 * Lets the person of a played day hire assistants, set them to work and give them up, and checks
 * the runs that come of it. The deeds act through world.ask, while the checks read the runs from
 * the app's database. They share computer.journal.runs, which maps a run's id to its assistant:
 * the check of kept runs fills it, and giving an assistant up takes that one's runs out. A check
 * yields a text for each breach and nothing while its rule holds.
 */
import { ASSISTANT_SPACE_ID } from '../../src/lib/types/thread.ts';
import { UNDER_WAY_STATUSES } from '../../src/lib/workspace/thread-status.ts';
import { chance, one } from '../support/plays.ts';
import { deed } from './deeds.ts';
import type { World } from './world.ts';

// Assistants, which work every hour and when they are asked, and the runs that are left of that.

const MODEL = { harnessId: 'pi', providerId: 'lab', modelId: 'model' };
const MOST = 2;

const anyOf = async (world: World, pick: number) => one((await world.ask('assistant:list')).filter(isHired), pick);
const isHired = ({ builtin }: { builtin?: true }): boolean => !builtin;

export const ASSISTANT_DEEDS = {
  'hires an assistant': deed(1, async (world) => {
    if ((await world.ask('assistant:list')).filter(isHired).length >= MOST) return;
    const word = computer.journal.nextWord();
    await world.workspace.notices.attempt(async () => {
      const { assistant } = await world.ask('assistant:create', {
        name: `Kim ${word.slice(5)}`,
        knowledge: 'Do it.',
        scheduled: true,
        schedule: { cadence: 'hourly', times: [] },
        agents: { primary: MODEL, fallbacks: [] },
      });
      // The title has the form that a played agent reads in a prompt: “Do word-12 as 0.37” gives
      // it the word, and 0.37 picks its habit.
      await world.ask('thread:create', {
        projectId: ASSISTANT_SPACE_ID,
        providerId: MODEL.providerId,
        title: `Do ${word} as ${chance(word).toFixed(2)}`,
        titleSource: 'manual',
        assistantId: assistant.id,
        settings: MODEL,
      });
    });
  }),
  'has an assistant work at once': deed(1, async (world, pick) => {
    const assistant = await anyOf(world, pick);
    if (assistant) await world.workspace.notices.attempt(() => world.ask('assistant:runNow', assistant.id));
  }),
  'gives an assistant up': deed(1, async (world, pick) => {
    const assistant = await anyOf(world, pick);
    if (!assistant) return;
    // Forgotten before the assistant is deleted, since an entry whose run goes with it would be
    // reported as gone.
    const { runs } = computer.journal;
    for (const [id, owner] of runs) if (owner === assistant.id) runs.delete(id);
    await world.workspace.notices.attempt(() => world.ask('assistant:delete', assistant.id));
  }),
};

interface Run {
  id: string;
  owner: string;
  task: string | null;
  status: string;
}
const runsOf = ({ services: { database } }: World): Run[] =>
  database.all(
    `SELECT id, assistant_id AS owner, assistant_task_id AS task, status FROM threads
     WHERE project_id = '${ASSISTANT_SPACE_ID}' AND assistant_id IS NOT NULL ORDER BY created_at, id`,
  );

export const KEPT_RUNS = {
  *'no run of an assistant is gone without a question'(world: World) {
    const { runs } = computer.journal;
    const found = runsOf(world);
    for (const id of runs.keys()) if (!found.some((run) => run.id === id)) yield `run ${id} is gone`;
    for (const { id, owner } of found) runs.set(id, owner);
  },
};

export const ASSISTANT_TRUTHS = {
  async *'no assistant begins a task by itself that it is still at'(world: World) {
    // Asked for before the database is read, so a run that ends in the meantime no longer counts
    // as at work.
    const begun = await world.ask('assistant:listBackgroundRuns');
    const working = runsOf(world).filter(
      ({ task, status }) => task && UNDER_WAY_STATUSES.some((each) => each === status),
    );
    // The query sorts by age, so a task's oldest run is passed over. If three are at work and only
    // the third is listed as a background run, one text comes out, which speaks of 3 runs.
    for (const [task, runs] of Map.groupBy(working, (run) => run.task))
      for (const { id } of runs.slice(1))
        if (begun.some(({ runThreadId }) => runThreadId === id)) yield `${task} has ${runs.length} runs at work`;
  },
};
