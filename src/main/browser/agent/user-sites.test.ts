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
});
