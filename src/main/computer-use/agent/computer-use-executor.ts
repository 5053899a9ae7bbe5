/*
 * Carries a turn's calls to the computer-use driver and keeps their addresses in step with the
 * window. A call is completed from the look that the model was shown, sent, and, if the driver
 * says that look was replaced, moved onto a fresh one and tried once more. The session of a turn
 * holds the remembered looks, and leases keep a look and the action relying on it together. What
 * comes back is shaped for the model, while the audience is told which program was operated.
 */
import { COMPUTER_USE_CAPABILITY_DOCS } from '../../../lib/capability-docs/computer-use.ts';
import type { Utility } from '../../../lib/types/utility.ts';
import { recordOf } from '../../../lib/wire-readers.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { Log } from '../../base/logger.ts';
import type {
  UtilityCapability,
  UtilityExecutor,
} from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import { mcpCatalogPayload } from '../../utilities/utility-orchestration-service/mcp-catalog.ts';
import { type ServerUtility, speaksMcp } from '../../utilities/utility-orchestration-service/turn-mcp-clients.ts';
import type { UtilityTurnState } from '../../utilities/utility-orchestration-service/turn-state.ts';
import {
  cuaActionReference,
  type CuaActionReference,
  foreignSnapshotAdvice,
  groundCuaAction,
  reanchorCuaAction,
} from '../addressing/action-address.ts';
import { shapeCuaResult } from '../addressing/shape-result.ts';
import type { CuaSnapshotLeases } from '../addressing/snapshot-lease.ts';
import { cuaRefusal, type CuaSnapshotView, cuaSnapshotView, SUPERSEDED_CODES } from '../addressing/snapshot-view.ts';
import type { DriverDaemon } from '../driver/driver-daemon.ts';
import { ComputerUseSession, type ScreenPoint } from './computer-use-session.ts';

const LOOK = 'get_window_state';
/** A tree that was cut off would refuse elements that are there. */
const TREE_TIMEOUT_MS = 5_000;

/** Shows the user what an agent operates. */
interface ComputerUseAudience {
  acted(pid: number, turn: UtilityTurnState, cursor: ScreenPoint | undefined): void;
  turnEnded(threadId: string): void;
}

interface ExecutorOptions {
  daemon: Pick<DriverDaemon, 'claimDaemonMode' | 'releaseDaemonClaim'>;
  leases: CuaSnapshotLeases;
  audience: ComputerUseAudience;
  /** Lets the driver see a window that others cover; absent where it always can. */
  uncover?: ((windowId: number) => Promise<void>) | undefined;
  log: Log;
}

interface Call {
  turn: UtilityTurnState;
  utility: ServerUtility;
  session: ComputerUseSession;
  operation: string;
}

/** Carries an agent's calls to the computer-use driver, and never acts on an address that it cannot be sure of. */
export class ComputerUseExecutor implements UtilityExecutor {
  readonly #options: ExecutorOptions;
  /**
   * Keyed weakly by the turn, so a session can be collected together with its turn and needs no
   * explicit removal.
   */
  readonly #sessions = new WeakMap<UtilityTurnState, ComputerUseSession>();

  constructor(options: ExecutorOptions) {
    this.#options = options;
  }

  async capability(turn: UtilityTurnState, utility: Utility): Promise<UtilityCapability> {
    const client = await turn.clients.ensureMcpClient(asServer(utility), this.#sessionOf(turn));
    return { instructions: COMPUTER_USE_CAPABILITY_DOCS, tools: mcpCatalogPayload(await client.listTools()) };
  }

  async invoke(turn: UtilityTurnState, given: Utility, operation: string, input: UnknownRecord): Promise<unknown> {
    const utility = asServer(given);
    const session = this.#sessionOf(turn);
    // Before the call is put together: the tools' own descriptions say what it may hold.
    const client = await turn.clients.ensureMcpClient(utility, session);
    // Awaited before the call goes out, so that a covered window is visible by the time the driver
    // looks at it.
    const windowId = session.cuaActionWindow(input)?.windowId;
    if (windowId !== undefined) await this.#options.uncover?.(windowId);
    const result = await this.#invokeComputerUse({ turn, utility, session, operation }, input);
    // A call may leave out its window; a look's result still says which program it showed.
    const pid = session.cuaActionWindow(input)?.pid ?? cuaSnapshotView(result)?.pid;
    // Not awaited: reading the cursor serves the display and must not hold up the answer to the
    // agent.
    if (pid !== undefined)
      void session.readAgentCursor(client).then((cursor) => {
        // The last action of a turn must not bring back what its end has dismissed.
        if (!turn.ended.aborted) this.#options.audience.acted(pid, turn, cursor);
      });
    return shapeCuaResult(result);
  }

  #sessionOf(turn: UtilityTurnState): ComputerUseSession {
    let session = this.#sessions.get(turn);
    if (!session) {
      session = new ComputerUseSession(turn, this.#options.daemon, this.#options.log);
      this.#sessions.set(turn, session);
      // Registered where the session is created, so a turn has one listener however many calls it
      // makes.
      turn.ended.addEventListener('abort', () => this.#options.audience.turnEnded(turn.request.threadId));
    }
    return session;
  }

  async #invokeComputerUse(call: Call, input: UnknownRecord): Promise<unknown> {
    const { session, operation } = call;
    // Read before the call is sent, since a look's result replaces what is remembered. The address
    // in the input refers to this look.
    const remembered = session.cuaViewFor(input);
    const grounding = groundCuaAction(operation, input, remembered);
    const reference = cuaActionReference(operation, input);
    const window = session.cuaActionWindow(input);
    // An address that could not be grounded goes to the driver as it came, and the driver's answer
    // decides what happens next.
    const grounded = grounding.kind === 'grounded' ? grounding.input : input;
    const ready = grounding.kind === 'grounded' ? session.fitted(operation, grounded) : input;

    // Such a tool works on the last picture of its own session, so a look is taken right before
    // it, and both run under one lease to keep another look from coming between them.
    if (reference?.session === 'implicit')
      return this.#leased(window, async () => {
        const fresh = await this.#refreshComputerUseView(call, grounded, reference);
        const moved = fresh && reanchorCuaAction(operation, grounded, remembered, fresh);
        return this.#callComputerUse(call, moved && 'input' in moved ? session.fitted(operation, moved.input) : ready);
      });

    // A look takes the lease because it replaces the names of the one before. A plain action goes
    // without, and relies on the driver's refusal to learn that its look is outdated.
    const result =
      operation === LOOK
        ? await this.#leased(window, () => this.#callComputerUse(call, session.withElements(input)))
        : await this.#callComputerUse(call, ready);
    const view = cuaSnapshotView(result);
    // This result goes back to the model, so its indexes are the ones that later calls will mean.
    if (view) {
      session.remember(view);
      return result;
    }
    const code = cuaRefusal(result)?.code;
    // Just the codes for an outdated look lead to another try. Other refusals and ordinary results
    // are returned as they are.
    if (code === undefined || !SUPERSEDED_CODES.has(code)) return result;
    // With no record of the named look, there is nothing to compare a fresh one with, so the model
    // is told how to go on.
    if (grounding.kind === 'ungrounded' && grounding.reason === 'foreign-snapshot')
      return reference ? refusalResult(foreignSnapshotAdvice(reference, remembered)) : result;
    // The refresh and the retry share one lease, so that another holder does not replace the fresh
    // look before it is used.
    return this.#leased(window, () => this.#reanchor(call, grounded, remembered, reference, { result, code }));
  }

  /** One fresh look, the same address moved onto it, and one more try. */
  async #reanchor(
    call: Call,
    input: UnknownRecord,
    remembered: CuaSnapshotView | undefined,
    reference: CuaActionReference | undefined,
    refused: { result: unknown; code: string },
  ): Promise<unknown> {
    const { operation, session } = call;
    const details = { operation, code: refused.code };
    const fresh = await this.#refreshComputerUseView(call, input, reference);
    // Without a fresh look nothing can be compared, so the model gets the driver's own refusal.
    if (!fresh) return refused.result;
    const moved = reanchorCuaAction(operation, input, remembered, fresh);
    if ('refusal' in moved) {
      this.#options.log.dev('Cua action could not be re-anchored', { ...details, reason: moved.refusal });
      return refusalResult(moved.refusal);
    }
    // The answer is returned whatever it says, so a second refusal does not start another round.
    const retried = await this.#callComputerUse(call, session.fitted(operation, moved.input));
    this.#options.log.dev('Cua action re-anchored on a fresh snapshot', { ...details, snapshotId: fresh.snapshotId });
    return retried;
  }

  /** Not remembered: what the model says refers to the look that it was shown. */
  async #refreshComputerUseView(
    { turn, utility, session }: Call,
    { pid, window_id }: UnknownRecord,
    reference: CuaActionReference | undefined,
  ): Promise<CuaSnapshotView | undefined> {
    // The window comes from the completed input. If that still lacks a numeric pid or window,
    // there is nothing to look at.
    if (typeof pid !== 'number' || typeof window_id !== 'number') return undefined;
    // Pixels need just the size and capture of a new picture, elements just the tree, so the
    // refresh asks for one or the other.
    const pixels = reference?.pixels === true;
    const look = {
      pid,
      window_id,
      include_screenshot: pixels,
      include_accessibility_tree: !pixels,
      ...(!pixels && { timeout_ms: TREE_TIMEOUT_MS }),
    };
    try {
      const input = session.withSession(LOOK, session.withElements(look));
      // Sent straight through the turn's client, past the step that remembers looks.
      return cuaSnapshotView(await turn.clients.callTool(utility, LOOK, input, session));
    } catch (error) {
      this.#options.log.dev('Cua snapshot refresh failed:', error);
      // A failed refresh counts the same as one that showed no window, so its error does not hide
      // the driver's refusal.
      return undefined;
    }
  }

  /** Input reaches a window that is not in front where the driver can do that. A call that failed is never sent again. */
  async #callComputerUse({ turn, utility, session, operation }: Call, given: UnknownRecord): Promise<unknown> {
    const input = session.withSession(operation, given);
    const send = (fields: UnknownRecord): Promise<unknown> =>
      turn.clients.callTool(utility, operation, { ...input, ...fields }, session);
    const isOnDesktop = input['scope'] === 'desktop' || recordOf(input, 'target')?.['kind'] === 'desktop';
    // The mode is chosen here when the tool offers the background and the call neither names a
    // mode nor acts on the desktop. Otherwise the call is sent once, as it is.
    if (!session.deliversInBackground(operation) || 'delivery_mode' in input || isOnDesktop) return send({});
    const result = await send({ delivery_mode: 'background' });
    // This refusal alone leads to the foreground. Other refusals are passed on, and a thrown error
    // leaves the method without a second send.
    return cuaRefusal(result)?.code === 'background_unavailable' ? send({ delivery_mode: 'foreground' }) : result;
  }

  /**
   * Runs the work at once when the window is unknown. Do not nest it for one window: the inner
   * call would wait for the outer lease until its time limit.
   */
  async #leased<T>(window: { pid: number; windowId: number } | undefined, work: () => Promise<T>): Promise<T> {
    const release = window && (await this.#options.leases.acquireCuaSnapshotLease(window.pid, window.windowId));
    try {
      return await work();
    } finally {
      // Given back after a failure too; otherwise the next holder would wait although nobody uses
      // the window.
      release?.();
    }
  }
}

/**
 * Narrows the type for the calls that follow, and throws for a utility that does not speak MCP.
 */
function asServer(utility: Utility): ServerUtility {
  if (!speaksMcp(utility)) throw new Error(`\`${utility.name}\` is no computer-use server`);
  return utility;
}

/**
 * Built as a tool result instead of a thrown error, so that the model reads the reason as the
 * answer to its call.
 */
const refusalResult = (reason: string) => ({ isError: true, content: [{ type: 'text', text: reason }] });
