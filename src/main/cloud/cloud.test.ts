/*
 * Drives the cloud channels from registration to result, with real storage and a real secrets
 * service against a local Coolify server. The IPC layer, the project manager and the safe storage
 * are test doubles. `start` sets all this up for one test; the test then calls channels by name
 * through `invoke`, makes accounts with `create` and binds containers to them with `monitor`.
 * Checks look at the answers and also at the vault, the recorded flags and the requests that
 * reached the server.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { COOLIFY_TOKEN, serveCoolify } from '../../../test/support/coolify-server.ts';
import { WebSite } from '../../../test/support/web-site.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { SecretsService } from '../secrets/secrets-service.ts';
import { TestSafeStorage } from '../secrets/test-safe-storage.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { registerCloudHandlers } from './cloud.ts';

/**
 * Spread as the first two arguments of calls on what `shop` monitors.
 */
const P = ['shop', 'coolify'] as const;

/**
 * Each call makes its own server and folder, so tests share no state. The cleanup is registered
 * before the handlers are, so it also runs when a later step of the setup fails.
 */
async function start() {
  const site = await serveCoolify();
  const storage = new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'cloud-')) });
  onTestFinished(() => {
    site[Symbol.dispose]();
    rmSync(storage.root, { recursive: true });
  });
  const vault = new SecretsService(storage, { safeStorage: new TestSafeStorage() });
  const handlers = new Map<string, Function>();
  const flags: Record<string, boolean> = {};
  registerCloudHandlers({
    ipc: { handle: (channel, handler) => handlers.set(channel, handler) },
    storage,
    vault,
    projectManager: {
      // `getProject` finds nothing, so a project's id has to serve as its name.
      // `setHasDeployments` notes the flag and then rejects, which shows that the calls below
      // succeed in spite of it.
      getProject: async () => undefined,
      setHasDeployments: (id, value) => ((flags[id] = value), Promise.reject(new Error('Project not found'))),
    },
  });
  // An empty object goes in as the event. Because the function is async, a handler that throws at
  // once still gives a rejected promise, which `rejects` needs.
  const invoke: PageApi['invoke'] = async (channel, ...args) =>
    Reflect.apply(handlers.get(channel)!, undefined, [{}, ...args]);
  const create = async (label: string, token = COOLIFY_TOKEN) =>
    (await invoke('cloudDeploy:createAccount', 'coolify', label, token, `${site.origin}/api/v1/`)).id;
  /** Each container with the account that it is bound to, if any. */
  const monitor = async (projectId: string, accountIds: string[], bound: Record<string, string | undefined>) => {
    // The accounts are attached at the same time, so updates to one project must not overwrite
    // each other.
    await Promise.all(accountIds.map((id) => invoke('cloudDeploy:attachAccount', projectId, 'coolify', id)));
    // The answer holds the whole configuration; its containers are filled in here and it is saved
    // in one piece.
    const config = await invoke('cloudDeploy:setActiveAccount', projectId, 'coolify', accountIds[0]!);
    config.project.containers = Object.entries(bound).map(([id, accountId]) => ({
      id,
      label: `My ${id}`,
      providerKind: 'coolify',
      status: 'success',
      ...(accountId && { accountId }),
    }));
    return invoke('cloudDeploy:saveConfig', projectId, config);
  };
  return { site, vault, flags, invoke, create, monitor };
}

test('an account that fails costs only its own state, and one that is removed leaves every project', async () => {
  const { vault, flags, invoke, create, monitor } = await start();
  // The server refuses the second token, so `Bad` can be created and attached but its requests
  // fail.
  const [good, bad] = await Promise.all([create('Good'), create('Bad', 'expired')]);
  await expect(create('Good')).rejects.toThrow('A provider account named "Good" already exists');
  // Three cases in one project: `api` names no account, `docs` names the working one and `gone`
  // the failing one.
  await monitor('shop', [good, bad], { api: undefined, docs: good, gone: bad });
  await monitor('blog', [good], { api: good });

  // The failure appears under the account's label and in the state of `gone`, while the other two
  // containers still get live states. `api` is found although it names no account.
  expect(await invoke('cloudDeploy:overview', ...P)).toMatchObject({
    accessError: 'Bad: Unauthenticated.',
    containers: [
      { label: 'My api', runtimeStatus: 'running', project: 'Ledger' },
      { label: 'My docs', runtimeStatus: 'stopped' },
      { label: 'My gone', status: 'unknown', runtimeStatus: 'unknown' },
    ],
  });
  // `api` is the only container that `blog` monitors as well, so `docs` and `gone` are not listed.
  expect(await invoke('cloudDeploy:containerOwners', ...P)).toEqual([
    { containerId: 'api', projectId: 'blog', projectName: 'blog' },
  ]);
  // `blog` has only the good account attached, so asking with the other one is refused.
  await expect(invoke('cloudDeploy:containerStatus', 'blog', 'coolify', 'api', bad)).rejects.toThrow(
    'not attached to this project',
  );
  // `docs` is already the id of another container in `shop`, so `api` can't take it.
  await expect(invoke('cloudDeploy:updateContainer', ...P, 'api', { id: 'docs' })).rejects.toThrow(
    'already configured',
  );

  // `docs` leaves with its account, and so does `api`, which names none; `good` was the active
  // account at that time. The account that is left becomes the active one.
  await invoke('cloudDeploy:removeAccount', good);
  expect((await invoke('cloudDeploy:getConfig', 'shop'))?.project).toMatchObject({
    containers: [{ id: 'gone' }],
    providerAccounts: { coolify: { attachedAccountIds: [bad], activeAccountId: bad } },
  });
  // `blog` had no other account, so the provider goes as well. The document itself remains, with
  // empty lists, and doesn't turn into null.
  expect((await invoke('cloudDeploy:getConfig', 'blog'))?.project).toEqual({
    providers: [],
    containers: [],
    providerAccounts: {},
  });
  // The flags follow the containers: `shop` still has `gone`, `blog` has none. The token has left
  // the vault along with the account.
  expect([flags, await vault.exists(`deployment_provider_${good}`)]).toEqual([{ shop: true, blog: false }, false]);
  await invoke('cloudDeploy:clearConfig', 'shop');
  expect([await invoke('cloudDeploy:getConfig', 'shop'), flags['shop']]).toEqual([null, false]);
});

test('a configuration is checked, and loses the accounts that no longer exist', async () => {
  const { invoke, create, monitor } = await start();
  const id = await create('Good');
  const config = await monitor('shop', [id], { api: id });
  const { containers } = config.project;
  // Lays the given fields over a valid project, so that each call below breaks just one rule.
  const save = (project: object) =>
    invoke('cloudDeploy:saveConfig', 'shop', { ...config, project: { ...config.project, ...project } });
  await expect(invoke('cloudDeploy:saveConfig', 'blog', config)).rejects.toThrow(
    'does not match the requested project',
  );
  await expect(save({ providers: [] })).rejects.toThrow('that is not selected');
  await expect(save({ containers: [...containers, ...containers] })).rejects.toThrow('mapping: coolify/api');
  // `dead` is attached and active but not registered. Pruning takes it out and makes the live
  // account active again, so the result equals the first configuration, even in `updatedAt`, which
  // `save` leaves as given.
  expect(
    await save({ providerAccounts: { coolify: { attachedAccountIds: ['dead', id], activeAccountId: 'dead' } } }),
  ).toEqual(config);
});

test('a token is not replaced by a refused call, and follows no redirect to another host', async () => {
  const { site, vault, invoke, create } = await start();
  const accountId = await create('Good');
  await expect(
    invoke('cloudDeploy:reconnectAccount', {
      projectId: 'shop',
      providerKind: 'coolify',
      accountId,
      token: 'new',
      baseUrl: 'http://acme.dev',
    }),
  ).rejects.toThrow('must use https');
  // If the token were saved before the address was checked, `new` would be found here.
  expect(await vault.resolve(`deployment_provider_${accountId}`)).toBe(COOLIFY_TOKEN);

  const tokens: unknown[] = [];
  // The second server notes the authorization header of each request. `push` returns the new
  // length, at least 1, so `&&` goes on to the HTML text that is sent back.
  using other = await WebSite.serve({
    '/': ({ headers }, response) => void response.end(String(tokens.push(headers.authorization) && '<html>')),
  });
  site.routes['/api/v1/applications'] = (_request, response) =>
    void response.writeHead(302, { location: other.origin }).end();
  await expect(invoke('cloudDeploy:testAccount', { accountId })).rejects.toThrow('Check the base URL');
  // One entry shows that the redirect was followed once, and its being undefined that the token
  // did not go along.
  expect(tokens).toEqual([undefined]);
  // With the server stopped, the message has to speak of the connection instead of the address.
  site[Symbol.dispose]();
  await expect(invoke('cloudDeploy:testAccount', { accountId })).rejects.toThrow('could not be reached');
});

test('a log is fetched once for its pages, and not served past a change of its account', async () => {
  const { site, invoke, create, monitor } = await start();
  const id = await create('Good');
  await monitor('shop', [id], { api: id });
  const read = (deployment?: string, service?: string, before?: string) =>
    invoke('cloudDeploy:containerLog', ...P, 'api', deployment, undefined, service, before);

  expect(await invoke('cloudDeploy:containerStatus', ...P, 'api')).toMatchObject({
    status: 'failed',
    urls: ['https://a.acme.dev', 'https://b.acme.dev'],
    logSources: [{ id: 'web' }, { id: 'worker' }],
  });
  // `monitor` set up no `gone` in this test, and asking for it gives null, not an error.
  expect(await invoke('cloudDeploy:containerStatus', ...P, 'gone')).toBeNull();
  expect((await read('d1')).log).toContain('Rolling update completed.');
  expect((await read('d2', 'worker')).log).toBe('[10:00] listening on 3000');
  // Emptied after the earlier reads, so that the list holds only what the two pages of `d2` cost.
  site.requests.length = 0;
  // The first page's `cursor` goes back in as `before`, and the page that it leads to contains the
  // step of that number.
  const { cursor } = await read('d2');
  expect((await read('d2', undefined, cursor!)).log).toContain(
    `"Step ${cursor} of the build","type":"stdout","hidden":false,"batch":1}]`,
  );
  // Two pages but one request: the second page needed no further fetch.
  expect(site.requests).toEqual(['/api/v1/deployments/d2']);

  // The change empties the page cache. Otherwise `d2` would still be served from it, and nobody
  // would notice that the account is disabled.
  await invoke('cloudDeploy:updateAccount', id, { enabled: false });
  await expect(read('d2')).rejects.toThrow('Cloud deployment account "Good" is disabled');
});
