// The service of the person's other machine, which `played-machine.ts` starts there.
import { homedir } from 'node:os';
import { join } from 'node:path';
import { VANTLE_PROTOCOL_VERSION } from '../../src/lib/vantles/service-protocol.ts';
import { dispatch, type DispatchParts, LaterAnswer } from '../../src/main/vantles/service/daemon/request-dispatch.ts';
import { HarnessRuns } from '../../src/main/vantles/service/runs/harness-runs.ts';

/**
 * The launch hands program and arguments through unchanged, so a command is started just as the
 * request names it.
 */
const runs = new HarnessRuns(join(homedir(), 'attic'), {
  resolveForRun: async (command) => ({ program: command, path: command }),
  launch: async ({ program }, args) => ({ command: program, args: [...args], verbatimArguments: false }),
});
/**
 * The tail of the queue. No request is dispatched before the runs have loaded.
 */
let before: Promise<unknown> = runs.load();

/** One request after the other, but for what takes its time. */
export async function answer(request: object): Promise<unknown> {
  const parts = { runs } as unknown as DispatchParts;
  const answered = before.then(() => dispatch({ protocolVersion: VANTLE_PROTOCOL_VERSION, ...request }, parts));
  // Without the catch, one failed request would fail all that queue behind it.
  before = answered.catch(() => {});
  const answer = await answered;
  // The queue waits for dispatch alone, so a LaterAnswer delays its own caller.
  return answer instanceof LaterAnswer ? answer.value : answer;
}

export const isAtWork = (): boolean => runs.activeCount() > 0;
