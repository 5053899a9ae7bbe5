/*
 * Has four runs on another machine print 10 MB each, and measures how long the output takes to
 * arrive here and whether it is whole. One ssh connection carries JSON calls to the service there,
 * and `ask` is the single way in for them. Runs that are still going are stopped first, then the
 * four are followed side by side until their exit events. The service's peak memory is read after
 * the connection has ended, so its process has to outlive that.
 */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { VANTLE_SERVICE_FILE, vantleDataRoot } from '../../src/lib/vantles/layout.ts';
import {
  VANTLE_PROTOCOL_VERSION,
  type VantleAnswer,
  type VantleCall,
  type VantleRun,
  type VantleRunPage,
} from '../../src/lib/vantles/service-protocol.ts';
import { AttachedService } from '../../src/main/vantles/client/attached-service.ts';
import type { AgentsElsewhere } from '../../test/support/agents-elsewhere.ts';
import { printFigures } from '../figures.ts';

const RUNS = 4;
/** Counted up to this, the numbers make 10 MB. */
const LAST_NUMBER = 1_388_888;
const ANSWER_MS = 30_000;
const NEXT_LOOK_MS = 20;

/** As many programs as may run there at once print 10 MB each. What the service there needs for it, and whether all of it arrives. */
export async function printRuns(elsewhere: AgentsElsewhere): Promise<void> {
  const { machine } = elsewhere;
  elsewhere.write('codex', `exec seq ${LAST_NUMBER}`);
  const root = vantleDataRoot(machine.home);
  const login = ['-p', String(machine.port), '-i', machine.identityFile, `${machine.user}@${machine.host}`];
  const over = new AbortController();
  const service = await AttachedService.start(
    {
      executable: join(machine.clientFolder, 'ssh'),
      args: [...login, `node ${root}/${VANTLE_SERVICE_FILE} attach`],
      env: { PATH: process.env['PATH'] ?? '' },
      dispose: async () => {},
    },
    over.signal,
  );
  const ask = async <Answer>(call: VantleCall): Promise<Answer> => {
    const request = JSON.stringify({ protocolVersion: VANTLE_PROTOCOL_VERSION, ...call });
    const answer = JSON.parse(await service.request(request, ANSWER_MS)) as VantleAnswer;
    if (!answer.ok) throw new Error(answer.error);
    return answer.value as Answer;
  };
  // Agents that wait for their next message take the room of others.
  for (const { id, status } of await ask<VantleRun[]>({ method: 'runs' }))
    if (status === 'running') await ask({ method: 'stop', runId: id });
  while ((await ask<VantleRun[]>({ method: 'runs' })).some(({ status }) => status === 'running'))
    await pause(NEXT_LOOK_MS);

  // What `seq` prints, to compare with. Numbers of up to six digits, each with its line break,
  // take 6,888,888 characters, and the 388,889 numbers of seven digits take 3,111,112 more:
  // 10,000,000 together.
  const expected = Array.from({ length: LAST_NUMBER }, (_, index) => `${index + 1}\n`).join('');
  const follow = async (id: string): Promise<{ took: number; isWhole: boolean }> => {
    const began = performance.now();
    await ask({ method: 'start', input: { id, command: 'codex', args: [], cwd: machine.home, closeInput: true } });
    const pieces: string[] = [];
    for (let after = 0; ;) {
      const { events } = await ask<VantleRunPage>({ method: 'events', runId: id, after });
      pieces.push(...events.filter(({ stream }) => stream === 'stdout').map(({ text }) => text));
      // The output of this page is collected already, so text that comes together with the exit
      // still counts.
      if (events.at(-1)?.stream === 'exit')
        return { took: performance.now() - began, isWhole: pieces.join('') === expected };
      // An empty page leaves the position where it was and is asked for again after a pause; a
      // page with events is followed by the next call at once.
      after = events.at(-1)?.sequence ?? after;
      if (events.length === 0) await pause(NEXT_LOOK_MS);
    }
  };
  const runs = await Promise.all(Array.from({ length: RUNS }, (_, index) => follow(`printed-${index}`)));
  over.abort(new Error('Done'));
  await service.ended;
  // The kernel gives the peak in kilobytes, hence the division by 1,024 below. Without a match the
  // figure is NaN.
  const most = /VmHWM:\s+(\d+)/.exec(await machine.run(`cat /proc/$(cat ${root}/service.pid)/status`))?.[1];
  printFigures(
    `10 MB of each of ${RUNS} programs there to here`,
    runs.map(({ took }) => took),
  );
  console.log('  arrived whole'.padEnd(44), `${runs.filter(({ isWhole }) => isWhole).length} of ${RUNS}`.padStart(13));
  printFigures('most memory of the service there', [Number(most) / 1024], 'MB');
}
