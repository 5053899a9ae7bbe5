/*
 * Binds one turn to the computer-use driver: it claims the daemon's mode, opens a named driver
 * session over the MCP client, shapes tool inputs to what the driver declares, and remembers the
 * last view of each window. The order is `begin`, then `opened`, then tool calls, then `ending`.
 * `opened` fills the tool schemas and the session id that the input methods read; before it they
 * find no declared tool and return inputs unchanged. Views go in through `remember` and come out
 * when an action has to be matched to a window.
 */
import { withTimeout } from '../../../lib/async/timing.ts';
import { slugOf } from '../../../lib/slug.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf } from '../../../lib/wire-readers.ts';
import type { Log } from '../../base/logger.ts';
import type { McpClient } from '../../utilities/mcp/mcp-client.ts';
import type { ConnectionCare } from '../../utilities/utility-orchestration-service/turn-mcp-clients.ts';
import type { UtilityTurnState } from '../../utilities/utility-orchestration-service/turn-state.ts';
import { type CuaSnapshotView, firstText, structuredOf } from '../addressing/snapshot-view.ts';
import { leaseKey } from '../addressing/snapshot-lease.ts';
import type { DriverDaemon } from '../driver/driver-daemon.ts';

/** A turn must not hang on a driver that no longer answers. */
const FAREWELL_MS = 2_000;
/**
 * Limits the slug alone: with the dash and eight characters of the turn's id, a session name has
 * at most 33 characters.
 */
const MAX_TITLE_LENGTH = 24;
/** What only some versions of the driver take, and all refuse where it is not declared. */
const HANDLE_FIELDS = ['element_index', 'element_token', 'snapshot_id', 'capture_id'];
/**
 * These two get their session straight from this class, so `withSession` must leave their input as
 * it is.
 */
const OWN_SESSION_TOOLS: ReadonlySet<string> = new Set(['start_session', 'end_session']);

export interface ScreenPoint {
  x: number;
  y: number;
}

/** What a turn's computer use keeps: the driver's session with its cursor, and what the model was shown of each window. */
export class ComputerUseSession implements ConnectionCare {
  readonly #turn: UtilityTurnState;
  readonly #daemon: Pick<DriverDaemon, 'claimDaemonMode' | 'releaseDaemonClaim'>;
  readonly #log: Log;
  readonly #views = new Map<string, CuaSnapshotView>();
  /** The fields that each tool takes. */
  #tools = new Map<string, UnknownRecord>();
  /**
   * Set only once the driver has accepted the session, and cleared when the turn ends; while
   * undefined, no session is added to inputs and no cursor is read.
   */
  #sessionId: string | undefined;

  constructor(turn: UtilityTurnState, daemon: Pick<DriverDaemon, 'claimDaemonMode' | 'releaseDaemonClaim'>, log: Log) {
    this.#turn = turn;
    this.#daemon = daemon;
    this.#log = log;
  }

  /**
   * Rejects on macOS when another live run holds the other mode. The turn's id is the owner, and
   * `ending` must release under that same id.
   */
  begin(): Promise<void> {
    return this.#daemon.claimDaemonMode(this.#turn.request.permissionLevel, this.#turn.id);
  }

  /**
   * Failing to list the tools or to start the session fails the call; the two cursor settings
   * after it are only logged when they fail, since actions can do without them.
   */
  async opened(client: McpClient): Promise<void> {
    const tools = await client.listTools();
    this.#tools = new Map(
      tools.map(({ name, inputSchema = {} }) => [name, recordOf(inputSchema, 'properties') ?? {}] as const),
    );
    const { threadTitle = '' } = this.#turn.request;
    // A title whose slug is `fix-login` and an id starting `a1b2c3d4-e5` give
    // `fix-login-a1b2c3d4`; an empty slug gives `thread-a1b2c3d4`.
    const session = `${slugOf(threadTitle).slice(0, MAX_TITLE_LENGTH) || 'thread'}-${this.#turn.id.slice(0, 8)}`;
    try {
      const answer = await client.callTool('start_session', { session });
      // A tool may refuse with an ordinary answer marked `isError` instead of a rejection.
      // Throwing here sends both kinds through the same catch.
      if (isRecord(answer) && answer['isError'] === true)
        throw new Error(firstText(answer) ?? 'The driver refused the managed computer-use session.');
    } catch (cause) {
      this.#log.dev('Cua cursor session could not be started:', cause);
      throw new Error('The managed computer-use session could not be started. No action was executed.', { cause });
    }
    // Not set earlier, so that after a refused start `ending` does not try to end a session that
    // never began.
    this.#sessionId = session;
    await client
      .callTool('set_agent_cursor_enabled', { session, enabled: true })
      .catch((error: unknown) => this.#log.dev('Cua agent cursor could not be enabled:', error));
    await client
      .callTool('set_agent_cursor_motion', { session, idle_hide_ms: 0 })
      .catch((error: unknown) => this.#log.dev('Cua agent cursor motion could not be configured:', error));
  }

  isLost(error: unknown): boolean {
    return isDaemonLost(error);
  }

  /**
   * Each step swallows its own failure, so the claim is released even if the driver is silent or
   * no client was ever opened. The client closes before the release, because the release may stop
   * the daemon, and a daemon that still counts sessions is left running.
   */
  async ending(client?: McpClient): Promise<void> {
    const session = this.#sessionId;
    // Cleared before the first await, so a second call cannot end the same session twice.
    this.#sessionId = undefined;
    if (client?.usable && session !== undefined)
      await withTimeout(client.callTool('end_session', { session }), FAREWELL_MS, 'No answer').catch(() => undefined);
    await client?.close().catch(() => undefined);
    await this.#daemon
      .releaseDaemonClaim(this.#turn.id)
      .catch((error: unknown) => this.#log.dev('Cua Driver daemon claim could not be released:', error));
  }

  /** Without the names of a look that this driver's tool does not take, and with the turn's own session. */
  fitted(operation: string, input: UnknownRecord): UnknownRecord {
    const declared = this.#tools.get(operation);
    if (!declared) return input;
    // Only the handle fields are filtered; other undeclared names pass through. If a tool declares
    // `element_index` but not `snapshot_id`, then `{ pid: 5, element_index: 3, snapshot_id: 's1'
    // }` keeps just `pid` and `element_index`.
    const kept = Object.entries(input).filter(
      ([name]) => !HANDLE_FIELDS.includes(name) || Object.hasOwn(declared, name),
    );
    return this.withSession(operation, Object.fromEntries(kept));
  }

  withSession(operation: string, input: UnknownRecord): UnknownRecord {
    const takesSession =
      Object.hasOwn(this.#tools.get(operation) ?? {}, 'session') && !OWN_SESSION_TOOLS.has(operation);
    // A session already in the input wins, and the input is copied rather than changed.
    return takesSession && this.#sessionId !== undefined && input['session'] === undefined
      ? { ...input, session: this.#sessionId }
      : input;
  }

  /** Later drivers leave the elements out unless they are asked for. */
  withElements(input: UnknownRecord): UnknownRecord {
    // Asks for elements only where the driver declares `tree_format`, and leaves a form chosen by
    // the caller alone.
    const choosesForm = Object.hasOwn(this.#tools.get('get_window_state') ?? {}, 'tree_format');
    return choosesForm && input['tree_format'] === undefined ? { ...input, tree_format: 'elements' } : input;
  }

  /**
   * True only if the tool's schema offers both modes; a missing field or a list with just one of
   * them gives false.
   */
  deliversInBackground(operation: string): boolean {
    const mode = this.#tools.get(operation)?.['delivery_mode'];
    const choices: unknown = isRecord(mode) ? mode['enum'] : undefined;
    return Array.isArray(choices) && choices.includes('background') && choices.includes('foreground');
  }

  remember(view: CuaSnapshotView): void {
    this.#views.set(leaseKey(view.pid, view.windowId), view);
  }

  /**
   * With both numbers the lookup is exact and has no fallback. With only a `pid`, or failing that
   * the part of the token before the colon (`s7:12` gives `s7`), a view counts only if it is the
   * single match: two remembered windows of one process give undefined rather than a guess.
   */
  cuaViewFor(input: UnknownRecord): CuaSnapshotView | undefined {
    const [pid, windowId] = [numberOf(input, 'pid'), numberOf(input, 'window_id')];
    if (pid !== undefined && windowId !== undefined) return this.#views.get(leaseKey(pid, windowId));
    // A token names the look that it belongs to by itself.
    const token = typeof input['element_token'] === 'string' ? input['element_token'].split(':')[0] : undefined;
    const views = [...this.#views.values()];
    const known = views.filter((view) => (pid === undefined ? view.snapshotId === token : view.pid === pid));
    return known.length === 1 ? known[0] : undefined;
  }

  /**
   * Both numbers are taken as given, even for a window that was never remembered; otherwise the
   * matching view supplies them.
   */
  cuaActionWindow(input: UnknownRecord): { pid: number; windowId: number } | undefined {
    const [pid, windowId] = [numberOf(input, 'pid'), numberOf(input, 'window_id')];
    return pid !== undefined && windowId !== undefined ? { pid, windowId } : this.cuaViewFor(input);
  }

  /** In points of the screen; undefined until the cursor has moved. */
  async readAgentCursor(client: McpClient): Promise<ScreenPoint | undefined> {
    if (this.#sessionId === undefined) return undefined;
    try {
      return agentCursorPoint(await client.callTool('get_agent_cursor_state', { session: this.#sessionId }));
    } catch (error) {
      this.#log.dev('Cua agent cursor position could not be read:', error);
      return undefined;
    }
  }
}

/**
 * A point needs both coordinates; an answer without structured content or a position ends as
 * undefined instead of throwing.
 */
function agentCursorPoint(result: unknown): ScreenPoint | undefined {
  const position = recordOf(structuredOf(result) ?? {}, 'position') ?? {};
  const [x, y] = [numberOf(position, 'x'), numberOf(position, 'y')];
  return x === undefined || y === undefined ? undefined : { x, y };
}

/** The tool server still runs, but the daemon behind it is gone, and it looks for no other. */
export function isDaemonLost(error: unknown): boolean {
  // Judged by the message text alone, so rewording these errors anywhere on the way would make a
  // lost daemon go unnoticed.
  return /daemon transport error|cua-driver\.sock/i.test(error instanceof Error ? error.message : String(error));
}
