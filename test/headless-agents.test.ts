/*
 * Drives Cline, Antigravity and Zado Code, mostly through the window of the real app, against a
 * model that answers from a script. `workWith` starts the model, the home and the app, chooses the
 * agent and the model, and returns them with helpers to ask, to wait for an answer and to read
 * what the model was told. Each test scripts the answers before it speaks, and then checks the
 * page, the files in the project and the requests that arrived. The read-only test does without
 * the app and talks to the driver directly.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { HeadlessHome, setUpHeadlessAgents, writeInto } from './support/headless-home.ts';
import { ModelServer, type ModelStep } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

const LONG = { timeout: 240_000 };
/**
 * The limit of a single wait. It is shorter than that of a whole test, so a wait that fails can be
 * reported as itself.
 */
const SLOW = { timeout: 90_000 };

/**
 * Answers by path to what is asked besides the model. A `remainingFraction` of 0.75 is what the
 * page later shows as 25% used.
 */
const SERVICES: Record<string, unknown> = {
  '/api/v1/ai/cline/recommended-models': {
    recommended: [{ id: 'lab/sonnet-large', name: 'Sonnet Large' }],
    free: [{ id: 'lab/small', name: 'Small and free' }],
  },
  '/v1internal:retrieveUserQuotaSummary': {
    groups: [
      { displayName: 'Gemini Models', buckets: [{ bucketId: 'gemini-5h', window: '5h', remainingFraction: 0.75 }] },
    ],
  },
};

/** The app with an open project, in which this agent and model are chosen. */
async function workWith(agent: string, modelName: string | RegExp) {
  // Holds whatever has been started so far, so a step that fails below still ends it all.
  await using held = new AsyncDisposableStack();
  const model = held.use(await ModelServer.start());
  model.answerOther = (path) => (path in SERVICES ? [200, SERVICES[path]] : undefined);
  const home = held.use(new TestHome());
  const folder = home.makeFolder('ledger-api');
  writeInto(join(home.folder, '.gemini/antigravity-cli/antigravity-oauth-token'), { token: { access_token: 'token' } });
  const environment = setUpHeadlessAgents(home.folder, model.url);
  const app = held.use(await RunningApp.start(home, { dialogAnswers: [[folder]], environment }));
  const { page } = app;
  const conversation = conversationIn(page);
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', agent);
  await choose(page, 'Model', modelName);
  // `move` empties `held`, so leaving this function ends nothing. The caller's `await using` then
  // disposes in reverse order: the app, its home, and the model last.
  return Object.assign(held.move(), {
    app,
    page,
    home,
    folder,
    model,
    conversation,
    ask(words: string, ...steps: ModelStep[]) {
      model.script(...steps);
      return say(page, words);
    },
    async answered(text: string) {
      // The text can show while the turn still runs. Only when the Stop button is gone is the turn
      // over and the next one free to begin.
      await conversation.getByText(text).waitFor(SLOW);
      await page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' });
    },
    // Takes the latest request that offered tools and skips those without any. Backslashes are
    // dropped, so quotes in nested JSON can be matched as plain quotes; without such a request the
    // result is empty.
    heard: () => (model.requests.findLast(({ tools }) => tools.length > 0)?.text ?? '').replaceAll('\\', ''),
  });
}

test(
  "Cline works, asks, uses the app's tools, and runs a project's hooks only when they are allowed",
  LONG,
  async () => {
    await using work = await workWith('Cline', /Sonnet Large/);
    const { page, folder, conversation } = work;
    // Gives the scripted `rm -rf old` something to destroy, so that its survival means something.
    writeInto(join(folder, 'old/keep.txt'), 'Keep');
    await work.ask(
      'Paint the house',
      { reasoning: 'First a note', tool: 'editor', input: { path: join(folder, 'note.txt'), new_text: 'Paint' } },
      { run: 'rm -rf old' },
      { tool: 'utilities__tdl_util_find', input: { query: 'paint' } },
      { tool: 'ask_question', input: { question: 'Which colour?', options: ['Red', 'Blue'] } },
    );
    await conversation.getByText('Which colour?').first().waitFor(SLOW);
    await work.app.screenshot('cline-asks');
    // Cline goes on with an answer of its own until it has been stopped.
    await expect.poll(() => readdirSync(join(work.home.configRoot, 'drivers/cline/runs')), SLOW).toEqual([]);
    // Scripted only after the folder of runs is empty, or the run that asked the question could
    // use up this answer.
    work.model.script({ text: 'It is blue now.' });
    await conversation.getByText('Blue', { exact: true }).click();
    await conversation.getByRole('button', { name: /^Answer/ }).click();
    await work.answered('It is blue now.');
    await work.app.screenshot('cline');
    // The answer starts another run, which has to be told what the former one did: its calls in
    // their order, the request, and the option that was chosen.
    expect(work.heard()).toMatch(
      /called editor.*called utilities__tdl_util_find .* \(completed\).*Paint the house.*1\. Blue/,
    );
    expect(work.model.lastRequest.body).toMatchObject({ model: 'lab/sonnet-large' });
    // The file was written, but the command that would have deleted the folder was not carried
    // out.
    expect([readFileSync(join(folder, 'note.txt'), 'utf8'), existsSync(join(folder, 'old'))]).toEqual(['Paint', true]);
    await expect.poll(() => conversation.innerText()).not.toContain('session memory');

    const ran = join(folder, 'ran');
    // The hook leaves a file behind when it runs, so `ran` tells whether it did. It has to be
    // executable, hence the mode.
    writeInto(join(folder, '.clinerules/hooks/PreToolUse'), `#!/bin/sh\ntouch ${ran}\n`, 0o755);
    await work.ask('Go on', { run: 'echo hello' }, { text: 'Gone on.' });
    await conversation.getByText(/If you reject them, it is not started/).waitFor();
    await conversation.getByRole('button', { name: /^Reject/ }).click();
    await page
      .getByText(/Cline was not started/)
      .first()
      .waitFor();
    await work.app.screenshot('cline-hooks');
    expect(existsSync(ran)).toBe(false);
    // Nothing new is scripted: Cline was not started after the rejection, so the two steps from
    // before are still waiting.
    await say(page, 'Go on after all');
    await conversation.getByRole('button', { name: /^Allow once/ }).click();
    await work.answered('Gone on.');
    expect(existsSync(ran)).toBe(true);
    expect(work.heard()).toContain('It is blue now.');
  },
);

test('Cline runs nothing that could not be reviewed, and nothing that writes in a read-only turn', LONG, async () => {
  await using model = await ModelServer.start();
  using home = new HeadlessHome(model.url);
  using cline = home.cline();
  const session = await cline.driver.createSession(home.project, 'Test');
  const runs = join(home.folder, 'config/drivers/cline/runs');
  // Both turns get the same script, a command that would make a file and then a last word.
  const script = () => model.script({ run: 'touch made' }, { text: 'No' });

  script();
  await cline.send(session, 'Make it');
  // Cline has not started yet, and will find no plugin.
  for (const run of readdirSync(runs)) rmSync(join(runs, run, 'config/plugins'), { recursive: true });
  await expect.poll(() => cline.events.at(-1)?.type, SLOW).toBe('session.idle');
  // Shows that an ordinary turn is offered this tool, without which its absence from the read-only
  // turn below would prove nothing.
  expect(model.lastRequest.tools).toContain('spawn_agent');

  script();
  // Read-only has to outweigh the full access that is given in the same call.
  await cline.send(session, 'Make it', { readOnly: true, settings: { permissionLevel: 'full_access' } });
  await expect.poll(() => cline.events.at(-1)?.type, SLOW).toBe('session.idle');
  expect(model.lastRequest.text).toContain('This prompt is read-only');
  expect(model.lastRequest.tools.join()).not.toMatch(/spawn|team_/);
  // Covers both turns, for either script would have made this file.
  expect(existsSync(join(home.project, 'made'))).toBe(false);
});

test(
  "Antigravity thinks aloud, reaches the app's tools from a home of its own, and tells its quota",
  LONG,
  async () => {
    await using work = await workWith('Antigravity', /Gemini 3.6 Flash/);
    const { page } = work;
    const find = { ServerName: 'utilities', ToolName: 'tdl_util_find', Arguments: { query: 'paint' } };
    await choose(page, 'Thinking', 'High');
    await work.ask(
      'Paint the house',
      { reasoning: 'Which tools are there?', tool: 'call_mcp_tool', input: find },
      { run: 'touch painted' },
      { reasoning: 'That was easy', text: 'It is painted.' },
    );
    await work.answered('It is painted.');
    expect(work.heard()).toContain('through its own `call_mcp_tool` meta-tool');
    expect(work.heard()).not.toContain('"error"');
    await work.ask('And now?', { text: 'It is dry.' });
    await work.answered('It is dry.');
    // The chosen model and the chosen thinking reach the provider as one name.
    expect(work.model.lastRequest.body).toMatchObject({ model: 'gemini-3.6-flash-high' });
    expect(work.heard()).toContain('"content":"It is painted."');
    // The latest one changed nothing.
    await page.getByText(/^Turn of /).click();
    await page.getByText('Whole thread').click();
    // Four scripted answers, three in the first turn and one in the second, count 100 tokens read
    // and 20 written each: 4 × 120 = 480.
    await page.getByRole('region', { name: 'Used' }).getByText('480').first().waitFor();
    await page.getByRole('img', { name: '25% of the Gemini 5-hour limit used' }).first().waitFor();
    await work.app.screenshot('antigravity');

    await page.keyboard.press('Control+,');
    await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Harnesses' }).click();
    const row = page.getByRole('region', { name: 'Antigravity' });
    await row.getByRole('img', { name: '25% of the Gemini 5-hour limit used' }).waitFor();
    await page.getByRole('region', { name: 'Zado Code' }).scrollIntoViewIfNeeded();
    await work.app.screenshot('headless-harnesses');
  },
);

test('Zado Code passes what the policy allows, and stops on a card for what it does not', LONG, async () => {
  await using work = await workWith('Zado Code', /Zado Small/);
  const { folder, conversation } = work;
  const old = join(folder, 'old');
  writeInto(join(old, 'keep.txt'), 'Keep');
  // `remove` is scripted twice below: the first call stops the run on a card, and the run that
  // follows the permission makes the call again.
  const [note, remove] = [{ reasoning: 'First a note', run: 'touch note' }, { run: 'rm -rf old' }];
  // It runs anew for what it had to ask for, and for nothing else.
  await work.ask('Tidy up', note, remove, remove, { reasoning: 'That is all', text: 'It is tidy.' });
  const allow = conversation.getByRole('button', { name: /^Allow once/ });
  await allow.waitFor(SLOW);
  await work.app.screenshot('zado-asks');
  expect([existsSync(join(folder, 'note')), existsSync(old)]).toEqual([true, true]);
  // Taken away so that a repeated `touch note` would show: the file must still be missing at the
  // end.
  rmSync(join(folder, 'note'));
  await allow.click();
  await work.answered('It is tidy.');
  await work.app.screenshot('zado');
  // The folder went with the permission, and the earlier command was not run a second time.
  expect([existsSync(join(folder, 'note')), existsSync(old)]).toEqual([false, false]);
  expect(work.model.lastRequest.body).toMatchObject({ model: 'zado-small' });
});
