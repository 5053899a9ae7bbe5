import { expect, test } from 'vitest';
import { followNotices } from '../storage/unheard-notices.ts';
import { projectEnvironment } from './install.ts';

test('what agents have to work without is told to their user, once', async () => {
  const heard: string[] = [];
  // `push` returns the new length, so this follower answers true to each notice.
  followNotices(({ message }) => heard.push(message) > 0);
  const reason = 'The keychain is locked.';
  const service = {
    projectPath: async () => '/home/ada/shop',
    environmentForLaunch: async () => ({
      environment: { REGION: 'north' },
      preview: { entries: [], skipped: ['API_KEY', 'DB_KEY'].map((name) => ({ name, reason })) },
    }),
  };
  // Two threads of one project lack the same values, yet the list below holds a single message.
  for (const threadId of ['one', 'other'])
    expect(await projectEnvironment(service, { projectId: 'p', threadId, directory: '' })).toEqual({ REGION: 'north' });
  expect(heard).toEqual(['Agents in shop work without API_KEY, DB_KEY. The keychain is locked.']);
  // The spread keeps `projectPath`, so the notice can still name the folder.
  const unreadable = { ...service, environmentForLaunch: () => Promise.reject(new Error('Nobody may read p.json.')) };
  expect(await projectEnvironment(unreadable, { projectId: 'p', directory: '' })).toEqual({});
  expect(heard.at(-1)).toBe("Agents in shop work without the project's secrets. Nobody may read p.json.");
});
