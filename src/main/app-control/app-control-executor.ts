/*
 * Answers the two tools with which an agent reads and steers the app. `catalog` joins fixed
 * guidance and channel lists with the actions that the page reports at that moment. `call` takes
 * one of three ways: a capture, a channel through `#invoke` or a UI action through `#run`. Both of
 * the latter check the name first, then the agent's confirmation, then ask the user through
 * `#confirm` where needed, and then hand over to the bridge or the in-app browser. Calls share no
 * state but the services given to the constructor.
 */
import { isUnrestrictedLevel, type PermissionLevel } from '../../lib/permission-level.ts';
import type { UndoPlan, UndoRequest } from '../../lib/types/turn-undo.ts';
import type { UiActionDescriptor } from '../../lib/types/tools/app-control.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../lib/wire-readers.ts';
import {
  AGENT_CHANNELS,
  CHANNEL_ARGUMENT_HINTS,
  isDestructive,
  isForbiddenChannel,
  needsConsent,
  userOwnedSettingsIn,
  withoutKeyBearingSettings,
  withoutUserOwnedSettings,
} from './agent-channels.ts';
import type { AppControlBridge } from './app-control-bridge.ts';
import { destructiveCall, type DestructiveCall } from './destructive-calls.ts';
import { asAgentsWords, assertKeepsPermissionLevel, type ThreadLookup } from './permission-guard.ts';

const BROWSER_OPEN = 'browser.open';
/**
 * Far shorter than the limits of the bridge, as both the catalog and each UI action wait for this
 * list first.
 */
const ACTIONS_TIMEOUT_MS = 5_000;

/** The calls that change the files of a turn, and to which end of it. */
const MOVES_TO: Readonly<Record<string, 'before' | 'after'>> = {
  'checkpoint:rollback': 'before',
  'checkpoint:rollbackPaths': 'before',
  'checkpoint:redo': 'after',
};

const GUIDANCE = {
  controlPolicy:
    'Try background IPC/data operations first. UI-only navigation and panel actions remain available as foreground fallback. browser.open defaults to a thread-owned background tab; params.attention="focus" explicitly reveals it.',
  windowCapture:
    'The interface exists only inside the desktop shell, so the in-app browser cannot render it. Pass capture: true to tdl_app_call to see the live app window as an image and verify what you changed.',
  destructiveChannels: AGENT_CHANNELS.filter(isDestructive),
  recipes: {
    startAThreadWithMessage:
      'Read tdl_orchestrate_targets, then call tdl_orchestrate_dispatch with a target project id: it creates the thread and sends its first prompt in one call, for this project or any other one in `projects`. Use thread:create plus agent:sendPrompt only when the thread must open empty.',
    targetAnotherProject:
      "context.projectId is this thread's project. `project:list` names every project, and most channels take a projectId argument, so a different project needs no new thread.",
  },
};

export interface AppControlContext {
  projectId: string;
  projectPath: string;
  threadId: string;
  permissionLevel: PermissionLevel;
}

export type OpenBrowser = (params: UnknownRecord, context: AppControlContext) => Promise<unknown>;

/** Puts the call before the user. What it throws is what the agent reads. */
export type AskUser = (call: DestructiveCall) => Promise<unknown>;

interface AppControlServices {
  /**
   * Narrowed to the two methods used here, so that a plain object can take the place of the
   * bridge.
   */
  bridge: Pick<AppControlBridge, 'requestAppControl' | 'captureAppWindow'>;
  getThread: ThreadLookup;
  getProject: (projectId: string) => Promise<{ name: string } | undefined>;
  planUndo: (
    projectId: string,
    threadId: string,
    turnId: string,
    side: 'before' | 'after',
    request?: UndoRequest,
  ) => Promise<UndoPlan>;
  /** The in-app browser's own way to open a tab for an agent, while there is one. */
  openBrowser: () => OpenBrowser | undefined;
}

/** Carries out `tdl_app_catalog` and `tdl_app_call`. Nothing reaches the page before every check has passed. */
export class AppControlExecutor {
  readonly #services: AppControlServices;

  constructor(services: AppControlServices) {
    this.#services = services;
  }

  async catalog(input: UnknownRecord, context: AppControlContext) {
    const domain = named(input, 'domain');
    // Used for the channels and for their argument hints, so both narrow alike. With the domain
    // `threads`, `threads:search` stays and `thread:delete` goes; `includeChannels: false` drops
    // them all.
    const isAskedFor = (channel: string) =>
      input['includeChannels'] !== false && (!domain || domainOf(channel) === domain);
    const domains = [...Map.groupBy(AGENT_CHANNELS.filter(isAskedFor), domainOf)];
    return {
      context,
      ...GUIDANCE,
      domains: domains.map(([name, channels]) => ({ name, count: channels.length, channels: channels.toSorted() })),
      channelArgs: Object.fromEntries(Object.entries(CHANNEL_ARGUMENT_HINTS).filter(([name]) => isAskedFor(name))),
      actions: await this.#actions().catch(() => []),
    };
  }

  async call(
    input: UnknownRecord,
    context: AppControlContext,
    askUser: AskUser,
  ): Promise<{ ok: true; result: unknown; notChanged?: string }> {
    // A capture wins over a channel, and a channel over an action, when an input names several. It
    // changes nothing in the app, so it passes none of the checks below.
    if (input['capture'] === true) return { ok: true, result: await this.#services.bridge.captureAppWindow() };
    const [channel, action] = [named(input, 'channel'), named(input, 'action')];
    if (channel) {
      const result = await this.#invoke(channel, input, context, askUser);
      // Read from the arguments as the agent gave them, because `#invoke` sends a copy from which
      // these settings are gone.
      const kept = channel === 'config:update' ? userOwnedSettingsIn(listOf(input, 'args') ?? []) : [];
      return {
        ok: true,
        result,
        ...(kept.length > 0 && { notChanged: `Only the user can change ${kept.join(', ')}.` }),
      };
    }
    if (action) return { ok: true, result: await this.#run(action, input, context, askUser) };
    throw new Error('Provide either a `channel`, an `action`, or `capture: true`.');
  }

  async #invoke(channel: string, input: UnknownRecord, context: AppControlContext, askUser: AskUser): Promise<unknown> {
    // Tested before the list of known channels. Otherwise a closed channel would be reported as
    // unknown, and the agent might go on looking for its name.
    if (isForbiddenChannel(channel))
      throw new Error(`App channel "${channel}" is not available to an agent by design.`);
    if (!AGENT_CHANNELS.includes(channel))
      throw new Error(`Unknown app channel "${channel}". Read tdl_app_catalog for the exact names.`);
    // The default stands in for a missing `args` only; `null` is no array and is refused.
    const { args: given = [] } = input;
    if (!Array.isArray(given)) throw new Error('`args` must be an array of positional channel arguments.');
    assertConfirmed(channel, input);
    // Taken out before the checks that follow, so that the guard and the user judge the same
    // settings that are sent.
    const args: unknown[] = channel === 'config:update' ? given.map(withoutUserOwnedSettings) : given;
    // Comes before the question, so the user is not asked about a call that would be refused
    // anyway.
    await assertKeepsPermissionLevel(channel, args, context, this.#services.getThread);
    await this.#confirm(channel, args, context, askUser);
    // Below the unrestricted levels a prompt is marked as the words of an agent. This comes after
    // the question, so the user is asked about the arguments as the agent wrote them.
    const sent = isUnrestrictedLevel(context.permissionLevel) ? args : asAgentsWords(channel, args);
    const result = await this.#services.bridge.requestAppControl({ kind: 'channel', channel, args: sent });
    // Goes by the domain, not the channel, since `config:update` answers with settings just as
    // `config:get` does.
    return domainOf(channel) === 'config' ? withoutKeyBearingSettings(result) : result;
  }

  async #run(action: string, input: UnknownRecord, context: AppControlContext, askUser: AskUser): Promise<unknown> {
    // A failure to list the actions is passed on as it is. Turned into an empty list, it would
    // make each action look unknown.
    if (!(await this.#actions()).some(({ id }) => id === action))
      throw new Error(`Unknown UI action "${action}". Read tdl_app_catalog for the exact ids.`);
    assertConfirmed(action, input);
    // An action has no positional arguments, so no project or thread can be named in the question.
    await this.#confirm(action, [], context, askUser);
    const params = recordOf(input, 'params') ?? {};
    // Looked up at each call, as the browser may register its function after this object was made.
    // Until then the page opens the tab.
    const openBrowser = action === BROWSER_OPEN ? this.#services.openBrowser() : undefined;
    if (openBrowser) return openBrowser(params, context);
    return this.#services.bridge.requestAppControl({ kind: 'action', action, params });
  }

  /** At Auto Review the agent's word that the user has agreed is not enough. */
  async #confirm(
    operation: string,
    args: readonly unknown[],
    { permissionLevel }: AppControlContext,
    askUser: AskUser,
  ): Promise<void> {
    if (!needsConsent(operation) || isUnrestrictedLevel(permissionLevel)) return;
    // The ids are read by position. Where a channel takes something else there, such as the object
    // given to `project:create`, the value becomes an empty string and the lookup finds no name.
    const [projectId = '', threadId = '', turnId = ''] = args.map((value) =>
      typeof value === 'string' ? value.trim() : '',
    );
    // An id that names nothing is refused by the channel itself.
    const { getProject, getThread, planUndo } = this.#services;
    // Undefined for operations that don't move the files of a turn, and `plan` then returns at
    // once without planning.
    const side = MOVES_TO[operation];
    // The checkpoint channels take their options in the fourth place, after project, thread and
    // turn.
    const request = undoRequestOf(args[3]);
    const plan = async (anyway = request.anyway) =>
      side && planUndo(projectId, threadId, turnId, side, { ...request, anyway }).catch(() => undefined);
    // Each lookup turns its own failure into `undefined`, so a missing name or plan makes the
    // question vaguer but does not prevent it. With `anyway`, a second plan is made without it,
    // because the first no longer says what would have been left alone. If the careful plan leaves
    // `b.ts`, the question can warn that `b.ts` is overwritten.
    const [project, thread, undo, careful] = await Promise.all([
      getProject(projectId).catch(() => undefined),
      threadId ? getThread(projectId, threadId).catch(() => undefined) : undefined,
      plan(),
      request.anyway ? plan(false) : undefined,
    ]);
    const names = { project: quoted(project?.name), thread: quoted(thread?.title), undo, left: careful?.left };
    // Returning normally is the consent, whatever the value; a throw ends the call before anything
    // is sent.
    await askUser(destructiveCall(operation, names, args));
  }

  /** Asked of the page every time. */
  async #actions(): Promise<UiActionDescriptor[]> {
    const { bridge, openBrowser } = this.#services;
    const listed = await bridge.requestAppControl({ kind: 'actions' }, ACTIONS_TIMEOUT_MS);
    // The answer comes from the page unchecked. Anything but an array counts as no actions, and
    // malformed entries are dropped. `browser.open` is described anew only while the browser's own
    // function will handle it, since `attention` is offered for that way of opening.
    return (Array.isArray(listed) ? listed : []).filter(isDescriptor).map((action) =>
      action.id === BROWSER_OPEN && openBrowser()
        ? {
            id: action.id,
            description:
              'Open a URL in a thread-owned background browser tab. attention="focus" reveals it when foreground interaction is needed. Returns the tab context.',
            params: [...action.params, 'attention?'],
          }
        : action,
    );
  }
}

function named(input: UnknownRecord, field: string): string | undefined {
  // A blank name counts as none, so `{ channel: ' ' }` ends in the request to provide one.
  return textOf(input, field)?.trim() || undefined;
}

/** The channels take the paths alone, or with how to treat them. */
function undoRequestOf(value: unknown): UndoRequest {
  // A value that is no record is taken as the paths themselves, so `['a.ts', 5]` becomes `{
  // anyway: false, paths: ['a.ts'] }`. Without an array `paths` is left out altogether, which
  // keeps “no choice of files” apart from “none of the files”.
  const request = isRecord(value) ? value : { paths: value };
  return {
    anyway: request['anyway'] === true,
    ...(Array.isArray(request['paths']) && { paths: request['paths'].filter((path) => typeof path === 'string') }),
  };
}

function quoted(name: string | undefined): string {
  return name ? `“${name}”` : 'without a name';
}

function domainOf(channel: string): string {
  // For example, `git:discard` gives `git`.
  return channel.slice(0, channel.indexOf(':'));
}

function assertConfirmed(operation: string, input: UnknownRecord): void {
  // Just the boolean `true` counts; the text `'true'` is refused.
  if (isDestructive(operation) && input['destructiveConfirmed'] !== true)
    throw new Error(
      `"${operation}" is a destructive operation. Ask the user to confirm, then call again with destructiveConfirmed: true.`,
    );
}

function isDescriptor(value: unknown): value is UiActionDescriptor {
  // The description is not checked, so code that relies on it must allow for its absence.
  return isRecord(value) && typeof value['id'] === 'string' && Array.isArray(value['params']);
}
