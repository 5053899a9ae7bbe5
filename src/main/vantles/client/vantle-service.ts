import { randomUUID } from 'node:crypto';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { errorText } from '../../../lib/error-text.ts';
import { changesIndex, mayTakeLong, reachesGitRemote } from '../../../lib/vantles/root-channels.ts';
import { VANTLE_RUN_MISSING } from '../../../lib/vantles/service-refusals.ts';
import {
  encodeArguments,
  MAX_ROOT_OPERATION_BYTES,
  MAX_VANTLE_REQUEST_BYTES,
  type RootOperationRequest,
  type SyncPeersInput,
  VANTLE_PROTOCOL_VERSION,
  type VantleCall,
  type VantleProbe,
  type VantleRun,
  type VantleRunAnswer,
  type VantleRunPage,
  type VantleRunStart,
  type VantleServiceMode,
  WORKSPACE_CHUNK_BYTES,
  type WorkspaceOperations,
  type WorkspaceRequest,
} from '../../../lib/vantles/service-protocol.ts';
import { VANTLE_MISSING } from '../registry/vantle-registry.ts';
import type { ServiceBundle } from '../service-bundle.ts';
import { remoteServiceCommand } from '../ssh/remote-commands.ts';
import { remoteShell } from '../ssh/vantle-remote-shell.ts';
import { type ExecuteOptions, VantleServiceMissingError, type VantleSsh } from '../ssh/vantle-ssh.ts';
import { HarnessRunGates } from './harness-run-gates.ts';
import { OwnRuns } from './own-runs.ts';
import {
  decodeAnswer,
  readPort,
  readProbe,
  readRun,
  readRunPage,
  readRuns,
  readWorkspaceAnswer,
  requestLine,
} from './service-answers.ts';
import { isStaleAnswer, serviceNotRunning } from './service-faults.ts';
import { type ProgressNote, ServiceUpdates, type ServiceUpdatesParts } from './service-updates.ts';
import { VantleChannelUnavailable, VantleRequestChannel } from './vantle-request-channel.ts';

const ROOT_OPERATION_TIMEOUT_MS = 150_000;
/** Whoever follows a run must hear soon that its Vantle is out of reach, and all that concerns runs goes one after the other. */
const RUN_TIMEOUT_MS = 20_000;
/** A picture for an agent takes its time on a slow line. */
const SLOWEST_BYTES_PER_MS = 16;
/** Given up by git there, or by the SSH client when the line is dead. */
const LONG_GIT: ExecuteOptions = {
  timeoutMs: 35 * 60_000,
  renewsTime: true,
  maxBytes: MAX_ROOT_OPERATION_BYTES,
};
/** Clones and other work with a remote repository, on a connection that lends the Vantle the user's keys. */
const NETWORK_GIT: ExecuteOptions = { ...LONG_GIT, forwardAgent: true };

export interface VantleServiceParts {
  ssh: VantleSsh;
  storage: ServiceUpdatesParts['storage'];
  bundle: () => Promise<ServiceBundle>;
  appVersion: string;
  /** Ends the runs there that only wait for their user's next message. */
  releaseIdleRuns: (vantleId: string) => Promise<unknown>;
  /** Gives a Vantle what it needs to reach the user's repositories; answers the identity's file there. */
  lendGitIdentity(vantleId: string, localRepository: string | undefined): Promise<string | undefined>;
}

export interface RootOperation {
  root: string;
  projectId: string;
  channel: string;
  /** What follows the project's id. */
  args: readonly unknown[];
  localRepository?: string;
  peers?: SyncPeersInput;
}

/** How a request goes that no channel takes. */
interface Alone {
  mode: VantleServiceMode;
  data: string;
}

/** The one way to the service on a Vantle, which is installed, started and replaced as it is needed. */
export class VantleService {
  readonly gates = new HarnessRunGates();
  readonly #ssh: VantleSsh;
  readonly #lendGitIdentity: VantleServiceParts['lendGitIdentity'];
  readonly #releaseIdleRuns: VantleServiceParts['releaseIdleRuns'];
  readonly #channel: VantleRequestChannel;
  readonly #ownRuns: OwnRuns;
  readonly #updates: ServiceUpdates;
  /** Every panel of a thread asks for its checkout. */
  readonly #clones = new SingleFlight<string>();
  /** By Vantle and folder, as each long operation has a process of its own there. */
  readonly #changes = new KeyedQueue();

  constructor({ lendGitIdentity, releaseIdleRuns, ...parts }: VantleServiceParts) {
    const { ssh, storage } = parts;
    this.#ssh = ssh;
    this.#lendGitIdentity = lendGitIdentity;
    this.#releaseIdleRuns = releaseIdleRuns;
    this.#channel = new VantleRequestChannel(ssh);
    this.#ownRuns = new OwnRuns(storage);
    this.#updates = new ServiceUpdates({
      ...parts,
      ownRuns: this.#ownRuns,
      control: this,
      renewChannels: (vantleId, revision) => this.#channel.renew(vantleId, revision),
    });
  }

  /** For when the user turns to a Vantle: the first request will find the service at hand. */
  warm(vantleId: string): Promise<void> {
    return this.#channel.warm(vantleId);
  }

  install(vantleId: string): Promise<VantleProbe> {
    return this.#updates.install(vantleId);
  }

  /** For a set-up: fails unless the Vantle has a service that is new enough, or gets one once its agents are done. */
  async update(vantleId: string): Promise<void> {
    const probe = await this.probe(vantleId).catch(() => undefined);
    if (!probe || (probe.activeRuns === 0 && (await this.#updates.isOutdated(probe)))) await this.install(vantleId);
  }

  /** Replaces a service of another revision, unless it is at work. `refresh` asks harnesses for their versions anew. */
  async probe(vantleId: string, { refresh = false } = {}): Promise<VantleProbe> {
    const call: VantleCall = { method: 'probe', ...(refresh && { refresh }) };
    const ask = async (): Promise<VantleProbe> => readProbe(await this.#request(vantleId, call));
    const probe = await ask();
    await this.#updates.reapOwnRuns(vantleId);
    return (await this.#updates.replaceOutdated(vantleId, probe)) ? ask() : probe;
  }

  /** Ends what instances of the app that are gone left running there, and nobody follows. */
  async endLeftRuns(vantleId: string): Promise<void> {
    this.#updates.reapAgain(vantleId);
    await this.probe(vantleId);
  }

  async start(vantleId: string, input: VantleRunStart): Promise<VantleRun> {
    return this.gates.whileStarting(vantleId, input.command, async () => {
      const clientId = await this.#ownRuns.add(vantleId, input.id);
      try {
        return readRun(await this.#request(vantleId, { method: 'start', input: { ...input, clientId } }));
      } catch (error) {
        await this.#ownRuns.forget(vantleId, [input.id]);
        // The answer alone may have been lost.
        this.#updates.reapAgain(vantleId);
        throw error;
      }
    });
  }

  async runs(vantleId: string): Promise<VantleRun[]> {
    return readRuns(await this.#control(vantleId, { method: 'runs' }));
  }

  /** What the run printed behind the given event. */
  async events(vantleId: string, runId: string, after: number): Promise<VantleRunPage> {
    const read = async (): Promise<VantleRunPage> =>
      readRunPage(await this.#control(vantleId, { method: 'events', runId, after }));
    try {
      return await read();
    } catch (error) {
      // Not every machine starts it again by itself, and only a service that runs can tell how its runs ended.
      const reason = errorText(error);
      if (serviceNotRunning(reason) && (await this.#updates.refreshService(vantleId, reason))) return read();
      throw error;
    }
  }

  async write(
    vantleId: string,
    runId: string,
    input: string,
    closeInput = false,
    answer?: VantleRunAnswer,
  ): Promise<void> {
    await this.#control(vantleId, { method: 'write', runId, input, closeInput, ...(answer && { answer }) });
  }

  /** Ends a run whose program only waits for commands that it left in the background: they go on. */
  async leaveCommands(vantleId: string, runId: string): Promise<void> {
    await this.#control(vantleId, { method: 'write', runId, input: '', closeInput: true, leavesCommands: true });
  }

  async stop(vantleId: string, runId: string): Promise<void> {
    await this.#control(vantleId, { method: 'stop', runId });
  }

  /** What this installation of the app is called on Vantles. */
  clientId(): Promise<string> {
    return this.#ownRuns.clientId();
  }

  /** Before a run is ended for good: it must end also when the app does so first. */
  disown(vantleId: string, runId: string): Promise<void> {
    return this.#ownRuns.disown(vantleId, runId);
  }

  /** Nobody follows the run from now on. One that cannot be removed is ended with the next look at its Vantle. */
  async remove(vantleId: string, runId: string): Promise<void> {
    try {
      await this.#control(vantleId, { method: 'remove', runId });
    } catch (error) {
      this.#updates.reapAgain(vantleId);
      const isGone = [VANTLE_RUN_MISSING, VANTLE_MISSING].includes(errorText(error));
      await (isGone ? this.#ownRuns.forget(vantleId, [runId]) : this.#ownRuns.disown(vantleId, runId));
      throw error;
    }
    await this.#ownRuns.forget(vantleId, [runId]);
    void this.#updates.runEnded(vantleId);
  }

  async activeRuns(vantleId: string): Promise<number> {
    return readProbe(await this.#control(vantleId, { method: 'probe' })).activeRuns;
  }

  /** Runs that only wait for their user's next message end, and don't count. */
  async isAtWork(vantleId: string): Promise<boolean> {
    if ((await this.activeRuns(vantleId)) === 0) return false;
    await this.#releaseIdleRuns(vantleId);
    return (await this.activeRuns(vantleId)) > 0;
  }

  /** The port at which the Vantle's own host of utilities listens there. */
  utilityHost(vantleId: string, note?: ProgressNote): Promise<number> {
    const data = requestLine({ method: 'utility-host' });
    let isReplaced = false;
    const ask = async (): Promise<number> => {
      if (isReplaced) note?.("Starting the Vantle's capability host…");
      return readPort(decodeAnswer(await this.#send(vantleId, data, { mode: 'request', data })));
    };
    return this.#updates.withServiceRepair(vantleId, ask, (text) => {
      isReplaced = true;
      note?.(text);
    });
  }

  /** Does something in a folder of the Vantle. */
  async workspace<O extends keyof WorkspaceOperations>(
    vantleId: string,
    input: WorkspaceRequest & { operation: O },
  ): Promise<WorkspaceOperations[O]['answer']> {
    return readWorkspaceAnswer(input.operation, await this.#request(vantleId, { method: 'workspace', input }));
  }

  /** Makes the root a checkout of the repository, or finds it to be one. Takes as long as the repository comes in. */
  clone(vantleId: string, root: string, url: string, localRepository?: string): Promise<string> {
    return this.#clones.run([vantleId, root, url].join(' '), () => this.#clone(vantleId, root, url, localRepository));
  }

  async #clone(vantleId: string, root: string, url: string, localRepository: string | undefined): Promise<string> {
    const localIdentityFile = await this.#lendGitIdentity(vantleId, localRepository);
    const request: WorkspaceRequest<'clone'> = {
      operation: 'clone',
      root,
      url,
      ...(localIdentityFile !== undefined && { localIdentityFile }),
    };
    const alone: Alone = { mode: 'workspace', data: JSON.stringify(request) };
    const line = await this.#oneShot(vantleId, alone, NETWORK_GIT);
    return readWorkspaceAnswer('clone', decodeAnswer(line)).root;
  }

  /** Runs one of the app's channels against a checkout on the Vantle. */
  rootOperation(vantleId: string, operation: RootOperation): Promise<unknown> {
    const run = (): Promise<unknown> => this.#rootOperation(vantleId, operation);
    return changesIndex(operation.channel) ? this.#changes.run(`${vantleId} ${operation.root}`, run) : run();
  }

  async #rootOperation(vantleId: string, operation: RootOperation): Promise<unknown> {
    const { root, projectId, channel, args, localRepository, peers } = operation;
    const isNetwork = reachesGitRemote(channel);
    const localIdentityFile = isNetwork ? await this.#lendGitIdentity(vantleId, localRepository) : undefined;
    const input: RootOperationRequest = {
      root,
      projectId,
      channel,
      ...(localIdentityFile !== undefined && { localIdentityFile }),
      ...(peers && { peers }),
      arguments: encodeArguments(args),
    };
    const data = JSON.stringify({ ...input, protocolVersion: VANTLE_PROTOCOL_VERSION });
    if (Buffer.byteLength(data) > MAX_ROOT_OPERATION_BYTES) throw new Error('The Vantle operation exceeds 8 MiB.');
    const alone: Alone = { mode: 'root-operation', data };
    return this.#updates.withServiceRepair(vantleId, async () => {
      if (mayTakeLong(channel))
        return decodeAnswer(await this.#oneShot(vantleId, alone, isNetwork ? NETWORK_GIT : LONG_GIT));
      const call: VantleCall = { method: 'root-operation', input };
      try {
        return decodeAnswer(await this.#send(vantleId, requestLine(call), alone, ROOT_OPERATION_TIMEOUT_MS));
      } catch (error) {
        if (!isStaleAnswer(errorText(error))) throw error;
        // The channel may hold a process from before the service was replaced.
        this.disposeChannel(vantleId);
        return decodeAnswer(await this.#oneShot(vantleId, alone));
      }
    });
  }

  /** Writes a whole file, which nobody sees half done. */
  async putFile(vantleId: string, root: string, path: string, data: Buffer, mode = 0o600): Promise<void> {
    const staged = `${path}.${randomUUID()}.next`;
    try {
      let offset = 0;
      do {
        const chunk = data.subarray(offset, offset + WORKSPACE_CHUNK_BYTES).toString('base64');
        const isFirst = offset === 0;
        await this.workspace(vantleId, {
          operation: 'write',
          root,
          path: staged,
          offset,
          data: chunk,
          mode,
          ...(isFirst && { exclusive: true }),
        });
        offset += WORKSPACE_CHUNK_BYTES;
      } while (offset < data.length);
      await this.workspace(vantleId, { operation: 'replace', root, path, staged, mode });
    } catch (error) {
      // With each new try, another part would fill a disk that is full. Nobody waits for a Vantle out of reach.
      void this.workspace(vantleId, { operation: 'remove', root, path: staged }).catch(() => undefined);
      throw error;
    }
  }

  /** After a change of the connection. */
  disposeChannel(vantleId: string): void {
    this.#channel.dispose(vantleId);
  }

  /** For the app's end; runs on Vantles go on. */
  disposeAll(): Promise<void> {
    return this.#channel.disposeAll();
  }

  async #request(vantleId: string, call: VantleCall): Promise<unknown> {
    const data = boundedRequestLine(call);
    const send = async (): Promise<unknown> =>
      decodeAnswer(await this.#send(vantleId, data, { mode: 'request', data }));
    return this.#updates.withServiceRepair(vantleId, send);
  }

  /** No repair: a service is not replaced while it has runs, and stopping them is what frees it. */
  async #control(vantleId: string, call: VantleCall): Promise<unknown> {
    const data = boundedRequestLine(call);
    const timeoutMs = call.method === 'probe' ? undefined : RUN_TIMEOUT_MS + data.length / SLOWEST_BYTES_PER_MS;
    try {
      return decodeAnswer(await this.#channel.request(vantleId, data, { kind: 'runs', timeoutMs }));
    } catch (error) {
      if (!(error instanceof VantleChannelUnavailable)) throw error;
      return decodeAnswer(await this.#oneShot(vantleId, { mode: 'request', data }));
    }
  }

  async #send(vantleId: string, line: string, alone: Alone, timeoutMs?: number): Promise<string> {
    const send = (): Promise<string> => this.#channel.request(vantleId, line, { timeoutMs });
    try {
      return await send();
    } catch (error) {
      if (!(error instanceof VantleChannelUnavailable)) throw error;
      const isStopped = serviceNotRunning(error.message);
      if (isStopped && (await this.#updates.refreshService(vantleId, error.message))) return send();
      return this.#oneShot(vantleId, alone);
    }
  }

  /** In a process of its own. */
  async #oneShot(vantleId: string, { mode, data }: Alone, options: ExecuteOptions = {}): Promise<string> {
    const command = remoteServiceCommand(await remoteShell(this.#ssh, vantleId), [mode]);
    const run = (): Promise<string> => this.#ssh.execute(vantleId, command, `${data}\n`, options);
    const lookedAt = Date.now();
    try {
      return await run();
    } catch (error) {
      if (!(error instanceof VantleServiceMissingError)) throw error;
      await this.#updates.installMissing(vantleId, lookedAt);
      return run();
    }
  }
}

/** The service cuts off whoever sends more. */
function boundedRequestLine(call: VantleCall): string {
  const line = requestLine(call);
  if (Buffer.byteLength(line) >= MAX_VANTLE_REQUEST_BYTES) throw new Error('The Vantle request exceeds 1 MiB.');
  return line;
}
