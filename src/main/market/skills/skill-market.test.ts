/*
 * Exercises the skill market from page reading to install, update and removal against a test
 * server, a repository and temporary home and project folders. One helper builds that world with a
 * real record store and update service, and the tests drive it by committing upstream, editing the
 * copies and running update passes. The order of steps within a test matters, since later
 * expectations rest on records and copies that earlier steps left behind.
 */
import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { skillText } from '../../../../test/support/market-server.ts';
import type { SkillInstallRequest } from '../../../lib/types/tools/skill-market.ts';
import { testMarket } from '../test-market.ts';
import { embeddedLeaderboard, skillDetailMetadata } from './market-pages.ts';
import type { SkillContext } from './skill-context.ts';
import { SkillInstallRecordStore } from './skill-install-record-store.ts';
import { installMarketSkill } from './skill-installer.ts';
import { listInstalledSkillLocations, uninstallMarketSkill } from './skill-locations.ts';
import { SkillMarket } from './skill-market.ts';
import { SkillUpdateService } from './skill-update-service.ts';

/**
 * The installed name of skill `notes` from `acme/tools`, which carries the source as well as the
 * ID.
 */
const NAME = 'acme-x2f-tools--notes';

/**
 * Sets up one repository with a single skill of two files, one project `p`, and a context like the
 * one the app builds. Callers take the result with `using`, so the world is disposed of when the
 * test ends.
 */
async function skills() {
  const world = await testMarket();
  const { server, storage, registry, home, project } = world;
  const upstream = server.repository('acme/tools');
  upstream.commit('First', { 'skills/notes/SKILL.md': skillText('notes', 'One'), 'skills/notes/run.sh': 'echo' });
  const projects = [{ id: 'p', name: 'ledger', path: project.path }];
  const market = new SkillMarket(world.read);
  const context: SkillContext = {
    storage,
    registry,
    market,
    home: home.path,
    environment: { ...server.environment, HOME: home.path },
    records: new SkillInstallRecordStore(storage),
    // Does nothing, so these tests look at the registry and at native folders, and not at what a
    // reconcile would write.
    reconcile: async () => undefined,
    // Hands out the very array that the tests receive, so emptying it makes the project disappear
    // for the update service.
    listProjects: () => projects,
    resolveProjectPath: async (id) => (id === 'p' ? project.path : Promise.reject(new Error('No such project'))),
    githubToken: async () => null,
  };
  const updates = new SkillUpdateService(context, () => undefined);
  const request = { source: 'acme/tools', skillId: 'notes', projectIds: [], harnessIds: [] };
  return {
    ...world,
    upstream,
    market,
    context,
    projects,
    updates,
    // Defaults to a global native install; a test names only the fields that differ.
    install: (fields: Partial<SkillInstallRequest>) =>
      installMarketSkill(context, { ...request, manager: 'native', scope: 'global', ...fields }),
    // Each call runs a whole update pass and may itself rewrite copies. An entry is the detail
    // message where there is one, else the bare outcome.
    outcomes: async () => (await updates.checkNow()).results.map(({ outcome, detail }) => detail ?? outcome),
  };
}

test('the market is read from its pages, and a skill once for all who ask', async () => {
  using it = await skills();
  const { market, server } = it;
  expect([...(await market.list('hot')), ...(await market.search('not'))]).toMatchObject([
    { id: 'acme/tools/notes', installs: 48_210 },
    { id: 'acme/tools/notes' },
  ]);
  server.isDown = true;
  // The failure must not be remembered, or the loads after the server is back would fail as well.
  await expect(market.loadSkillMarketDetail('acme/tools/notes')).rejects.toThrow('Skills market request failed (503)');
  server.isDown = false;
  server.requests.length = 0;
  // Two loads at the same time and a third one afterwards must share one request to the market, as
  // the count below checks.
  await Promise.all([1, 2].map(() => market.loadSkillMarketDetail('acme/tools/notes')));
  expect(await market.loadSkillMarketDetail('acme/tools/notes')).toMatchObject({
    githubStars: 312,
    firstSeen: 'Jan 4, 2026',
    audits: [
      { name: 'Socket', status: 'pass' },
      { name: 'Snyk', status: 'warn' },
    ],
    skillMarkdown: expect.stringContaining('One'),
  });
  expect(server.requests.filter((url) => url.startsWith('/market'))).toHaveLength(1);

  // Stringified twice to imitate JSON embedded in a page as an escaped string, with quotes in the
  // name to test the unescaping. The second entry has only a source and must be dropped, so one
  // name remains.
  const list = [{ source: 's', skillId: 'i', name: 'say "hi"', installs: 1 }, { source: 's' }];
  const page = JSON.stringify(JSON.stringify({ initialSkills: list, totalSkills: 2 }));
  expect(embeddedLeaderboard(page).map(({ name }) => name)).toEqual(['say "hi"']);
  expect(() => embeddedLeaderboard('<html>')).toThrow('invalid leaderboard');
  // The same audit stands in the markup as "Fail" and in the embedded data as "Pass". It must be
  // reported once, with the result from the markup.
  const twice = String.raw`Security Audits <span class="text-foreground truncate">Snyk</span><span>Fail</span> children\":\"Snyk\" children\":\"Pass\"`;
  expect(skillDetailMetadata(twice).audits).toEqual([{ name: 'Snyk', status: 'fail' }]);
  // The section heading appears among the embedded texts and must not be taken for the name of an
  // audit.
  const headed = String.raw`Security Audits children\":\"Security Audits\" children\":\"Snyk\" children\":\"Fail\"`;
  expect(skillDetailMetadata(headed).audits).toEqual([{ name: 'Snyk', status: 'fail' }]);
});

test('a domain names its skills’ versions in either of its indexes', async () => {
  // The stub lists the skill at whatever address is asked, but gives the digest `sha256:1` at one
  // of them only. The expected hash shows that this index is taken into account.
  const market = new SkillMarket(async (url) => {
    const digest = url === 'https://acme.test/.well-known/skills/index.json' ? 'sha256:1' : '';
    const body = Buffer.from(JSON.stringify({ skills: [{ name: 'notes', digest }] }));
    return { url, status: 200, statusText: 'OK', headers: new Headers(), body, truncated: false };
  });
  const version = await market.fetchUpstreamSkillVersion({ source: 'acme.test', skillId: 'notes' });
  expect(version).toEqual({ hash: 'sha256:1', skillPath: null });
});

test('a managed skill is installed once for each place, and follows its source', async () => {
  using it = await skills();
  const { server } = it;
  const managed = { manager: 'tdl', scope: 'projects', projectIds: ['p'] } satisfies Partial<SkillInstallRequest>;
  server.isLimited = true;
  await expect(it.install(managed)).rejects.toThrow("GitHub's rate limit is used up. Try again in 12 minutes.");
  server.isLimited = false;
  // One unknown project fails the whole request. That `p` got nothing either shows in the next
  // install, which still reports "Added 1" and not an update.
  await expect(it.install({ ...managed, projectIds: ['p', 'gone'] })).rejects.toThrow('No such project');
  await expect(it.install({ ...managed, scope: 'harnesses' })).rejects.toThrow('global or project scope');
  expect(await it.install(managed)).toEqual({ summary: 'Added 1 Reroruv-managed skill', kept: [] });
  // Installing the same text again updates the existing entry. Nothing is kept aside, because the
  // text is still as it was installed.
  expect(await it.install(managed)).toEqual({ summary: 'updated 1 existing skill', kept: [] });
  expect(await it.outcomes()).toEqual(['current']);

  it.upstream.commit('Second', { 'skills/notes/SKILL.md': skillText('notes', 'Two') });
  expect(await it.outcomes()).toEqual(['updated']);
  // A source that is out of reach during a pass is reported in the results, and the pass itself
  // does not reject.
  server.isLimited = true;
  expect(await it.outcomes()).toEqual([expect.stringContaining('rate limit')]);
  server.isLimited = false;
  const [utility] = await it.installed();
  // Only the name is rewritten on install, while the description keeps the publisher's wording.
  // The helper text uses the name in both places, so the description is turned back before
  // comparing.
  expect(utility?.config).toEqual({
    instructions: skillText(NAME, 'Two').replace(`Writes ${NAME}`, 'Writes notes').trim(),
  });
  await it.registry.remove(utility?.id ?? '');
  expect(await it.outcomes()).toEqual(['Reroruv no longer manages this skill']);
  // Emptied in place, because the context returns this same array.
  it.projects.length = 0;
  expect(await it.outcomes()).toEqual(['The project this copy was installed in is gone']);
});

test('native copies are laid by the real program without what links point to, kept current, and removed alone', async () => {
  using it = await skills();
  const { home, project, upstream, context } = it;
  // A file outside the skill that the link below points to, and a `notes` folder of the person's
  // own that must outlive the uninstall.
  home.write({ '.ssh/id': 'PRIVATE KEY', '.claude/skills/notes/SKILL.md': 'My own' });
  symlinkSync(join(home.path, '.ssh/id'), join(upstream.path, 'skills/notes/key'));
  upstream.commit('A link');
  await expect(it.install({ skillId: '../notes' })).rejects.toThrow('Skill market ID is invalid');
  await expect(it.install({ scope: 'harnesses', harnessIds: ['muse'] })).rejects.toThrow('only supported harnesses');
  await expect(it.install({ skillId: 'absent' })).rejects.toThrow(/absent/);

  // Two separate harness installs merge into one record and the project install makes a second,
  // which is why the passes below give two outcomes for three copies.
  await it.install({ scope: 'harnesses', harnessIds: ['claude-code'] });
  await it.install({ scope: 'harnesses', harnessIds: ['codex'] });
  await it.install({ scope: 'projects', projectIds: ['p'] });
  expect(project.read(`.agents/skills/${NAME}/SKILL.md`)).toContain(`name: ${NAME}`);
  expect(project.read(`.agents/skills/${NAME}/key`)).not.toContain('PRIVATE KEY');
  // Also covers the failed install of `absent`: the staging folder is cleared on errors too.
  expect(readdirSync(it.storage.resolve('skills/staging'))).toEqual([]);
  expect(await it.outcomes()).toEqual(['current', 'current']);

  // Only the script changes and `SKILL.md` does not, so an update has to notice and copy the other
  // files of a skill as well.
  upstream.commit('Second', { 'skills/notes/run.sh': 'echo two' });
  expect(await it.outcomes()).toEqual(['updated', 'updated']);
  expect(['claude', 'codex'].map((each) => home.read(`.${each}/skills/${NAME}/run.sh`))).toEqual([
    'echo two',
    'echo two',
  ]);

  // Adds a folder with the bare ID in the shared root, which belongs to somebody else, and one
  // that only the lock file ties to a publisher.
  home.write({
    '.agents/skills/notes/SKILL.md': 'Of another publisher',
    '.agents/.skill-lock.json': '{"skills":{"other":{"source":"https://github.com/else/where.git"}}}',
    '.agents/skills/other/SKILL.md': 'By the program itself',
  });
  // The market copies appear under the bare ID with their source, while both foreign `notes`
  // folders have none. Locations follow the order of the roots: shared folder, harnesses,
  // projects.
  expect(
    (await listInstalledSkillLocations(context)).map(({ label, skillId, source }) => [label, skillId, source]),
  ).toEqual([
    ['All harnesses', 'notes', undefined],
    ['All harnesses', 'other', 'else/where'],
    ['Codex CLI', 'notes', 'acme/tools'],
    ['Claude Code', 'notes', 'acme/tools'],
    ['Claude Code', 'notes', undefined],
    ['ledger', 'notes', 'acme/tools'],
  ]);
  await it.install({ manager: 'tdl' });
  // The source is given in another case and must still match. The three native folders are those
  // of Claude Code, Codex and the project; the managed install is the one registry entry.
  expect(await uninstallMarketSkill(context, 'notes', 'ACME/tools')).toEqual({ registryEntries: 1, nativeScopes: 3 });
  expect(readdirSync(join(home.path, '.claude/skills'))).toEqual(['notes']);
  // The foreign folder in the shared root stays, and no record of the skill is left.
  expect([existsSync(join(home.path, '.agents/skills/notes')), await context.records.list()]).toEqual([true, []]);
}, 60_000);

test('what the person changed in a skill is left alone, until they replace it, and is kept then', async () => {
  using it = await skills();
  const { home, registry, upstream } = it;
  const file = `.claude/skills/${NAME}/SKILL.md`;
  const native = { scope: 'harnesses', harnessIds: ['claude-code'] } satisfies Partial<SkillInstallRequest>;
  await it.install({ manager: 'tdl' });
  await it.install(native);
  const changed = 'You changed it, so updates leave it as it is.';
  const [installed] = await it.installed();
  // Changes the managed copy in the registry, as the next write changes the native one on disk and
  // adds a file that no install laid there.
  await registry.update(installed?.id ?? '', { config: { instructions: 'Mine' } });
  home.write({ [file]: 'Mine too', [`.claude/skills/${NAME}/cache`]: 'Made by its script' });
  // Changed copies are reported even while the source has nothing new, and again after the commit
  // below.
  expect(await it.outcomes()).toEqual([changed, changed]);
  upstream.commit('Second', { 'skills/notes/SKILL.md': skillText('notes', 'Two') });
  expect(await it.outcomes()).toEqual([changed, changed]);
  expect([home.read(file), (await it.installed())[0]?.config]).toEqual(['Mine too', { instructions: 'Mine' }]);

  // An explicit install does replace changed copies, but first puts them aside. The managed
  // install runs first, so its text comes first in the list.
  const kept = [...(await it.install({ manager: 'tdl' })).kept, ...(await it.install(native)).kept];
  expect(kept.map((folder) => readFileSync(join(folder, 'SKILL.md'), 'utf8'))).toEqual(['Mine', 'Mine too']);
  expect(home.read(file)).toContain('Two');
  upstream.commit('Third', { 'skills/notes/SKILL.md': skillText('notes', 'Three') });
  // After the replacement both copies count as unchanged again, so updates resume.
  expect(await it.outcomes()).toEqual(['updated', 'updated']);

  // Copies of an earlier version of the app never said what was installed.
  home.write({
    [file]: 'Mine',
    [`.claude/skills/${NAME}/.tdl-market.json`]: '{"source":"acme/tools","skillId":"notes"}',
  });
  upstream.commit('Fourth', { 'skills/notes/SKILL.md': skillText('notes', 'Four') });
  expect(await it.outcomes()).toEqual(['updated', changed]);
  // The person's text is still there, and the second pass reports the copy as changed although the
  // source has not moved since the last one.
  expect([home.read(file), await it.outcomes()]).toEqual(['Mine', ['current', changed]]);

  upstream.commit('Fifth', { 'skills/notes/SKILL.md': skillText('notes', 'Five') });
  const detail = await it.market.loadSkillMarketDetail('acme/tools/notes', { fresh: true });
  // Changes the registry entry while the pass is waiting for the market. The update must notice
  // this before it writes, or the person's edit would be lost.
  vi.spyOn(it.market, 'loadSkillMarketDetail').mockImplementationOnce(async () => {
    await registry.update(installed?.id ?? '', { config: { instructions: 'Written meanwhile' } });
    return detail;
  });
  expect(await it.outcomes()).toEqual([changed, changed]);
  expect((await it.installed())[0]?.config).toEqual({ instructions: 'Written meanwhile' });
}, 60_000);

test('a pass takes a baseline first, gives up on sources that are down, and runs no more once stopped', async () => {
  using it = await skills();
  const copy = { manager: 'native', source: 'acme/tools', sourceType: 'github', scope: 'global' } as const;
  // Five records without a baseline, of which only `notes` exists upstream.
  await it.context.records.upsert(['notes', 'a', 'b', 'c', 'd'].map((skillId) => ({ ...copy, skillId })));
  const status = await it.updates.checkNow();
  expect(status).toMatchObject({ tracked: 5, error: 'Skill updates stopped early: the sources could not be reached.' });
  // The first pass only learns the baseline of `notes`, hence "untracked". After three failures in
  // a row it stops, so `d` is not reached and four results stand against five tracked records.
  expect(status.results.map(({ outcome }) => outcome)).toEqual(['untracked', 'failed', 'failed', 'failed']);
  const next = await it.updates.checkNow();
  // The record that the first pass did not reach comes first this time. `notes` follows as
  // "current", since it now has a baseline to compare with.
  expect(next.results.map(({ skillId, outcome }) => [skillId, outcome]).slice(0, 2)).toEqual([
    ['d', 'failed'],
    ['notes', 'current'],
  ]);
  it.updates.stop();
  it.server.requests.length = 0;
  await it.updates.checkNow();
  // A stopped service answers a requested check without contacting the server.
  expect(it.server.requests).toEqual([]);
});
