/*
 * Checks how `validateAuthoredMotion` completes or rejects its input, which ids `motionTargetId`
 * takes, and what CSS results for hover, press and enter. Each case spreads its changes over one
 * valid input.
 */
import { expect, test } from 'vitest';
import { authoredMotionCss, motionTargetId, validateAuthoredMotion } from './motion.ts';

const raw = {
  purpose: 'feedback',
  trigger: 'hover',
  frequency: 'occasional',
  duration: 'control',
  easing: 'ease-out',
  from: {},
  to: { y: -0.5, scale: 1.05, colour: 'red' },
};

test('motion is described in a closed vocabulary', () => {
  // `colour` is no known field and is dropped without an error, while missing fields get their
  // neutral values.
  expect(validateAuthoredMotion(raw)).toEqual({
    ...raw,
    from: { opacity: 1, x: 0, y: 0, scale: 1, rotate: 0 },
    to: { opacity: 1, x: 0, y: -0.5, scale: 1.05, rotate: 0 },
  });
  // Where two fields are wrong, the one checked first is reported: duration before easing, scale
  // before rotate.
  for (const [change, message] of [
    [null, 'motion is required'],
    [{ ...raw, easing: 'bounce', duration: 'long' }, 'Invalid motion duration'],
    [{ ...raw, from: [] }, 'Invalid from state'],
    [{ ...raw, to: { scale: 1.6, rotate: 900 } }, 'Invalid to.scale'],
    [{ ...raw, to: { x: Number.NaN } }, 'Invalid to.x'],
  ] as const)
    expect(() => validateAuthoredMotion(change)).toThrow(message);
  // One letter and 79 more characters just reach the limit of 80; the first id in the list below
  // has 81 and fails.
  expect(motionTargetId(`a${'-'.repeat(79)}`)).toHaveLength(80);
  for (const id of [`a${'b'.repeat(80)}`, '1a', '-a', 'a b', 7])
    expect(() => motionTargetId(id)).toThrow('targetId must be');
});

test('a frequent or pressed state is entered at once and left in its time', () => {
  const css = (change: object) => authoredMotionCss('pay', validateAuthoredMotion({ ...raw, ...change }));
  expect(css({})).toContain(
    '#pay:hover{opacity:1;translate:0rem -0.5rem;scale:1.05;rotate:0deg;transition-duration:160ms;}',
  );
  expect(css({ frequency: 'frequent' })).toContain('rotate:0deg;transition-duration:0ms;}');
  // The base rule keeps 160ms for letting go, while the `:active` rule takes 0ms for pressing.
  expect(css({ trigger: 'press' })).toMatch(
    /#pay\{[^}]*transition-duration:160ms;[^}]*\}#pay:active\{[^}]*transition-duration:0ms;\}/,
  );
  expect(css({ trigger: 'enter', duration: 'immediate' })).toMatch(
    /^@keyframes tdl-motion-pay\{from\{.*#pay\{animation:tdl-motion-pay 0ms ease-out both;\}@media/,
  );
});
