import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ProcessResources } from '../../../drivers/agent-process-service.ts';
import { testProcesses } from '../../../drivers/test-processes.ts';
import { AppServiceRegistry } from '../../../system/app-service-registry.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { buildSurfaceMetrics, projectIdForWorkingDirectory, listTaskManagerProcesses } from './task-manager.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

test.skipIf(process.platform === 'win32')(
  'everything that runs is named after its project and thread, and can be stopped',
  async () => {
    const agentProcesses = testProcesses();
    const appServices = new AppServiceRegistry();
    await using running = await testEngine([new ScriptedDriver()], {
      agentProcesses,
      appServices,
      openPages: () => [{ isDestroyed: () => false, pid: process.pid, kind: 'window', title: 'Window', url: '' }],
      readPower: () => ({ source: 'battery', thermalState: 'unknown' }),
    });
    const { engine } = running;
    const { processes } = engine.units;
    await running.createThread('t');
    await processes.runAgentProcessTool(
      'start',
      { command: 'exec sleep 200' },
      {
        projectId: TEST_PROJECT,
        threadId: 't',
        projectPath: engine.storage.root,
        sessionId: 's',
        harnessId: 'pi',
      },
    );
    let stopped = 0;
    const id = appServices.register({
      kind: 'server',
      name: 'Preview',
      projectId: 'gone',
      threadId: 'also gone',
      stop: async () => void (stopped += 1),
    });
    appServices.register({ kind: 'worker', name: 'Own', pid: process.pid });

    const snapshot = await listTaskManagerProcesses(engine);
    const owned = { projectId: TEST_PROJECT, projectName: 'Project', threadId: 't', threadTitle: 'New thread' };
    expect(snapshot.processes[0]).toMatchObject({ command: 'exec sleep 200', scope: 'thread', ...owned });
    expect(snapshot.services).toMatchObject([
      { name: 'Preview', projectName: 'gone', threadTitle: 'also gone', cpuPercent: null, memoryBytes: null },
      { name: 'Own', memoryBytes: expect.any(Number) },
    ]);
    expect(snapshot.surfaces).toMatchObject([{ pid: process.pid, title: 'Window', memoryBytes: expect.any(Number) }]);
    expect(snapshot.power).toEqual({ source: 'battery', thermalState: 'unknown' });

    const announced: number[] = [];
    processes.setPtyStopAnnouncer((pid) => announced.push(pid));
    await expect(processes.killTaskManagerProcess(1.5)).rejects.toThrow('Process ID must be a positive integer');
    await expect(processes.killTaskManagerProcess(process.pid)).rejects.toThrow('was not started by the app');
    const pid = snapshot.processes[0]?.pid ?? 0;
    await processes.killTaskManagerProcess(pid);
    await processes.stopTaskManagerService(id);
    expect(announced).toEqual([process.pid, pid]);
    expect(stopped).toBe(1);
    expect((await listTaskManagerProcesses(engine)).processes).toEqual([]);
  },
);

test('a folder belongs to the innermost project around it', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { root } = running.engine.storage;
  await mkdir(join(root, 'app/src'), { recursive: true });
  const projects = [
    { id: 'outer', path: root },
    { id: 'inner', path: join(root, 'app') },
  ];
  expect(await projectIdForWorkingDirectory(join(root, 'app/src'), projects)).toBe('inner');
  expect(await projectIdForWorkingDirectory(root, projects)).toBe('outer');
  for (const elsewhere of ['/', '', null]) expect(await projectIdForWorkingDirectory(elsewhere, projects)).toBeNull();
});

test('pages that share a process are one row, the busiest first', () => {
  const page = (pid: number | undefined, title: string, url: string) => ({ pid, kind: 'window', title, url }) as const;
  const metrics = new Map<number, ProcessResources>([
    [1, { cpuPercent: 2, memoryBytes: 3_072 }],
    [2, { cpuPercent: 50, memoryBytes: null }],
    [3, { cpuPercent: null, memoryBytes: null }],
  ]);
  const pages = [
    page(1, ' Home ', 'https://a.test/'),
    page(1, 'Other', ''),
    page(2, '', 'https://me:secret@b.test/x?key=1'),
    page(3, '', ''),
    page(undefined, 'No process', ''),
    page(9, 'No figures', ''),
  ];
  expect(buildSurfaceMetrics(metrics, pages)).toEqual([
    { pid: 2, kind: 'window', title: 'b.test/x', url: 'b.test/x', cpuPercent: 50, memoryBytes: null },
    { pid: 1, kind: 'window', title: 'Home', url: 'a.test', cpuPercent: 2, memoryBytes: 3_072 },
    { pid: 3, kind: 'window', title: 'Page', url: '', cpuPercent: null, memoryBytes: null },
  ]);
});
