import { afterEach, expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Project } from '../../lib/types/project.ts';
import { Notices } from './notices.ts';
import { Projects } from './projects.ts';

afterEach(() => vi.unstubAllGlobals());

test('opening the folder of a known project brings the project back', async () => {
  vi.stubGlobal('addEventListener', () => {});
  const project = { id: 'p', name: 'shop', path: '/shop' };
  let archived = true;
  const answers: Record<string, (...args: unknown[]) => unknown> = {
    'project:findByPath': () => project,
    'project:listMissing': () => [],
    'project:listBranches': () => ({}),
    'project:list': () => (archived ? [] : [project]),
    'archive:set': (_kind, _id, value) => void (archived = value === true),
  };
  const api = {
    on: () => () => {},
    invoke: async (channel: string, ...args: unknown[]) => answers[channel]?.(...args),
  };
  const projects = new Projects(api as unknown as PageApi, new Notices());
  expect(await projects.open('/shop')).toBe(project);
  expect(projects.list.get()).toEqual([project]);

  // On a machine that was removed meanwhile and added again, it has the new one, and so have the threads that worked there.
  const update = vi.fn();
  const select = vi.fn();
  const worksOn = (id: string, vantleId: string) => ({ id, settings: { vantleId, vantlePath: '/shop' } });
  answers['project:update'] = update;
  answers['project:findByPath'] = () => ({ ...project, vantleId: 'removed' });
  answers['vantle:getState'] = () => ({ vantles: [{ id: 'attic' }, { id: 'cellar' }] });
  answers['thread:list'] = () => [worksOn('left', 'removed'), worksOn('elsewhere', 'cellar'), worksOn('here', 'local')];
  answers['vantle:selectThread'] = select;
  expect(await projects.open('/shop', { vantleId: 'attic', host: 'box' })).toMatchObject(project);
  expect(update).toHaveBeenCalledWith('p', { vantleId: 'attic', host: 'box' });
  expect(select.mock.calls).toEqual([['p', 'left', 'attic', '/shop']]);

  // Its address has changed.
  projects.list.set([{ ...project, vantleId: 'attic', host: 'box' } as Project]);
  answers['project:findByPath'] = () => null;
  expect(await projects.open('/shop', { vantleId: 'attic', host: 'new-box' })).toMatchObject(project);
  expect(update).toHaveBeenLastCalledWith('p', { vantleId: 'attic', host: 'new-box' });
});

test('the branch is read anew when an agent has worked in a project', async () => {
  vi.stubGlobal('addEventListener', () => {});
  const heard: ((thread: unknown) => void)[] = [];
  let branch = 'main';
  const api = {
    on: (channel: string, listener: (thread: unknown) => void) =>
      channel === 'thread:updated' ? heard.push(listener) : undefined,
    invoke: async (channel: string) => {
      if (channel === 'project:listBranches') return { p: branch };
      return channel === 'project:list' ? [{ id: 'p' }] : [];
    },
  };
  const projects = new Projects(api as unknown as PageApi, new Notices());
  await projects.load();
  await vi.waitFor(() => expect(projects.branches.get().get('p')).toBe('main'));
  const tell = (status: string) => heard.forEach((listener) => listener({ id: 't', projectId: 'p', status }));
  tell('executing');
  branch = 'fix/prices';
  tell('completed');
  await vi.waitFor(() => expect(projects.branches.get().get('p')).toBe('fix/prices'));

  // However often it is told to, it asks a disk that is slow no second time before the answer.
  const { promise: slow, resolve: answer } = Promise.withResolvers<void>();
  const asked = vi.fn(async () => (await slow, { p: branch }));
  api.invoke = async (channel) => (channel === 'project:listBranches' ? asked() : []);
  for (let time = 0; time < 5; time += 1) projects.lookAgain();
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  answer();
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(2));
});
