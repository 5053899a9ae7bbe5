/*
 * Builds one home with projects, threads, notes and a finished Assignment, then gives each run a
 * copy of it with an app started on top. The building happens once: the first open starts it, and
 * later ones wait for the same promise. All copies talk to the model server and session bus that
 * were begun for the building, so those stay up until closeHomes. Functions given to page.evaluate
 * run inside the page, where they can use api and their arguments but nothing else of this module.
 */
import { execFile, execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import { TestKeyring } from '../../src/shell/test-keyring.ts';
import { TestSessionBus } from '../../src/shell/test-session-bus.ts';
import { RunningApp, TestHome, waitFor } from '../running-app.ts';
import { Crew, graphOf, task } from '../support/crew.ts';
import { ModelServer } from '../support/model-server.ts';
import { playModel } from './model.ts';

declare const api: PageApi;

const run = promisify(execFile);
const FILES = {
  'README.md': '# A shop\n\nSells bread.\n',
  'src/prices.ts': 'export const rye = 320;\n',
  'src/old.ts': 'export {};\n',
  'designs/shop/index.html': '<h1>Fresh bread</h1><p>Baked at night</p><button>More</button>',
};

/** Everything that was begun for the homes of this process. */
const held = new AsyncDisposableStack();
/**
 * Disposal goes backwards through what was held. The stack takes nothing afterwards, so making
 * another WorkedInHome would throw.
 */
export const closeHomes = (): Promise<void> => held.disposeAsync();

/** Where people have worked, and what the apps of all homes talk to. */
interface Worked {
  folder: string;
  environment: Record<string, string>;
}
let worked: Promise<Worked> | undefined;

/** A home in which people have been at work. Every run finds it as they left it. */
export class WorkedInHome {
  readonly #home = held.use(new TestHome());

  async open(): Promise<RunningApp> {
    // Opens that overlap share one promise. If the work fails, the rejected promise stays, and
    // each later open fails with it.
    const { folder, environment } = await (worked ??= work());
    // Processes left from the last run could still write to the folder, so they end before it
    // goes.
    this.#home.endProcesses();
    // Were the folder still there, cp would put the copy inside it instead of in its place.
    rmSync(this.#home.folder, { recursive: true, force: true, maxRetries: 5 });
    // The names of all homes are equally long, so that even databases stay whole.
    await run('sh', [
      '-c',
      'cp -a $0 $1 && grep -rlZ $0 $1 | xargs -0 env LC_ALL=C sed -i "s|$0|$1|g"',
      folder,
      this.#home.folder,
    ]);
    const app = await RunningApp.start(this.#home, { environment });
    await app.page.getByRole('textbox', { name: 'Message', exact: true }).waitFor();
    return app;
  }

  get configRoot(): string {
    return this.#home.configRoot;
  }
}

async function work(): Promise<Worked> {
  const home = held.use(new TestHome());
  const bus = held.use(await TestSessionBus.start());
  await TestKeyring.start(bus);
  const model = held.use(await ModelServer.start());
  const environment = { ...model.claudeEnvironment, DBUS_SESSION_BUS_ADDRESS: bus.address };
  const projects = ['bakery', 'letters'].map((name) => makeProject(home.makeFolder(name)));
  const app = await RunningApp.start(home, { paths: projects, environment });
  const { page } = app;
  await waitFor(async () => ((await page.evaluate(countProjects)) === projects.length ? true : undefined));
  const ids = await page.evaluate(furnish);
  const plan = () => page.evaluate((of) => api.invoke('assignment:getActive', ...of), ids);
  // A plan that cannot be read counts as none, so a failed look at the page does not reach the
  // model's answer as an error.
  const crew = new Crew(home, graphOf(task('a'), task('b')), () => plan().catch(() => null));
  model.decide = crew.answer;
  await page.evaluate(async (of) => {
    const thread = await api.invoke('thread:get', ...of);
    await api.invoke('agent:generateAssignmentDraft', ...of, { ...thread?.settings, assignmentMode: true });
  }, ids);
  // waitFor goes on while it gets undefined, so a plan that is null has to become that.
  await waitFor(async () => (await plan()) ?? undefined, 90_000);
  await page.evaluate((of) => api.invoke('agent:startAssignment', ...of).then(() => undefined), ids);
  await waitFor(async () => ((await plan())?.status === 'completed' ? true : undefined), 90_000);
  // A completed plan is not enough: the status of each recent thread must have stopped speaking of
  // work too, or the copies would begin with busy threads.
  await waitFor(async () => ((await page.evaluate(isAtRest)) ? true : undefined), 90_000);
  // Copies are taken straight from this folder, so the app must not write to it any more.
  await app.stop();
  // The crew reads its plan from the page that has just closed. From here on the number in each
  // task decides the answer.
  model.decide = playModel;
  return { folder: home.folder, environment };
}

function makeProject(folder: string): string {
  const git = (...words: string[]) => execFileSync('git', ['-C', folder, ...words], { stdio: 'ignore' });
  git('init', '-q', '-b', 'main');
  // Set in the repository itself, so that the commit works on a machine without a git identity.
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.org');
  for (const [name, text] of Object.entries(FILES)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  git('add', '-A');
  git('commit', '-qm', 'Open the shop');
  // Written after the commit, so the project opens with one uncommitted change: rye goes from 320
  // to 340.
  writeFileSync(join(folder, 'src/prices.ts'), 'export const rye = 340;\n');
  return folder;
}

const countProjects = async () => (await api.invoke('project:list')).filter(({ hidden }) => !hidden).length;

const isAtRest = async () =>
  (await api.invoke('thread:listRecent')).every(({ status }) => !/execut|plan|work/.test(status));

/** Answers the thread that is to lead others. */
async function furnish(): Promise<[projectId: string, threadId: string]> {
  // Work has waited until countProjects, which passes over hidden ones too, saw both projects.
  const [one, two] = (await api.invoke('project:list')).filter(({ hidden }) => !hidden);
  if (!one || !two) throw new Error('Both projects are open');
  const settings = {
    thinkingLevel: 'medium',
    harnessId: 'claude-code',
    providerId: 'anthropic',
    modelId: 'default',
  } as const;
  const begin = (projectId: string, title: string, more = {}) =>
    api.invoke('thread:create', { projectId, providerId: 'default', title, settings: { ...settings, ...more } });
  const lead = await begin(one.id, 'Currencies in exports', { permissionLevel: 'full_access' });
  const talk = await begin(one.id, 'Bread prices');
  for (const title of ['Slow start', 'Review of the shop']) await begin(one.id, title);
  for (const title of ['Login page', 'Old tests', 'Wörter & <b>marks</b>']) await begin(two.id, title);
  // These words have the form that playModel reads. Where they are the newest task it finds, 0.99
  // is past every limit and gets the short answer.
  for (const { projectId, id } of [lead, talk])
    await api.invoke('agent:sendPrompt', projectId, id, settings, 'Do what-is-left as 0.99', []);
  await api.invoke('note:save', one.id, talk.id, 'Remember the cents');
  await api.invoke('note:createSticky', {
    title: 'Shopping',
    iconType: null,
    customSvg: null,
    imagePath: null,
    color: '#ec4899',
  });
  await api.invoke('assistant:create', { name: 'Nightly checks', description: 'Looks after the tests' });
  await api.invoke('memory:addEntry', 'Cents', 'Amounts are cents.', { scopes: ['projects'] });
  const file = { group: '', fileName: '.env' };
  await api.invoke('project:createEnvFile', one.id, file);
  await api.invoke('project:setEnvValue', one.id, file, 'API_KEY', 'abc123');
  await api.invoke('design:open', one.id, talk.id, 'designs/shop', 'index.html', false, 'design');
  // The pair is spread into calls that take a project and then a thread, so its order counts.
  return [lead.projectId, lead.id];
}
