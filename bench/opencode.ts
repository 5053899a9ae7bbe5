// From Enter to the first word with OpenCode, which gets a server for every turn, beside `opencode serve` started by hand.
import { OpenCodeServer } from '../src/main/drivers/opencode/server/server.ts';
import { fieldsOf } from '../src/main/drivers/opencode/wire.ts';
import { OPENCODE_OFFLINE, RunningApp, TestHome } from '../test/running-app.ts';
import { ModelServer } from '../test/support/model-server.ts';
import { configureOpenCode, type Generation, installOpenCode, openCodeProgram } from '../test/support/opencode-home.ts';
import { choose, conversationIn } from '../test/support/person.ts';
import { printFigures } from './figures.ts';

/**
 * For each of two generations of OpenCode, compares the first word in the app with the first word
 * from a server driven without it. Both use the same project, scripted model and environment, so
 * that the difference comes from the app. The first turn of the thread is printed by itself; the
 * later ones run in pairs with a server alone, and the last figure is the ratio within each pair.
 */
const TURNS = Number(process.argv[2] ?? 3);

/** A new server, a session and a prompt, until the word arrives as an event. */
async function timeAlone(generation: Generation, projectPath: string, env: Record<string, string>): Promise<number> {
  // Starting the server is part of the time, as it is for a turn in the app.
  const began = performance.now();
  const server = await OpenCodeServer.start({
    name: 'OpenCode',
    command: openCodeProgram(generation),
    projectPath,
    env,
  });
  const post = async (path: string, body: object) =>
    fieldsOf(await server.client.json(path, { method: 'POST', body, timeoutMs: 60_000 }));
  // The subscription stands before the prompt is sent, so the first word cannot pass unheard.
  const heard = Promise.withResolvers<void>();
  await server.subscribe(generation === 1 ? '/global/event' : '/api/event', (frame) => {
    // Searching the frame as text works for the events of both generations, wherever the delta
    // sits in them. The closing quote is left out, so a delta that goes on after "Word" matches
    // too.
    if (JSON.stringify(frame).includes('"delta":"Word')) heard.resolve();
  });
  // The first generation names the model with each prompt; the second fixes it when the session is
  // made and wraps its answer in "data".
  if (generation === 1) {
    const { id } = await post('/session', { title: 'Alone' });
    const model = { providerID: 'scripted', modelID: 'small' };
    await post(`/session/${String(id)}/prompt_async`, { model, parts: [{ type: 'text', text: 'Hello' }] });
  } else {
    const session = {
      title: 'Alone',
      model: { providerID: 'scripted', id: 'small' },
      location: { directory: projectPath },
    };
    const { id } = fieldsOf(await post('/api/session', session), 'data');
    await post(`/api/session/${String(id)}/prompt`, { text: 'Hello' });
  }
  await heard.promise;
  const took = performance.now() - began;
  await server.stop();
  return took;
}

for (const generation of [1, 2] as const) {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const project = home.makeFolder('ledger');
  const environment = { ...installOpenCode(home.folder, generation), ...OPENCODE_OFFLINE, npm_config_offline: 'true' };
  configureOpenCode(home.folder, model.url);
  await using app = await RunningApp.start(home, { dialogAnswers: [[project]], environment });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'OpenCode');

  const timeInApp = async (word: string): Promise<number> => {
    model.script({ text: word });
    await page.getByRole('textbox', { name: 'Message' }).fill('Hello');
    const began = performance.now();
    await page.keyboard.press('Enter');
    // The page still shows earlier answers, so each turn needs a word not yet there, or it would
    // be found at once. "Word 10" is safe after "Word 1", since it is the longer one that comes
    // later. Polling can add about 10 ms to a figure.
    await page.waitForFunction((text) => document.body.textContent.includes(text), word, {
      polling: 10,
      timeout: 90_000,
    });
    const took = performance.now() - began;
    await conversationIn(page).getByText(word).waitFor();
    // With the Stop button gone the turn is over, and the next one starts from rest.
    await page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' });
    return took;
  };
  printFigures(`OpenCode ${generation}: first turn of a thread`, [await timeInApp('Word 0')]);
  const [inApp, alone]: [number[], number[]] = [[], []];
  // Turn about, so that both meet the same load.
  for (let turn = 1; turn <= TURNS; turn++) {
    model.script({ text: 'Word' });
    // HOME points to the folder that configureOpenCode was given, so this server starts from the
    // same home.
    alone.push(await timeAlone(generation, project, { ...environment, HOME: home.folder }));
    inApp.push(await timeInApp(`Word ${turn}`));
  }
  printFigures(`OpenCode ${generation} alone, freshly started`, alone);
  printFigures(`OpenCode ${generation}: Enter to the first word`, inApp);
  // Each turn is divided by the run alone just before it: 900 ms in the app against 600 ms alone
  // gives 1.5.
  printFigures(
    `OpenCode ${generation}: the app to alone`,
    inApp.map((ms, turn) => ms / (alone[turn] ?? NaN)),
    'times',
    2,
  );
}
