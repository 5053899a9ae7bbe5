/*
 * Runs the plugin service against a test server with a real package folder, and checks listing,
 * installing, updating and uninstalling as one story. `plugins()` builds that world: a repository
 * with one installable and one npm plugin, an in-memory vault and a marketplace already added. The
 * longer tests depend on their order, since each commit, edit or server state is the starting
 * point of the next step. Two small tests at the end cover source parsing and the file filter
 * without a server.
 */
import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { skillText } from '../../../../test/support/market-server.ts';
import { testMarket } from '../test-market.ts';
import { AgentPluginService } from './agent-plugin-service.ts';
import { catalogPlugins, marketplaceAddress } from './marketplace-manifest.ts';
import { isSupportedPackageFile } from './plugin-package.ts';

const MANIFEST = '.claude-plugin/marketplace.json';
/**
 * `release` declares only `skills/tags`, yet the tests expect `notes` as well, so a declared
 * folder adds to those found in the package. `Boxed` has a source that can be listed but not
 * installed, and an icon on a foreign host.
 */
const manifest = (version: string) =>
  JSON.stringify({
    name: 'Acme',
    plugins: [
      { name: 'release', source: './plugins/release', version, icon: './icon.svg', skills: './skills/tags' },
      { name: 'Boxed', source: { source: 'npm' }, icon: 'https://elsewhere.test/icon.svg' },
    ],
  });
/**
 * Covers the kinds of value a server can bring: the package root, which becomes the install path;
 * a literal key, which moves to the vault; a variable with a default, which becomes `eu`; and a
 * variable without one, which stays a reference. The address is a parameter so that a later commit
 * can break or move the server.
 */
const servers = (url: string) =>
  JSON.stringify({
    local: {
      command: 'node',
      args: ['${CLAUDE_PLUGIN_ROOT}/server.js'],
      env: { API_KEY: 'k-123', ZONE: '${ZONE:-eu}' },
    },
    remote: { type: 'http', url, headers: { Authorization: 'Bearer ${ACME_TOKEN}' } },
  });

async function plugins() {
  const world = await testMarket();
  const upstream = world.server.repository('acme/plugins');
  upstream.write({
    [MANIFEST]: manifest('1'),
    'plugins/release/README.md': 'Releases',
    'plugins/release/icon.svg': '<svg/>',
    'plugins/release/.env': 'SECRET=1',
    'plugins/release/.mcp.json': servers('https://acme.test/mcp'),
    'plugins/release/skills/notes/SKILL.md': skillText('notes', 'One'),
    'plugins/release/skills/notes/run.sh': 'echo',
    'plugins/release/skills/tags/SKILL.md': skillText('tags', 'One'),
  });
  // A link pointing out of the repository, with an extension that would pass for a document. The
  // folder listing after the install shows that neither it nor `.env` arrives.
  symlinkSync('/etc/passwd', join(upstream.path, 'plugins/release/link.md'));
  upstream.commit('First');
  const secrets = new Map<string, string>();
  const vault = {
    // Stores under the reference it is given, so a test can look up the plain value by a
    // credential's `secretRef`.
    save: async (value: string, ref = '') => (secrets.set(ref, value), ref),
    remove: async (ref: string) => void secrets.delete(ref),
  };
  const service = new AgentPluginService({ ...world, vault });
  const add = () => service.addMarketplace({ url: 'https://github.com/acme/plugins.git', platform: 'codex' });
  const marketplace = await add();
  return { ...world, upstream, secrets, service, add, marketplace, id: `codex:${marketplace.id}:release` };
}

test('a marketplace lists its plugins, also those that cannot be installed', async () => {
  using it = await plugins();
  const { service, id } = it;
  expect(await service.listMarketplaces()).toMatchObject([{ name: 'Acme', url: 'acme/plugins@main', pluginCount: 2 }]);
  // Entries are sorted by display name, so `Boxed` comes before `release`.
  const [boxed] = await service.listEntries();
  await expect(service.install(boxed?.id ?? '')).rejects.toThrow('npm plugin packages are listed but cannot be');
  expect(await service.getDetail(id)).toMatchObject({
    readme: 'Releases',
    skills: ['notes', 'tags'],
    mcpServers: ['local', 'remote'],
  });
  // With the limit on, the readme still arrives while the package contents do not, so the detail
  // carries the reason in `unread` instead of failing as a whole.
  it.server.isLimited = true;
  expect(await service.getDetail(id)).toMatchObject({
    readme: 'Releases',
    unread: expect.stringContaining('12 minutes'),
  });
  it.server.isLimited = false;
  it.server.isDown = true;
  // The failed download gives null but must not be remembered: the same call after the server is
  // back returns the picture.
  expect(await service.getIcon(id)).toBeNull();
  await expect(it.add()).rejects.toThrow('could not be downloaded (503)');
  it.server.isDown = false;
  expect([await service.getIcon(id), await service.getIcon(boxed?.id ?? '')]).toEqual([
    'data:image/svg+xml;base64,PHN2Zy8+',
    null,
  ]);
  await service.setBookmarked(id, true);
  expect(await service.listEntries('RELE', 0, 40, 'bookmarks')).toMatchObject([{ id, bookmarked: true }]);

  it.server.repository('acme/codex').commit('First', { '.agents/plugins/marketplace.json': '{"plugins":[]}' });
  await expect(service.addMarketplace({ url: 'acme/codex', platform: 'claude' })).rejects.toThrow('No compatible');
  expect(() => marketplaceAddress('http://github.com/a/b')).toThrow('must be GitHub repositories');
});

test('a plugin brings its skills and servers, keeps the user’s choices in an update, and takes only its own away', async () => {
  using it = await plugins();
  const { service, registry, id } = it;
  // The user's own skill has the same name as one in the plugin. It must survive the install, the
  // updates and the uninstall, because ownership goes by id and not by name.
  const [own] = await registry.createMany([
    { kind: 'skill', name: 'notes', description: '', config: { instructions: 'Mine' } },
  ]);
  const first = await service.install(id);
  // The skipped places are the user's own `notes` and the plugin's `tags`.
  const [, notes, , local, remote] = await it.installed();
  expect(readdirSync(first.installPath).sort()).toEqual(['.mcp.json', 'README.md', 'icon.svg', 'skills']);
  expect(notes?.config).toMatchObject({
    instructions: expect.stringContaining(join(first.installPath, 'skills/notes')),
  });
  expect(local?.config).toMatchObject({
    args: [`${first.installPath}/server.js`],
    environment: { API_KEY: '{env:API_KEY}', ZONE: 'eu' },
  });
  expect(it.secrets.get(local?.credentials[0]?.secretRef ?? '')).toBe('k-123');
  expect(remote?.config).toMatchObject({ headers: { Authorization: 'Bearer {env:ACME_TOKEN}' } });
  await expect(service.removeMarketplace(it.marketplace.id)).rejects.toThrow('Uninstall this marketplace’s plugins');

  const credential = {
    id: 't',
    label: 'Token',
    secretRef: 'secret_t',
    required: true,
    environmentVariable: 'ACME_TOKEN',
  };
  await registry.update(remote?.id ?? '', { credentials: [credential] });
  // A choice of the user's that the update has to keep, as checked further down.
  await registry.update(local?.id ?? '', { enabled: false });
  // Version 2 shows up as an update, but its server address is invalid. The update has to fail
  // with the old record unchanged.
  it.upstream.commit('Broken', { [MANIFEST]: manifest('2'), 'plugins/release/.mcp.json': servers('no address') });
  await it.add();
  expect(await service.listEntries('', 0, 40, 'installed')).toMatchObject([{ updateAvailable: true }]);
  await expect(service.update(id)).rejects.toThrow('MCP URL');
  expect(await service.listInstalled()).toEqual([first]);

  // The remote server changes its origin and `tags` disappears. The update should therefore drop
  // both old utilities and create a new `remote` without the token given to the old one.
  it.upstream.commit('Moved', {
    'plugins/release/.mcp.json': servers('https://other.test'),
    'plugins/release/skills/tags/SKILL.md': null,
  });
  await registry.update(notes?.id ?? '', { config: { instructions: 'Say it in German' } });
  const given = [...(local?.credentials ?? []), credential];
  const owned = await registry.list();
  // Returns the list as it was before the second credential was added. The update passes only if
  // it merges into the entry's current state when writing, because this older list lacks the
  // token.
  vi.spyOn(registry, 'list').mockImplementationOnce(async () => {
    // While the package is on its way.
    await registry.update(local?.id ?? '', { credentials: given });
    return owned;
  });
  const second = await service.update(id);
  expect([second.installedAt, second.version, existsSync(first.installPath)]).toEqual([first.installedAt, '2', false]);
  // Only the edited skill is put aside. The disabled `local` server with its added credential does
  // not count as changed.
  expect(second.kept.map((folder) => readFileSync(join(folder, 'SKILL.md'), 'utf8'))).toEqual(['Say it in German']);
  expect((await it.installed()).slice(1)).toMatchObject([
    { id: notes?.id, config: { instructions: expect.stringContaining(second.installPath) } },
    { id: local?.id, enabled: false, credentials: given },
    { name: 'remote', credentials: [] },
  ]);

  // As an earlier version of the app noted it.
  const { installedHashes: _hashes, kept: _kept, ...noted } = second;
  await it.storage.write('plugins/installed.json', { plugins: [noted] });
  const third = await service.update(id);
  // Without hashes the comparison falls back to times, and nothing was written since the last
  // update, so nothing is put aside.
  expect(third.kept).toEqual([]);
  await service.uninstall(id);
  expect([await it.installed(), existsSync(third.installPath)]).toEqual([[own], false]);
});

// The expected text is repository, ref and path joined by spaces, so a trailing space means the
// repository's root. Undefined means the plugin is not listed at all. In the `git-subdir` row the
// `sha` wins over the `ref`, and `./x/` is trimmed to `x`.
test.each<[unknown, string | undefined]>([
  [undefined, 'a/m main p'],
  ['./', 'a/m main '],
  ['github:b/r/sub#v1', 'b/r v1 sub'],
  ['https://github.com/b/r.git', 'b/r HEAD '],
  [{ source: 'git-subdir', url: 'b/r', path: './x/', ref: 'v', sha: 'abc' }, 'b/r abc x'],
  [{ source: 'url', url: 'https://gitlab.test/b/r' }, undefined],
  [{ source: 'local', path: 'x/../../y' }, undefined],
])('the source %j lies at %j', (source, place) => {
  const marketplace = { id: 'm', name: '', url: '', platform: 'claude', pluginCount: 1, refreshedAt: 0 } as const;
  const catalog = { repository: 'a/m', ref: 'main', manifestPath: '', payload: { plugins: [{ name: 'p', source }] } };
  const found = catalogPlugins(marketplace, catalog)[0]?.candidate.source;
  expect(found && Object.values(found).join(' ')).toBe(place);
});

test('no path of a tree leaves the package, and no environment file enters it', () => {
  // Extensions and the `.env` prefix are matched regardless of case, a backslash counts as a
  // separator, and `LICENSE` passes without an extension.
  const paths = ['a/LICENSE', 'x.MJS', '../x.md', '/x.md', 'a\\..\\x.md', '.ENV.json', 'node_modules/x.js', 'x.exe'];
  expect(paths.filter(isSupportedPackageFile)).toEqual(['a/LICENSE', 'x.MJS']);
});
