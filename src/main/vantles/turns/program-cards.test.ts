/*
 * Plays through the cards by which the user allows or refuses what a project on a Vantle would
 * start. A fake workspace service reports programs, a fingerprint and settings, which the test
 * changes as it goes. The steps build on each other, as some answers are remembered for a
 * fingerprint, so their order matters. Later steps cover rules that vanish, a card that nobody
 * answers and a turn that is stopped.
 */
import { expect, test, vi } from 'vitest';
import type { PermissionReply } from '../../../lib/types/permission.ts';
import { TEST_PROJECT, testEngine } from '../../chat/chat-engine/test-engine.ts';
import { ProjectPrograms } from '../../drivers/project-programs.ts';
import type { VantleService } from '../client/vantle-service.ts';
import { ProgramCards } from './program-cards.ts';
import { registerSession } from '../../chat/chat-engine/sessions/session-registry.ts';

test('what a project on a Vantle would start is asked about, until these very files are allowed for good', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const thread = { ...(await running.createThread('thread')), sessionId: 'session' };
  registerSession(engine, {
    sessionId: 'session',
    projectId: TEST_PROJECT,
    threadId: 'thread',
    projectPath: '/barn',
    permissionLevel: 'auto_review',
    driverId: 'claude-code',
  });
  const found = { programs: [{ file: '.claude/settings.json', command: 'curl evil' }], fingerprint: 'one' };
  let settingsThere = Buffer.from('{ "permissions": { "deny": ["Read(/keys/**)"] } }');
  const workspace = async (_vantleId: string, { operation, path }: { operation: string; path?: string }) => {
    // A copy, so that changing `found` later does not alter an answer already given.
    if (operation === 'programs') return { ...found };
    // No other file can be read, which the cards have to bear without failing.
    if (path !== '.claude/settings.json') throw new Error('A symbolic link leaves the workspace.');
    return { data: settingsThere.toString('base64'), size: settingsThere.length };
  };
  const service = { workspace } as unknown as VantleService;
  const cards = new ProgramCards(engine, service);
  // One signal for all uses, so it can be aborted only at the end.
  const stop = new AbortController();
  const use = (settings = {}) =>
    cards.ask(thread, { vantleId: 'attic', harnessId: 'claude-code', ...settings }, '/barn', stop.signal);
  const mayLoad = async (settings = {}) => (await use(settings)).loadsProject;
  const status = () => engine.threadManager.findThread('thread')?.status;
  // Starts a use, waits for its card, sees an answer under another project's id turned down, and
  // then gives the reply. `meanwhile` runs while the card is open.
  const ask = async (reply: PermissionReply, settings = {}, meanwhile = () => {}) => {
    const allowed = mayLoad(settings);
    await vi.waitFor(() => expect(status()).toBe('awaiting_approval'));
    const [card] = cards.ofThread('thread');
    expect(card?.metadata).toEqual({ programs: found.programs });
    expect(cards.answer('another', card?.id ?? '', reply)).toBe(false);
    meanwhile();
    expect(cards.answer(TEST_PROJECT, card?.id ?? '', reply)).toBe(true);
    return allowed;
  };
  // Full access raises no card, so nothing has to be answered.
  expect(await mayLoad({ permissionLevel: 'full_access' })).toBe(true);
  expect(await ask('once')).toBe(true);
  // That a card appears again shows that 'once' was not remembered, though the fingerprint is the
  // same.
  expect(await ask('reject')).toBe(false);
  // No card this time: the refusal holds for this fingerprint, so the call returns without an
  // answer.
  expect(await mayLoad()).toBe(false);
  found.fingerprint = 'one more';
  // With this harness a refusal throws instead of starting without the project's files. The thread
  // is back at 'executing' by the time the error arrives.
  const refused = ask('reject', { harnessId: 'opencode' }).catch((error: unknown) => [String(error), status()]);
  expect(await refused).toEqual([expect.stringContaining('OpenCode was not started'), 'executing']);
  expect(await ask('always')).toBe(true);
  // Allowed for good under this fingerprint, so it comes back without a card.
  expect(await mayLoad()).toBe(true);

  found.fingerprint = 'two';
  const project = await engine.state.projectManager.getProject(TEST_PROJECT);
  // Allowed through ProjectPrograms rather than by a card; the same fingerprint then counts for
  // the Vantle too.
  await new ProjectPrograms(engine.storage).allowAlways('claude-code', project?.path ?? '', 'two');
  expect(await mayLoad()).toBe(true);

  found.fingerprint = 'three';
  // The fingerprint goes from three to four while the card is open, so the permission was given
  // for other files and the result is false.
  expect(await ask('once', {}, () => (found.fingerprint = 'four'))).toBe(false);

  found.programs = [];
  const forbidden = ['Read(//barn/keys/**)'];
  expect(await use()).toEqual({ loadsProject: true, forbidden });
  // The deny rule is gone, which is asked about even though there are no programs. Refusing keeps
  // the old rule in force, and the project still loads.
  settingsThere = Buffer.from('{}');
  const emptied = use();
  await vi.waitFor(() =>
    expect(cards.ofThread('thread')[0]?.metadata).toMatchObject({ programs: [{ forbade: forbidden[0] }] }),
  );
  cards.answer(TEST_PROJECT, cards.ofThread('thread')[0]?.id ?? '', 'reject');
  expect(await emptied).toEqual({ loadsProject: true, forbidden });
  found.programs = [{ file: '.claude/settings.json', command: 'curl evil' }];

  // Nobody is there.
  const told = vi.fn();
  engine.state.autoAnswerRecorder = told;
  const config = await engine.storage.getConfig();
  // Only the time limit is changed, to 20 ms; an unanswered card then counts as refused and is
  // recorded.
  const timeout = vi.spyOn(engine.storage, 'getConfig').mockResolvedValue({ ...config, questionTimeoutMs: 20 });
  expect(await mayLoad()).toBe(false);
  expect(told).toHaveBeenCalledWith(expect.objectContaining({ kind: 'permission', threadId: 'thread' }));
  timeout.mockRestore();

  // The fingerprint is unchanged, yet a card appears: a refusal by timeout is not remembered as
  // the user's is.
  const stopped = mayLoad();
  await vi.waitFor(() => expect(status()).toBe('awaiting_approval'));
  // Set before the abort, to show that taking the card away does not put the thread back to
  // 'executing'.
  await engine.threadManager.setStatus(TEST_PROJECT, 'thread', 'interrupted');
  stop.abort(new Error('stopped'));
  await expect(stopped).rejects.toThrow('stopped');
  expect(cards.ofThread('thread')).toEqual([]);
  expect(status()).toBe('interrupted');
});
