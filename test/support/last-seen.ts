/*
 * Drains a shared list after each test and keeps its entries only for failures.
 */
import { afterAll, afterEach } from 'vitest';
import { lastSeen, removals } from '../running-app.ts';

afterEach(({ task }) => {
  const seen = lastSeen.splice(0);
  if (task.result?.state === 'fail') task.meta.lastSeen = [...(task.meta.lastSeen ?? []), ...seen];
});

afterAll(() => Promise.all(removals));
