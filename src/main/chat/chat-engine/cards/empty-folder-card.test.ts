import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { resolveProjectPath } from '../changes/turn-paths.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

test('in a project whose files are all gone, an agent begins only after a yes', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine } = running;
  const { permissions } = engine.units;
  const sent = vi.spyOn(driver, 'sendPrompt');
  await running.createThread('thread');
  const project = join(await resolveProjectPath(engine, TEST_PROJECT), 'disk');
  // The agent is started as soon as somebody opens the thread.
  await mkdir(join(project, '.tdl/tmp'), { recursive: true });
  engine.database.run('UPDATE projects SET path = ?', project);

  const answer = async (reply: 'once' | 'reject') => {
    const prompt = engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: driver.id }, 'Build it.');
    const ended = Promise.allSettled([prompt]);
    const [card] = await vi.waitFor(async () => {
      const cards = await permissions.listPermissions(TEST_PROJECT, 'thread');
      expect(cards).toMatchObject([{ permission: 'empty-folder', patterns: [project] }]);
      return cards;
    });
    await permissions.replyPermission(TEST_PROJECT, card?.id ?? '', reply);
    return (await ended)[0].status;
  };
  expect([await answer('reject'), sent.mock.calls.length, await readdir(project)]).toEqual(['rejected', 0, ['.tdl']]);
  driver.play((turn) => turn.accept());
  expect(await answer('once')).toBe('fulfilled');
  expect(await readdir(project)).toContain('.gitignore');
});
