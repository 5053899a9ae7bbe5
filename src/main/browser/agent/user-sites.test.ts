import { expect, test } from 'vitest';
import { startTestBrowser } from '../../../../test/support/browser-in-memory.ts';
import { UserSites } from './user-sites.ts';

test('where the user has signed in on an agent’s page, the next page of an agent knows them, too', async () => {
  const { browser, show } = await startTestBrowser();
  const sites = new UserSites(browser);
  const url = 'https://shop.example/';
  const knowsUser = (tabId: string) => sites.knowUser(browser.tabs.requireTab(tabId));
  await sites.agentComes('shop', url);
  const first = await show('browser:agent:one', url);
  await first.session.cookies.set({ url, name: 'session', value: 'anybody' });
  expect(await knowsUser('browser:agent:one')).toBe(false);

  first.input.press('Enter');
  await first.navigation.load(`${url}account`);
  browser.tabs.closeTab('browser:agent:one', 'closed');
  await sites.agentComes('shop', url);
  await show('browser:agent:two', url);
  expect(await knowsUser('browser:agent:two')).toBe(true);

  // Many a page signs them in without loading another.
  const club = 'https://club.example/';
  await sites.agentComes('shop', club);
  const third = await show('browser:agent:three', club);
  await third.session.cookies.set({ url: club, name: 'session', value: 'anybody' });
  await show('browser:agent:four', club);
  expect(await knowsUser('browser:agent:four')).toBe(false);
  third.input.press('Enter');
  expect(await knowsUser('browser:agent:four')).toBe(true);
  browser.tabs.closeTab('browser:agent:three', 'closed');
  expect(await knowsUser('browser:agent:four')).toBe(true);
});
