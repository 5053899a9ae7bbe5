/*
 * Checks how ProviderConnectionService turns what is installed into rows, without starting a real
 * program. machine builds a service over a plain object of command names and version lines, and
 * records which commands were started, which statuses the windows were sent and how often a change
 * was reported. As that object, the flags and the records outlive a service, a test can upgrade a
 * program between two looks or build a second service that reads what the first one saved.
 */
import { expect, test } from 'vitest';
import { AGENTS } from '../../lib/agents.ts';
import type { AcpAgent } from '../../lib/types/harness.ts';
import { listHarnesses } from '../agents/harness-catalog.ts';
import { NO_ADDED_AGENTS } from '../agents/test-agents.ts';
import type { HarnessProbe, HarnessRuntime } from '../drivers/harness-runtime.ts';
import { ProviderConnectionService } from './provider-connection.ts';
import type { ProviderConnectionOptions } from './provider-connection.ts';

/** A machine whose programs answer the given version lines; an error stands for one that fails. */
function machine(installed: Record<string, string | Error>, options: Partial<ProviderConnectionOptions> = {}) {
  const probed: string[] = [];
  const sent: string[][] = [];
  const changes: number[] = [];
  // Lives outside create, so that a second service reads the rows of the first one, as after a
  // restart.
  const flags = new Map<string, string>();
  const runtime = (command: string): HarnessRuntime => ({
    command,
    executable: `/bin/${command}`,
    resolvedPath: `/bin/${command}`,
    target: { kind: 'native' },
  });
  // Reads installed at the time of the call, so a version changed by a test shows at the next
  // look. The second line of the output is there to be dropped: '1.0.0' followed by 'more' must
  // become version '1.0.0'.
  const answer = (command: string): HarnessProbe => {
    probed.push(command);
    const version = installed[command];
    return version instanceof Error
      ? { ok: false, reason: version.message }
      : { ok: true, stdout: `${version}\nmore`, stderr: '' };
  };
  const contents = {
    isDestroyed: () => false,
    isCrashed: () => false,
    isLoadingMainFrame: () => false,
    send: (_channel: string, rows: { status: string }[]) => void sent.push(rows.map((row) => row.status)),
  };
  const create = () =>
    new ProviderConnectionService({
      // A window of the shell has much more than an event needs.
      windows: { all: () => [{ contents }] } as unknown as ProviderConnectionOptions['windows'],
      snapshot: { metaFlag: (key) => flags.get(key), setMetaFlag: (key, value) => void flags.set(key, value) },
      onStatusesChanged: () => changes.push(1),
      harnesses: listHarnesses(),
      acpAgents: NO_ADDED_AGENTS,
      resolveOpenCodeInstall: async () => undefined,
      readSignIn: async () => undefined,
      programs: {
        discoverHarnessRuntimes: async (commands) =>
          new Map(commands.map((command) => [command, command in installed ? runtime(command) : null])),
        probeHarnessRuntime: async ({ command }) => answer(command),
        // Throws where the probe above returns a reason, so the Error of an entry reaches a
        // harness and an added ACP agent in different ways.
        runHarnessCommand: async (command) => {
          const result = answer(command);
          if (!result.ok) throw new Error(result.reason);
          return result;
        },
        resolveExecutablePathAsync: async (command) => (command in installed ? `/bin/${command}` : undefined),
      },
      ...options,
    });
  return { probed, sent, changes, create, service: create() };
}

test('every known agent has a row: found with its version, failed, or missing', async () => {
  const { service, sent } = machine({
    opencode: '1.4.0',
    opencode2: 'opencode v2.0.18',
    claude: '2.1.358 (Claude Code)',
    cline: new Error('Harness probe timed out'),
  });
  expect(service.getAll().map((row) => [row.id, row.status])).toEqual(AGENTS.map(({ id }) => [id, 'idle']));
  const rows = new Map((await service.checkAll()).map((row) => [row.id, row]));
  // Both commands of this harness answer, with 1.4.0 and 2.0.18, and the newer one wins. As it is
  // not the harness's own command, the row names it in activeCommand.
  expect(rows.get('opencode')).toMatchObject({
    status: 'available',
    version: 'opencode v2.0.18',
    activeCommand: 'opencode2',
    resolvedPath: '/bin/opencode2',
  });
  expect(rows.get('claude-code')).toMatchObject({
    status: 'available',
    version: '2.1.358 (Claude Code)',
    executionTarget: { kind: 'native' },
  });
  expect(rows.get('claude-code')).not.toHaveProperty('activeCommand');
  expect(rows.get('cline')).toMatchObject({
    status: 'error',
    detail: 'cline: Harness probe timed out',
    resolvedPath: '/bin/cline',
  });
  expect(rows.get('muse')).toMatchObject({ status: 'not_found', detail: '"muse" not found on PATH' });
  expect(sent[0]).toEqual(AGENTS.map(() => 'checking'));
  expect(sent.at(-1)).not.toContain('checking');
});

test('pages learn of an agent as soon as it is found, whatever the others take, and then who is signed in', async () => {
  const slow = Promise.withResolvers<undefined>();
  const { service, sent } = machine(
    { codex: '1.0.0', claude: '2.0.0' },
    {
      harnesses: listHarnesses().filter(({ id }) => id === 'codex' || id === 'claude-code'),
      // 'codex' holds its sign-in answer back until the test lets it go, while 'claude-code' has
      // one at once.
      readSignIn: (id) => (id === 'codex' ? slow.promise : Promise.resolve({ state: 'authenticated', accounts: [] })),
    },
  );
  const looking = service.checkAll();
  await expect.poll(() => sent.at(-1)).toEqual(['available', 'available']);
  await expect.poll(() => service.getAll()[1]?.signIn?.state).toBe('authenticated');
  slow.resolve(undefined);
  expect((await looking).map(({ id, signIn }) => [id, signIn?.state])).toEqual([
    ['codex', undefined],
    ['claude-code', 'authenticated'],
  ]);
  // 'pi' was filtered out of the harnesses given above, so this service does not know it.
  expect(await service.checkOne('pi')).toMatchObject({ detail: 'Unknown provider' });
});

test('an answer serves for a minute, callers share one look, and the next start knows the last rows at once', async () => {
  const { service, probed, create } = machine({ codex: 'codex-cli 0.177.3' });
  // The second call asks by force but joins the pass already under way, so codex is started once.
  // The call after it falls within the minute and starts nothing.
  await Promise.all([service.checkAll(), service.checkAll(true)]);
  await service.checkAll();
  expect(probed).toEqual(['codex']);
  // A single check passes over the minute's cache, yet two at the same time share one start, which
  // brings the count from one to two.
  await Promise.all([service.checkOne('codex'), service.checkOne('codex')]);
  expect(probed).toEqual(['codex', 'codex']);
  expect(create().getAll()).toEqual(service.getAll());
});

test('an upgrade while the app runs is noticed, the first look is not', async () => {
  const installed: Record<string, string> = { codex: '1.0.0' };
  const { service, changes } = machine(installed);
  await service.checkOne('codex');
  expect(changes).toHaveLength(0);
  installed.codex = '1.1.0';
  await service.checkOne('codex');
  // Finds 1.1.0 again and reports nothing, so the three looks give one change: from 1.0.0 to
  // 1.1.0.
  await service.checkOne('codex');
  expect(changes).toHaveLength(1);
  expect(await service.checkOne('nonsense')).toMatchObject({
    integration: 'planned',
    status: 'error',
    detail: 'Unknown provider',
  });
  expect(service.getAll()).toHaveLength(AGENTS.length);
});

test('agents the user added have rows of their own as long as they are configured', async () => {
  const agent: AcpAgent = {
    id: 'acp-mine',
    name: 'Mine',
    command: 'mine',
    args: [],
    env: {},
    enabled: true,
    createdAt: 1,
    updatedAt: 1,
  };
  let agents = [agent];
  const { service } = machine(
    { mine: new Error('no version') },
    {
      acpAgents: {
        currentAcpAgents: () => agents,
        findAcpAgent: async (id) => agents.find((each) => each.id === id),
        // Goes by the prefix alone, so a removed agent is still taken for an ACP agent and gets
        // its own message instead of 'Unknown provider'.
        isAcpAgentId: (id) => id.startsWith('acp-'),
      },
    },
  );
  expect(service.getAll().at(-1)).toMatchObject({ id: 'acp-mine', transport: 'acp', status: 'idle' });
  // The version command throws, but a program found on the PATH counts as available without a
  // version.
  expect(await service.checkOne('acp-mine')).toMatchObject({ status: 'available', resolvedPath: '/bin/mine' });
  agents = [{ ...agent, command: 'other' }];
  // The new command shows at once with the status of the old one, until the look that this call
  // starts has an answer.
  expect(service.getAll().at(-1)).toMatchObject({ command: 'other', status: 'available' });
  expect(await service.checkOne('acp-mine')).toMatchObject({
    status: 'error',
    detail: '"other" was not found on PATH.',
  });
  agents = [];
  expect(await service.checkOne('acp-mine')).toMatchObject({ detail: 'This ACP agent is no longer configured.' });
  expect(service.getAll()).toHaveLength(AGENTS.length);
});
