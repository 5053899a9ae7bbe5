/*
 * Tests how the engine lists, keeps and refreshes the models of harnesses, and which driver serves
 * an account, a thread or an added agent. Scripted drivers take the place of real harnesses, and
 * tests steer them while the engine runs. PATH points to a temporary folder that holds just codex
 * and claude, which decides what counts as installed. Each engine is disposed of when its test
 * ends, through `await using`.
 */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { AccountUsageReading } from '../../../../lib/types/providers/account-usage.ts';
import type { ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import { HarnessAccountRegistry } from '../../../accounts/harness-account-registry.ts';
import { AcpAgentStore } from '../../../providers/acp-agent-store.ts';
import { CATALOG_DRIVER_BUDGET_MS } from '../engine-limits.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { openDisposableSession } from '../sessions/disposable-session.ts';
import { registerSession } from '../sessions/session-registry.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { ensureSession } from '../threads/thread-session.ts';
import { removeHarnessAccount } from './account-removal.ts';
import { refreshAccountUsage } from './account-usage-query.ts';

let programs: string;
/**
 * Read before beforeAll replaces it, so that afterAll can put it back.
 */
const path = process.env.PATH;

beforeAll(async () => {
  programs = await mkdtemp(join(tmpdir(), 'programs-'));
  for (const name of ['codex', 'claude']) {
    // The scripts do nothing. They only have to exist under these names and be executable.
    await writeFile(join(programs, name), '#!/bin/sh\n');
    await chmod(join(programs, name), 0o755);
  }
  process.env.PATH = programs;
});
afterAll(() => {
  process.env.PATH = path;
  return rm(programs, { recursive: true });
});
// Also covers a test that fails between switching to fake timers and switching back.
afterEach(() => vi.useRealTimers());

/** A harness whose list of models the test decides on. */
function listing(id: string) {
  // The driver's methods read this object at each call, so a test can change a field after the
  // engine has started and the next call sees it.
  const harness = {
    models: ['one'],
    failure: '',
    delay: Promise.resolve(),
    fingerprint: '',
    listings: 0,
    driver: Object.assign(new ScriptedDriver({ id }), {
      async listProviders(): Promise<ProviderCatalog[]> {
        // Counted before the delay, so a test can wait until a listing has begun while its answer
        // is still held back.
        harness.listings += 1;
        // Taken before the delay as well: assigning a new array to models during a listing does
        // not alter the answer under way. Pushing to the same array would.
        const { models, failure } = harness;
        await harness.delay;
        if (failure) throw new Error(failure);
        return [catalog(id, ...models)];
      },
      // An empty fingerprint is reported as null, which leaves the driver out of the comparison.
      providerCatalogFingerprint: async () => harness.fingerprint || null,
    }),
  };
  return harness;
}

function catalog(harnessId: string, ...models: string[]): ProviderCatalog {
  return {
    id: 'maker',
    name: 'Maker',
    harnessId,
    models: models.map((id) => ({ id, providerId: 'maker', name: id, reasoning: false, toolcall: true })),
  };
}

/**
 * Shortens catalogs to lines that are easy to compare, such as "codex: one two" for a harness with
 * two models.
 */
const shown = (catalogs: readonly ProviderCatalog[]) =>
  catalogs.map(({ harnessId, models }) => `${harnessId}: ${models.map(({ id }) => id).join(' ')}`);

async function start(...harnesses: ReturnType<typeof listing>[]) {
  const started = await testEngine(harnesses.map(({ driver }) => driver));
  return {
    ...started,
    catalogs: started.engine.units['providers-catalog'],
    [Symbol.asyncDispose]: () => started[Symbol.asyncDispose](),
  };
}

test('installed harnesses list their models once an hour, and the next start has them without asking', async () => {
  const [codex, missing, unused] = [listing('codex'), listing('cline'), listing('pi')];
  // Answers, but offers nothing. It adds no catalog, so only the snapshot's harnessIds can tell
  // that it was asked.
  unused.driver.listProviders = async () => [];
  await using first = await start(codex, missing, unused);
  // Nothing is known yet, and asking for the snapshot does not wait for a listing.
  expect(await first.catalogs.listProviderSnapshot(TEST_PROJECT)).toEqual([]);
  expect(shown(await first.catalogs.listProviders(TEST_PROJECT))).toEqual(['codex: one']);
  await first.catalogs.listProviders('other');
  // One listing serves both projects, because the shared catalog is not tied to the project that
  // caused it. There is no program for cline in the folder, so its driver is not asked.
  expect([codex.listings, missing.listings]).toEqual([1, 0]);

  // The file is written after listProviders has returned, so the test has to wait for it.
  await vi.waitFor(async () =>
    expect(await first.engine.storage.read('provider-catalog.json')).toMatchObject({ schemaVersion: 4 }),
  );
  const again = listing('codex');
  await using second = await start(again, listing('pi'));
  // Each engine has its own storage. Copying the file before the first request makes this engine
  // look like a later start of the first one.
  await second.engine.storage.write('provider-catalog.json', await first.engine.storage.read('provider-catalog.json'));
  expect(shown(await second.catalogs.listProviderSnapshot(TEST_PROJECT))).toEqual(['codex: one']);
  expect(again.listings).toBe(0);

  // claude-code is available but appears neither among the stored catalogs nor in harnessIds. That
  // rejects the whole snapshot, so both harnesses are asked.
  const installedSince = listing('claude-code');
  await using third = await start(listing('codex'), installedSince);
  await third.engine.storage.write('provider-catalog.json', await first.engine.storage.read('provider-catalog.json'));
  expect(shown(await third.catalogs.listProviders(TEST_PROJECT))).toEqual(['codex: one', 'claude-code: one']);

  // Exactly an hour old, which is no longer fresh because the age must be below the limit.
  await second.engine.storage.write('provider-catalog.json', {
    schemaVersion: 4,
    discoveredAt: Date.now() - 3_600_000,
    catalogs: [],
  });
  // Without this the catalog in memory would be used and the file would not be looked at.
  second.engine.state.sharedProviderCatalog = null;
  await second.catalogs.listProviders(TEST_PROJECT);
  expect(again.listings).toBe(1);
});

test('a slow harness keeps nobody waiting, and its models follow', async () => {
  const [codex, claude] = [listing('codex'), listing('claude-code')];
  const { promise, resolve } = Promise.withResolvers<void>();
  // Holds back the answer of claude-code until the test resolves the promise.
  claude.delay = promise;
  await using engine = await start(claude, codex);
  // Only the timers are replaced. Date keeps running, and so do promises and file access, on which
  // discovery depends before it starts its budget.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const listed = engine.catalogs.listProviders(TEST_PROJECT);
  // The budget timer is set only after some real asynchronous work, so a single step forward could
  // come too early. Time is moved on again until a catalog has been published.
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(CATALOG_DRIVER_BUDGET_MS);
    expect(engine.engine.state.sharedProviderCatalog).not.toBeNull();
  });
  vi.useRealTimers();
  expect(shown(await listed)).toEqual(['codex: one']);
  resolve();
  // The late answer is announced by one event. The quick answer went straight to the caller and
  // caused none.
  await vi.waitFor(() => expect(engine.events).toHaveLength(1));
  expect(engine.events[0]).toMatchObject({ type: 'providerCatalog.updated', projectId: TEST_PROJECT });
  // The order follows the drivers given to the engine, not the order in which they answered.
  expect(shown(await engine.catalogs.listProviderSnapshot(TEST_PROJECT))).toEqual(['claude-code: one', 'codex: one']);
  // The late models come from the probe that was already running, so the harness was not asked a
  // second time.
  expect(claude.listings).toBe(1);
});

test('a harness that fails to answer keeps the models it had', async () => {
  const codex = listing('codex');
  await using engine = await start(codex);
  await engine.catalogs.listProviders(TEST_PROJECT);
  // The listing now throws, so the models from the first call are used in its place.
  codex.failure = 'Out of order';
  expect(shown(await engine.catalogs.refreshProviderCatalog(TEST_PROJECT))).toEqual(['codex: one']);
});

test('whoever looks for new models learns which lists did not come, and has the others', async () => {
  const codex = listing('codex');
  await using engine = await start(codex);
  await engine.catalogs.listProviders(TEST_PROJECT);
  // Both parts matter: the list has grown, but the driver's own refresh is refused. Listing still
  // works, so the new model can be found despite the error.
  codex.models.push('two');
  Object.assign(codex.driver, { refreshModelCatalog: () => Promise.reject(new Error('offline')) });
  const look = engine.catalogs.refreshProviderCatalog(TEST_PROJECT, { refreshModelCatalogs: true });
  await expect(look).rejects.toThrow(`No list of models came from ${codex.driver.name}.`);
  // The call rejects, yet the models that could be listed have already gone out as an event.
  expect(engine.events.at(-1)).toMatchObject({ catalogs: [{ models: [{ id: 'one' }, { id: 'two' }] }] });
});

test('what changed while harnesses were asked is not missed', async () => {
  const codex = listing('codex');
  await using engine = await start(codex);
  await engine.catalogs.listProviders(TEST_PROJECT);
  // Makes the second project known as well, so that it has to be told about later changes.
  await engine.catalogs.listProviders('other');
  const { promise, resolve } = Promise.withResolvers<void>();
  codex.delay = promise;
  const running = engine.catalogs.listProviders(TEST_PROJECT, true);
  // The first listing is done and the second has begun. Changing the models any earlier would let
  // the running listing see them.
  await vi.waitFor(() => expect(codex.listings).toBe(2));
  codex.models = ['one', 'two'];
  // Three changes arrive while one listing is still held back.
  const changes = [
    engine.catalogs.invalidateProviderCatalogs(),
    engine.catalogs.invalidateProviderCatalogs(),
    engine.catalogs.invalidateProviderCatalogs(),
  ];
  resolve();
  // The running call answers with what it read at its start. The change shows up in the rounds
  // that follow.
  expect(shown(await running)).toEqual(['codex: one']);
  await Promise.all(changes);
  // One listing at first, one that was running, and two more for the three changes, so changes
  // that arrive together share a round.
  expect(codex.listings).toBe(4);
  const updates = engine.events.filter((event) => event.type === 'providerCatalog.updated');
  // Two rounds with two projects each make four events, all with the new models.
  expect(updates.map(({ projectId, catalogs }) => [projectId, ...shown(catalogs)])).toEqual([
    [TEST_PROJECT, 'codex: one two'],
    ['other', 'codex: one two'],
    [TEST_PROJECT, 'codex: one two'],
    ['other', 'codex: one two'],
  ]);
});

test('models are listed anew when their sources changed since they were first seen', async () => {
  const codex = listing('codex');
  codex.fingerprint = 'a';
  await using engine = await start(codex);
  await engine.catalogs.listProviders(TEST_PROJECT);
  await engine.catalogs.listProviders(TEST_PROJECT);
  expect(codex.listings).toBe(1);
  // Well within the hour, so it is the changed fingerprint alone that makes the list outdated. The
  // call after it finds "b" already noted and lists nothing.
  codex.fingerprint = 'b';
  await engine.catalogs.listProviders(TEST_PROJECT);
  await engine.catalogs.listProviders(TEST_PROJECT);
  expect(codex.listings).toBe(2);
});

test("each account of the app's own has one driver, and its threads move on when it is removed", async () => {
  const made: { harnessId: string; environment: Record<string, string>; driver: ScriptedDriver }[] = [];
  const shared = new ScriptedDriver({ id: 'codex' });
  await using started = await testEngine([shared], {
    // Records each driver that is made, so the test can count them and look at the environment
    // they were given.
    accountDriverFactory: (harnessId, environment) => {
      const driver = new ScriptedDriver({ id: harnessId });
      made.push({ harnessId, environment, driver });
      return driver;
    },
  });
  const { engine } = started;
  const accounts = new HarnessAccountRegistry(engine.storage);
  engine.state.accountRegistry = accounts;
  const units = engine.units['providers-accounts'];
  expect(await engine.units.turns.resolve(TEST_PROJECT, 'codex')).toMatchObject({ driver: shared });
  const account = await accounts.create('codex', 'openai');
  // Two requests at the same moment, one with an id that no account has, end up with the same
  // driver. Only one is made.
  const [one, two] = await Promise.all([
    units.driverForAccount('codex', account.id),
    units.driverForAccount('codex', 'gone'),
  ]);
  expect([one, made.length]).toEqual([two, 1]);
  expect(made[0]?.environment).toHaveProperty('CODEX_HOME');
  // cline has an account but no way to keep it apart, while pi has no driver in this engine. The
  // two cases are told apart by their messages.
  await accounts.create('cline', 'cline');
  await expect(units.driverForAccount('cline')).rejects.toThrow('cline does not support isolated account containers.');
  await expect(units.driverForAccount('pi')).rejects.toThrow('Harness driver "pi" is not available.');

  await started.createThread('t');
  await engine.threadManager.updateSettings(TEST_PROJECT, 't', { harnessId: 'codex', accountId: account.id });
  await engine.threadManager.setSessionId(TEST_PROJECT, 't', 's', 'codex', account.id);
  // The second thread is paused in the middle of its work and has a live session, unlike the
  // first, which only remembers a session id.
  await started.createThread('waiting');
  await engine.threadManager.setSessionId(TEST_PROJECT, 'waiting', 'w', 'codex', account.id);
  await engine.threadManager.setStatus(TEST_PROJECT, 'waiting', 'working-paused');
  const waiting = { sessionId: 'w', projectId: TEST_PROJECT, threadId: 'waiting', projectPath: '', driverId: 'codex' };
  registerSession(engine, { ...waiting, permissionLevel: 'auto_review' });
  // The account is set on the registered session directly, so that the removal can find the
  // session by it.
  Object.assign(engine.sessionRegistry.get('w')!, { accountId: account.id });
  expect(await removeHarnessAccount(engine, account.id)).toBe(true);
  expect(engine.threadManager.findThread('waiting'), 'it would wait for good').toMatchObject({
    status: 'failed',
    lastError: expect.stringContaining('account'),
  });
  const thread = await engine.threadManager.getThread(TEST_PROJECT, 't');
  // The idle thread falls back to the default account and loses its session id, which belonged to
  // the removed one. With no account left, the shared driver serves codex again.
  expect([thread?.settings?.accountId, thread?.sessionId, await units.driverForAccount('codex')]).toEqual([
    'codex.default',
    undefined,
    shared,
  ]);
});

test.for(['here', 'on a Vantle'])(
  'a thread %s keeps the account it began with until that is removed',
  async (place) => {
    await using started = await testEngine([new ScriptedDriver({ id: 'codex' })], {
      accountDriverFactory: (id) => new ScriptedDriver({ id }),
    });
    const { engine } = started;
    const accounts = new HarnessAccountRegistry(engine.storage);
    engine.state.accountRegistry = accounts;
    // The second run differs only in this stub, which reports every chat as remote. The
    // expectations are the same for both.
    if (place !== 'here') Object.assign(engine.state, { vantleChat: { remote: () => true } });
    const [first, second] = [await accounts.create('codex', 'openai'), await accounts.create('codex', 'openai')];
    await started.createThread('t');
    const settings = { harnessId: 'codex', providerId: 'openai' };
    await engine.threadManager.updateSettings(TEST_PROJECT, 't', settings);
    // Makes sure there is a session, then reads the account that was recorded for it on the
    // thread.
    const worksUnder = async () => {
      await ensureSession(engine, TEST_PROJECT, 't');
      return (await engine.threadManager.getThread(TEST_PROJECT, 't'))?.sessionAccountId;
    };
    expect(await worksUnder()).toBe(first.id);
    // Neither a new default nor hiding the old account moves a thread that has already begun.
    await accounts.setDefault(second.id);
    await accounts.setHidden(first.id, true);
    expect(await worksUnder()).toBe(first.id);
    // So does what is written for it, such as its specification.
    const work = { projectId: TEST_PROJECT, threadId: 't', settings, title: 'Specification' };
    const { sessionId } = await openDisposableSession(engine, work);
    expect(engine.sessionRegistry.get(sessionId)?.accountId).toBe(first.id);
    // Once its account is gone, the thread takes the default, which is the second one.
    await removeHarnessAccount(engine, first.id);
    expect(await worksUnder()).toBe(second.id);
    // Chosen for it or not: the next is the one for new threads.
    await accounts.create('codex', 'openai');
    // Of the two accounts added here the later one becomes the default, so the result shows that
    // the default decides and not the order of creation.
    const last = await accounts.create('codex', 'openai');
    await accounts.setDefault(last.id);
    // This time the thread names its account in its settings. The removal has to get past that
    // choice too.
    await engine.threadManager.updateSettings(TEST_PROJECT, 't', { ...settings, accountId: second.id });
    await removeHarnessAccount(engine, second.id);
    expect(await worksUnder()).toBe(last.id);
  },
);

test('an added agent keeps its driver until its settings change', async () => {
  // The factory makes a new driver at each call, so comparing identities shows whether a driver
  // was kept or replaced.
  await using started = await testEngine([], { acpDriverFactory: ({ id }) => new ScriptedDriver({ id }) });
  const { engine } = started;
  const agents = new AcpAgentStore(engine.storage);
  engine.state.acpAgents = agents;
  await agents.save({ name: 'Mine', command: 'codex' });
  const driverOf = () => engine.units['providers-accounts'].driverForAccount('acp-mine');
  // Asked for before the first look at all agents.
  const first = await driverOf();
  // The settings are the same as when the driver was made, so this look must not replace it.
  await engine.units['providers-catalog'].refreshAcpHarnesses();
  expect(await driverOf()).toBe(first);
  await agents.save({ name: 'Mine', command: 'claude' });
  await engine.units['providers-catalog'].refreshAcpHarnesses();
  const second = await driverOf();
  expect(second).not.toBe(first);

  let isAtWork = true;
  const restartRuntime = vi.fn(async () => {});
  // From here the driver can claim to have a turn under way. Together with the session status this
  // makes the agent busy, and its restart has to wait.
  Object.assign(second, { hasActiveTurn: () => isAtWork, restartRuntime });
  const ids = { sessionId: 's', projectId: TEST_PROJECT, threadId: 't' };
  registerSession(engine, { ...ids, projectPath: '', permissionLevel: 'auto_review', driverId: 'acp-mine' });
  engine.sessionStatuses.set('s', { state: 'working' });
  await agents.save({ name: 'Mine', command: 'codex' });
  await engine.units['providers-catalog'].refreshAcpHarnesses();
  engine.units['providers-harness'].applyDeferredHarnessRestarts();
  // Changed settings do not interrupt work: the driver is still the same one, and it has not been
  // restarted.
  expect([await driverOf(), restartRuntime.mock.calls.length]).toEqual([second, 0]);
  // Both signs of work are cleared before the deferred restart is tried again.
  isAtWork = false;
  engine.sessionStatuses.set('s', { state: 'idle' });
  engine.units['providers-harness'].applyDeferredHarnessRestarts();
  // applyDeferredHarnessRestarts is not awaited, so the restart and the new driver are waited for
  // one after the other.
  await vi.waitFor(() => expect(restartRuntime).toHaveBeenCalledOnce());
  await vi.waitFor(async () => expect(await driverOf()).not.toBe(second));

  // One that is switched off may end what it is at.
  const third = await driverOf();
  const dispose = vi.fn();
  isAtWork = true;
  Object.assign(third, { hasActiveTurn: () => isAtWork, dispose });
  // Saved under its existing id, so this switches the agent off and does not add another.
  await agents.save({ id: 'acp-mine', name: 'Mine', command: 'codex', enabled: false });
  await engine.units['providers-catalog'].refreshAcpHarnesses();
  // Switching off is deferred like a restart. The driver is disposed of once, after its turn has
  // ended.
  expect(dispose).not.toHaveBeenCalled();
  isAtWork = false;
  engine.units['providers-harness'].applyDeferredHarnessRestarts();
  await vi.waitFor(() => expect(dispose).toHaveBeenCalledOnce());
});

test('a quota comes whole from the best source that has one', async () => {
  // The driver knows the credits but no limits, while the outside source has limits and no
  // credits.
  const readAccountUsage = vi.fn(async (): Promise<AccountUsageReading> => ({
    rateLimits: [],
    credits: { balance: 3 },
  }));
  const driver = Object.assign(new ScriptedDriver({ id: 'codex' }), { readAccountUsage });
  const outside = { rateLimits: [{ id: 'openusage:codex', label: 'Week', usedPercent: 40 }] };
  await using started = await testEngine([driver], {
    openUsage: { readProviderUsage: async (ids) => (ids[0] === 'codex' ? outside : undefined) },
  });
  const { state } = started.engine;
  process.env.PATH = programs;
  const ask = () => refreshAccountUsage(started.engine, { harnessId: 'codex', providerId: 'openai' });
  // The limits come from outside and the credits from the driver, joined into one entry for the
  // default account.
  expect(await ask()).toEqual([
    { harnessId: 'codex', providerId: 'openai', accountId: 'codex.default', credits: { balance: 3 }, ...outside },
  ]);
  state.openUsage = { readProviderUsage: async () => undefined };
  // Credits without any limits are not reported as a quota.
  expect(await ask()).toEqual([]);
  // The need to sign in again is reported even though there are no limits. The answer applies to
  // one call only.
  readAccountUsage.mockResolvedValueOnce({ rateLimits: [], reauthenticationRequired: true });
  expect(await ask()).toMatchObject([{ reauthenticationRequired: true }]);
  // Without a harness there is nobody to ask, so the result is empty and no error.
  expect(await refreshAccountUsage(started.engine, {})).toEqual([]);
  // A provider id of this form is refused with an error, unlike a missing harness.
  await expect(refreshAccountUsage(started.engine, { harnessId: 'codex', providerId: '--help' })).rejects.toThrow(
    'Provider ID',
  );
});
