/*
 * Checks how a request for a device is matched to a source, and what the user's side is told about
 * it. The list function is replaced by a fixed set of sources, and the event sink writes each
 * event as a sentence into one array. Comparing that array shows both which events were sent and
 * their order.
 */
import { expect, test } from 'vitest';
import type { DisplaySource } from '../../../lib/types/display.ts';
import { DisplayRequests } from './display-requests.ts';

/**
 * The label is split at its dots for matching, so this device answers to "pixel 9" as well as
 * "r58".
 */
const phone: DisplaySource = { kind: 'android', sourceId: 'R58', label: 'Pixel 9 · R58', detail: 'Connected · USB' };
const emulator: DisplaySource = {
  kind: 'android',
  sourceId: 'emulator-5554',
  label: 'Android emulator · emulator-5554',
};

function setUp(sources: DisplaySource[]) {
  const told: string[] = [];
  const requests = new DisplayRequests(async (kind) => ({ kind, sources }), {
    target: ({ source, threadId }) => told.push(`${threadId} shows ${source.sourceId}`),
    activity: ({ threadId, working }) => told.push(`${threadId} ${working ? 'works' : 'is done'}`),
    available: () => told.push('available'),
  });
  return { requests, told };
}

test('with two devices and none named, the agent gets the list and the user sees nothing', async () => {
  const { requests, told } = setUp([phone, emulator]);
  // Blanks are trimmed away and count as no name, which decides only when there is a single
  // source.
  expect(await requests.request({ platform: 'android', threadId: 't', device: '  ' })).toEqual({
    ok: false,
    available: [
      { device: 'R58', label: 'Pixel 9 · R58', detail: 'Connected · USB' },
      { device: 'emulator-5554', label: 'Android emulator · emulator-5554' },
    ],
    message: 'Pass the id of one of the available devices as `device`.',
  });
  // A refused request returns before an offer is stored or an event sent.
  expect(told).toEqual([]);
  // The first equals an id once trimmed and in lower case; the second equals no whole name and is
  // found inside the label.
  for (const device of [' EMULATOR-5554 ', 'emulator'])
    expect(await requests.request({ platform: 'android', threadId: 't', device })).toMatchObject({
      ok: true,
      mirrored: { platform: 'android', device: 'emulator-5554' },
    });
});

test('a device is known by its whole name before one whose name only begins so', async () => {
  const larger: DisplaySource = { kind: 'android', sourceId: 'R77', label: 'Pixel 9 Pro · R77' };
  // The longer name comes first in the list, so taking the first label that contains "pixel 9"
  // would give R77.
  const { requests } = setUp([larger, phone]);
  const shownFor = async (device: string) =>
    (await requests.request({ platform: 'android', threadId: 't', device })).mirrored?.device;
  expect([await shownFor('Pixel 9'), await shownFor('pixel 9 pro')]).toEqual(['R58', 'R77']);
});

test('what the panel shows already is not offered again, and is given back once', async () => {
  const { requests, told } = setUp([phone]);
  await requests.request({ platform: 'android', threadId: 't' });
  // The key is the kind and the source id joined by a colon; the thread must match too for the
  // device to count as shown.
  requests.noteMirrored('android:R58', 't');
  await requests.request({ platform: 'android', threadId: 't' });
  // Offers are kept by thread, so the second request replaced the first.
  expect(requests.state().offers).toHaveLength(1);
  requests.release('t');
  requests.release('t');
  expect(told).toEqual(['t works', 't shows R58', 't works', 't is done']);
  expect(requests.state().offers).toEqual([]);
});
