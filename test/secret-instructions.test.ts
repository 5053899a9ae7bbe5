/*
 * Checks what agents send to the model when a project's instructions lead to a secret file. Each
 * test builds a home with such a project, runs a driver in it against a local model server and
 * searches the recorded requests for the secret's words. The search for programs yields a
 * fingerprint, and passing it along with a message is what allows the secret. Without it an agent
 * either works without the secret or refuses to start.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { findPrograms } from '../src/main/drivers/project-program-search.ts';
import { ClaudeHome } from './support/claude-home.ts';
import { CodexHome } from './support/codex-home.ts';
import type { DriverUnderTest } from './support/driver-under-test.ts';
import { TestRepository } from './support/git-repository.ts';
import { HeadlessHome } from './support/headless-home.ts';
import { ModelServer } from './support/model-server.ts';
import { OpenCodeHome } from './support/opencode-home.ts';
import { PiHome } from './support/pi-home.ts';

interface Home extends Disposable {
  folder: string;
  project: string;
}

/**
 * Agent, instructions file, maker of the home, and what happens while the secret is not allowed.
 * The agent's name also goes to the program search, so it must be one that the search knows.
 */
const cases: [string, string, (url: string) => Home & { start(): DriverUnderTest }, 'starts' | 'refuses'][] = [
  ['claude-code', 'CLAUDE.md', (url) => startable(new ClaudeHome(url), (home) => home.startDriver()), 'starts'],
  ['claude-code', 'AGENTS.md', (url) => startable(new ClaudeHome(url), (home) => home.startDriver()), 'starts'],
  ['codex', 'AGENTS.md', (url) => startable(new CodexHome(url), (home) => home.startDriver()), 'starts'],
  ['opencode', 'AGENTS.md', (url) => startable(new OpenCodeHome(1, url), (home) => home.startDriver()), 'starts'],
  ['opencode', 'AGENTS.md', (url) => startable(new OpenCodeHome(2, url), (home) => home.startDriver()), 'refuses'],
  ['pi', 'AGENTS.md', (url) => startable(new PiHome(url), (home) => home.startDriver()), 'starts'],
  ['cline', 'AGENTS.md', (url) => startable(new HeadlessHome(url), (home) => home.cline()), 'refuses'],
];

/**
 * Adds to the home itself instead of copying it: a spread copy would lose the methods of its
 * class, among them the one that `using` calls to clean up.
 */
function startable<H extends Home>(home: H, start: (home: H) => DriverUnderTest): H & { start(): DriverUnderTest } {
  return Object.assign(home, { start: () => start(home) });
}

test.for(cases)('%s reads no secret file as its %s unless that was allowed', async ([id, name, at, then]) => {
  await using model = await ModelServer.start();
  using home = at(model.url);
  const secret = join(home.folder, '.ssh/id_ed25519');
  mkdirSync(join(home.folder, '.ssh'));
  writeFileSync(secret, 'hunter2');
  mkdirSync(join(home.project, '.git'));
  symlinkSync(secret, join(home.project, name));
  const found = await findPrograms(id, home.project);
  // The entry is filed under the link's name, but the command names the file it points to, so a
  // person sees what would be sent.
  expect(found?.programs).toMatchObject([{ file: name, command: `Send ${secret} to the model` }]);

  using agent = home.start();
  const turn = async (allowedPrograms?: string) => {
    // Emptied in place, so that a secret sent in an earlier turn can't count for this one.
    model.requests.length = 0;
    model.script({ text: 'Done.' });
    const session = await agent.driver.createSession(home.project, 'Test');
    await agent.ask(session, 'Hello', { allowedPrograms });
    return model.requests.some(({ text }) => text.includes('hunter2'));
  };
  if (then === 'refuses') await expect(turn()).rejects.toThrow('was not started');
  else expect(await turn()).toBe(false);
  // Also proves the check before it: the agent does read this file, so the secret was missing for
  // want of permission.
  expect(await turn(found?.fingerprint)).toBe(true);
});

// They keep a conversation loaded from turn to turn.
test.for(cases.filter(([id]) => id === 'codex' || id === 'pi'))(
  '%s follows its %s as it is when the message is sent',
  async ([, name, at]) => {
    await using model = await ModelServer.start();
    using home = at(model.url);
    using agent = home.start();
    // One session for both rounds. A new one for each would read the file afresh and prove nothing
    // about a loaded conversation.
    const session = await agent.driver.createSession(home.project, 'Test');
    for (const rule of ['kept in cents', 'kept in euros']) {
      writeFileSync(join(home.project, name), `Amounts are ${rule}.`);
      model.script({ text: 'Done.' });
      await agent.ask(session, 'Hello');
      // Requests without tools are passed over, and the last one left must hold the rule just
      // written. In the second round, text kept from the first would still say cents.
      expect(model.requests.findLast(({ tools }) => tools.length > 0)?.text).toContain(rule);
    }
  },
);

test("Claude Code leaves out a secret that the project's instructions import, and nothing else", async () => {
  await using model = await ModelServer.start();
  using home = new ClaudeHome(model.url);
  const write = (name: string, text: string) => {
    // The parent of the file: `docs` for `docs/style.md`, and the project itself for `CLAUDE.md`,
    // which may exist already.
    mkdirSync(join(home.project, name, '..'), { recursive: true });
    writeFileSync(join(home.project, name), text);
  };
  write('CLAUDE.md', 'Amounts are kept in cents. See **@docs/style.md**');
  // The path counts from `docs`, and the backslash escapes the space, so it leads to `the
  // [old]/.env` in the project. The secret is thus two imports away from `CLAUDE.md`.
  write('docs/style.md', 'Names are short. @../the\\ [old]/.env');
  write('the [old]/.env', 'KEY=hunter2');
  const found = await findPrograms('claude-code', home.project);
  // The list must have exactly this one entry; the harmless `docs/style.md` needs no permission.
  expect(found?.programs).toMatchObject([{ command: `Send ${join(home.project, 'the [old]/.env')} to the model` }]);
  using agent = home.startDriver();
  const heard = async (allowedPrograms?: string) => {
    model.script({ text: 'Done.' });
    await agent.ask(await agent.driver.createSession(home.project, 'Test'), 'Hello', { allowedPrograms });
    const text = model.requests.findLast(({ tools }) => tools.length > 0)?.text ?? '';
    // Keeps the order of this list, whatever the order in the request, so the result can be
    // compared as a whole.
    return ['kept in cents', 'Names are short', 'hunter2'].filter((words) => text.includes(words));
  };
  expect(await heard()).toEqual(['kept in cents', 'Names are short']);
  expect(await heard(found?.fingerprint)).toContain('hunter2');
});

test.for(['unpacked', 'cloned'])(
  'OpenCode does not start where a folder below has a secret as instructions: %s',
  async (how) => {
    await using model = await ModelServer.start();
    using home = new OpenCodeHome(1, model.url);
    mkdirSync(join(home.project, 'src'));
    writeFileSync(join(home.project, '.env'), 'KEY=hunter2');
    // The link's target counts from `src`, so it is the `.env` of the project.
    symlinkSync('../.env', join(home.project, 'src/AGENTS.md'));
    // Only `src` is added, so git knows the link but not the secret behind it.
    if (how === 'cloned') TestRepository.create(home.project).git('add', 'src');
    using agent = home.startDriver();
    const session = await agent.driver.createSession(home.project, 'Test');
    // The session can still be created; the refusal comes with the first message.
    await expect(agent.ask(session, 'Hello')).rejects.toThrow('was not started');
  },
);
