import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { startTestBrowser } from '../../../../test/support/browser-in-memory.ts';
import { sweepUnclaimedBrowserProfiles } from './browser-profiles.ts';
import { SNAPSHOT_FILE } from './session-cookies.ts';

const SITE = 'https://shop.example/';

function makeProfiles(root: string, ...partitions: string[]): () => string[] {
  for (const partition of partitions) mkdirSync(join(root, 'Partitions', partition, 'Default'), { recursive: true });
  return () => readdirSync(join(root, 'Partitions')).toSorted();
}

test('session cookies come back before the first page, encrypted meanwhile, and not after their box was erased', async () => {
  const first = await startTestBrowser();
  const { cookies, storagePath = '' } = (await first.show('browser:a', SITE, { boxId: 'box:work' })).session;
  await cookies.set({ url: SITE, name: 'host', value: 'secret', secure: true });
  await cookies.set({ url: SITE, name: 'wide', value: 'secret', domain: '.shop.example' });
  const kept = await cookies.get();
  await cookies.set({ url: SITE, name: 'lasting', value: 'secret', expirationDate: 4e9 });
  await first.browser.lifecycle.close();
  const file = join(storagePath, SNAPSHOT_FILE);
  expect(readFileSync(file, 'utf8')).not.toContain('secret');
  // A cookie that the engine refuses, before the others.
  const stored: unknown[] = JSON.parse(readFileSync(file).reverse().toString());
  writeFileSync(file, Buffer.from(JSON.stringify([{ ...kept[0], name: 'a;b' }, ...stored])).reverse());

  const atFirstRequest = async (): Promise<unknown> => {
    const { web, show, invoke, browser } = await startTestBrowser(first.root);
    let seen: unknown;
    web.serve = async () => ((seen ??= await web.session('box-work').cookies.get()), {});
    await show('browser:a', SITE, { projectId: 'other', boxId: 'box:work' });
    await invoke('browser:clearBox', 'other', 'box:work');
    await browser.lifecycle.close();
    return seen;
  };
  expect([await atFirstRequest(), await atFirstRequest()]).toEqual([kept, []]);
});

test('a clearing signs out for good, also without a keyring and when the permissions cannot be written', async () => {
  const { browser, show, invoke } = await startTestBrowser();
  vi.spyOn(browser.environment.encryption, 'isAvailable').mockResolvedValue(false);
  vi.spyOn(browser.permissions.memory, 'forget').mockRejectedValue(new Error('The disk is full'));
  const { cookies, storagePath = '' } = (await show('browser:a', SITE)).session;
  await cookies.set({ url: SITE, name: 'session', value: 'secret' });
  mkdirSync(storagePath, { recursive: true });
  writeFileSync(join(storagePath, SNAPSHOT_FILE), 'of an earlier run');
  await expect(invoke('browser:clearProjectData', 'shop')).rejects.toThrow('The disk is full');
  expect([await cookies.get(), existsSync(join(storagePath, SNAPSHOT_FILE))]).toEqual([[], false]);
});

test('clearing the global browser starts one browser after the other, and none for a box that was never used', async () => {
  const { root, browser, web, invoke } = await startTestBrowser();
  makeProfiles(root, 'box-home', 'box-work', 'project-browser-global');
  const boxes = ['home', 'work', 'unused'].map((name) => ({ id: `box:${name}`, name }));
  vi.spyOn(browser.environment.library, 'getGlobalBrowserContextMenuBoxes').mockReturnValue(boxes);
  const steps: string[] = [];
  const session = web.session.bind(web);
  vi.spyOn(web, 'session').mockImplementation((partition) =>
    Object.assign(session(partition), {
      clear: async () => void steps.push(`clear ${partition}`),
      rest: async () => void steps.push(`rest ${partition}`),
    }),
  );
  await invoke('browser:clearSiteData', 'browser-global', ['cookies']);
  expect([0, 2, 4].map((at) => steps.slice(at, at + 2).join(', ')).toSorted()).toEqual(
    ['box-home', 'box-work', 'project-browser-global'].map((jar) => `clear ${jar}, rest ${jar}`),
  );
});

test('a deleted box or project leaves no tab, folder or permission, and takes no other jar with it', async () => {
  const { root, browser, show, invoke } = await startTestBrowser();
  const profiles = makeProfiles(root, 'box-home', 'box-work', 'project-never-opened', 'project-shop');
  await show('browser:own', SITE);
  await show('browser:work', SITE, { boxId: 'box:work' });
  await show('browser:elsewhere', SITE, { projectId: 'other', boxId: 'box:work' });
  await show('browser:default', SITE, { projectId: 'other', boxId: 'box:default' });
  for (const boxId of [null, 'box:work'])
    await invoke('browser:setSitePermission', 'shop', boxId, SITE, 'camera', 'allow');
  const allowed = (): string[] =>
    Object.keys(JSON.parse(readFileSync(join(root, 'browser/permissions.json'), 'utf8')).partitions);
  expect(browser.jars.liveJars().map(({ projectId, boxId }) => `${projectId} ${boxId}`)).toEqual([
    'shop null',
    'browser-global box:work',
    'browser-global null',
  ]);
  expect([browser.jars.projectJars('shop'), browser.jars.projectJars('browser-global')]).toEqual([
    [null],
    [null, 'box:work'],
  ]);

  await browser.jars.forgetProject('shop');
  await browser.jars.forgetProject('never-opened');
  expect([profiles(), allowed(), browser.tabs.all().length]).toEqual([['box-home', 'box-work'], ['box-work'], 2]);
  await invoke('browser:forgetBox', 'other', 'box:work');
  expect([profiles(), allowed(), browser.tabs.all().length]).toEqual([['box-home'], [], 1]);
  await expect(invoke('browser:forgetBox', 'other', 'box:../x')).rejects.toThrow('Browser box ID is invalid');
});

test.each([
  ['beside another instance', true, new Set<string>(), []],
  ['without a list of boxes', false, null, ['project-gone']],
  ['with one', false, new Set(['box:work']), ['box-gone', 'project-gone']],
])('the sweep %s removes only what it can show to be unclaimed', async (_, hasSibling, boxes, removed) => {
  const { root } = await startTestBrowser();
  const all = ['box-gone', 'box-work', 'project-browser-global', 'project-gone', 'project-shop', 'strange'];
  const profiles = makeProfiles(root, ...all);
  const count = await sweepUnclaimedBrowserProfiles(join(root, 'Partitions'), {
    instances: { hasOtherLiveInstance: () => hasSibling },
    projectIds: async () => ['shop'],
    boxIds: async () => boxes,
  });
  expect([count, all.filter((name) => !profiles().includes(name))]).toEqual([removed.length, removed]);
});
