/*
 * Checks isToldAnywhere against a table of scopes, with one of the two switches on at a time.
 */
import { expect, test } from 'vitest';
import type { MemoryScope } from '../../lib/types/memory.ts';
import { INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { isToldAnywhere } from './memory-words.ts';

test('a memory is told nobody where remembering is switched off in all that it is for', () => {
  // The last two columns are the answers expected with only the switch for projects on, then with
  // only the one for chats. Empty scopes are for everybody, so either switch is enough.
  const cases: [scopes: MemoryScope[], projectId: string | undefined, projects: boolean, chats: boolean][] = [
    [[], undefined, true, true],
    [['projects'], undefined, true, false],
    [['chat'], INBOX_PROJECT_ID, false, true],
    [['projects', 'chat'], undefined, true, true],
    [['project'], 'shop', true, false],
    [['thread'], INBOX_PROJECT_ID, false, true],
  ];
  for (const [scopes, projectId, projects, chats] of cases)
    expect([
      isToldAnywhere({ scopes, projectId }, { enabled: true, chatEnabled: false }),
      isToldAnywhere({ scopes, projectId }, { enabled: false, chatEnabled: true }),
    ]).toEqual([projects, chats]);
});
