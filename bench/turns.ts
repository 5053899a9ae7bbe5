// What a thousand turns of a real agent leave behind in the memory of the main process.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { codexConfiguration } from '../test/support/codex-configuration.ts';
import { ModelServer } from '../test/support/model-server.ts';
import { MainProcess } from './support/main-process.ts';

declare const api: PageApi;

/**
 * Ten threads make 100 rounds, and every tenth round is measured. Both numbers of turns have to be
 * multiples of `THREADS`, or measurements fall out.
 */
const TURNS = 1_000;
const THREADS = 10;
const MEASURED_EVERY = 100;

// What is declared here is disposed of in reverse order: the app goes first, then its home, then
// the model that it talks to.
await using model = await ModelServer.start();
using home = new TestHome();
mkdirSync(join(home.folder, '.codex'));
writeFileSync(
  join(home.folder, '.codex/config.toml'),
  codexConfiguration(model.url, { provider: ['env_key = "MODEL_KEY"'] }),
);
// Port 0 lets the inspector take any free port, so it does not collide with another one.
await using app = await RunningApp.start(home, {
  environment: { MODEL_KEY: 'token', NODE_OPTIONS: '--inspect-port=0' },
});
const { page } = app;
const threads = await page.evaluate(
  async ([path, count]) => {
    const project = await api.invoke('project:create', { name: 'Ledger', path });
    const ids: string[] = [];
    for (let index = 0; index < count; index += 1)
      ids.push(
        (await api.invoke('thread:create', { projectId: project.id, providerId: 'openai', title: `Thread ${index}` }))
          .id,
      );
    return ids.map((id) => [project.id, id] as const);
  },
  [home.makeFolder('ledger'), THREADS] as const,
);

/** One turn in each thread, all at once, until every one has ended. */
async function runTurns(round: number): Promise<void> {
  // Lets go of the requests of the round before, which would pile up here over 100 rounds.
  model.requests.length = 0;
  // One entry for each thread, as all of them ask in the same round.
  model.script(...threads.flatMap(() => [{ text: 'I look. '.repeat(50), run: 'seq 200' }]));
  await page.evaluate(
    async ([all, text]) => {
      const settings = {
        harnessId: 'codex',
        providerId: 'openai',
        modelId: 'gpt-5.5',
        permissionLevel: 'full_access' as const,
      };
      await Promise.all(
        all.map(async ([projectId, id]) => {
          await api.invoke('agent:sendPrompt', projectId, id, settings, text, []);
          // From the second round on, a thread still has `completed` from the turn before. The
          // loop relies on `sendPrompt` resolving only once the new turn has changed that. A
          // status other than these two, or a missing thread, ends the whole benchmark.
          for (;;) {
            const status = (await api.invoke('thread:get', projectId, id))?.status;
            if (status === 'completed') return;
            if (status !== 'executing') throw new Error(`A turn ended as ${status}`);
            await new Promise((resolve) => {
              setTimeout(resolve, 250);
            });
          }
        }),
      );
    },
    [threads, `Question ${round}`] as const,
  );
}

/**
 * Opened at the first measurement, after 100 turns, and used again for all later ones.
 */
let inspected: MainProcess | undefined;
for (let done = 0; done < TURNS; done += THREADS) {
  await runTurns(done);
  // `done` counts the turns before this round: at 90, the ten just run make 100, and the first
  // measurement follows.
  if ((done + THREADS) % MEASURED_EVERY !== 0) continue;
  inspected ??= await MainProcess.open(app);
  const { heaps, own, resident } = await inspected.memory();
  console.log(
    `after ${done + THREADS} turns`.padEnd(20),
    `resident ${resident.toFixed(0)} MB   without mapped files ${own.toFixed(0).padStart(3)} MB   heaps ${heaps.map((heap) => heap.toFixed(1)).join(' + ')} MB`,
  );
}
