/*
 * Follows a recap from an agent's text to a saved assistant: it is read into rundown, knowledge
 * and plan, turned into a patch, and judged settled or still waiting. The last test holds the plan
 * schema against the same sample plan, so that what the schema accepts and what the reader takes
 * stay in step.
 */
import { Ajv } from 'ajv';
import { expect, test } from 'vitest';
import { ASSISTANT_PLAN_JSON_SCHEMA } from './contract.ts';
import type { Assistant } from '../types/assistant.ts';
import { patchOfRecap, readAssistantRecap, recapIsSettled } from './recap.ts';

const PLAN = {
  name: 'Kim',
  scheduled: true,
  scheduleName: 'Morning digest',
  schedule: { cadence: 'weekdays', times: ['8:30'] },
  connections: [{ name: 'Slack' }, { name: 'Ledger', setup: 'Install the ledger server' }],
  delivery: { channel: 'in-app' },
  priority: { timeliness: 'today', impact: 'team' },
};
/**
 * Has a code fence of its own, so a reader that ended the block at the first closing fence would
 * lose the last line.
 */
const KNOWLEDGE = ['## Manner', 'Brief.', '```sh', 'date', '```', 'Then write.'].join('\n');
const recap = (plan: string) =>
  ['Kim writes every morning.', '```knowledge', KNOWLEDGE, '```', '', '```assistant', plan, '```'].join('\n');

test('a recap is read whole, and saving it changes what the plan names', () => {
  const read = readAssistantRecap(recap(JSON.stringify(PLAN, null, 2)));
  expect(read).toEqual({ rundown: 'Kim writes every morning.', knowledge: KNOWLEDGE, plan: PLAN });
  // The time `8:30` gains its leading zero, and `Slack` finds the utility `slack` despite the
  // capital. `Ledger` matches none, so it keeps an empty id, its setup prompt and the mark that it
  // is required.
  expect(patchOfRecap(read!, { scheduled: false }, [{ id: 'slack-mcp', name: 'slack', kind: 'mcp' }])).toEqual({
    knowledge: KNOWLEDGE,
    name: 'Kim',
    scheduled: true,
    scheduleName: 'Morning digest',
    schedule: { cadence: 'weekdays', times: ['08:30'] },
    connections: [
      { utilityId: 'slack-mcp', label: 'Slack', kind: 'mcp' },
      { utilityId: '', label: 'Ledger', required: true, setup: 'Install the ledger server' },
    ],
    delivery: { channel: 'in-app' },
    priority: { timeliness: 'today', impact: 'team' },
  });
  // A plan for running on demand turns `scheduled` off, although the assistant had it on.
  const onDemand = { ...read!, plan: { scheduled: false, schedule: null, connections: [] } };
  expect(patchOfRecap(onDemand, { scheduled: true }, [])).toEqual({
    knowledge: KNOWLEDGE,
    scheduled: false,
    connections: [],
  });
  // A time that can't be read drops the clock from the patch, and the knowledge is saved all the
  // same.
  const unreadable = { ...read!, plan: { schedule: { cadence: 'daily', times: ['9 in the morning'] } } };
  expect(patchOfRecap(unreadable, { scheduled: true }, [])).toEqual({ knowledge: KNOWLEDGE, scheduled: true });
});

test('a recap waits until it is saved, or until what it names is changed by hand', () => {
  const read = readAssistantRecap(recap(JSON.stringify(PLAN)))!;
  const draft = { knowledge: '', scheduled: false, schedule: null, updatedAt: 5 } as Assistant;
  const known = { ...draft, knowledge: KNOWLEDGE, knowledgeUpdatedAt: 1 };
  const schedule = { cadence: 'weekdays' as const, times: ['08:30'] };
  // The recap stands at time 3: stamps of 1 and 2 lie before it, 4 and 5 after it.
  const settled = (assistant: Assistant) => recapIsSettled(read, 3, assistant);
  expect(settled(draft)).toBe(false);
  // It was renamed or pinned since: the clock that was agreed on is still to be saved.
  expect(settled(known)).toBe(false);
  expect(settled({ ...known, scheduled: true, schedule, scheduleUpdatedAt: 4 })).toBe(true);
  // Knowledge and clock match the recap, but each stamp lies before it, so nothing shows that it
  // was saved.
  expect(settled({ ...known, scheduled: true, schedule, scheduleUpdatedAt: 1, updatedAt: 2 })).toBe(false);
  // Another clock than the agreed one, set after the recap, settles it too: the later choice by
  // hand stands.
  expect(
    settled({ ...known, scheduled: true, schedule: { ...schedule, times: ['10:00'] }, scheduleUpdatedAt: 4 }),
  ).toBe(true);
  expect(settled({ ...known, knowledge: 'Other', knowledgeUpdatedAt: 4 })).toBe(true);
});

// Three ways to fail: JSON that breaks off, a list where an object is needed, and a recap without
// its last closing fence, which `slice` cuts off with the line break before it. That third text is
// already a whole recap, so the test doesn't wrap it again.
test.each(['{"schedule":', '[]', recap('{}').slice(0, -4)])('%j makes no recap', (plan) => {
  expect(readAssistantRecap(plan.startsWith('Kim') ? plan : recap(plan))).toBeUndefined();
});

test('the schema takes a plan, and refuses one whose clock lacks its times', () => {
  const takes = new Ajv({ strict: false }).compile(ASSISTANT_PLAN_JSON_SCHEMA);
  expect(takes(PLAN)).toBe(true);
  expect(takes({ schedule: null, connections: [] })).toBe(true);
  // The first two lack what their cadence requires, `onceAt` and `times`; the third has its times,
  // but no clock shows 24:00.
  for (const schedule of [{ cadence: 'once' }, { cadence: 'daily' }, { cadence: 'weekly', times: ['24:00'] }])
    expect(takes({ schedule, connections: [] })).toBe(false);
});
