/*
 * Takes the conflict store through a restart of the app. Each start builds a new Checkout on the
 * next page of one shared TextKeeper, so a settlement made in the first can reach the second only
 * through the kept texts. Dropping the file afterwards has to empty the keeper as well.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { TextKeeper } from '../../../test/support/text-keeper.ts';
import type { Workspace } from '../state/workspace.ts';
import { Checkout } from './checkout.ts';

afterEach(() => vi.unstubAllGlobals());

test('what was decided in a conflict outlives the app, and goes with the conflict', async () => {
  const keeper = new TextKeeper();
  const hunk = { startLine: 1, endLine: 5, oursLabel: '', theirsLabel: '', ours: 'a', theirs: 'b', base: null };
  const analysis = { path: 'f', content: '<<<<<<<\na\n=======\nb\n>>>>>>>\n', hunks: [hunk] };
  const answers: Record<string, unknown> = {
    'git:analyzeConflict': analysis,
    'git:prepareConflictWorkFile': { analysis, content: '', hunks: [] },
  };
  const start = async () => {
    const api = { on: () => () => {}, invoke: async (channel: string) => answers[channel] };
    const keptTexts = keeper.nextPage();
    // The kept texts are waited for before open looks for one, or it could find nothing to carry
    // over.
    await keptTexts.loaded;
    const { conflicts } = new Checkout({ api, keptTexts } as unknown as Workspace, { projectId: 'p' });
    await conflicts.open('f');
    return conflicts;
  };
  const before = await start();
  before.settle('f', 0, { how: 'incoming' });
  const after = await start();
  expect(after.documents.get().get('f')?.conflicts[0]).toMatchObject({ settlement: { how: 'incoming' } });
  // No path is named, so 'f' leaves the documents and its kept text goes with it.
  after.keepOnly([]);
  expect(keeper.texts.size).toBe(0);
});
