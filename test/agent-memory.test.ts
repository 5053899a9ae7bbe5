import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { InvokeAnswer, InvokeArguments, InvokeChannel } from '../src/lib/ipc/contracts.ts';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { Thread, ThreadSettings } from '../src/lib/types/thread.ts';
import { worksOn } from '../src/lib/workspace/thread-needs.ts';
import { isThreadBusyStatus } from '../src/lib/workspace/thread-status.ts';
import { endProcess, RunningApp, TestHome, waitFor } from './running-app.ts';
import { configureCodex } from './support/codex-configuration.ts';
import { ModelServer, type ModelRequest, type ModelStep } from './support/model-server.ts';
import { configureOpenCode, installOpenCode } from './support/opencode-home.ts';
import { PI_MODEL, writePiFolder } from './support/pi-home.ts';
import { cacheOf } from './support/prompt-cache.ts';

declare const api: PageApi;

const SCRIPTED = { harnessId: 'opencode', providerId: 'scripted', modelId: 'small' };
const CLAUDE = { harnessId: 'claude-code', providerId: 'anthropic', modelId: 'claude-sonnet-4-5' };
const PI = { harnessId: 'pi', ...PI_MODEL };

interface Agent {
  name: string;
  settings: ThreadSettings;
  /** The thread is with this one for a while. */
  other: ThreadSettings;
  /** How its processes are started. */
  program: RegExp;
  /** What is said while a tool runs reaches it after its next answer. */
  isLate?: boolean;
  /** It leaves what it writes for words that come meanwhile; others finish it first. */
  breaksOff?: boolean;
  /** What it offers the model depends on the permission level. */
  levelsHaveTools?: boolean;
  /** Each turn takes seconds. */
  startsServers?: boolean;
  install?(home: TestHome, model: ModelServer): Record<string, string>;
}

const AGENTS: Agent[] = [
  { name: 'Claude Code', settings: CLAUDE, other: PI, program: /claude/, breaksOff: true },
  {
    name: 'Codex',
    settings: { harnessId: 'codex', providerId: 'openai', modelId: 'gpt-5.5' },
    other: PI,
    program: /codex/,
    breaksOff: true,
    levelsHaveTools: true,
    install(home, model) {
      configureCodex(join(home.folder, '.codex'), model.url);
      return {};
    },
  },
  { name: 'Pi', settings: PI, other: CLAUDE, program: /pi-host/, isLate: false },
  ...([1, 2] as const).map((generation) => ({
    name: `OpenCode ${generation}`,
    settings: SCRIPTED,
    other: PI,
    program: /opencode/,
    startsServers: true,
    install(home: TestHome, model: ModelServer) {
      configureOpenCode(home.folder, model.url);
      return installOpenCode(home.folder, generation);
    },
  })),
];

/** The words of one message, and what the app says with them. */
const MOST_PAID = 300;

/** Each message has one of its own, and so has each answer. */
const MARK = /\((?:ask|say)\d+\)/g;
const marksIn = (text: string): string[] => text.match(MARK) ?? [];

const commandOf = (pid: number): string => {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
  } catch {
    // It ended while we looked.
    return '';
  }
};

describe.each(AGENTS)(
  '$name',
  ({ settings, other, install, program, isLate = true, breaksOff, levelsHaveTools, startsServers }) => {
    const held = new AsyncDisposableStack();
    let model: ModelServer;
    let home: TestHome;
    let app: RunningApp;
    let thread: Thread;
    /** How many messages there were. */
    let count = 0;

    const call = <Name extends InvokeChannel>(name: Name, ...args: InvokeArguments<Name>) =>
      app.page.evaluate(
        ([channel, given]) => (api.invoke as (...request: unknown[]) => Promise<unknown>)(channel, ...given),
        [name, args as unknown[]] as const,
      ) as Promise<Awaited<InvokeAnswer<Name>>>;
    const ids = () => [thread.projectId, thread.id] as const;

    beforeAll(async () => {
      model = held.use(await ModelServer.start());
      home = held.use(new TestHome());
      writePiFolder(home.makeFolder('.pi/agent'), model.url);
      const environment = { ...model.claudeEnvironment, npm_config_offline: 'true', ...install?.(home, model) };
      app = held.use(await RunningApp.start(home, { dialogAnswers: [[home.makeFolder('ledger')]], environment }));
      await app.page.getByRole('button', { name: /^Open a folder/ }).click();
      await app.page.getByRole('combobox', { name: 'Agent' }).waitFor();
    });
    afterAll(() => held.disposeAsync());

    const create = async () => {
      const [project] = await call('project:list');
      const { providerId = '' } = settings;
      return call('thread:create', { projectId: project?.id ?? '', providerId, title: 'New thread', settings });
    };
    const begin = async () => {
      thread = await create();
      return say();
    };
    const conversation = async () => {
      const { messages } = await call('thread:loadMessages', ...ids(), undefined, 100);
      return messages.filter(({ visibility }) => visibility === undefined || visibility === 'conversation');
    };
    const shown = async () =>
      (await conversation()).flatMap(({ parts, unread }) =>
        (unread === 'stopped' ? [] : parts).flatMap((part) => (part.type === 'text' ? marksIn(part.text) : [])),
      );
    const asked = async () => (await conversation()).filter(({ role }) => role === 'user');
    const atRest = ({ mayGoOn = false } = {}) =>
      waitFor(async () => {
        const now = await call('thread:get', ...ids());
        return !now || isThreadBusyStatus(now.status) || (!mayGoOn && worksOn(now)) ? undefined : now;
      }, 60_000);

    /** Says something and answers the last request to the model with it. */
    const say = async ({
      steps = [],
      by = settings,
      send = (text) => call('agent:sendPrompt', ...ids(), by, text, []),
    }: {
      steps?: ModelStep[];
      by?: ThreadSettings;
      send?(text: string): Promise<unknown>;
    } = {}): Promise<ModelRequest> => {
      count += 1;
      const text = `(ask${count})`;
      model.script(...steps, { text: `(say${count})` });
      await send(text);
      await atRest();
      const request = model.requests.findLast((each) => each.tools.length > 0 && each.text.includes(text));
      if (!request) throw new Error(`No agent asked the model about ${text}`);
      return request;
    };
    /** An answer of which the user has read the beginning. */
    const beginAnswer = async () => {
      count += 1;
      model.script({ text: `(say${count}) and more`, hang: true });
      void call('agent:sendPrompt', ...ids(), settings, `(ask${count})`, []).catch(() => undefined);
      const read = async () => JSON.stringify(await call('thread:loadStreamParts', ...ids()));
      await waitFor(async () => (await read()).includes(`(say${count})`) || undefined);
    };

    /** Words that came while a tool ran, and that the agent heard only after its next answer. */
    const late = new Set<string>();
    /** Before it the agent knows what it made of the conversation itself. */
    let compacted = 0;

    /** The model hears all that the window shows, once and in its order, and nothing else. */
    const hearsAll = async (request: ModelRequest) => {
      const marks = (await shown()).slice(compacted, -1);
      const known = marksIn(request.text).filter((mark) => compacted === 0 || marks.includes(mark));
      expect(known.toSorted()).toEqual(marks.toSorted());
      const isInTime = (mark: string) => !late.has(mark);
      expect(known.filter(isInTime)).toEqual(marks.filter(isInTime));
    };

    const steps = {
      talk: () => say(),
      async steer() {
        const started = join(home.folder, `started-${count}`);
        // On a busy computer the words take a while to get there.
        const answer = say({ steps: [{ run: `touch ${started}; sleep 4` }] });
        await waitFor(() => existsSync(started) || undefined);
        count += 1;
        const words = `(ask${count})`;
        if (isLate) late.add(words);
        // The answer waits for them. One that ends as they are on their way may be told once more as cut off.
        if (breaksOff) model.decide = ({ text }) => (text.includes(words) ? undefined : { hang: true });
        await call('agent:steerPrompt', ...ids(), words, []);
        await answer;
        // Words that came too late begin a turn of their own.
        await atRest();
        model.decide = undefined;
        return say();
      },
      async object() {
        await beginAnswer();
        count += 1;
        model.script({ text: `(say${count})` });
        await call('agent:steerPrompt', ...ids(), `(ask${count})`, []);
        if (breaksOff) await atRest();
        else await call('agent:abort', ...ids());
        return say();
      },
      async stop() {
        await beginAnswer();
        await call('agent:abort', ...ids());
        return say();
      },
      /** An agent may drop what it had taken without an answer. */
      async early() {
        count += 1;
        const text = `(ask${count})`;
        model.script({ hang: true });
        void call('agent:sendPrompt', ...ids(), settings, text, []).catch(() => undefined);
        await waitFor(() => model.requests.some((request) => request.text.includes(text)) || undefined);
        await call('agent:abort', ...ids());
        return say();
      },
      async kill() {
        await beginAnswer();
        // Agents write down what was said a moment later.
        await setTimeout(1_000);
        for (const pid of home.processes()) if (program.test(commandOf(pid))) endProcess(pid);
        // The app would soon ask again by itself.
        await atRest({ mayGoOn: true });
        return say();
      },
      async anew() {
        const last = (await asked()).at(-1);
        return say({ send: (text) => call('agent:sendInstead', last?.id ?? '', ...ids(), settings, text, []) });
      },
      async delete() {
        await call('agent:deleteMessages', ...ids(), (await asked()).at(-2)?.id ?? '', 'down');
        return say();
      },
      /** The thread goes on in its copy. */
      async fork() {
        const answer = (await conversation()).at(-3);
        thread = await call('thread:fork', ...ids(), 'Marks', undefined, answer?.id);
        return say();
      },
      async switch() {
        await hearsAll(await say({ by: other }));
        return say();
      },
      async undo() {
        await say({ steps: [{ run: 'echo 1 > made.txt' }] });
        const [turn] = await call('checkpoint:list', ...ids());
        await call('checkpoint:rollback', ...ids(), turn?.id ?? '');
        const request = await say();
        expect(request.text).toContain('made.txt');
        return request;
      },
      async compact() {
        const summary = { text: '## Objective\n<summary>All was said</summary>' };
        model.script(summary);
        model.sideAnswer = () => summary;
        compacted = (await shown()).length;
        await call('agent:compactSession', ...ids());
        await atRest();
        model.sideAnswer = undefined;
        const request = await say();
        expect(request.text).toContain('All was said');
        return request;
      },
    };

    type Step = keyof typeof steps;
    const ORDERS = [
      'talk steer object stop anew delete fork switch kill early undo compact',
      'fork undo switch delete steer kill anew stop compact talk',
    ].map((order) => order.split(' ') as Step[]);
    const GOING_BACK: readonly Step[] = ['anew', 'delete', 'fork'];

    test('knows what the window shows, and pays for nothing twice', { timeout: 300_000 }, async () => {
      await begin();
      // Its first message would be told as its title, too.
      await call('thread:update', ...ids(), { title: 'Marks' });
      let before = await say();
      const figures: string[] = [];
      for (const name of ORDERS.slice(0, startsServers ? 1 : 2).flat())
        try {
          const request = await steps[name]();
          await hearsAll(request);
          const { kept, paidAnew } = cacheOf(before, request);
          figures.push(`${name} ${paidAnew}`);
          const known = marksIn(request.text).filter((mark) => marksIn(before.text).includes(mark));
          const anew = known.length - marksIn(kept).length;
          // What was cut off is told with the message after it, which may be the one that goes. A summary may name its session.
          if (GOING_BACK.includes(name)) expect(anew).toBeLessThanOrEqual(compacted > 0 ? Infinity : 1);
          else if (name !== 'compact') expect(anew, 'Paid again').toBe(0);
          before = request;
        } catch (error) {
          throw new Error(`At "${name}" after ${figures.join()}: ${String(error)}`, { cause: error });
        }
      console.info('Tokens paid anew:', figures.join());
    });

    test('reads its rules once, whatever thread, memory or permission level comes', async () => {
      const first = await begin();
      const second = await begin();
      const { projectId } = thread;
      await call('memory:addEntry', 'Red sheds', 'The user loves red sheds', { projectId });
      const third = await say({ by: { ...settings, ...(!levelsHaveTools && { permissionLevel: 'full_access' }) } });
      expect(third.text).toContain('loves red sheds');
      const paid = [cacheOf(first, second), cacheOf(second, third)].map(({ paidAnew }) => paidAnew);
      console.info('Tokens paid anew:', paid.join());
      expect(Math.max(...paid)).toBeLessThan(MOST_PAID);
    });
  },
);
