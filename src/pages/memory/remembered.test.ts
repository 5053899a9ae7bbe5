/*
 * Checks that two saves of one memory at once both last, and that saving one that is gone fails.
 * The fake invoke answers with a single list, whatever the channel, and replaces it on
 * memory:saveEntries.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { TextKeeper } from '../../../test/support/text-keeper.ts';
import type { MemoryEntry } from '../../lib/types/memory.ts';
import { Notices } from '../state/notices.ts';
import type { Workspace } from '../state/workspace.ts';
import { Remembered } from './remembered.ts';

afterEach(() => void vi.unstubAllGlobals());

test('what is saved of a memory at once is kept together, and nothing counts as saved that is gone', async () => {
  // The constructor listens for focus; with this the test needs no window.
  vi.stubGlobal('addEventListener', () => undefined);
  const entry = {
    id: 'm',
    label: 'Amounts',
    content: 'Integer cents',
    enabled: true,
    scopes: [],
  } as unknown as MemoryEntry;
  let stored: unknown = [entry];
  const invoke = async (channel: string, given: unknown) => {
    if (channel === 'memory:saveEntries') stored = given;
    return stored;
  };
  const remembered = new Remembered({
    api: { invoke, on: () => () => undefined },
    notices: new Notices(),
    keptTexts: new TextKeeper().nextPage(),
  } as unknown as Workspace);
  // Both begin with the same old entry. Side by side, the later one would write the old label
  // back; in turn, it reads what the first one stored.
  await Promise.all([remembered.save(entry, { label: 'Money' }), remembered.save(entry, { enabled: false })]);
  expect(stored).toMatchObject([{ label: 'Money', enabled: false }]);

  // The entry is not found in an empty list, so the save is refused before it stores anything.
  stored = [];
  await expect(remembered.save(entry, { content: 'Whole cents' })).rejects.toThrow('nothing is saved');
});
