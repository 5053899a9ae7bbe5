/*
 * Runs Assistants on a hand-made workspace that has just the parts which its constructor and
 * newOrvoConversation reach. The thread that each call would open is noted by its id.
 */
import { expect, test } from 'vitest';
import { ORVO_ASSISTANT_ID } from '../../lib/assistants/assistant.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../../lib/types/thread.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { Assistants } from './assistants.ts';

test('a new conversation with Orvo is the one in which nothing was said yet', async () => {
  const thread = (id: string, more: Partial<Thread>) =>
    ({
      id,
      projectId: ASSISTANT_SPACE_ID,
      assistantId: ORVO_ASSISTANT_ID,
      groupParticipants: [ORVO_ASSISTANT_ID],
      status: 'created',
      titleSource: 'default',
      ...more,
    }) as Thread;
  // "orvo" comes first but has a title set by hand, and "used" has already run. Both must be
  // passed over for "new".
  const threads = [
    thread('orvo', { titleSource: 'manual' }),
    thread('used', { status: 'completed' }),
    thread('new', {}),
  ];
  const begun: (string | undefined)[] = [];
  let typedIn = '';
  const assistants = new Assistants({
    api: {
      on: () => undefined,
      // The constructor loads at once, so the list channels need an answer too; an empty list
      // serves them all.
      invoke: async (channel: string) => (channel === 'assistant:createOrvoConversation' ? thread('made', {}) : []),
    },
    threads: {
      all: new Store(new Map(threads.map((each) => [each.id, each]))),
      put: () => undefined,
      putRead: async () => [],
    },
    drafts: { holds: ({ id }: Thread) => id === typedIn },
    navigation: { place: new Store({}) },
    waiting: { ranOut: new Store([]) },
    notices: { attempt: (work: () => unknown) => work() },
    // Runs make as the real one would, and keeps the id instead of opening the thread.
    beginThread: async (_place: string, make: () => Promise<Thread>) => begun.push((await make()).id),
  } as unknown as Workspace);
  await assistants.newOrvoConversation();
  // A draft now makes "new" count as touched. No untouched conversation is left, so the second
  // call has to create "made".
  typedIn = 'new';
  await assistants.newOrvoConversation();
  expect(begun).toEqual(['new', 'made']);
});
