/*
 * Carries out the driver's protocol for OpenCode V2 as requests to the `/api` routes of its
 * server, which go through `ask`, mostly by way of `post` and `list`. Before a prompt or a
 * command, `prepareTurn` sets the model, agent and permissions and waits for the tool servers;
 * `prompt` then also sees to the instructions. What the model says is not returned by these
 * methods: it arrives as events, which `eventReader` passes to its reader. Transcripts and
 * questions are mapped by the neighbouring modules.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { HarnessCommand, TurnSendOptions } from '../../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import type { PreparedUtilityRuntime } from '../../../../lib/types/utility.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { recordOf, textOf } from '../../../../lib/wire-readers.ts';
import { Logger } from '../../../base/logger.ts';
import { prependHistoryRecap } from '../../prompt-text.ts';
import { readOpenCodeAccountUsage } from '../account/account-usage.ts';
import { openCodeV2Config, v2ToolServerNames } from '../config/overlay.ts';
import { agentOf, BROWSER_SKILL, buildOpenCodeV2PermissionRuleset, readRules } from '../config/permission-rules.ts';
import { attachmentParts, calledName, modelOf, systemPromptOf } from '../prompt.ts';
import type { Link, OpenCodeProtocol } from '../protocol.ts';
import { type RequestOptions, route } from '../server/client.ts';
import { fieldsOf } from '../wire.ts';
import { listData, locationQuery, mapOpenCodeV2Catalogs } from './catalog.ts';
import {
  CATALOG_REQUEST_TIMEOUT_MS,
  CATALOG_SETTLE_TIMEOUT_MS,
  discoverOpenCodeV2ProviderCatalogs,
  readSettled,
} from './discovery.ts';
import { OpenCodeV2EventReader } from './event-reader.ts';
import { buildOpenCodeV2FormReply, mapOpenCodeV2FormToQuestionRequest } from './forms.ts';
import { mapOpenCodeV2Message } from './messages.ts';

/** The first input of a project waits until that is set up. */
const ADMISSION_TIMEOUT_MS = 60_000;
/**
 * Replaces the default timeout of `ask` for the stop request, which so gives up after 5 seconds
 * and not 60.
 */
const INTERRUPT_TIMEOUT_MS = 5_000;
/**
 * Counted from the start of the server, not from the start of the turn.
 */
const TOOL_SERVER_WAIT_MS = 30_000;
const TOOL_SERVER_POLL_MS = 20;
/** OpenCode takes up the tools of a server a tenth of a second after it reports the connection, and does not say when. */
const TOOL_CATALOG_DELAY_MS = 150;
/**
 * Also the test for the last page: `messages` stops at a page with fewer records than this.
 */
const MESSAGE_PAGE_SIZE = 200;
/**
 * `instruct` finds earlier instructions by this first line. If it changes, those already in a
 * conversation are no longer recognised and the text is sent again.
 */
const INSTRUCTIONS = '[System instructions for this session]';
/**
 * Part of the text that `instruct` compares, so any change in wording makes open sessions get
 * their instructions once more.
 */
const TOOL_ACCESS =
  'OpenCode V2 tool access: execute runs Code Mode scripts for tools in its catalog. That catalog is not the complete list of tools available to this model. Native read, glob, grep, edit, write, patch, and shell tools are called directly when exposed by the active agent and permissions. A missing search result inside execute does not establish that a native tool is unavailable. Use the native file tools directly for repository work; use execute for catalog tools. Do not interpret Code Mode instructions about catalog tools as prohibiting direct native tool calls.';

/** The second generation, with its routes under `/api`. */
export const OPENCODE_V2_PROTOCOL: OpenCodeProtocol = {
  name: 'OpenCode V2',
  eventRoute: '/api/event',
  readAccountUsage: (environment) => readOpenCodeAccountUsage(environment, 'v2'),
  codeMode: true,
  alwaysReadsInstructions: true,
  config: openCodeV2Config,
  listProviders: discoverOpenCodeV2ProviderCatalogs,

  eventReader(host) {
    // The reader holds state between frames, so it is made once here and shared by all calls of
    // the returned function. After a summary the instructions are sent without waiting: reading
    // goes on meanwhile, and a failure is logged.
    const reader = new OpenCodeV2EventReader(host, ({ projectPath, options }) => {
      if (options?.systemPrompt)
        instruct({ server: host.server, projectPath }, options).catch((error: unknown) =>
          Logger.error('OpenCode V2 could not be given its instructions again:', error),
        );
    });
    return (frame) => reader.read(frame);
  },

  async listCommands(link) {
    // Comes before the commands, since listing skills first waits for the project's configuration.
    const skills = await listSkills(link);
    const deadline = link.server.startedAt + CATALOG_SETTLE_TIMEOUT_MS;
    // Asks for at least one command, because an early empty list may just mean that the server is
    // not ready. The deadline counts from the start of the server, so a project without commands
    // does not wait anew each time.
    const commands = await readSettled(
      deadline,
      async () => listData(await list(link, 'command')),
      (all) => all.length > 0,
    );
    return [...commands.flatMap(asCommand('name', 'command')), ...skills];
  },

  async agentRules(link) {
    return new Map(
      listData(await list(link, 'agent')).map((agent) => [
        textOf(agent, 'id') ?? '',
        readRules(agent['permissions'], 'action', 'resource', 'effect'),
      ]),
    );
  },

  async createSession(link, title) {
    const body = { title, location: { directory: link.projectPath } };
    // Gives undefined if the answer holds no id.
    return textOf(fieldsOf(await post(link, '/api/session', body), 'data'), 'id');
  },

  async deleteSession(link, sessionId) {
    await ask(link, route`/api/session/${sessionId}`, { method: 'DELETE' });
  },

  async forkSession(link, sessionId, before) {
    return textOf(fieldsOf(await post(link, route`/api/session/${sessionId}/fork`, { before }), 'data'), 'id');
  },

  async sessionFolder(link, sessionId) {
    return textOf(fieldsOf(await ask(link, route`/api/session/${sessionId}`), 'data', 'location'), 'directory');
  },

  async hasMessages(link, sessionId) {
    // One user message is enough to know, so no more is asked for.
    return listData(await ask(link, route`/api/session/${sessionId}/message?type=user&limit=1`)).length > 0;
  },

  async messages(link, sessionId) {
    const messages: AgentMessage[] = [];
    // The loop is left through the return inside it.
    for (let cursor: string | undefined; ;) {
      // The order is sent with the first request alone; after that the cursor takes its place.
      const query = new URLSearchParams({ limit: `${MESSAGE_PAGE_SIZE}`, ...(cursor ? { cursor } : { order: 'asc' }) });
      const page = await ask(link, `${route`/api/session/${sessionId}/message`}?${query.toString()}`);
      const records = listData(page);
      // Records that map to nothing are left out here but still count towards the page size below,
      // which goes by `records`.
      messages.push(...records.flatMap((record) => mapOpenCodeV2Message(record) ?? []));
      const next = textOf(fieldsOf(page, 'cursor'), 'next');
      // 450 records come as pages of 200, 200 and 50, and the short one ends the read. A cursor
      // that repeats itself ends it too, as the same page would otherwise be fetched for ever.
      if (records.length < MESSAGE_PAGE_SIZE || !next || next === cursor) return messages;
      cursor = next;
    }
  },

  async prompt(link, options, runtime) {
    // Built before anything is sent, so an attachment that cannot be read fails the prompt while
    // the session is still unchanged.
    const body = await promptBody(link, { ...options, text: prependHistoryRecap(options.text, options.historyRecap) });
    // The name is looked for in the user's own text, without the recap in front of it.
    const called = calledName(options.text);
    // A name counts if the server lists a skill by it; otherwise the text goes out as a plain
    // prompt. Without a name the list is not read.
    const skills = (called ? await listSkills(link) : []).flatMap(({ name }) =>
      name === called ? [{ id: name }] : [],
    );
    await prepareTurn(link, options, runtime);
    // Has to be finished before the prompt is posted, so that the model has the instructions when
    // the turn begins.
    await instruct(link, options);
    await post(link, route`/api/session/${options.sessionId}/prompt`, { ...body, skills });
  },

  // Joins a turn that is under way, so model, agent, permissions and instructions are left as they
  // are.
  async steer(link, options) {
    await post(link, route`/api/session/${options.sessionId}/prompt`, await promptBody(link, options));
  },

  async runCommand(link, { name, source }, options, runtime) {
    const { sessionId, text } = options;
    await prepareTurn(link, options, runtime);
    // A skill has no command route here; it is sent as a prompt that names it. With skill `review`
    // and no text, the trimmed prompt is `/review`.
    if (source !== 'skill') await post(link, route`/api/session/${sessionId}/command`, { name, text });
    else
      await post(link, route`/api/session/${sessionId}/prompt`, {
        text: `/${name} ${text}`.trim(),
        skills: [{ id: name }],
      });
  },

  async compact(link, sessionId, settings) {
    // Set first, so that the session is on the chosen model when the summary begins.
    await selectModel(link, sessionId, settings);
    await post(link, route`/api/session/${sessionId}/compact`, {});
  },

  // The stop comes first, then the unread inputs are deleted one by one. If the stop fails, the
  // error leaves this method and the inbox is not touched.
  async interrupt(link, sessionId) {
    await ask(link, route`/api/session/${sessionId}/interrupt`, { method: 'POST', timeoutMs: INTERRUPT_TIMEOUT_MS });
    // What it has not read would come behind the next prompt, which tells of it already.
    for (const { id } of listData(await ask(link, route`/api/session/${sessionId}/inbox`)))
      if (typeof id === 'string') await ask(link, route`/api/session/${sessionId}/inbox/${id}`, { method: 'DELETE' });
  },

  async isBusy(link, sessionId) {
    // The answer is keyed by session id, and being listed is what counts, whatever the value is.
    return Object.hasOwn(fieldsOf(await ask(link, '/api/session/active'), 'data'), sessionId);
  },

  async replyPermission(link, sessionId, requestId, decision, message) {
    await post(link, route`/api/session/${sessionId}/permission/${requestId}/reply`, { decision, message });
  },

  async replyToQuestion(link, sessionId, requestId, answers) {
    const path = route`/api/session/${sessionId}/form/${requestId}`;
    // The form is read again because the answers come without keys, and the reply needs the fields
    // and options they belong to. The answer may hold the form under `data` or be the form itself.
    const answer = fieldsOf(await ask(link, path));
    await post(link, `${path}/reply`, buildOpenCodeV2FormReply(recordOf(answer, 'data') ?? answer, answers));
  },

  async rejectQuestion(link, sessionId, requestId) {
    await ask(link, route`/api/session/${sessionId}/form/${requestId}`, { method: 'DELETE' });
  },

  async pendingQuestions(link) {
    // Forms without a usable question are left out, as they are when they arrive as events.
    return listData(await list(link, 'form')).flatMap((form) => mapOpenCodeV2FormToQuestionRequest(form) ?? []);
  },
};

async function listSkills(link: Link): Promise<HarnessCommand[]> {
  // Only the list of models waits until the project's configuration is read.
  await list(link, 'model');
  const skills = listData(await list(link, 'skill')).flatMap(asCommand('id', 'skill'));
  // `prompt` looks up names in this list as well, so the skill dropped here can be neither listed
  // nor called by name.
  return skills.filter(({ name }) => name !== BROWSER_SKILL);
}

/**
 * Made for `flatMap`: an entry without a name yields an empty list and vanishes. Skills are named
 * by their `id`, commands by their `name`.
 */
function asCommand(nameKey: string, source: string): (entry: UnknownRecord) => HarnessCommand[] {
  return (entry) => {
    const [name, description] = [textOf(entry, nameKey), textOf(entry, 'description')];
    return name ? [{ name, ...(description && { description }), source }] : [];
  };
}

async function promptBody(
  { projectPath }: Link,
  { text, attachments, userMessageId }: TurnSendOptions,
): Promise<object> {
  const parts = await attachmentParts(attachments, projectPath);
  // Attachments that come as text are added to the prompt, each after a blank line; those that are
  // files go by address and name.
  return {
    id: userMessageId,
    text: [text, ...parts.flatMap((part) => (part.type === 'text' ? [part.text] : []))].join('\n\n'),
    files: parts.flatMap((part) => (part.type === 'file' ? [{ uri: part.url, name: part.filename }] : [])),
    delivery: 'steer',
  };
}

/**
 * Brings the session into the state the turn needs. A failure on either side rejects before the
 * caller has sent its prompt.
 */
async function prepareTurn(
  link: Link,
  options: TurnSendOptions,
  runtime: PreparedUtilityRuntime | undefined,
): Promise<void> {
  const session = route`/api/session/${options.sessionId}`;
  const toolServers = v2ToolServerNames(runtime);
  const permissions = buildOpenCodeV2PermissionRuleset(options, toolServers);
  // One request after another: the model, then the agent, `build` if the options name none, then
  // the permissions.
  const applySettings = async () => {
    await selectModel(link, options.sessionId, options.settings);
    await post(link, `${session}/agent`, { agent: agentOf(options) ?? 'build' });
    await ask(link, session, { method: 'PATCH', body: { permissions } });
  };
  // Settings and waiting run side by side to save time. Without tool servers the second entry is
  // false, which `Promise.all` takes as done.
  await Promise.all([applySettings(), toolServers.length > 0 && waitForToolServers(link, toolServers)]);
}

/**
 * A prompt has no place for the app's instructions, so they are a message of their own, which stays in the
 * conversation. They are given again once they have changed, or are gone from what the model is shown, as after a summary.
 */
async function instruct(link: Link, options: TurnSendOptions): Promise<void> {
  const session = route`/api/session/${options.sessionId}`;
  const text = [INSTRUCTIONS, systemPromptOf(options), TOOL_ACCESS].filter(Boolean).join('\n\n');
  // A failed read counts as nothing shown: the instructions are then sent again, which is better
  // than a turn without them.
  const shown = listData(await ask(link, `${session}/context`).catch(() => undefined));
  const given = shown.flatMap((record) => (record['type'] === 'synthetic' && textOf(record, 'text')) || []);
  // The latest instructions are the ones that hold. If A was given, then B, and A is wanted again,
  // A is posted once more, although it is still in the conversation.
  if (given.findLast((each) => each.startsWith(INSTRUCTIONS)) === text) return;
  // Without `resume` this would start a turn by itself.
  await post(link, `${session}/synthetic`, { text, resume: false });
}

/** A thinking level that the model does not declare is accepted here and fails the turn, so it is left out. */
async function selectModel(link: Link, sessionId: string, settings: ThreadSettings): Promise<void> {
  const { providerID, modelID: id } = modelOf(settings) ?? {};
  // Without a chosen model the session keeps the one it has.
  if (!id) return;
  // The models are read just to check the thinking level. If that read fails, the model is still
  // set, without a variant.
  const listed = settings.thinkingLevel
    ? await list(link, 'model').catch((error: unknown) => Logger.dev('OpenCode V2 model variant read failed:', error))
    : undefined;
  const variant = mapOpenCodeV2Catalogs(listed)
    .find((catalog) => catalog.id === providerID)
    ?.models.find((model) => model.id === id)
    ?.thinkingPresets?.find((preset) => preset.id === settings.thinkingLevel)?.id;
  await post(link, route`/api/session/${sessionId}/model`, { model: { id, providerID, variant } });
}

/** OpenCode begins a turn with the tools that it has by then. */
async function waitForToolServers(link: Link, names: readonly string[]): Promise<void> {
  // Names the servers that are no longer pending. One that failed to connect is among them, so it
  // does not hold up the turn.
  const settled = async () =>
    listData(await list(link, 'mcp')).flatMap((each) =>
      fieldsOf(each, 'status')['status'] === 'pending' ? [] : each['name'],
    );
  // Settled once all the wanted names are in the list; other servers of the project may still be
  // pending.
  await readSettled(
    link.server.startedAt + TOOL_SERVER_WAIT_MS,
    settled,
    (all) => names.every((name) => all.includes(name)),
    TOOL_SERVER_POLL_MS,
  );
  await sleep(TOOL_CATALOG_DELAY_MS);
}

/**
 * Lists are asked for by project folder, with a timeout of their own in place of the long default.
 */
function list(link: Link, name: string): Promise<unknown> {
  return ask(link, `/api/${name}?${locationQuery(link.projectPath)}`, { timeoutMs: CATALOG_REQUEST_TIMEOUT_MS });
}

function post(link: Link, path: string, body: unknown): Promise<unknown> {
  return ask(link, path, { method: 'POST', body });
}

function ask({ server }: Link, path: string, options: RequestOptions = {}): Promise<unknown> {
  // The options are spread last, so a timeout given by the caller replaces the default.
  return server.client.json(path, { timeoutMs: ADMISSION_TIMEOUT_MS, ...options });
}
