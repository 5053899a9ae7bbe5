/*
 * Carries what Codex asks during a turn to the user, and the user's decision back. A request from
 * a server is matched to its active turn and kept in the driver's shared table under a card id,
 * and an event shows it. The promise handed to the server side stays open until an answer resolves
 * it. Questions can also arrive inside a message; nobody waits for a response to those, so their
 * answer is steered into the turn. Before an answer goes out, the turn that asked must still be
 * live on the same server.
 */
import { InactiveQuestionTurnError, QuestionRequestGoneError } from '../../../lib/driver-errors.ts';
import type { JsonRpcId } from '../../../lib/formats/json-rpc-peer.ts';
import { normalizeAgentQuestions, permissionPatterns } from '../../../lib/conversation/agent-questions.ts';
import type { QuestionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentQuestion } from '../../../lib/types/agent-message.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf, textsIn } from '../../../lib/wire-readers.ts';
import { fromProject } from '../permissions/command-place.ts';
import { QUESTION_TOOL_NAME, questionDecisionText } from '../question-tool.ts';
import { plainCommand } from './codex-prompts.ts';
import { type ActiveAppServerTurn, type AppServerHost, type CodexServerRequest, isOver } from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';
import { textInput } from './codex-driver-driver.ts';
import { USER_FACING_TOOLS } from './codex-driver-tools.ts';

export const CODEX_MCP_APPROVAL_METHOD = 'mcpServer/elicitation/request';
/**
 * This name and the next are the app's own. They are stored with a request so that #decide can
 * tell which form its answer must take.
 */
const CODEX_DYNAMIC_QUESTION_METHOD = 'reroruv/question-tool';
const CODEX_ASYNC_QUESTION_METHOD = 'reroruv/message-question';
const USER_INPUT_METHODS: ReadonlySet<string> = new Set(['item/tool/requestUserInput', 'tool/requestUserInput']);
const APPROVALS: Readonly<Record<string, string>> = {
  'item/commandExecution/requestApproval': 'command',
  'item/fileChange/requestApproval': 'edit',
  'item/permissions/requestApproval': 'permissions',
};

/** What Codex asks while it works: approvals, questions and the app's own tools. */
export class CodexDriverQuestions {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;
  /** Every id a card ever had, so that a late answer meets its own request or none. */
  readonly #cardIds = new Set<string>();

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  /** Answers when the user has; throws for what the app does not serve. */
  handleServerRequest(host: AppServerHost, id: JsonRpcId, method: string, params: UnknownRecord): Promise<unknown> {
    const { turns, runtime } = this.#driver.units;
    const active = turns.activeTurnForRequest(params, host);
    // A refusal here is thrown directly and not returned as a rejected promise, because this
    // method is not async. Its caller has to be ready for both.
    if (!active) return runtime.respondToUnsupportedAppServerRequest(method);
    if (method === 'item/tool/call') return this.#callTool(active, id, params);
    const permission = APPROVALS[method];
    if (permission !== undefined) {
      // Finds what noteFileChange kept for the same thread and item, which supplies the paths and
      // changes for the card. Without such an entry the card shows only what the request itself
      // says.
      const change = host.changedFiles.get(itemKey(params, params['itemId']));
      const { projectPath } = this.#driver.threadSessionsByNativeId.get(active.nativeThreadId) ?? {};
      const details = {
        ...approvalDetails(change?.paths ?? [], params, projectPath),
        ...(change && { changes: change.changes }),
      };
      // One deleted file among the changes is enough to ask for delete instead of edit.
      return this.#askPermission(active, { id, method, params }, change?.deletes ? 'delete' : permission, details);
    }
    if (method === CODEX_MCP_APPROVAL_METHOD) return this.#askServerPermission(active, { id, method, params });
    if (USER_INPUT_METHODS.has(method)) {
      const questions = normalizeAgentQuestions(params, textOf(params, 'message', 'prompt'));
      return this.#askQuestions(active, { id, method, params }, questions);
    }
    return runtime.respondToUnsupportedAppServerRequest(method);
  }

  /** Codex can put questions into a message; its text then only repeats them. */
  captureAsyncQuestion(active: ActiveAppServerTurn, item: UnknownRecord): boolean {
    // The answer tells whether the item was a message with questions, not whether a new card was
    // made: a repeated item also gives true. Anything else gives false and creates no card.
    const [id, list] = [textOf(item, 'id'), listOf(item, 'questions')];
    if (item['type'] !== 'agent_message' || !list || id === undefined) return false;
    const { host, session } = active;
    const isKnown = [...this.#driver.serverRequests.values()].some(
      (request) => request.host === host && request.id === id,
    );
    // The request table knows only open cards. The set of ids also remembers those already
    // answered, so a repeated item does not ask again.
    if (isKnown || this.#cardIds.has(id)) return true;
    const questions = normalizeAgentQuestions({ questions: list }, textOf(item, 'text'));
    // Stored without a respond function, since no server request is waiting. The decision can
    // reach Codex only by steering.
    const requestId = this.#remember({
      id,
      host,
      sessionId: session.id,
      method: CODEX_ASYNC_QUESTION_METHOD,
      params: { questions: list },
      questions,
    });
    this.#base.emit({ type: 'question.asked', sessionId: session.id, requestId, questions });
    return true;
  }

  /** Also of the agents that a turn starts, whose items reach no transcript. */
  noteFileChange(host: AppServerHost, method: string, params: UnknownRecord): void {
    const item = recordOf(params, 'item');
    if (item?.['type'] !== 'fileChange') return;
    const key = itemKey(params, item['id']);
    const changes = (listOf(item, 'changes') ?? []).filter(isRecord);
    // The entry lives from the first notice of the item until its completion, and each notice in
    // between replaces it. An approval has to be asked in that time to find it.
    if (method === 'item/completed') host.changedFiles.delete(key);
    else
      host.changedFiles.set(key, {
        changes,
        paths: changes.flatMap(pathsOfChange),
        deletes: changes.some((change) => recordOf(change, 'kind')?.['type'] === 'delete'),
      });
  }

  /** Codex no longer waits for an answer it never got. */
  noteResolved(host: AppServerHost, id: unknown): void {
    for (const [requestId, request] of this.#driver.serverRequests) {
      // Servers number their requests independently, so an id counts only together with its host.
      if (request.host !== host || request.id !== id) continue;
      const { sessionId } = request;
      // A request without questions is a permission. Its card is closed as rejected, and nothing
      // is sent back to the server.
      if (!request.questions) {
        this.#driver.serverRequests.delete(requestId);
        this.#base.emit({ type: 'permission.replied', sessionId, requestId, reply: 'reject' });
      } else if (this.#liveTurn(request)) {
        this.#driver.serverRequests.delete(requestId);
        this.#base.emit({ type: 'question.resolved', sessionId, requestId, resolution: 'dismissed' });
      }
    }
  }

  async replyToQuestion(
    _projectPath: string,
    sessionId: string,
    requestId: string,
    answers: string[][],
  ): Promise<void> {
    await this.#decide(sessionId, requestId, answers);
  }

  async rejectQuestion(_projectPath: string, sessionId: string, requestId: string): Promise<void> {
    // Undefined answers mean a rejection, which is different from a list of empty answers.
    await this.#decide(sessionId, requestId, undefined);
  }

  listPendingQuestions(isOwn: (sessionId: string) => boolean): QuestionRequest[] {
    // Permissions share this table but have no questions, so they are left out.
    return [...this.#driver.serverRequests].flatMap(([requestId, { sessionId, questions }]) =>
      questions && isOwn(sessionId) ? [{ sessionId, requestId, questions }] : [],
    );
  }

  /** Writes a text into the running turn, which the model reads at its next step. Answers whether the turn took it. */
  async tellTurn(request: CodexServerRequest, text: string): Promise<boolean> {
    const active = this.#liveTurn(request);
    if (active?.turnId === undefined) return false;
    try {
      await this.#driver.units.turns.steer(active, [textInput(text)]);
      return true;
    } catch (error) {
      // A turn that ended during the steering explains the failure, so only a failure in a turn
      // that is still live is logged.
      if (this.#liveTurn(request) === active)
        this.#base.log.dev('Codex question decision could not be steered into the live turn:', error);
      return false;
    }
  }

  #callTool(active: ActiveAppServerTurn, id: JsonRpcId, params: UnknownRecord): Promise<unknown> {
    const { runtime, tools } = this.#driver.units;
    // The call must name exactly the thread and turn that are active now. One from an earlier turn
    // is refused before it can run a tool.
    if (params['threadId'] !== active.nativeThreadId || params['turnId'] !== active.turnId)
      return runtime.respondToUnsupportedAppServerRequest('item/tool/call');
    const tool = textOf(params, 'tool') ?? '';
    if (tool === QUESTION_TOOL_NAME) {
      const input = recordOf(params, 'arguments') ?? {};
      return this.#askQuestions(
        active,
        { id, method: CODEX_DYNAMIC_QUESTION_METHOD, params: input },
        normalizeAgentQuestions(input),
      );
    }
    return tools.callUtilityTool(active, params).then((output) => {
      const isLate = USER_FACING_TOOLS.has(tool) && (active.finished || active.completionReceived);
      // The user's answer has gone on in a turn of its own, so nobody waits for this one.
      return isLate ? new Promise(() => undefined) : output;
    });
  }

  #askQuestions(
    active: ActiveAppServerTurn,
    request: Pick<CodexServerRequest, 'id' | 'method' | 'params'>,
    questions: AgentQuestion[],
  ): Promise<unknown> {
    const { host, session } = active;
    const { promise, resolve } = Promise.withResolvers<unknown>();
    // The resolve function is stored as respond, and writeServerResponse calls it later. If the
    // request is dropped from the table first, the promise simply stays open.
    const requestId = this.#remember({ ...request, host, sessionId: session.id, questions, respond: resolve });
    this.#base.emit({ type: 'question.asked', sessionId: session.id, requestId, questions });
    return promise;
  }

  #askPermission(
    active: ActiveAppServerTurn,
    request: Pick<CodexServerRequest, 'id' | 'method' | 'params'>,
    permission: string,
    details: UnknownRecord,
  ): Promise<unknown> {
    const { host, session } = active;
    const { promise, resolve } = Promise.withResolvers<unknown>();
    // Stored before the event goes out, so that a listener who answers at once finds the request.
    const id = this.#remember({ ...request, host, sessionId: session.id, respond: resolve });
    const itemId = textOf(request.params, 'itemId');
    // Used only when there is an item id: session s1 and item i7 give s1:i7, which serves as both
    // the message id and the call id.
    const callID = `${session.id}:${itemId}`;
    this.#base.emit({
      type: 'permission.asked',
      sessionId: session.id,
      permission: {
        id,
        sessionId: session.id,
        permission,
        patterns: permissionPatterns(details),
        metadata: { ...details, method: request.method },
        ...(itemId && { tool: { messageID: callID, callID } }),
      },
    });
    return promise;
  }

  /** The call of a server's tool asks in the form of a question; other forms of a server are refused. */
  #askServerPermission(
    active: ActiveAppServerTurn,
    request: Pick<CodexServerRequest, 'id' | 'method' | 'params'>,
  ): Promise<unknown> {
    const { params, method } = request;
    const details = recordOf(params, '_meta') ?? {};
    const [server, tool] = [textOf(params, 'serverName'), textOf(details, 'tool_name')];
    if (details['codex_approval_kind'] !== 'mcp_tool_call' || server === undefined || tool === undefined) {
      return this.#driver.units.runtime.respondToUnsupportedAppServerRequest(method);
    }
    // Server files and tool read give mcp__files__read, and that is the permission the user is
    // asked for.
    const name = `mcp__${server}__${tool}`;
    return this.#askPermission(active, request, name, {
      tool: name,
      input: recordOf(details, 'tool_params') ?? {},
      description: textOf(details, 'tool_description') ?? textOf(params, 'message'),
    });
  }

  /** Each server counts its requests from 0, so the plain id is a card's only while nobody had it. */
  #remember(request: CodexServerRequest): string {
    const plain = String(request.id);
    let requestId = plain;
    // The first card for id 0 is called 0, the next 0-2, then 0-3. Ids are not freed when a card
    // closes, so the set grows as long as this object lives.
    for (let count = 2; this.#cardIds.has(requestId); count += 1) requestId = `${plain}-${count}`;
    this.#cardIds.add(requestId);
    this.#driver.serverRequests.set(requestId, request);
    return requestId;
  }

  async #decide(sessionId: string, requestId: string, answers: readonly string[][] | undefined): Promise<void> {
    const { serverRequests, units } = this.#driver;
    const request = serverRequests.get(requestId);
    // A permission has no questions and is turned away here, as is a card that belongs to another
    // session.
    if (!request?.questions || request.sessionId !== sessionId)
      throw new QuestionRequestGoneError(sessionId, requestId, this.#base.name);
    // Removes the card as well as making the error, so it no longer appears among the pending
    // questions.
    const inactive = (): InactiveQuestionTurnError => {
      serverRequests.delete(requestId);
      return new InactiveQuestionTurnError(sessionId, requestId, this.#base.name);
    };
    const active = this.#liveTurn(request);
    if (!active) throw inactive();
    const text = questionDecisionText(request.questions, answers);
    if (request.method === CODEX_ASYNC_QUESTION_METHOD) {
      try {
        await this.#driver.units.turns.steer(active, [textInput(text)]);
      } catch (error) {
        // If the turn is still live, the original error goes out and the request stays in the
        // table, so the user can answer again.
        throw this.#liveTurn(request) === active ? error : inactive();
      }
    } else {
      // Codex parks a tool that takes long, and its model can end the turn before it looks at the result.
      const isTold = await this.tellTurn(request, text);
      // The turn ended meanwhile, and nobody would read the answer.
      if (!isTold && this.#liveTurn(request) !== active) throw inactive();
      // Also reached when steering failed but the turn lives on; the response then carries the
      // answer alone. The app's own tool gets the decision as text output, while Codex's own
      // methods expect answers under the question ids.
      units.protocol.writeServerResponse(
        request,
        request.method === CODEX_DYNAMIC_QUESTION_METHOD
          ? { success: true, contentItems: [{ type: 'inputText', text }] }
          : { answers: answersById(request.params, answers) },
      );
    }
    // Comes last, so that an error on the way does not lose a card that can still be answered.
    serverRequests.delete(requestId);
  }

  #liveTurn({ sessionId, host }: CodexServerRequest): ActiveAppServerTurn | undefined {
    const active = this.#driver.activeTurns.get(sessionId);
    // After a restart the session can have a new turn on another server. That turn did not ask, so
    // comparing the host keeps the answer from it.
    return active && active.host === host && !isOver(active) ? active : undefined;
  }
}

/** The agent's own reason may tell less than it asks for. */
function approvalDetails(changed: readonly string[], params: UnknownRecord, projectPath?: string): UnknownRecord {
  const written = textOf(params, 'command');
  const command = written && plainCommand(written);
  const root = textOf(params, 'grantRoot');
  const paths = [...changed, ...(root === undefined ? [] : [root]), ...wantedAccess(params)];
  // The raw parameters come first, so the readable command and the collected paths replace fields
  // of the same name. When either is missing, the raw field stays.
  return {
    ...params,
    ...(command && { command: projectPath ? fromProject(command, textOf(params, 'cwd'), projectPath) : command }),
    ...(paths.length > 0 && { paths }),
  };
}

function itemKey({ threadId }: UnknownRecord, itemId: unknown): string {
  return `${String(threadId)}:${String(itemId)}`;
}

function pathsOfChange(change: UnknownRecord): string[] {
  // A moved file gives both its old and its new path, so the user sees both ends of the move.
  return [textOf(change, 'path'), textOf(recordOf(change, 'kind') ?? {}, 'move_path')].filter(
    (path) => path !== undefined,
  );
}

/** What a turn would reach beyond its sandbox. */
function wantedAccess(params: UnknownRecord): string[] {
  const { network, fileSystem } = recordOf(params, 'permissions') ?? {};
  const files = isRecord(fileSystem) ? fileSystem : {};
  const entries = listOf(files, 'entries')?.filter(isRecord);
  // An entry that cannot be read still shows up as unknown, so the request does not look smaller
  // than it is. The read and write lists count only when there is no entries list at all; an empty
  // one adds nothing.
  return [
    ...(isRecord(network) && network['enabled'] === true ? ['network'] : []),
    ...(entries?.map(({ path }) => (isRecord(path) ? pathOf(path) : undefined) ?? 'unknown') ??
      // As some releases name them.
      [files['read'], files['write']].flatMap(textsIn)),
  ];
}

/** Codex has names for some places. */
function pathOf(path: UnknownRecord): string | undefined {
  const place = textOf(recordOf(path, 'value') ?? {}, 'path', 'kind');
  // A path or pattern given directly wins over the named place. A value with only the kind root is
  // shown as /.
  return textOf(path, 'path', 'pattern') ?? (place === 'root' ? '/' : place);
}

function answersById(params: UnknownRecord, answers: readonly string[][] = []): Record<string, { answers: string[] }> {
  // Answers belong to questions by position. A second question without an id goes under 1, and a
  // question without an answer gets an empty list, as do all of them after a rejection.
  const ids = (listOf(params, 'questions') ?? [])
    .filter(isRecord)
    .map((question, index) => textOf(question, 'id') ?? String(index));
  return Object.fromEntries(ids.map((id, index) => [id, { answers: answers[index] ?? [] }]));
}
