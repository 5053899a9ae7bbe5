/*
 * Checks that a report of full screen fills the window only while input.followsPerson is true, and
 * that a report of its end always passes.
 */
import { expect, test } from 'vitest';
import { Signal } from '../../signal.ts';
import { PageRequests } from './page-requests.ts';
import type { ChromiumView } from './view.ts';

test('only the person has a page fill the window', () => {
  const [observed, guarded, sessionOpened, moved] = [new Signal<object>(), new Signal(), new Signal(), new Signal()];
  const filled: boolean[] = [];
  const input = { followsPerson: false };
  const surface = { moved, entered: new Signal(), setFull: (isFull: boolean) => filled.push(isFull) };
  const view = { frameTree: { observed, guarded }, link: { sessionOpened }, navigation: { onCommitted() {} } };
  new PageRequests({ ...view, input, surface } as unknown as ChromiumView);
  const report = (isFull: boolean) => observed.emit({ frame: {}, report: { kind: 'full', isFull } });
  report(true);
  // No wait is needed, since the handler reaches setFull before its first await.
  expect(filled).toEqual([]);
  input.followsPerson = true;
  report(true);
  input.followsPerson = false;
  // The end is reported with followsPerson off, as when a program has taken over meanwhile.
  report(false);
  expect(filled).toEqual([true, false]);
});
