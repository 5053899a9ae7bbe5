/*
 * Drives the input class with a fake session that withholds its answers, to show that moves are
 * limited while the pointer's last place still arrives.
 */
import { expect, test } from 'vitest';
import type { LayerInput } from '../../../lib/windows/view-layers.ts';
import { Signal } from '../../signal.ts';
import { Input } from './input.ts';
import type { ChromiumView } from './view.ts';

test('a selection that is drawn on a slow page reaches to where the button was let go', async () => {
  const heard: string[] = [];
  const answers: (() => void)[] = [];
  const session = {
    send: (_command: string, { type, x }: { type: string; x: number }) => {
      heard.push(`${type} ${x}`);
      return new Promise<void>((resolve) => answers.push(resolve));
    },
  };
  const person = new Signal<LayerInput>();
  const view = { surface: { input: person }, link: { page: { session } }, zoomFactor: 1 };
  const input = new Input(view as unknown as ChromiumView);
  const move = (x: number): void => person.emit({ kind: 'mouse', action: { type: 'move', x, y: 0, button: 'left' } });

  person.emit({ kind: 'mouse', action: { type: 'down', x: 1, y: 0 } });
  for (let x = 2; x <= 50; x += 1) move(x);
  // Nothing is answered yet, so the press and the moves to 2 through 9 went out, nine entries; the
  // moves from 10 on replaced one another in the waiting place.
  expect(heard.length).toBeLessThan(20);
  person.emit({ kind: 'mouse', action: { type: 'up', x: 50, y: 0 } });
  // The release pushes the kept move out first, so the page sees the pointer at 50 before the
  // button goes up.
  expect(heard.slice(-2)).toEqual(['mouseMoved 50', 'mouseReleased 50']);

  // Without a release, it follows once the page has answered.
  for (const answer of answers.splice(0)) answer();
  await Promise.resolve();
  for (let x = 60; x <= 90; x += 1) move(x);
  for (const answer of answers.splice(0)) answer();
  await expect.poll(() => heard.at(-1)).toBe('mouseMoved 90');
  expect(input.pointer.x).toBe(90);
});
