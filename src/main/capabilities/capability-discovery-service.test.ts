/*
 * Runs the discovery service on a home and a project folder written to disk, and the MCP file
 * functions on strings in memory. The tests of the service each build their own folders and go
 * through its public methods. The tests of the file functions rewrite or remove one entry in a raw
 * text and compare the outcome, in part by parsing it again, so that what is written can also be
 * read back.
 */
import { existsSync, mkdirSync, readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { repositories, TestRepository } from '../../../test/support/git-repository.ts';
import type { McpFileFormat, McpServerContent } from '../../lib/types/tools/capability.ts';
import { CapabilityDiscoveryService } from './capability-discovery-service.ts';
import { parseMcpFileEntries, removeMcpEntry, rewriteMcpEntry } from './mcp-files.ts';

const skill = (name: string) => `---\nname: ${name}\ndescription: About ${name}\n---\nText`;

/**
 * The spread has to carry over the dispose method of the folders, since `using` in the tests calls
 * it on this new object.
 */
function machine() {
  const folders = repositories();
  const home = new TestRepository(folders.at('home'));
  return { ...folders, home, project: folders.repo, discovery: new CapabilityDiscoveryService(home.path) };
}

test('a skill of one harness is hidden from the others, level by level, unless it is a link to the shared one', async () => {
  using it = machine();
  const { home, project, discovery } = it;
  // The empty SKILL.md makes no skill, and the one without front matter is named after its folder,
  // linked.
  home.write({
    '.claude/skills/own/SKILL.md': skill('Deploy'),
    '.claude/skills/empty/SKILL.md': '',
    '.agents/skills/deploy/SKILL.md': skill('deploy'),
    '.agents/skills/linked/SKILL.md': 'No front matter',
    '.pi/agent/mcp.json': '{"mcpServers":{"docs":{"url":"https://me:pw@docs.test/mcp?token=abc"}}}',
  });
  // The target is relative to the folder of the link, so two steps up from .claude/skills reach
  // the home folder.
  symlinkSync('../../.agents/skills/linked', join(home.path, '.claude/skills/linked'));
  project.write({
    '.agents/skills/deploy/SKILL.md': skill('deploy'),
    '.mcp.json': '{"mcpServers":{"db":{"command":"db"}}}',
  });

  // Servers come before skills, and within each the home folder comes before the project.
  const seenBy = async (harnessId: string) => {
    const { mcp, skill: skills } = await discovery.discover(project.path, harnessId);
    return [...mcp, ...skills].map(({ name, origin, enabled }) => `${enabled ? origin : 'unread'} ${name}`);
  };
  // Codex passes over a skill without a description.
  expect(await seenBy('codex')).toEqual(['unread linked', 'global deploy']);
  // The home's shared deploy is missing because claude-code has its own Deploy there, and case
  // doesn't count. The project's deploy stays, as no harness claims that name at that level.
  expect(await seenBy('cline')).toEqual(['global linked', 'global deploy']);
  // The owner of Deploy still gets both shared deploy skills listed, but as unread: this harness
  // reads from the shared folder just what its own folder links to, here linked.
  expect(await seenBy('claude-code')).toEqual([
    'harness db',
    'harness Deploy',
    'unread deploy',
    'global linked',
    'unread deploy',
  ]);
  // The home's shared deploy is left out here too, as its name is claimed, and the link adds no
  // second entry for linked.
  const all = await discovery.discoverAll([{ id: 'p', path: project.path }]);
  expect(all.skill.map(({ name, harnessId, projectId }) => [name, harnessId, projectId])).toEqual([
    ['Deploy', 'claude-code', undefined],
    ['linked', undefined, undefined],
    ['deploy', undefined, 'p'],
  ]);
  // The empty file is not reported as broken; the trailing comma and the lone brace are.
  home.write({ '.cursor/mcp.json': '', '.claude.json': '{"mcpServers":{},}' });
  project.write({ '.pi/mcp.json': '{' });
  const agent = join(home.path, '.pi/agent');
  expect(await discovery.findBrokenFiles([agent], [{ id: 'p', path: project.path }])).toEqual([
    join(home.path, '.claude.json'),
    join(project.path, '.pi/mcp.json'),
  ]);
  // The same directory given twice yields one entry, and its detail has lost the user part of the
  // address.
  expect(await discovery.discoverPiMcp([agent, agent], [])).toMatchObject([
    { harnessId: 'pi', detail: 'http · https://docs.test/mcp?token=[REDACTED]' },
  ]);
});

test('a skill moves with its files, and a move that fails loses neither it nor what stood in its way', async () => {
  using it = machine();
  const { home, project, discovery } = it;
  home.write({
    '.claude/skills/a/SKILL.md': skill('a'),
    '.claude/skills/a/run.sh': 'x',
    '.codex/skills/a/old': 'kept',
  });
  const source = { kind: 'skill', path: join(home.path, '.claude/skills/a') } as const;
  const move = (harnessIds: string[], path?: string) =>
    discovery.relocateSkill(source, { harnessIds, instructions: ` ${skill('new')}\n` }, path);

  // The copy follows links, so this dangling one makes it fail. The second move fails earlier, as
  // an unknown harness has no destination.
  symlinkSync('nowhere', join(source.path, 'broken'));
  expect([await move(['codex']), await move(['unknown'])]).toEqual([null, null]);
  // The listing also shows that the failed copy left no half-made folder beside the old one.
  expect([readdirSync(join(home.path, '.codex/skills')), home.read('.codex/skills/a/old')]).toEqual([['a'], 'kept']);
  // Gives the dangling link a target, so that the moves below can succeed.
  home.write({ '.claude/skills/a/nowhere': 'there now' });

  mkdirSync(join(home.path, '.agents/skills'), { recursive: true });
  symlinkSync(source.path, join(home.path, '.agents/skills/a'));
  // The star outweighs codex and means the shared folder alone. There the target is a link back to
  // the source, so the text is written through it and the source stays.
  expect(await move(['*', 'codex'])).toMatchObject({ name: 'new' });
  expect(home.read('.claude/skills/a/SKILL.md')).toBe(skill('new'));

  // The returned document is that of the first target. Neither target is the source this time, so
  // the old folder goes.
  expect(await move(['codex', 'pi'], project.path)).toMatchObject({ path: join(project.path, '.codex/skills/a') });
  expect([project.read('.agents/skills/a/run.sh'), existsSync(source.path)]).toEqual(['x', false]);
});

/**
 * Holds what a plain search by line would trip over: a bracket and a hash inside a string, a table
 * header inside a multi-line string, and a header with spaces around a quoted name that has a dot.
 */
const TOML = `model = "m" # mine

[mcp_servers.files]
command = 'npx'

# the folders
args = [
  "-y", # first
  "a]#b",
]
cwd = "/srv"

[mcp_servers.files.env]
KEY = """
[mcp_servers.fake]"""

# about docs
[ mcp_servers."docs.site" ]
url = "https://docs.test/mcp"
enabled = false
`;
const DOCS = '# about docs\n[ mcp_servers."docs.site" ]\nurl = "https://docs.test/mcp"\nenabled = false\n';
const LOCAL: McpServerContent = { transport: 'stdio', command: 'C:\\a "b"', args: ['x'], enabled: true };
const REMOTE: McpServerContent = { transport: 'http', url: 'https://new.test', enabled: false };

test('a server of Codex is changed key by key, and goes with its sub-tables', () => {
  const files = { format: 'codex-toml', serverName: 'files' } as const;
  const environment = { KEY: '[mcp_servers.fake]' };
  expect(parseMcpFileEntries('codex-toml', TOML.replaceAll('\n', '\r\n'))).toEqual([
    { name: 'files', transport: 'stdio', command: 'npx', args: ['-y', 'a]#b'], environment, enabled: true },
    { name: 'docs.site', transport: 'http', url: 'https://docs.test/mcp', enabled: false },
  ]);
  // The new content says nothing of the environment, so the old one has to survive.
  const changed = rewriteMcpEntry(files, TOML, LOCAL) ?? '';
  expect(parseMcpFileEntries('codex-toml', changed)[0]).toEqual({ name: 'files', ...LOCAL, environment });
  // The comment is now followed straight by cwd: the old args with their inner comments are gone
  // from that place, and the text from cwd onwards is unchanged.
  expect(changed).toContain(`# the folders\n${TOML.slice(TOML.indexOf('cwd'))}`);
  expect(rewriteMcpEntry(files, TOML, REMOTE)).not.toMatch(/cwd|KEY|\.env|command/);
  // The comment above the next table belongs to that table and stays, while the one inside the
  // removed table goes.
  expect(removeMcpEntry(files, TOML)).toBe(`model = "m" # mine\n\n${DOCS}`);
  expect(removeMcpEntry({ ...files, serverName: 'docs.site' }, DOCS.replace(/#.*\n/, ''))).toBe('');
  // This name occurs just inside a string value, so there is no such server to rewrite.
  expect(rewriteMcpEntry({ ...files, serverName: 'fake' }, TOML, LOCAL)).toBeNull();
  // The short escape takes exactly four digits, so the letters of face after it stay text. The
  // last escape lies beyond the highest code point and is kept as written.
  const escaped = `[mcp_servers.s]\ncommand = "caf\\u00e9face \\U0001F600 \\UFFFFFFFF"`;
  expect(parseMcpFileEntries('codex-toml', escaped)[0]?.command).toBe('caféface 😀 \\UFFFFFFFF');
  const keys = `[mcp_servers.s]\nurl = "u"\nhttp_headers = { "X-Team" = "a, b = 'c'", X = 'd' }\nbearer_token_env_var = "KEY"\nenv_http_headers = { "X-Key" = "OTHER" }`;
  expect(parseMcpFileEntries('codex-toml', keys)[0]?.headers).toEqual({
    'X-Team': "a, b = 'c'",
    X: 'd',
    Authorization: 'Bearer {env:KEY}',
    'X-Key': '{env:OTHER}',
  });
});

// Each row holds the format, the entry before, the new content and the entry expected after. Keys
// of the old transport go, while others such as timeout stay, and an address keeps the key it was
// under, as serverUrl shows.
test.each<[McpFileFormat, object, McpServerContent, object]>([
  [
    'mcpServers',
    { command: 'a', env: { A: '1' }, timeout: 5 },
    REMOTE,
    { type: 'http', url: REMOTE.url, timeout: 5, enabled: false },
  ],
  ['mcpServers', { type: 'sse', url: 'u', enabled: false }, LOCAL, { command: LOCAL.command, args: ['x'] }],
  ['mcpServers', { serverUrl: 'u' }, REMOTE, { serverUrl: REMOTE.url, enabled: false }],
  // Cline drops all of its servers for one word that it doesn't know, and Claude Code knows no switch.
  ['cline', { url: 'u', timeout: 5 }, REMOTE, { type: 'streamableHttp', url: REMOTE.url, timeout: 5, disabled: true }],
  ['cline', { url: 'u', disabled: true }, { transport: 'sse', url: 'u', enabled: true }, { type: 'sse', url: 'u' }],
  ['antigravity', { serverUrl: 'u' }, REMOTE, { serverUrl: REMOTE.url, disabled: true }],
  ['claude', { command: 'a', enabled: false }, LOCAL, { command: LOCAL.command, args: ['x'], enabled: false }],
  [
    'opencode',
    { type: 'local', command: ['a', 'b'] },
    LOCAL,
    { type: 'local', command: [LOCAL.command, 'x'], enabled: true },
  ],
  [
    'opencode',
    { type: 'local', command: ['a'], environment: {} },
    REMOTE,
    { type: 'remote', url: REMOTE.url, enabled: false },
  ],
])('%s: %j is rewritten in the form its harness reads', (format, entry, content, expected) => {
  const key = format === 'opencode' ? 'mcp' : 'mcpServers';
  // The id has more digits than a JavaScript number can hold exactly, so parsing and writing the
  // whole file would alter it. The check below thus proves that the text before the entry is left
  // as it was.
  const before = `{"id": 12345678901234567890,\n"${key}": {"other": {"command":"o"}, `;
  const changed =
    rewriteMcpEntry({ format, serverName: 's' }, `${before}"s": ${JSON.stringify(entry)}}}`, content) ?? '';
  expect(changed.startsWith(before)).toBe(true);
  expect(JSON.parse(changed)[key].s).toEqual(expected);
  // In the claude row this reads enabled as true although the entry still says false, because that
  // key is no switch in this format.
  expect(parseMcpFileEntries(format, changed)[1]).toMatchObject(content);
});

test('a file that is not understood, or has no servers, is never written', () => {
  // The first text does hold the server, but its comment is not valid JSON; null tells the caller
  // to leave the file alone.
  const server = { format: 'mcpServers', serverName: 's' } as const;
  for (const raw of ['{"mcpServers": {"s": {"command": "a"}} // note\n}', '{}', '[]'])
    expect([rewriteMcpEntry(server, raw, LOCAL), removeMcpEntry(server, raw)]).toEqual([null, null]);
});
