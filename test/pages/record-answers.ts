/*
 * Answers for what a thread has done, its plan and checklist, and sticky notes. The receipt and
 * the usage figures are fixed, apart from the ids they echo and the times they take from the
 * clock. Plans, checklists and notes live in variables that one call of recordAnswers closes over,
 * so a second call starts empty. What a save or generate handler stores is what the matching get
 * handler returns later. Plans and checklists are found by thread id alone; the project id plays
 * no part.
 */
import type { StickyNote } from '../../src/lib/types/note.ts';
import type { Checklist, ThreadPlan } from '../../src/lib/types/plan.ts';
import type { RunReceipt } from '../../src/lib/types/run-receipt.ts';
import type { Handlers } from './stand-in.ts';

const HOUR = 3_600_000;
/**
 * The status type is taken from RunReceipt, so a status the receipt doesn't know fails the type
 * check here.
 */
const file = (path: string, status: RunReceipt['files'][number]['status'], additions: number, deletions: number) => ({
  path,
  status,
  additions,
  deletions,
  binary: false,
});

/** What a thread did, what somebody plans for it, and notes that belong to none. */
export function recordAnswers(): Handlers {
  const plans = new Map<string, ThreadPlan>();
  const checklists = new Map<string, Checklist>();
  // Deleting and reordering put a new array here instead of changing the old one, so handlers have
  // to read the variable afresh and keep no reference to the array.
  let stickies: StickyNote[] = [];
  // Returns the stored object itself, so the handlers below can change a note through it. An
  // unknown id throws.
  const sticky = (id: string) => {
    const note = stickies.find((each) => each.id === id);
    if (!note) throw new Error('Sticky note not found');
    return note;
  };
  // The sums below are written out by hand and have to follow the lists beside them. The receipt's
  // files give 46 + 18 + 0 = 64 additions and 0 + 41 + 31 = 72 deletions. The tokens give 4,200 +
  // 6,100 + 180,000 = 190,300, which over 3 turns is 63,433 per turn.
  return {
    'receipt:read': (projectId, threadId) => ({
      state: 'ready',
      projectId,
      threadId,
      scope: { id: 'default', name: 'Default' },
      baseSha: 'a',
      headSha: 'c',
      readAt: Date.now(),
      commits: [
        {
          hash: 'c',
          shortHash: '9f31c07',
          subject: 'Send an idempotency key with every attempt',
          author: 'Maria',
          at: Date.now() - HOUR,
        },
        {
          hash: 'b',
          shortHash: '41d8aa2',
          subject: 'Decide on retries in one place, so that the sender and the worker agree',
          author: 'Maria',
          at: Date.now() - 3 * HOUR,
        },
      ],
      files: [
        file('src/webhooks/retry-policy.ts', 'added', 46, 0),
        file('src/webhooks/sender.ts', 'modified', 18, 41),
        file('src/webhooks/backoff.ts', 'deleted', 0, 31),
      ],
      uncommitted: [file('docs/webhooks.md', 'modified', 12, 3)],
      checks: [
        {
          command: 'npx vitest run test/webhooks',
          outcome: 'failed',
          exitCode: 1,
          tail: '… FAIL sender.test.ts > sends the same key with every attempt\nTests 1 failed, 31 passed (32)',
        },
        { command: 'npm run typecheck', outcome: 'passed' },
        { command: 'npx vitest run test/webhooks', outcome: 'passed', exitCode: 0, tail: 'Tests 32 passed (32)' },
      ],
      totals: { files: 3, additions: 64, deletions: 72 },
      uncommittedTotals: { files: 1, additions: 12, deletions: 3 },
      checkCounts: { passed: 2, failed: 1, aborted: 0 },
      truncated: { commits: false, files: false, uncommitted: false },
    }),
    'thread:harnessUsage': (projectId, threadId) => [
      {
        projectId,
        threadId,
        harnessId: 'claude-code',
        providerId: 'anthropic',
        modelId: 'opus',
        messageCount: 9,
        costUsd: 0.43,
        durationMs: 0,
        firstUsedAt: 0,
        lastUsedAt: 0,
        pricedCostEvents: 9,
        unavailableCostEvents: 0,
        estimatedCostEvents: 0,
        tokens: { input: 4_200, output: 6_100, reasoning: 0, cacheRead: 180_000, cacheWrite: 0, total: 190_300 },
      },
    ],
    'thread:efficiencyKpis': () => ({
      turns: 3,
      costPerTurnUsd: 0.14,
      tokensPerTurn: 63_433,
      outputTokensPerTurn: 2_033,
      durationPerTurnMs: 84_000,
      cachedInputShare: 0.98,
      successShare: 1,
    }),
    'plan:get': (_projectId, id) => plans.get(id) ?? null,
    'plan:save': (_projectId, threadId, content) => {
      // Saving replaces the whole plan, so one that was approved has to be approved again.
      const plan = { threadId, content, approved: false, createdAt: Date.now() };
      plans.set(threadId, plan);
      return plan;
    },
    'plan:approve': (_projectId, id) =>
      Object.assign(plans.get(id) ?? {}, { approved: true, approvedAt: Date.now() }) as ThreadPlan,
    'checklist:get': (_projectId, id) => checklists.get(id) ?? null,
    'checklist:generate': (_projectId, threadId, plan) => {
      // A line counts when it starts with a dash and a space at its very beginning. The index is
      // taken after the filter: "Intro\n- a\n- b" gives item-0 with "a" and item-1 with "b".
      const items = plan
        .split('\n')
        .filter((line) => line.startsWith('- '))
        .map((line, index) => ({
          id: `item-${index}`,
          content: line.slice(2),
          status: 'pending' as const,
          threadId,
          notes: '',
        }));
      const checklist = { threadId, items, immutable: false, createdAt: Date.now() };
      // Takes the place of an earlier checklist of this thread, whose statuses and evidence go
      // with it.
      checklists.set(threadId, checklist);
      return checklist;
    },
    'checklist:updateItem': (_projectId, id, itemId, status, evidence) => {
      // An unknown checklist or item changes nothing; the answer is then null or the checklist as
      // it was.
      const item = checklists.get(id)?.items.find((each) => each.id === itemId);
      // Object.assign passes over an undefined source, so a call without evidence leaves the
      // earlier evidence standing.
      if (item) Object.assign(item, { status }, evidence && { evidence });
      return checklists.get(id) ?? null;
    },
    'note:listSticky': () => stickies.map(({ body: _body, ...note }) => note),
    'note:getSticky': (id) => sticky(id),
    'note:createSticky': (look) => {
      // The look is spread first, so that the id, the empty body and the times win over anything
      // it carries.
      const note = { ...look, id: crypto.randomUUID(), body: '', createdAt: Date.now(), updatedAt: Date.now() };
      stickies.push(note);
      return note;
    },
    'note:updateSticky': (id, look) => {
      Object.assign(sticky(id), look);
    },
    'note:saveStickyBody': (id, body, look) => {
      // Makes the note when the id is unknown, which is why the lookup below can't throw. The look
      // counts just for a note made here; one that exists keeps its own.
      if (!stickies.some((note) => note.id === id))
        stickies.push({ ...look, id, body, createdAt: Date.now(), updatedAt: Date.now() });
      sticky(id).body = body;
    },
    'note:deleteSticky': (id) => {
      stickies = stickies.filter((note) => note.id !== id);
    },
    'note:reorderSticky': (ids) => {
      // The ids decide what remains, so they have to name every note. An unknown id throws before
      // the assignment, and the old order stays.
      stickies = ids.map(sticky);
    },
  };
}
