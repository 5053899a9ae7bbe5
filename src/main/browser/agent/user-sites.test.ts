/*
 * Checks when an agent's page counts as one where the user may be signed in, with a browser held
 * in memory. The first test turns on key presses in agents' pages, the second on the hosts a page
 * passes through. Calling agentSetsOut before a page is shown matters, since it records which
 * cookies were there beforehand.
 */
import { expect, test } from 'vitest';
import { startTestBrowser } from '../../../../test/support/browser-in-memory.ts';
import { UserSites } from './user-sites.ts';

test('where the user has signed in on an agent’s page, the next page of an agent knows them, too', async () => {
  const { browser, show } = await startTestBrowser();
  const sites = new UserSites(browser);
  const url = 'https://shop.example/';
  const knowsUser = (tabId: string) => sites.knowUser(browser.tabs.requireTab(tabId));
  await sites.agentSetsOut('shop');
  const first = await show('browser:agent:one', url);
  await first.session.cookies.set({ url, name: 'session', value: 'anybody' });
  // A cookie alone proves nothing: the host had none when the agent set out, so this one counts as
  // the agent's own.
  expect(await knowsUser('browser:agent:one')).toBe(false);

  first.input.press('Enter');
  await first.navigation.load(`${url}account`);
  // With the pressed tab gone, the answer for the next page has to come from what was recorded
  // about the host.
  browser.tabs.closeTab('browser:agent:one', 'closed');
  await sites.agentSetsOut('shop');
  await show('browser:agent:two', url);
  expect(await knowsUser('browser:agent:two')).toBe(true);

  // Many a page signs them in without loading another.
  const club = 'https://club.example/';
  await sites.agentSetsOut('shop');
  const third = await show('browser:agent:three', club);
  await third.session.cookies.set({ url: club, name: 'session', value: 'anybody' });
  await show('browser:agent:four', club);
  expect(await knowsUser('browser:agent:four')).toBe(false);
  third.input.press('Enter');
  expect(await knowsUser('browser:agent:four')).toBe(true);
  // Until now the open tab with the key press could give the answer; after this, only what was
  // noted as it closed can.
  browser.tabs.closeTab('browser:agent:three', 'closed');
  expect(await knowsUser('browser:agent:four')).toBe(true);
});

test('who signs an agent in with an account of the user is asked there, too', async () => {
  const { browser, show } = await startTestBrowser();
  const sites = new UserSites(browser);
  const [app, accounts, other] = ['app', 'accounts', 'other'].map((name) => `https://${name}.example/`) as [
    string,
    string,
    string,
  ];
  const { session } = await show('browser:own', accounts);
  const sign = (url: string) => session.cookies.set({ url, name: 'session', value: 'somebody' });
  await sign(accounts);
  // Closing the user's own tab leaves the cookie as the one sign that they have an account there.
  browser.tabs.closeTab('browser:own', 'closed');

  /** Whether the user is known where the agent's page ends after it was sent to the first address and went on by itself. */
  const knowsUserAfter = async (tabId: string, first: string, ...next: string[]) => {
    await sites.agentSetsOut('shop');
    const view = await show(tabId, first);
    for (const url of next) {
      // Each host gets a cookie before the page moves on, so the false results below can't come
      // from missing cookies.
      await sign(view.navigation.url);
      view.navigation.follow(url);
      await expect.poll(() => view.navigation.url).toBe(url);
    }
    return sites.knowUser(browser.tabs.requireTab(tabId));
  };
  expect(await knowsUserAfter('browser:agent:test', app, other, app)).toBe(false);
  // The cookies of the first round are still there, and must not pass for the user's on a second
  // visit.
  expect(await knowsUserAfter('browser:agent:again', app, other, app)).toBe(false);
  // This way leads out of the user's site but never returns to a site it had left, so it doesn't
  // count as a sign-in.
  expect(await knowsUserAfter('browser:agent:link', accounts, other)).toBe(false);
  // Here the page leaves app, passes accounts, where the user has a cookie, and comes back to app,
  // as a sign-in with that account would.
  expect(await knowsUserAfter('browser:agent:user', app, accounts, `${app}welcome`)).toBe(true);
});
