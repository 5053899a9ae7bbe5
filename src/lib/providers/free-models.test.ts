import { expect, test } from 'vitest';
import type { ProviderCatalog } from '../types/provider-catalog.ts';
import { smallJobsModel } from './free-models.ts';

const catalog = (harnessId: string, id: string, ...names: string[]): ProviderCatalog => ({
  id,
  name: id,
  harnessId,
  models: names.map((name) => ({
    id: name.toLowerCase().replaceAll(' ', '-'),
    providerId: id,
    name,
    reasoning: false,
    toolcall: true,
  })),
});

test('who gets the small jobs is said by name where a free model is known', () => {
  const own = catalog('opencode', 'opencode', 'Large', 'Swift Free', 'Big Pickle');
  const others = [catalog('opencode', 'elsewhere', 'Other Free'), catalog('claude-code', 'anthropic', 'Haiku')];
  expect(smallJobsModel('opencode', [...others, own])).toBe(
    'A free model of the thread’s provider, such as Big Pickle, or else the thread’s own',
  );
  expect(smallJobsModel('opencode', others)).toBe('A free model of the thread’s provider or else the thread’s own');
  expect(smallJobsModel('pi', [catalog('pi', 'router', 'Large', 'Small (free)')])).toContain('such as Small (free),');
  expect(smallJobsModel('claude-code', others)).toBe('Its own small model');
});
