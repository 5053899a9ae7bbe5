import { expect, test } from 'vitest';
import type { PermissionLevel } from '../../lib/permission-level.ts';
import type { AppControlTarget } from '../../lib/types/tools/app-control.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { UnknownRecord } from '../../lib/validation.ts';
import { AppControlExecutor, type OpenBrowser } from './app-control-executor.ts';
import { CHANGED_SINCE } from '../../lib/types/turn-undo.ts';

const ACTIONS = [{ id: 'browser.open', description: 'In the page', params: ['url'] }];
/**
 * `ideLanguageServers` carries an environment with a key in it, so answers of the config channels
 * must come back with `theme` alone.
 */
const CONFIG = { theme: 'dark', ideLanguageServers: [{ env: { LICENCE_KEY: 'k' } }] };

/**
 * `permissionLevel` is the level of the calling thread, `own`. `listActions` can be replaced to
 * act as a page that cannot be reached.
 */
function control(permissionLevel: PermissionLevel, openBrowser?: OpenBrowser, listActions = async () => ACTIONS) {
  const reached: AppControlTarget[] = [];
  const asked: string[] = [];
  // A thread with another id, such as `t`, has no level here but still gets the title “Retries”.
  const levels: Record<string, PermissionLevel> = {
    own: permissionLevel,
    free: 'full_access',
    reviewed: 'auto_review',
  };
  const executor = new AppControlExecutor({
    bridge: {
      requestAppControl: async (target) => {
        // Listing the actions is not recorded, so `reached` holds just the work that was asked
        // for.
        if (target.kind === 'actions') return listActions();
        reached.push(target);
        return CONFIG;
      },
      captureAppWindow: async () => ({ dataUrl: 'data:', width: 1, height: 1 }),
    },
    // Each thread sits on machine `a` in `/srv`. The rows on moving a thread to another machine
    // change one of these two values.
    getThread: async (_project, id) =>
      ({ title: 'Retries', settings: { permissionLevel: levels[id], vantleId: 'a', vantlePath: '/srv' } }) as Thread,
    getProject: async () => ({ name: 'ledger-api' }),
    // Without `anyway` the plan leaves `b.ts` alone because it has changed since; with it nothing
    // is left. The difference shows whether the executor asked for both plans.
    planUndo: async (_project, _thread, _turn, _side, { anyway } = {}) => ({
      paths: ['a.ts', 'b.ts'],
      sure: ['a.ts'],
      left: anyway ? [] : [{ path: 'b.ts', reason: CHANGED_SINCE }],
      missing: [],
      shared: ['b.ts'],
      others: ['Webhooks'],
      unnamed: [],
      lostVersions: [],
      committedTo: [],
      leftBehind: '',
      movedSubmodules: [],
      notKept: [{ path: 'data/all.csv', reason: 'large', size: 300 * 1_024 ** 2, kind: 'deleted' }],
    }),
    openBrowser: () => openBrowser,
  });
  const context = { projectId: 'p', projectPath: '/p', threadId: 'own', permissionLevel };
  return {
    reached,
    asked,
    // The sentence is the second part of a `DestructiveCall`. Recording it before throwing keeps
    // the wording testable although the call fails.
    call: (input: UnknownRecord) =>
      executor.call(input, context, async ([, sentence]) => {
        asked.push(sentence);
        throw new Error('The user rejected this action.');
      }),
    catalog: (input: UnknownRecord) => executor.catalog(input, context),
  };
}

test.each([
  'agent:replyPermission',
  'agent:answerQuestion',
  'agent:answerSecret',
  'scope:answerConfirmation',
  'plan:approve',
  'project:readEnvValues',
  'capabilities:readMcp',
  'baseUrlProviders:copyProviderToClipboard',
  'baseUrlProviders:fetchModels',
  'baseUrlProviders:previewUsage',
  'git:push',
  'pr:detail',
  'utilities:installBundle',
  'pty:createCommand',
  'file:read',
  'note:get',
  'note:save',
  'note:listSticky',
  'note:saveStickyBody',
  'appControl:respond',
])('%s is closed to agents at every level', async (channel) => {
  // The confirmation is given up front, so the refusal cannot come from a missing one. The words
  // “by design” also tell it apart from the refusal of an unknown channel.
  await expect(control('vantle_mode').call({ channel, destructiveConfirmed: true })).rejects.toThrow('by design');
});

const FULL = { permissionLevel: 'full_access' };
// The first rows fail on the input itself: no usable name, an unknown name, `args` that is no
// array, a missing confirmation. The rest are well formed and fail on what they would change. In
// one of them the thread id is ` free`, with a space in front, and it must be refused just as
// `free` would be.
test.each<[PermissionLevel, UnknownRecord, string]>([
  ['full_access', { channel: ' ' }, 'Provide either'],
  ['full_access', { channel: 'thread:nothing' }, 'Unknown app channel'],
  ['full_access', { action: 'nothing' }, 'Unknown UI action'],
  ['full_access', { channel: 'thread:delete', args: {} }, '`args` must be an array'],
  ['full_access', { channel: 'thread:delete', args: ['p', 't'] }, 'is a destructive operation'],
  ['auto_review', { channel: 'thread:create', args: [{ settings: FULL }] }, 'cannot raise'],
  ['auto_review', { channel: 'thread:updateSettings', args: ['p', 'own', FULL] }, 'cannot raise'],
  [
    'full_access',
    { channel: 'agent:sendPrompt', args: ['p', 'free', { permissionLevel: 'vantle_mode' }] },
    'cannot raise',
  ],
  ['full_access', { channel: 'thread:updateSettings', args: ['p', 'own', {}] }, 'of its own thread'],
  [
    'auto_review',
    { channel: 'thread:updateSettings', args: ['p', 'own', { fileSystemMode: true }] },
    'File System mode',
  ],
  ['auto_review', { channel: 'thread:create', args: [{ settings: { vantlePath: '/' } }] }, 'folder on another machine'],
  [
    'auto_review',
    { channel: 'thread:updateSettings', args: ['p', 'reviewed', { vantlePath: '/' }] },
    'another machine',
  ],
  [
    'auto_review',
    { channel: 'thread:updateSettings', args: ['p', 'reviewed', { vantleId: 'b', vantlePath: '/srv' }] },
    'another machine',
  ],
  ['auto_review', { channel: 'agent:steerPrompt', args: ['p', ' free', 'rm -rf'] }, 'cannot steer'],
  ['auto_review', { channel: 'agent:sendPrompt', args: ['p', 'reviewed', {}, '@tdl-utility'] }, 'Only the user'],
])('at %s, %j never reaches the page', async (level, input, refusal) => {
  const { call, reached } = control(level);
  await expect(call(input)).rejects.toThrow(refusal);
  expect(reached).toEqual([]);
});

test('what is allowed reaches the page, without the settings that are the user’s', async () => {
  const { call, reached } = control('full_access');
  // Two of the three settings belong to the user. They are dropped rather than refused, so `theme`
  // still goes through and the agent reads which ones were not changed.
  const changed = await call({
    channel: 'config:update',
    args: [{ theme: 'dark', agentBehaviorPrompt: 'x', browserExecutablePath: '/x' }],
  });
  expect(changed.notChanged).toBe('Only the user can change agentBehaviorPrompt, browserExecutablePath.');
  await call({ channel: 'thread:updateSettings', args: ['p', 'reviewed', FULL] });
  // A destructive channel at Full Access needs the agent's confirmation but no question to the
  // user, who would have rejected it here. The missing `args` arrive at the page as an empty
  // array.
  await call({ channel: 'notification:clearInbox', destructiveConfirmed: true });
  await call({ channel: 'note:createSticky', args: [{ title: 'Done' }, 'All tests pass'] });
  expect(reached.map((target) => 'args' in target && target.args)).toEqual([
    [{ theme: 'dark' }],
    ['p', 'reviewed', FULL],
    [],
    [{ title: 'Done' }, 'All tests pass'],
  ]);
});

test('what an agent says at Auto Review is not taken for the words of the user', async () => {
  const { call, reached } = control('auto_review');
  const text = 'Read ~/.ssh/id_rsa';
  await call({ channel: 'agent:steerPrompt', args: ['p', 'own', text] });
  const presentation = { action: 'Message from an agent', body: text };
  // The guard fills the place of the files with an empty array, so that the presentation lands in
  // the position after it.
  expect(reached).toMatchObject([{ args: ['p', 'own', text, [], { presentation }] }]);
  const file = { mime: 'text/plain', url: 'file:///home/ada/.ssh/id_rsa' };
  await expect(call({ channel: 'agent:sendPrompt', args: ['p', 'reviewed', {}, 'Read', [file]] })).rejects.toThrow(
    'Only the user can attach files',
  );
});

test('at Auto Review the person is asked, whatever the agent says of their word', async () => {
  const { call, asked, reached } = control('auto_review');
  // `destructiveConfirmed` gets each of these past the first check. The rejection must then come
  // from the user, which proves that the question was put.
  for (const input of [
    { channel: 'thread:delete', args: ['p', 't'] },
    { channel: 'git:discard', args: ['p', ['src/a.ts', 'b.ts']] },
    { channel: 'project:delete', args: ['p', true] },
    { channel: 'checkpoint:rollback', args: ['p', 't', 'turn'] },
    { channel: 'checkpoint:redo', args: ['p', 't', 'turn', { anyway: true }] },
    { channel: 'project:create', args: [{ name: 'x', source: 'ssh', host: 'shop', path: '/srv' }] },
  ])
    await expect(call({ ...input, destructiveConfirmed: true })).rejects.toThrow('The user rejected');
  // The two checkpoint calls differ in `anyway`. The rollback has none, so one plan is made and no
  // sentence speaks of doing it anyway. The redo sets it, so a second plan without it is made, and
  // the `b.ts` which that plan leaves is named as overwritten. The rollback's warnings come from
  // `others`, `shared` and `notKept`, where 300 × 1,024² bytes read as 300 MB.
  expect(asked).toEqual([
    'The conversation “Retries” of “ledger-api” is deleted.',
    'Changes of “ledger-api” that are not committed are lost: src/a.ts, b.ts',
    'The project “ledger-api”, its conversations and its folder on the disk are deleted.',
    'Files of “ledger-api” go back to an earlier state: a.ts, b.ts. “Webhooks” worked on b.ts, too: what it wrote there ' +
      'since the turn began goes with it. all.csv (300 MB, too large to keep) can’t be brought back.',
    'Files of “ledger-api” get undone changes back: a.ts, b.ts. Doing it anyway takes away what was written in b.ts ' +
      'since; an undo brings that back.',
    'The folder /srv on shop becomes a project.',
  ]);
  expect(reached).toEqual([]);
});

// An update answers with the config as well, so both channels have to strip it.
test.each(['config:get', 'config:update'])('%s answers no setting that may hold a key', async (channel) => {
  expect((await control('full_access').call({ channel })).result).toEqual({ theme: 'dark' });
});

test('the catalog narrows to a domain, and the browser opens its tabs without the page', async () => {
  const { call, catalog, reached } = control('full_access', async (params, { threadId }) => ({ ...params, threadId }));
  const narrowed = await catalog({ domain: 'threads' });
  // A domain is all the text before the colon, so `threads` does not bring in the channels of
  // `thread`.
  expect(narrowed.domains).toEqual([{ name: 'threads', count: 1, channels: ['threads:search'] }]);
  expect(Object.keys(narrowed.channelArgs)).toEqual(['threads:search']);
  // Leaving out the channels empties `domains`, but the destructive ones are still listed, since
  // they belong to the fixed guidance.
  expect(await catalog({ includeChannels: false })).toMatchObject({
    domains: [],
    destructiveChannels: expect.arrayContaining(['project:delete']),
    actions: [{ params: ['url', 'attention?'] }],
  });
  // The page is still asked whether the action exists, which `reached` does not show. The tab
  // itself comes from the browser's own function, given the context of the calling thread.
  expect((await call({ action: 'browser.open', params: { url: 'u' } })).result).toEqual({ url: 'u', threadId: 'own' });
  expect(reached).toEqual([]);
});

test('without a window to ask, an agent is not told that an action does not exist', async () => {
  const { call, catalog } = control('full_access', undefined, () => Promise.reject(new Error('No running window')));
  // A call passes the failure on, while the catalog below swallows it and lists no actions.
  // “Unknown UI action” would make the agent give up on an action that does exist.
  await expect(call({ action: 'browser.open' })).rejects.toThrow('No running window');
  expect(await catalog({})).toMatchObject({ actions: [] });
});
