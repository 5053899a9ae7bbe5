/*
 * Pulls into a checkout whose untracked files are also in the incoming commits, once as a
 * fast-forward and once with diverged branches. Identical files must not stop the pull; a
 * differing one must, with everything left in place.
 */
import { expect, test, vi } from 'vitest';
import { isolateGit, repositories } from '../../../../test/support/git-repository.ts';
import { gitInvocation } from './git-failures.ts';
import { GitService } from './git-service.ts';

isolateGit();
vi.setConfig({ testTimeout: 90_000 });
const git = new GitService();

test.each([true, false])(
  'a pull brings files that lie here in no commit if they are the same (diverged: %s)',
  async (isDiverged) => {
    using place = repositories();
    const { repo, at } = place;
    repo.commit('Start', { a: '1\n' });
    const copy = repo.publish(at('remote.git')).clone(at('copy'));
    const pull = () => gitInvocation(() => git.pullIntegrate(repo.path, { strategy: 'merge' }));
    const same = { '.gitignore': 'made/\n', 'sub folder/é.txt': 'same\n' };
    repo.write({ ...same, 'own.txt': 'mine\n' });
    // Committing `own.txt` makes the branches diverge. Otherwise it stays untracked, which is why
    // `clean` is expected to equal `isDiverged`.
    if (isDiverged) {
      repo.git('add', 'own.txt');
      repo.git('commit', '-qm', 'Ours');
    }
    copy.commit('Theirs', { ...same, b: '2\n' });
    copy.git('push', '-q');
    expect(await pull()).toMatchObject({ ok: true, value: { clean: isDiverged, behind: 0 } });
    expect([repo.read('.gitignore'), repo.read('b'), repo.read('own.txt')]).toEqual(['made/\n', '2\n', 'mine\n']);

    copy.commit('More', { 'new.txt': 'theirs\n', 'same.txt': 'same\n' });
    copy.git('push', '-q');
    repo.write({ 'new.txt': 'ours\n', 'same.txt': 'same\n' });
    expect(await pull()).toMatchObject({ ok: false });
    // One differing file is enough: `same.txt` has to survive too, though it alone would not have
    // stopped the pull.
    expect([repo.read('new.txt'), repo.read('same.txt')]).toEqual(['ours\n', 'same\n']);
  },
);
