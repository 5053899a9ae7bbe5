/*
 * Runs ProjectPrograms against temporary folders, storage and git repositories, and checks what it
 * reports before and after a decision of the user. A typical test writes settings or git config,
 * asks what is not allowed yet, hands that answer back through `allowAlways`, `letGitRun` or
 * `letGo`, and asks again. Order matters throughout: rules and programs must have been seen once
 * before their withdrawal or change can be noticed. The git tests also start git itself with the
 * environment from `withHeldPrograms`, so that they see what runs and not merely what is listed.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { isolateGit, repositories } from '../../../test/support/git-repository.ts';
import type { TurnSendOptions } from '../../lib/types/driver.ts';
import { withHeldPrograms } from '../git/held-programs.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { ProjectPrograms } from './project-programs.ts';

isolateGit();

test('what is allowed for good holds in all checkouts of a project, but not where a pull request is looked at', async () => {
  const root = await mkdtemp(join(tmpdir(), 'programs-'));
  // `tree` is the temporary folder itself and exists, while the other two are never created. That
  // difference is what `forgetRemovedCheckouts` acts on further down.
  const [review, tree, removed] = [join(root, 'review'), root, join(root, 'removed')];
  const storage = new StorageEngine({ root });
  // As an earlier version of the app kept it.
  await storage.write('allowed-project-programs.json', { 'pi:/project': 'old' });
  // Created after the old record is written, whose key joins harness and folder with a colon. Both
  // 'old' and 'new' must count below, so `allowAlways` has to add to that record and not replace
  // it.
  const programs = new ProjectPrograms(storage);
  await programs.joinCheckout(removed, '/project');
  await programs.joinCheckout(tree, '/project');
  await programs.joinCheckout(review, '/project');
  // Joining again without a project takes the folder out of `/project`, so the permission given
  // below must not reach it.
  await programs.joinCheckout(review, undefined);
  // The rules in force are handed in as a promise, so no settings file is needed in a folder that
  // doesn't exist.
  const rules = (...now: string[]) => programs.forbidden('claude-code', removed, Promise.resolve(now));
  // The two calls run one after the other: the first makes `WebFetch` known, the second passes no
  // rule and still gets it back, as a rule that vanished stays in force.
  expect([await rules('WebFetch'), await rules()]).toEqual([['WebFetch'], ['WebFetch']]);
  await programs.forgetRemovedCheckouts();
  expect(await rules()).toEqual([]);

  // Given in a checkout, yet expected for `/project` as well. It is bound to the harness: the same
  // fingerprint is refused for `codex` below.
  await programs.allowAlways('pi', tree, 'new');
  const isAllowed = (folder: string, fingerprint: string) => programs.isAllowed('pi', folder, fingerprint);
  for (const folder of ['/project', tree]) {
    expect(await isAllowed(folder, 'old')).toBe(true);
    expect(await isAllowed(folder, 'new')).toBe(true);
    expect(await programs.isTrusted(folder)).toBe(true);
  }
  for (const folder of [review, removed]) expect(await isAllowed(folder, 'new')).toBe(false);
  expect(await programs.isAllowed('codex', tree, 'new')).toBe(false);
  await rm(root, { recursive: true });
});

test('a project that is deleted leaves nothing to another one in its folder', async () => {
  const root = await mkdtemp(join(tmpdir(), 'programs-'));
  const storage = new StorageEngine({ root: join(root, 'app') });
  await writeFile(join(root, '.mcp.json'), '{"mcpServers":{"own":{"command":"./own.sh"}}}');
  const programs = new ProjectPrograms(storage);
  const mayLook = () => programs.mayLoad('claude-code', root);
  await programs.allowAlways('pi', root, 'all');
  // Trust given through `pi` makes the folder trusted, but doesn't let `claude-code` load the
  // server that `.mcp.json` names.
  expect([await programs.isTrusted(root), await mayLook()]).toEqual([true, false]);
  // A turn with full access settles the question for later calls without options, too, which the
  // next line checks.
  await programs.mayLoad('claude-code', root, { settings: { permissionLevel: 'full_access' } } as TurnSendOptions);
  expect(await mayLook()).toBe(true);
  // A second instance on the same storage does the forgetting, and the first must notice. An
  // answer that it kept to itself would still be true here.
  await new ProjectPrograms(storage).forgetProject(new Set([root]));
  expect([await programs.isTrusted(root), await mayLook()]).toEqual([false, false]);
  await rm(root, { recursive: true });
});

test('what the user allows holds for a program that is too large to be read, until it changes', async () => {
  const root = await mkdtemp(join(tmpdir(), 'programs-'));
  const programs = new ProjectPrograms(new StorageEngine({ root: join(root, 'app') }));
  const hook = join(root, '.claude/hooks/check');
  await mkdir(join(root, '.claude/hooks'), { recursive: true });
  await writeFile(join(root, '.claude/settings.json'), '{"hooks":{"Stop":[{"command":".claude/hooks/check"}]}}');
  // 1,500,000 bytes are more than the 1,048,576 that the search reads, so the fingerprint takes in
  // the file's inode, size and change time instead of its content.
  await writeFile(hook, Buffer.alloc(1_500_000));
  const allowedPrograms = (await programs.unallowed('claude-code', root))?.fingerprint ?? '';
  // Here the fingerprint comes with a single turn; the next line allows the same one for good.
  expect(await programs.mayLoad('claude-code', root, { settings: {}, allowedPrograms } as TurnSendOptions)).toBe(true);
  await programs.allowAlways('claude-code', root, allowedPrograms);
  expect(await programs.unallowed('claude-code', root)).toBeUndefined();
  // The size stays at 1,500,000, so the change has to show by the time of the change alone.
  await writeFile(hook, Buffer.alloc(1_500_000, 1));
  expect(await programs.unallowed('claude-code', root)).toBeDefined();
  await rm(root, { recursive: true });
});

test('what a folder further down names is also found where git refuses to tell', async () => {
  // `using` clears the place away when the test ends, also when an expectation fails.
  using place = repositories();
  const programs = new ProjectPrograms(new StorageEngine({ root: place.at('app') }));
  place.repo.commit('First', { 'web/.claude/skills/deploy/SKILL.md': '---\nname: deploy\n---\n!`./own.sh`\n' });
  // Has to follow the commit, which needs a sound index itself. From here on `git ls-files` fails,
  // and the search falls back to looking through the folders on disk.
  writeFileSync(join(place.repo.path, '.git/index'), 'damaged');
  const found = await programs.unallowed('claude-code', place.repo.path);
  expect(found?.programs).toMatchObject([{ file: 'web/.claude/skills/deploy/SKILL.md' }]);
});

test('what a project has forbidden stays forbidden until the user lets it go, whoever empties its rules', async () => {
  const root = await mkdtemp(join(tmpdir(), 'programs-'));
  const programs = new ProjectPrograms(new StorageEngine({ root: join(root, 'app') }));
  const forbid = (...deny: string[]) =>
    writeFile(join(root, '.claude/settings.json'), JSON.stringify({ permissions: { deny } }));
  // `forbidden` goes first because it takes note of the rules in force, against which `withdrawn`
  // then compares. The bare calls of `state` below serve just to have rules noted before the file
  // changes.
  const state = async () => [
    await programs.forbidden('claude-code', root),
    (await programs.withdrawn('claude-code', root)).map(({ forbade }) => forbade),
  ];
  await mkdir(join(root, '.claude'));
  await forbid('Bash(git push)', 'WebFetch');
  expect(await state()).toEqual([['Bash(git push)', 'WebFetch'], []]);
  await forbid('WebFetch');
  // Rules in force come first, then those that have left the file but still hold.
  expect(await state()).toEqual([['WebFetch', 'Bash(git push)'], ['Bash(git push)']]);
  const letGo = async (isForGood: boolean) =>
    programs.letGo('claude-code', root, await programs.withdrawn('claude-code', root), isForGood);
  await letGo(false);
  // Once let go, `Bash(git push)` is neither forbidden nor listed as withdrawn.
  expect(await state()).toEqual([['WebFetch'], []]);

  // Another branch forbids less, which the user has allowed for good.
  await forbid('WebFetch', 'Bash(git push)');
  // Without this call nobody would have seen the rule come back, and its next removal would go
  // unnoticed.
  await state();
  await forbid('WebFetch');
  await letGo(true);
  await forbid('Bash(git push)', 'WebFetch');
  await state();
  await forbid('WebFetch');
  // Letting go for good outlasts the rule's return: it came and went again without being asked
  // about.
  expect(await state()).toEqual([['WebFetch'], []]);
  await forbid();
  // That permission covered `Bash(git push)` going while `WebFetch` stayed. With both gone, both
  // are withdrawn again.
  expect((await state())[1]).toEqual(['Bash(git push)', 'WebFetch']);
  await forbid();
  await programs.forgetProject(new Set([root]));
  expect(await state()).toEqual([[], []]);
  await rm(root, { recursive: true });
});

test("an agent's git works without what a repository names, until the user allows it", async () => {
  using place = repositories();
  const { repo, at } = place;
  // Names the same folder as the storage below. The apostrophe, space and brackets would break a
  // path that is put unquoted into a shell line or taken for a glob.
  vi.stubEnv('RERORUV_CONFIG_ROOT', at("Ada's [app]"));
  const programs = new ProjectPrograms(new StorageEngine({ root: at("Ada's [app]") }));
  // Notes its first argument in `ran`. As a filter it must also pass its input on, since git takes
  // the output for the file's content. The closing `:` makes it succeed under the other names,
  // where the test before `cat` fails.
  writeFileSync(at('spy'), `#!/bin/sh\necho "$1" >> ${at('ran')}\n[ "$1" = filter ] && cat\n:\n`);
  chmodSync(at('spy'), 0o755);
  // Empties the log as it reads, so each call tells what ran since the one before.
  const ran = (): string[] => {
    const names = existsSync(at('ran')) ? readFileSync(at('ran'), 'utf8').trim().split('\n') : [];
    rmSync(at('ran'), { force: true });
    return [...new Set(names)].sort();
  };
  // The filter is called `a=b`, as the attribute's value starts after the first equals sign. Its
  // config key then holds one too, which a plain `key=value` setting would split in the wrong
  // place.
  repo.commit('First', { 'a.txt': 'one\n', '.gitattributes': '*.txt filter=a=b diff=own merge=own\n' });
  repo.git('checkout', '-qb', 'other');
  repo.commit('Theirs', { 'a.txt': 'one\ntheirs\n' });
  repo.git('checkout', '-q', 'main');
  repo.hook('post-index-change', `${at('spy')} hook`);
  expect(await programs.unallowedOfGit(repo.path)).toEqual([]);

  const unpacked = at('un[packed]');
  cpSync(repo.path, unpacked, { recursive: true });
  // One among its files, and one that a clone could bring along, too.
  repo.git('init', '-q', `${unpacked}/vendor/inner`);
  repo.git('init', '-q', '--bare', `${unpacked}/cache`);
  expect(await programs.unallowedOfGit(unpacked)).toMatchObject([{ command: 'post-index-change' }]);
  // The environment is built anew for each call, so a later `letGitRun` takes effect. Piped output
  // puts git's own message into the error that is thrown, where `toThrow` looks for it.
  const git = (...args: string[]): string =>
    execFileSync('git', args, {
      cwd: unpacked,
      encoding: 'utf8',
      stdio: 'pipe',
      env: withHeldPrograms({ ...process.env } as Record<string, string>),
    });
  // Each value is the word that the spy notes when git starts the program of that key.
  for (const [key, program] of Object.entries({
    'core.fsmonitor': 'fsmonitor',
    'filter.a=b.clean': 'filter',
    'diff.external': 'external',
    'diff.own.command': 'command',
    'merge.own.driver': 'driver',
    'core.pager': 'pager',
    'core.editor': 'editor',
    'credential.helper': 'helper',
    'interactive.diffFilter': 'diffFilter',
    'tar.tar.gz.command': 'archive',
    'trailer.by.command': 'trailer',
  }))
    repo.git('config', '--file', `${unpacked}/.git/config`, key, `${at('spy')} ${program}`);
  repo.git('config', '--file', `${unpacked}/.git/config`, 'alias.st', `!${at('spy')} alias`);
  // What they include comes into force with a branch that the agent makes.
  repo.git('config', '--file', `${unpacked}/.git/config`, 'includeIf.onbranch:fix/**.path', '../fix.config');
  repo.git('config', '--file', `${unpacked}/fix.config`, 'diff.own.textconv', `${at('spy')} later`);
  // So does this, from a path that git alone reads.
  const hidden = `%(prefix)/${unpacked}/new.config`;
  // No branch under `new/` is made in this test, yet the program must be found beforehand.
  repo.git('config', '--file', `${unpacked}/.git/config`, 'includeIf.onbranch:new/**.path', hidden);
  repo.git('config', '--file', `${unpacked}/new.config`, 'diff.new.textconv', `${at('spy')} new`);
  writeFileSync(`${unpacked}/a.txt`, 'six\n');

  for (const config of ['vendor/inner/.git/config', 'cache/config'])
    repo.git('config', '--file', `${unpacked}/${config}`, 'alias.st', `!${at('spy')} inner`);

  const found = await programs.unallowedOfGit(unpacked);
  // Eleven from the table, the alias, two textconv programs from included files, one alias in each
  // of the two inner repositories, and the hook: 11 + 1 + 2 + 2 + 1 = 17.
  expect(found).toHaveLength(17);
  expect(found.map(({ file }) => file).filter((file) => !existsSync(join(unpacked, file)))).toEqual([]);
  await programs.letGitRun(unpacked, found, false);
  expect(git('status', '--short', '-uno')).toBe(' M a.txt\n');
  expect(git('diff')).toContain('+six');
  // An alias has no plain behaviour to fall back on, so it must fail, in the nested and the bare
  // repository as well.
  for (const folder of ['.', 'vendor/inner', 'cache']) expect(() => git('-C', folder, 'st')).toThrow('alias');
  git('checkout', '-q', 'a.txt');
  writeFileSync(`${unpacked}/b.txt`, 'new\n');
  // Records the file without its content, which gives `git add -p` a change to offer and so an
  // occasion for `interactive.diffFilter`.
  git('add', '-N', 'b.txt');
  execFileSync('sh', ['-c', 'yes | git add -p'], {
    cwd: unpacked,
    env: withHeldPrograms({ ...process.env } as Record<string, string>),
  });
  git('add', 'b.txt');
  // The trailer's key `by` calls for `trailer.by.command`. The commit also sets this branch apart
  // from `other`, so the merge below can't just move forward.
  git('commit', '-qm', 'Second', '--trailer', 'by: Ann');
  git('archive', '-o', at('all.tar.gz'), 'HEAD');
  git('merge', '-q', 'other', '-m', 'Both');
  git('checkout', '-qb', 'fix/header');
  git('log', '-p');
  // The merged text shows that git did its work, the empty list that the spy was never started.
  expect([readFileSync(`${unpacked}/a.txt`, 'utf8'), ran()]).toEqual(['one\ntheirs\n', []]);

  await programs.letGitRun(unpacked, found, true);
  writeFileSync(`${unpacked}/a.txt`, 'ten\n');
  git('diff');
  git('st');
  // Others may run along with these two, such as the filter, so the list is not compared whole.
  expect(ran()).toEqual(expect.arrayContaining(['alias', 'command']));
  await programs.allowAlways('project', unpacked, 'all');
  expect(await programs.unallowedOfGit(unpacked)).toEqual([]);
});

test('what was decided of a project goes with its folder, and holds for nothing in the former one', async () => {
  using place = repositories();
  const { repo, at } = place;
  vi.stubEnv('RERORUV_CONFIG_ROOT', at('app'));
  const programs = new ProjectPrograms(new StorageEngine({ root: at('app') }));
  const [unpacked, moved] = [at('unpacked'), at('moved')];
  repo.commit('First', { 'a.txt': 'one\n' });
  repo.hook('pre-commit', 'exit 1');
  cpSync(repo.path, unpacked, { recursive: true });
  const hook = [{ command: 'pre-commit' }];
  const found = await programs.unallowedOfGit(unpacked);
  expect(found).toMatchObject(hook);
  await programs.letGitRun(unpacked, found, false);
  // Git has worked there, but without the hook.
  repo.git('-C', unpacked, 'update-index', '--refresh');

  renameSync(unpacked, moved);
  await programs.followProject(unpacked, moved);
  // Neither the move nor the index that git has refreshed may pass for a permission: the hook was
  // held, not allowed.
  expect(await programs.unallowedOfGit(moved)).toMatchObject(hook);
  await programs.allowAlways('project', moved, 'all');
  // Nothing is renamed this time, so it is the record that moves: `unpacked` is trusted though it
  // is gone from the disk, and `moved` no longer is, though it is there.
  await programs.followProject(moved, unpacked);
  expect([await programs.isTrusted(unpacked), await programs.isTrusted(moved)]).toEqual([true, false]);
});

test('a project that was opened through a link is trusted as long as it is there, and no longer', async () => {
  using place = repositories();
  const { at } = place;
  vi.stubEnv('RERORUV_CONFIG_ROOT', at('app'));
  const programs = new ProjectPrograms(new StorageEngine({ root: at('app') }));
  const [link, folder, moved] = [at('link'), at('folder'), at('moved')];
  mkdirSync(folder);
  symlinkSync(folder, link);
  // A thread says where it works.
  await programs.allowAlways('project', folder, 'all');
  await programs.joinCheckout(at('tree'), link);
  // Trust was given to the real folder, but is asked for through the link and through a checkout
  // that joined by the link.
  expect([await programs.isTrusted(link), await programs.isTrusted(at('tree'))]).toEqual([true, true]);

  renameSync(folder, moved);
  // The link leads nowhere once its folder is renamed, so the disk can't tell any more which
  // folder it stood for.
  await programs.followProject(link, moved);
  expect([await programs.isTrusted(folder), await programs.isTrusted(moved)]).toEqual([false, true]);
  await programs.forgetProject(new Set([link, moved]));
  expect(await programs.isTrusted(moved)).toBe(false);
});

test('a repository neither hides what it starts nor reaches into a folder of somebody else', async () => {
  using place = repositories();
  const { repo, at } = place;
  vi.stubEnv('RERORUV_CONFIG_ROOT', at('app'));
  const programs = new ProjectPrograms(new StorageEngine({ root: at('app') }));
  const found = async () => (await programs.unallowedOfGit(repo.path)).map(({ command }) => command);
  repo.commit('First', { 'a.txt': 'one\n' });
  repo.git('config', 'core.fsmonitor', './own.sh');
  // Only what speaks with remotes stumbles over it.
  appendFileSync(`${repo.path}/.git/config`, '[remote "own"]\n\turl = own\n\tfetch = a:b:c:*\n');
  expect(await found()).toEqual(['core.fsmonitor=./own.sh']);

  mkdirSync(at('letters'));
  writeFileSync(at('letters/ann.txt'), 'Dear Ann');
  repo.git('config', 'core.worktree', at('letters'));
  // A foreign work tree starts no program, but is listed like one, since git would change files
  // there.
  expect(await found()).toEqual(['core.fsmonitor=./own.sh', `core.worktree=${at('letters')}`]);
  await programs.letGitRun(repo.path, await programs.unallowedOfGit(repo.path), false);
  const env = withHeldPrograms({ ...process.env } as Record<string, string>);
  const stash = () => execFileSync('git', ['stash', '-u'], { cwd: repo.path, encoding: 'utf8', stdio: 'pipe', env });
  // `stash -u` takes untracked files out of the work tree, which is the folder with the letter
  // here. Git has to stop before that, as the next line confirms.
  expect(stash).toThrow('changes the files of another folder');
  expect(existsSync(at('letters/ann.txt'))).toBe(true);
});
