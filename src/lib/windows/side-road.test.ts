/*
 * Runs two `SideRoad` ends against each other in memory, each feeding an `OrderedInbox`. Parcels
 * and confirmations share one queue, which the test empties by hand, so a cut can fall between a
 * parcel's arrival and its confirmation.
 */
import { expect, test } from 'vitest';
import { SideRoad } from './side-road.ts';
import { OrderedInbox, placeOf } from './wire.ts';

/** Two ends, between which a socket carries what is sent until it is cut. */
function roads() {
  const heard: unknown[][] = [[], []];
  const cuts: (() => void)[] = [];
  const inboxes = heard.map((list) => new OrderedInbox((message) => list.push(message), setImmediate));
  const connect = (): void => {
    const onTheWay: (() => void)[] = [];
    const sockets = ends.map((_, index) => ({
      // The receiver gets its own socket, so its confirmation joins the end of this same queue.
      send: (data: Uint8Array<ArrayBuffer>) =>
        void onTheWay.push(() => ends[1 - index]?.take(sockets[1 - index]!, data)),
      close: () => {},
    }));
    cuts.push(() => {
      onTheWay.length = 0;
      ends.forEach((end, index) => end.closed(sockets[index]!));
    });
    ends.forEach((end, index) => end.opened(sockets[index]!));
    deliver = (count = Infinity) => {
      for (let left = count; left > 0 && onTheWay.length > 0; left -= 1) onTheWay.shift()?.();
    };
  };
  let deliver: (count?: number) => void = () => {};
  let wanted = 0;
  const ends: SideRoad[] = inboxes.map(
    (inbox) =>
      new SideRoad(
        () => void (wanted += 1),
        (frame) => inbox.frame(frame),
      ),
  );
  return {
    heard,
    connect,
    // Looks `deliver` up at each call, because every `connect` replaces it.
    deliver: (count?: number) => deliver(count),
    cut: () => cuts.at(-1)?.(),
    wanted: () => wanted,
    // The place reaches the other inbox at once, ahead of its parcel.
    say: (from: 0 | 1, text: string) =>
      inboxes[1 - from]!.text(placeOf(ends[from]!.send({ text: `="${text}"`, bytes: [] }))),
  };
}

test('what a cut socket has lost comes over the next one, once and in its order', async () => {
  const { heard, connect, deliver, cut, wanted, say } = roads();
  say(0, 'a');
  say(0, 'b');
  expect(wanted(), 'one socket is enough').toBe(1);
  connect();
  // The first has come, and the word that it has is lost.
  deliver(1);
  say(1, 'x');
  cut();
  // End 0 still holds 1 and 2, end 1 holds `x`: each asks once, so 1 becomes 3.
  expect(wanted(), 'either end has something left').toBe(3);
  say(0, 'c');
  connect();
  // Parcel 1 comes again here; its number is not above the last received, so it is confirmed but
  // not delivered twice.
  deliver();
  await expect.poll(() => heard).toEqual([['x'], ['a', 'b', 'c']]);
  cut();
  expect(wanted(), 'nothing is left').toBe(3);
  say(1, 'y');
  connect();
  deliver();
  await expect.poll(() => heard[0]).toEqual(['x', 'y']);
});
