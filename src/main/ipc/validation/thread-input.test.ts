/*
 * Exercises the thread validators with plain objects, both for what they return and for the
 * messages they throw. The first test covers trimming, limits and refused fields; the second shows
 * that thread settings drop unknown keys where the create and update inputs refuse them.
 */
import { expect, test } from 'vitest';
import {
  validateBoundScope,
  validateCreateThreadInput,
  validateThreadSettings,
  validateThreadUpdateInput,
} from './thread-input.ts';

/**
 * The smallest input that creates a thread; the blanks around the title are there to show the
 * trimming.
 */
const minimal = { projectId: 'p', providerId: 'x', title: ' Fix it ' };

test('thread input is trimmed and rebuilt, and what is wrong is named', () => {
  // An empty working directory is a valid value and has to survive, not be dropped as if it were
  // absent.
  expect(validateCreateThreadInput({ ...minimal, workingDirectory: '' })).toEqual({
    projectId: 'p',
    providerId: 'x',
    title: 'Fix it',
    workingDirectory: '',
  });
  // Each pair holds a call and a part of its message. Several inputs sit just past a rule: 241
  // characters where 240 are allowed, and a time two days ahead where one day is.
  const refused: [() => unknown, string][] = [
    [() => validateCreateThreadInput({ ...minimal, providerId: undefined }), 'Provider ID'],
    [() => validateCreateThreadInput({ ...minimal, title: '   ' }), 'Thread title'],
    [() => validateCreateThreadInput({ ...minimal, title: 'x'.repeat(241) }), 'Thread title'],
    [
      () => validateCreateThreadInput({ ...minimal, assistantGettingStarted: 'true' }),
      'Assistant getting-started flag must be a boolean',
    ],
    [() => validateCreateThreadInput({ ...minimal, coordinatorThreadId: 't' }), 'create thread'],
    [() => validateThreadUpdateInput({ status: 'completed' }), 'thread update'],
    [() => validateThreadUpdateInput({ lastActivity: Date.now() + 2 * 86_400_000 }), 'Last activity'],
    [() => validateThreadUpdateInput({ lastActivity: 1.5 }), 'Last activity'],
    [() => validateBoundScope({ projectId: 'p' }), 'A bound scope needs both a project and a scope bucket'],
    [() => validateBoundScope({ projectId: 'p', scopeBucketId: '../x' }), 'Bound scope bucket ID'],
    [() => validateThreadSettings({ permissionLevel: 'root' }), 'Permission level'],
  ];
  // The calls are wrapped in functions so that `expect` runs them and catches the error; a string
  // given to `toThrow` need only occur within the message.
  for (const [call, label] of refused) expect(call).toThrow(label);
  // The counterpart of the refused time above: one hour ahead is within the allowance.
  expect(validateThreadUpdateInput({ lastActivity: Date.now() + 3_600_000 })).toHaveProperty('lastActivity');
});

test('settings that a page sends back keep no note of the app', () => {
  expect(
    validateThreadSettings({ modelId: 'a/b:c', stoppedByUserAt: 0, orvoIntroAskedAt: 1, fromTheFuture: {} }),
  ).toEqual({ modelId: 'a/b:c' });
});
