/*
 * Runs permission requests through the session's policy in an in-memory browser, answering the
 * cards as the app would. The first test follows remembered answers across jars, devices and two
 * instances that share a storage root. The second goes through the ways a request ends without an
 * answer. Both rely on `start`, whose helpers send a request, read the latest card and answer it.
 */
import { expect, test, vi } from 'vitest';
import type { BrowserPermissionPrompt } from '../../../lib/types/browser/browser.ts';
import type { MediaType, SitePermission } from '../../../shell/index.ts';
import { startTestBrowser } from '../../../../test/support/browser-in-memory.ts';
import { PERMISSION_TIMEOUT_MS } from './browser-permissions.ts';

const SITE = 'https://meet.example';

async function start(root?: string, boxId?: string) {
  const started = await startTestBrowser(root);
  const view = await started.show('browser:a', `${SITE}/`, { boxId });
  // Answers the probe for user activation, without which a media request is refused before any
  // card.
  view.answer = () => true;
  const ask = (permission: SitePermission, ...mediaTypes: MediaType[]): Promise<boolean> | undefined =>
    view.session.policy?.request({ view, frame: view.mainFrame, origin: SITE, permission, mediaTypes });
  // Undefined while no card was ever sent, and null once the last one was taken away.
  const card = () =>
    started.sent('browser:permissionRequest').at(-1)?.[0] as BrowserPermissionPrompt | null | undefined;
  const answer = async (decision: string, queueSize = 1): Promise<void> => {
    // Waits for the expected queue length, so that the answer isn't given before all requests are
    // waiting.
    await vi.waitUntil(() => card()?.queueSize === queueSize);
    await started.invoke('browser:answerPermission', card()?.request.id, decision);
    // The answer has to be stored before another instance on the same root can read it.
    await started.browser.permissions.memory.flush();
  };
  return { ...started, view, ask, card, answer };
}

test('an answer holds for its jar, its site and its device, also in another instance, until it is reset', async () => {
  const first = await start();
  const [other, box] = [await start(first.root), await start(first.root, 'box:work')];
  // Two requests for the same device: the one answer must settle both.
  const twice = [first.ask('media', 'audio'), first.ask('media', 'audio')];
  await first.answer('allow', 2);
  const camera = first.ask('media', 'video');
  await first.answer('block');
  expect([await twice[0], await twice[1], await camera, first.card()]).toEqual([true, true, false, null]);

  // The second instance takes the answers from storage and shows no card. Audio with video is
  // refused because the camera is blocked, though the microphone is allowed.
  expect([await other.ask('media', 'audio'), await other.ask('media', 'audio', 'video'), other.card()]).toEqual([
    true,
    false,
    undefined,
  ]);
  // A check without a device is false even where the microphone is allowed.
  const check = first.view.session.policy?.check;
  expect([
    check?.(SITE, 'media', 'audio'),
    check?.(SITE, 'media'),
    check?.('https://else.example', 'media', 'audio'),
  ]).toEqual([true, false, false]);
  // The box is a jar of its own, so it still asks despite the project's answer.
  const inBox = box.ask('media', 'audio');
  await box.answer('dismiss');
  expect(await inBox).toBe(false);

  const reload = vi.spyOn(other.view.navigation, 'reload');
  // An address with a path must count for its whole site. The reset reloads the page in this
  // instance and has to reach the first one too.
  await other.invoke('browser:setSitePermission', 'shop', null, `${SITE}/any`, 'microphone', 'ask');
  await first.invoke('browser:setSitePermission', 'shop', null, SITE, 'notifications', 'allow');
  expect([reload.mock.calls.length, check?.(SITE, 'media', 'audio'), check?.(SITE, 'notifications')]).toEqual([
    1,
    false,
    true,
  ]);
});

test('a request ends unanswered without a gesture, with its time, and with its tab', async () => {
  const { view, ask, card, invoke, show } = await start();
  view.answer = () => false;
  // The first request lacks a gesture and the second names no device; neither may bring up a card.
  expect([await ask('media', 'video'), await ask('media'), card()]).toEqual([false, false, undefined]);

  // Set before the request, so that its timeout runs on the fake clock. That clock also moves with
  // real time, which lets the waiting for the card go on.
  vi.useFakeTimers({ toFake: ['setTimeout'], shouldAdvanceTime: true });
  const late = ask('geolocation');
  await vi.waitUntil(card);
  vi.advanceTimersByTime(PERMISSION_TIMEOUT_MS);
  vi.useRealTimers();
  expect(await late).toBe(false);

  // Only where its tab is seen, and for no other page in it.
  const former = ask('clipboard-read');
  await vi.waitUntil(card);
  // Hiding the tab takes the card away but keeps the request, which comes back when the tab is
  // shown.
  await invoke('browser:hide', 'browser:a');
  expect(card()).toBeNull();
  await show('browser:a', `${SITE}/`);
  expect(card()).toMatchObject({ request: { permission: 'clipboard-read' } });
  // A load within the same site is enough to end the request, because it was made by the former
  // page.
  await view.navigation.load(`${SITE}/next`);
  expect([await former, card()]).toEqual([false, null]);

  // Asks again for what ran out of time above: a timeout is not remembered as a refusal.
  const again = ask('geolocation');
  await vi.waitUntil(card);
  await invoke('browser:destroy', 'browser:a', 'closed');
  expect([await again, card()]).toEqual([false, null]);
});
