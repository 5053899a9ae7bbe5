/*
 * Opens the site menu for a box in an in-memory browser and checks how far its permission reset
 * reaches. Geolocation is first allowed in the project's own jar and in the box's jar. Cancelling
 * must leave both answers, and agreeing must forget the box's alone.
 */
import { expect, test } from 'vitest';
import { startTestBrowser } from '../../../../test/support/browser-in-memory.ts';
import { FakeWeb } from '../../../shell/web/fake-web.ts';
import { permissionKey } from '../permissions/permission-keys.ts';

const ORIGIN = 'https://shop.example';

test('the padlock of a box resets that box alone, and only when the user agrees', async () => {
  const { browser, web, shell, invoke, sent } = await startTestBrowser();
  if (!(web instanceof FakeWeb)) throw new Error('The web is not one in memory');
  for (const boxId of [null, 'box:work'])
    await invoke('browser:setSitePermission', 'shop', boxId, ORIGIN, 'geolocation', 'allow');
  const states = () =>
    ['project-shop', 'box-work'].map((jar) =>
      browser.permissions.memory.stateOf(jar, [permissionKey(ORIGIN, 'geolocation')]),
    );
  // The answer is the index of a dialog button, 0 for the action and 1 for Cancel. It is queued
  // before the click, which opens the dialog.
  const reset = async (answer: number) => {
    shell.dialogAnswers.push(answer);
    await invoke('browser:siteMenu', 'shop', 'shop.example', ORIGIN, 'box:work', 'Work', 10, 10);
    web.menu?.items
      .filter((item) => item !== 'separator')
      .find(({ label }) => label === 'Reset permissions…')
      ?.click?.();
    web.menu?.close();
  };

  await reset(1);
  await expect.poll(() => sent('browser:siteMenuClosed')).toHaveLength(1);
  expect(states()).toEqual(['allow', 'allow']);
  await reset(0);
  // The reset runs on after the menu has closed, so the states are polled.
  await expect.poll(states).toEqual(['allow', 'ask']);
});
