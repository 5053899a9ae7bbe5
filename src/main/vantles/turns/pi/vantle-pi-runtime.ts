/*
 * Runs the Pi turns of bound sessions on their Vantle: it records where each session works, starts
 * the process as a run of the service, and hands the local driver a transport, a hand-off folder,
 * an extension path and a relay to the app's tools. A session must be bound before it is launched
 * or given files, as those steps look its binding up and throw without one. Awaiting the driver
 * loads the stored bindings. What belongs to a running process, its reach and its open relay, is
 * held in memory only, by session id.
 */
import { createHash, randomUUID } from 'node:crypto';
import { isUnrestrictedLevel } from '../../../../lib/permission-level.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { lazy } from '../../../../lib/async/lazy.ts';
import { succeeds } from '../../../../lib/async/succeeds.ts';
import { withTimeout } from '../../../../lib/async/timing.ts';
import type { UtilityGatewayEndpoint } from '../../../../lib/types/utility.ts';
import type { VantleRun, VantleRunStart } from '../../../../lib/vantles/service-protocol.ts';
import { untoldRefusal } from '../../../../lib/vantles/service-refusals.ts';
import { PI_AGENT_ID } from '../../../../lib/agents.ts';
import type { ChatEngine } from '../../../chat/chat-engine/chat-engine.ts';
import type { PreparedVantle } from '../../../chat/chat-engine/engine-services.ts';
import { driverProviders } from '../../../chat/chat-engine/providers/driver-providers.ts';
import { AGENT_DIR_VARIABLE } from '../../../drivers/pi/pi-agent-files.ts';
import type { HandOffFolder, PiElsewhere, PiElsewhereLaunch } from '../../../drivers/pi/pi-elsewhere.ts';
import type { PiRpcTransport } from '../../../drivers/pi/pi-rpc-client.ts';
import {
  piSessionFolderName,
  type PiNativeTranscriptSource,
} from '../../../drivers/pi/transcripts/transcript-source.ts';
import type { UtilityOrchestrationService } from '../../../utilities/utility-orchestration-service/utility-orchestration-service.ts';
import { isMissingThere } from '../../client/files-there.ts';
import type { VantleService } from '../../client/vantle-service.ts';
import type { VantleGatewayEndpoint, VantleUtilityRelays } from '../../utility-host/vantle-utility-relays.ts';
import { LOST, RunReach, STOP_PATIENCE_MS } from '../run-reach.ts';
import { startRun } from '../start-run.ts';
import type { VantlePreparation } from '../vantle-preparation.ts';
import { piExtensionBundle } from './pi-extension-bundle.ts';
import { handOffRoot, VantlePiDriver } from './vantle-pi-driver.ts';
import { vantlePiTranscriptSource } from './vantle-pi-transcripts.ts';
import { type VantlePiSession, VantlePiSessions } from './vantle-pi-sessions.ts';
import { vantleRpcTransport } from './vantle-rpc-transport.ts';
import { publishWorkingNote } from '../../../chat/chat-engine/sessions/shown-status.ts';

/** What the service takes as a variable of a run. */
const VARIABLE = /^[A-Z_][A-Z0-9_]*$/;
/**
 * Counted as String.length counts. A value of exactly this length still passes; a longer one is
 * dropped whole, not cut.
 */
const MAX_VARIABLE_LENGTH = 32_768;
/**
 * Read and write for the owner alone, on hand-off files and the extension alike.
 */
const FILE_MODE = 0o600;
/** The end of the app does not wait for a Vantle out of reach. */
const LEAVE_MS = 3_000;

/**
 * What the runtime needs of the app. The narrowed types name the one method that is called on
 * each.
 */
export interface VantlePiRuntimeParts {
  engine: ChatEngine;
  service: VantleService;
  preparation: Pick<VantlePreparation, 'attachments'>;
  relays: VantleUtilityRelays;
  /** Absent where agents have no tools of the app. */
  gateway: Pick<UtilityOrchestrationService, 'describeRemoteTurn'> | undefined;
}

/** Lets the app drive Pi on a Vantle as it does here: the driver, its cards and its records stay, the process does not. */
export class VantlePiRuntime implements PiElsewhere {
  readonly #parts: VantlePiRuntimeParts;
  /**
   * Shared with the driver, so that both see the same bindings.
   */
  readonly #sessions: VantlePiSessions;
  /** By session, for as long as its turn goes on. */
  readonly #endpoints = new Map<string, VantleGatewayEndpoint>();
  /** By session, of the process it had last. */
  readonly #reaches = new Map<string, RunReach>();
  /**
   * Set once a launch has succeeded. Until then leave() does not ask for the driver, which might
   * have to be made just to release nothing.
   */
  #hasLaunched = false;
  /**
   * Turns the close of each launched transport into a no-op, so that a driver shutting down does
   * not end runs that should go on.
   */
  #isLeaving = false;
  /**
   * Put off until somebody asks, as making it reads the stored sessions and attaches it to the
   * engine.
   */
  readonly driver = lazy(() => this.#makeDriver());

  constructor(parts: VantlePiRuntimeParts) {
    this.#parts = parts;
    this.#sessions = new VantlePiSessions(parts.engine.storage);
  }

  /**
   * The route is looked up at each access, so a source made before bind() follows the session once
   * it is bound.
   */
  transcriptsOf(sessionId: string): PiNativeTranscriptSource {
    return vantlePiTranscriptSource(this.#parts.service, (projectPath) => {
      const session = this.#routeOf(sessionId, projectPath);
      return session && { vantleId: session.vantleId, folder: this.transcriptFolder(sessionId, projectPath) };
    });
  }

  /**
   * The session's own binding wins even if its checkout is not projectPath; the path decides only
   * when there is none.
   */
  #routeOf(sessionId: string, projectPath: string): VantlePiSession | undefined {
    return this.#sessions.get(sessionId) ?? this.#sessions.routeFor(projectPath);
  }

  /** From then on the session's Pi starts there. */
  async bind({
    sessionId,
    vantleId,
    prepared: { root: cwd, dataRoot, environment },
  }: {
    sessionId: string;
    vantleId: string;
    prepared: PreparedVantle;
  }): Promise<void> {
    // Asked before anything is stored, so a Vantle that does not answer leaves the former binding
    // as it was.
    const { home } = await this.#parts.service.probe(vantleId);
    // The account may name its own folder. Otherwise a home of /home/dev gives
    // /home/dev/.pi/agent.
    const agentDirectory = environment[AGENT_DIR_VARIABLE] ?? `${home}/.pi/agent`;
    const root = handOffRoot(dataRoot, sessionId);
    // A changed binding is taken out and put in again at the end, which is how routeFor finds the
    // one bound last.
    await this.#sessions.bind(sessionId, { vantleId, cwd, root, dataRoot, agentDirectory, environment });
  }

  endFormer(vantleId: string): Promise<void> {
    return this.#parts.service.endLeftRuns(vantleId);
  }

  /** The user decides whether a turn is over whose Vantle is out of reach. */
  async assertHears(sessionId: string): Promise<void> {
    const { engine, service } = this.#parts;
    // Awaiting the driver also loads the bindings, which the lookup below relies on.
    const isAtWork = (await this.driver()).hasActiveTurn(sessionId);
    const { vantleId } = this.#sessions.get(sessionId) ?? {};
    if (!isAtWork || !vantleId) return;
    // The list itself is not used. That it arrives shows that the Vantle can be heard.
    const heard = service.runs(vantleId);
    // Undefined for a session without a launch since the app started; the answer is then awaited
    // without the short limit.
    const isLost = this.#reaches.get(sessionId)?.isLost;
    try {
      await (isLost ? withTimeout(heard, STOP_PATIENCE_MS, 'The Vantle is out of reach.') : heard);
    } catch (error) {
      const reason = errorText(error);
      // The transport takes these errors for the end of a run as well: no turn is left there to be
      // told, so the caller may go on.
      if (LOST.has(reason)) return;
      const name = (await engine.state.vantleChat?.nameFor(vantleId)) ?? 'the Vantle';
      throw new Error(untoldRefusal(name, reason), { cause: error });
    }
  }

  /** The app ends. Turns go on there, and processes that only wait for their user go. */
  async leave(): Promise<void> {
    // A function, so that the driver is not touched unless a launch has happened.
    const idle = async (): Promise<unknown> => (await this.driver()).releaseIdleSessions(this.#sessions.ids());
    if (this.#hasLaunched) await succeeds(withTimeout(idle(), LEAVE_MS, 'The Vantle does not answer.'));
    // Only after the idle sessions were released: set any earlier, closing their transports would
    // do nothing and their runs would stay.
    this.#isLeaving = true;
  }

  /** Each keeps a run on its Vantle, which takes few. Answers whether one went. */
  async releaseIdleSessions(vantleId: string): Promise<boolean> {
    return (await this.driver()).releaseIdleSessions(this.#sessions.idsForVantle(vantleId));
  }

  /**
   * The session decides the agent directory, the project path the folder in it. Sessions of one
   * account and one checkout therefore share a folder.
   */
  transcriptFolder(sessionId: string, projectPath: string): string {
    const { agentDirectory = '' } = this.#routeOf(sessionId, projectPath) ?? {};
    return `${agentDirectory}/sessions/${piSessionFolderName(projectPath)}`;
  }

  handOff(sessionId: string): HandOffFolder {
    const { service } = this.#parts;
    // The binding as it is now fixes `path` and what `clear` removes. The other members look it up
    // when called and throw if there is none.
    const session = this.#sessions.get(sessionId);
    const bound = (): VantlePiSession => this.#sessions.require(sessionId);
    const remove = async (root: string, path: string): Promise<void> => {
      await service.workspace(bound().vantleId, { operation: 'remove', root, path }).catch((error: unknown) => {
        // What is already gone counts as removed; any other failure reaches the caller.
        if (!isMissingThere(error)) throw error;
      });
    };
    return {
      path: session?.root ?? '',
      pathOf: (name) => `${bound().root}/${name}`,
      async write(name, text) {
        const { vantleId, root } = bound();
        // The folder may not exist before the first file is handed over.
        await service.workspace(vantleId, { operation: 'ensure', root });
        await service.putFile(vantleId, root, name, Buffer.from(text), FILE_MODE);
      },
      remove: (name) => remove(bound().root, name),
      // The service takes a path within a root, so the folder is named relative to dataRoot: /data
      // and /data/pi/x give pi/x. This needs root to lie below dataRoot. Without a binding nothing
      // happens.
      clear: async () => session && remove(session.dataRoot, session.root.slice(session.dataRoot.length + 1)),
    };
  }

  /** Its name tells its content, so the same one travels once. */
  async publishExtension(sessionId: string): Promise<string> {
    const { service } = this.#parts;
    const { vantleId, dataRoot } = this.#sessions.require(sessionId);
    const data = Buffer.from(await piExtensionBundle());
    // 32 hex digits keep 128 bits of the hash, ample to tell one bundle from another.
    const digest = createHash('sha256').update(data).digest('hex').slice(0, 32);
    const root = `${dataRoot}/pi`;
    const path = `extension-${digest}.mjs`;
    // A failed stat counts as absent, whatever the reason. If the trouble lasts, the calls below
    // bring it up.
    const known = await service.workspace(vantleId, { operation: 'stat', root, path }).catch(() => undefined);
    // A file of the right name but another size, such as one cut short, is sent again.
    if (known?.file.size !== data.length) {
      await service.workspace(vantleId, { operation: 'ensure', root });
      await service.putFile(vantleId, root, path, data, FILE_MODE);
    }
    return `${root}/${path}`;
  }

  async launch({ sessionId, args, environment }: PiElsewhereLaunch): Promise<PiRpcTransport> {
    const { service } = this.#parts;
    // Two environments meet in the run. The driver's is filtered, the account's goes in as it was
    // bound, and the account's wins where both name a variable.
    const { vantleId, cwd, environment: account } = this.#sessions.require(sessionId);
    const start = (): Promise<VantleRun> => {
      // Built at each call, so that a repeated start gets a run id of its own.
      const run: VantleRunStart = {
        id: randomUUID(),
        command: PI_AGENT_ID,
        args: [...args],
        cwd,
        // The app's browser is not there.
        environment: { ...acceptedVariables(environment), ...account, TDL_THREAD_BROWSER: 'unavailable' },
      };
      return service.start(vantleId, run);
    };
    const reach = this.#reach(sessionId, vantleId);
    // The callback lets startRun make room by ending idle sessions of the same Vantle, each of
    // which holds a run.
    const run = await startRun(start, () => this.releaseIdleSessions(vantleId));
    // Reached only when the run has started, so a failed start leaves the session's former reach
    // in place.
    this.#hasLaunched = true;
    this.#reaches.set(sessionId, reach);
    const transport = vantleRpcTransport(service, vantleId, run.id, { reach });
    // Whether the app is leaving is checked when close is called, not when the transport is made.
    return { ...transport, close: async () => (this.#isLeaving ? undefined : transport.close()) };
  }

  /**
   * Ties a RunReach to its session. Name, permission level and status are read when it asks for
   * them, so a level changed during the turn counts.
   */
  #reach(sessionId: string, vantleId: string): RunReach {
    const { engine } = this.#parts;
    return new RunReach({
      name: async () => (await engine.state.vantleChat?.nameFor(vantleId)) ?? 'The Vantle',
      // A session that the registry does not know is judged as 'auto_review'.
      asksHere: () => !isUnrestrictedLevel(engine.sessionRegistry.get(sessionId)?.permissionLevel ?? 'auto_review'),
      tell: (note) => {
        // Between two turns nobody waits for it.
        if (engine.sessionStatuses.get(sessionId)?.state !== 'working') return;
        // As an event of the session: this silence is not the agent's.
        const status = { state: 'working', ...(note && { note }) } as const;
        engine.units.turns.handleDriverEvent(PI_AGENT_ID, { type: 'session.status', sessionId, status });
      },
    });
  }

  /**
   * The preparation works on lists, so the one attachment goes in as a list and the first path
   * comes out.
   */
  async placeAttachment(...[sessionId, attachment]: Parameters<PiElsewhere['placeAttachment']>): Promise<string> {
    const { vantleId, cwd } = this.#sessions.require(sessionId);
    const [path = ''] = await this.#parts.preparation.attachments(vantleId, cwd, [attachment]);
    return path;
  }

  async gatewayEndpoint(
    sessionId: string,
    endpoint: UtilityGatewayEndpoint | null,
  ): Promise<UtilityGatewayEndpoint | null> {
    // The former relay is closed in every case, so a call with null ends what the last turn had
    // opened.
    this.#endpoints.get(sessionId)?.close();
    this.#endpoints.delete(sessionId);
    const { gateway, relays, engine } = this.#parts;
    if (!endpoint || !gateway) return null;
    const { vantleId } = this.#sessions.require(sessionId);
    const relay = await relays.endpoint(vantleId, await gateway.describeRemoteTurn(endpoint.token), (note) =>
      publishWorkingNote(engine, sessionId, note),
    );
    this.#endpoints.set(sessionId, relay);
    // Only the address changes: Pi reaches the tools through the relay, with the token and the
    // other fields as they were.
    return { ...endpoint, url: relay.url };
  }

  async #makeDriver(): Promise<VantlePiDriver> {
    const { engine } = this.#parts;
    // Has to come first, as the bindings are afterwards read synchronously from what the store
    // holds.
    await this.#sessions.load();
    const driver = new VantlePiDriver({
      storage: engine.storage,
      sessions: this.#sessions,
      elsewhere: this,
      estimateCost: engine.state.estimateModelCost,
      ...driverProviders(async () => engine.state),
    });
    engine.attachDriver(driver);
    return driver;
  }
}

/** The Vantle keeps its own search path and home, and refuses a run with a variable that it does not take. */
function acceptedVariables(environment: Readonly<Record<string, string>>): Record<string, string> {
  // PATH and HOME must match whole, LD_ and ELECTRON_ as beginnings: LD_PRELOAD is dropped,
  // PATH_INFO stays.
  const isOwn = (name: string): boolean => /^(?:PATH|HOME|LD_.*|NODE_OPTIONS|ELECTRON_.*)$/.test(name);
  // A variable that fails a test is left out without a word and the others still go. Lower-case
  // names such as http_proxy fail the pattern.
  return Object.fromEntries(
    Object.entries(environment).filter(
      ([name, value]) =>
        VARIABLE.test(name) &&
        !isOwn(name) &&
        value !== '' &&
        value.length <= MAX_VARIABLE_LENGTH &&
        !value.includes('\0'),
    ),
  );
}
