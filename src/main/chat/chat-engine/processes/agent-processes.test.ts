import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testProcesses } from '../../../drivers/test-processes.ts';
import { processExists } from '../../../base/process-exists.ts';
import type { StartedAgentProcess } from './agent-process-start.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

async function start() {
  const agentProcesses = testProcesses();
  const running = await testEngine([new ScriptedDriver()], { agentProcesses });
  const projectPath = running.engine.storage.root;
  // What the profile of whoever runs the tests starts is nobody's business.
  vi.stubEnv('HOME', projectPath);
  const context = { projectId: TEST_PROJECT, threadId: 't', projectPath, sessionId: 's', harnessId: 'pi' };
  return {
    ...running,
    projectPath,
    run: (action: string, input: Record<string, unknown>) =>
      running.engine.units.processes.runAgentProcessTool(action, input, context),
    async [Symbol.asyncDispose]() {
      vi.unstubAllEnvs();
      await agentProcesses.killAll();
      await running[Symbol.asyncDispose]();
    },
  };
}

test.skipIf(process.platform === 'win32')(
  'an agent starts a program, finds it with its children and stops them all',
  async () => {
    await using running = await start();
    const { run, projectPath } = running;
    await mkdir(join(projectPath, 'web'));
    const started = (await run('start', {
      command: ' pwd; echo broken >&2; sleep 300 & sleep 300; true ',
      cwd: 'web',
      label: ' ',
    })) as StartedAgentProcess;
    const { pid, logPath } = started;
    expect(started).toEqual({
      command: 'pwd; echo broken >&2; sleep 300 & sleep 300; true',
      cwd: join(projectPath, 'web'),
      label: null,
      pid,
      logPath,
    });
    await vi.waitFor(
      async () => expect(await readFile(logPath, 'utf8')).toBe(`${join(projectPath, 'web')}\nbroken\n`),
      20_000,
    );

    const children = await vi.waitFor(
      async () => {
        const { processes } = (await run('list', {})) as { processes: { pid: number; command: string }[] };
        expect(processes.map(({ command }) => command)).toEqual([started.command, 'sleep 300', 'sleep 300']);
        return processes.map((each) => each.pid);
      },
      { timeout: 20_000, interval: 500 },
    );
    await expect(run('stop', { pid: process.ppid })).rejects.toThrow(
      new RegExp(
        `This thread can stop these pids: [\\d, ]+\\. A process started outside this thread is never stopped by the app\\.$`,
      ),
    );
    expect(await run('stop', { pid })).toEqual({ pid, stopped: true, force: false });
    await vi.waitFor(() => expect(children.filter(processExists)).toEqual([]), 20_000);
  },
  60_000,
);

test.skipIf(process.platform === 'win32')('a program that ends at once is not reported as running', async () => {
  await using running = await start();
  vi.stubEnv('SHELL', '/bin/sh');
  await expect(running.run('start', { command: 'echo port taken >&2; exit 3' })).rejects.toThrow(
    'The process ended at once with exit code 3. Its last output:\nport taken',
  );
  expect(await running.run('start', { command: 'echo done' })).toMatchObject({
    ended: { exitCode: 0, lastOutput: 'done' },
  });
});

test('what an agent asks for wrongly starts and stops nothing', async () => {
  await using running = await start();
  for (const pid of [1, 0, -5, 2.5, '12']) {
    await expect(running.run('stop', { pid })).rejects.toThrow('Process ID must be a positive integer greater than 1');
  }
  for (const cwd of ['..', '/', '../other']) {
    await expect(running.run('start', { command: 'true', cwd })).rejects.toThrow(
      'cwd must stay inside the project directory',
    );
  }
  await expect(running.run('start', { command: '  ' })).rejects.toThrow('command must be a non-empty shell command');
});
