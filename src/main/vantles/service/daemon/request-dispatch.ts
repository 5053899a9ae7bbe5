/*
 * Maps a request's `method` to the part that does the work and gives back the value to answer
 * with; a refusal is thrown, for the caller to turn into an error line. The daemon calls
 * `dispatch` inside a queue, so whatever is awaited here holds up the next request, and work that
 * may take long goes out in a `LaterAnswer`.
 */
import { assertRecord } from '../../../../lib/validation.ts';
import { VANTLE_PROTOCOL_VERSION } from '../../../../lib/vantles/service-protocol.ts';
import {
  unknownVantleMethod,
  VANTLE_PROTOCOL_MISMATCH,
  VANTLE_SHUTDOWN_BUSY,
} from '../../../../lib/vantles/service-refusals.ts';
import type { MachineProbe } from '../machine/machine-probe.ts';
import type { HarnessRuns } from '../runs/harness-runs.ts';
import type { UtilityHostLink } from './utility-host-link.ts';

export interface DispatchParts {
  runs: HarnessRuns;
  machine: MachineProbe;
  utilityHost: UtilityHostLink | undefined;
  workspace(input: unknown): Promise<unknown>;
  rootOperation(input: unknown): Promise<unknown>;
  close(): void;
}

/** An answer that comes later, while the next requests go on. */
export class LaterAnswer {
  /**
   * A bare promise returned from the async `dispatch` would be awaited along with it, and the
   * queue would wait too. As a field of an object it passes through unsettled.
   */
  readonly value: Promise<unknown>;

  constructor(value: Promise<unknown>) {
    this.value = value;
  }
}

/** Carries out one request to the service. Methods that only act answer null. */
export async function dispatch(request: unknown, parts: DispatchParts): Promise<unknown> {
  const { protocolVersion, method, input, runId, ...fields } = assertRecord(request, 'The request');
  if (protocolVersion !== VANTLE_PROTOCOL_VERSION) throw new Error(VANTLE_PROTOCOL_MISMATCH);
  const { runs } = parts;
  switch (method) {
    case 'probe':
      // Harnesses take seconds to tell their versions, and those at work are to be heard meanwhile.
      return new LaterAnswer(parts.machine.probe(fields['refresh'] === true, () => runs.activeCount()));
    case 'runs':
      return runs.list();
    case 'workspace':
      return parts.workspace(input);
    case 'root-operation':
      return parts.rootOperation(input);
    case 'utility-host':
      return requireHost(parts).ensureRunning();
    case 'utility-secrets':
    case 'utility-secrets-enabled':
    case 'utility-secret-forget':
      return requireHost(parts).administer(method, input);
    case 'shutdown':
      // The first of two checks: `close` only schedules the closing and looks again for live
      // processes.
      if (runs.hasLiveProcess()) throw new Error(VANTLE_SHUTDOWN_BUSY);
      parts.close();
      return null;
    case 'start':
      return runs.start(input);
    case 'events':
      return runs.events(runId, fields['after']);
    case 'stop':
      runs.stop(runId);
      return null;
    case 'write': {
      const { closeInput, answer, leavesCommands } = fields;
      // Taken first, so any `input`, `closeInput` or `answer` in the same request is ignored.
      if (leavesCommands === true) {
        runs.leaveCommands(runId);
        return null;
      }
      // A harness may be slow to read its input, and a `stop` must be able to overtake the write.
      return new LaterAnswer(runs.write(runId, input, closeInput === true, answer).then(() => null));
    }
    case 'remove':
      await runs.remove(runId);
      return null;
    default:
      throw new Error(unknownVantleMethod(method));
  }
}

function requireHost({ utilityHost }: DispatchParts): UtilityHostLink {
  if (utilityHost === undefined) throw new Error('The Vantle utility host did not start.');
  return utilityHost;
}
