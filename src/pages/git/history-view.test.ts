import { expect, test } from 'vitest';
import type { GitCommit, GitRemoteUpdate } from '../../lib/types/source-control/git.ts';
import { byPush } from './history-view.tsx';

test('a commit that was merged with fetched ones stands under the push that took it along', () => {
  const commits = [
    { hash: 'next', parents: ['merge'], unpushed: true },
    { hash: 'merge', parents: ['own', 'theirs'] },
    { hash: 'theirs', parents: ['start'] },
    { hash: 'own', parents: ['start'] },
    { hash: 'start', parents: [] },
  ] as unknown as GitCommit[];
  const at = (hours: number) => new Date(2026, 0, 5, hours).getTime();
  const updates = [
    { sha: 'merge', kind: 'push', at: at(12) },
    { sha: 'theirs', kind: 'fetch', at: at(11) },
  ] as GitRemoteUpdate[];
  const groups = byPush(commits, { upstream: 'origin/main' }, updates, at(13));
  expect([...groups].map(([name, members]) => [name.split(' ')[0], members.map(({ hash }) => hash)])).toEqual([
    ['Not', ['next']],
    ['Pushed', ['merge', 'own']],
    ['Fetched', ['theirs', 'start']],
  ]);
});
