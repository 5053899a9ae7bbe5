/*
 * Implements the driver's protocol object on top of plain HTTP routes. The methods build a path
 * and a body and go through `ask` or `post`, which add the project's header, a time limit and a
 * readable error. Answers are read field by field, since nothing about their shape is taken for
 * granted. New prompts and steers share `sendPrompt`, while commands have a route of their own and
 * set their limits beforehand. The object keeps no state of its own: the link and the session id
 * come in with the call.
 */
import { errorText } from '../../../../lib/error-text.ts';
import type { TurnSendOptions } from '../../../../lib/types/driver.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { textOf } from '../../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { prependHistoryRecap } from '../../prompt-text.ts';
import { readOpenCodeAccountUsage } from '../account/account-usage.ts';
import { openCodeConfig } from '../config/overlay.ts';
import { agentOf, commandRules, EVERY_TOOL, readRules, withheldTools } from '../config/permission-rules.ts';
import { attachmentParts, calledName, modelOf, systemPromptOf } from '../prompt.ts';
import type { Link, OpenCodeProtocol } from '../protocol.ts';
import { OpenCodeRequestError, type RequestOptions, route } from '../server/client.ts';
import { fieldsOf, recordsIn } from '../wire.ts';
import { listOpenCodeProviders } from './catalog.ts';
import { OpenCodeEventReader } from './event-reader.ts';
import { isCompactionSummary, mapOpenCodeMessage } from './messages.ts';
import { mapOpenCodeQuestionRequest } from './parts.ts';

/** The first request about a project sets it up, which may install its plugins. */
const REQUEST_TIMEOUT_MS = 60_000;
/**
 * Shorter than the usual limit, so that stopping a turn isn't held up for a minute by a server
 * that doesn't answer.
 */
const ABORT_TIMEOUT_MS = 5_000;
/** The app plans in its own way. Named in every prompt, they also replace what an earlier prompt withheld. */
const PLAN_TOOLS = ['plan_enter', 'plan_exit'];
/** What a model can't take of these OpenCode replaces by words. */
const SOUND_AND_FILM = /^(?:audio|video)\//i;
/** More messages than one turn leaves behind when it is cut off. */
const LAST_MESSAGES = 20;

/** The first generation, with plain routes. */
export const OPENCODE_PROTOCOL: OpenCodeProtocol = {
  name: 'OpenCode',
  eventRoute: '/global/event',
  readAccountUsage: (environment) => readOpenCodeAccountUsage(environment, 'v1'),
  alwaysLoadsPlugins: true,
  config: openCodeConfig,
  ownFiles: { skills: { paths: ['~/.claude/skills', '~/.agents/skills'] } },
  listProviders: listOpenCodeProviders,

  eventReader(host) {
    // One reader is made for a host and serves the frames passed to the returned function, so call
    // this once for a stream and not for a frame.
    const reader = new OpenCodeEventReader(host);
    return (frame) => reader.read(frame);
  },

  async listCommands(link) {
    return (await commandsOf(link)).flatMap((command) => {
      const name = textOf(command, 'name');
      const about = { description: textOf(command, 'description'), source: textOf(command, 'source') };
      return name ? [withoutAbsent({ name, ...about })] : [];
    });
  },

  async listTools(link, provider, model) {
    // The model is part of the question, so the answer for one model should not be reused for
    // another.
    const query = new URLSearchParams({ provider, model, directory: link.projectPath });
    return recordsIn(await ask(link, 'list agent tools', `/experimental/tool?${query.toString()}`)).flatMap((tool) => {
      const name = textOf(tool, 'id');
      return name
        ? [{ name, description: textOf(tool, 'description') ?? '', inputSchema: fieldsOf(tool, 'parameters') }]
        : [];
    });
  },

  async agentRules(link) {
    // Rules that apply to every tool at once are filtered out, which leaves those that name a
    // tool. An agent without a name is filed under the empty string.
    return new Map(
      recordsIn(await ask(link, 'list agents', '/agent')).map((agent) => [
        textOf(agent, 'name') ?? '',
        readRules(agent['permission'], 'permission', 'pattern', 'action').filter(({ tool }) => tool !== EVERY_TOOL),
      ]),
    );
  },

  async createSession(link, title) {
    // Gives undefined if the answer has no id, so the caller has to check before it uses the
    // session.
    return textOf(fieldsOf(await post(link, 'create session', '/session', { title })), 'id');
  },

  async deleteSession(link, sessionId) {
    await ask(link, 'delete session', route`/session/${sessionId}`, { method: 'DELETE' });
  },

  async forkSession(link, sessionId, messageID) {
    return textOf(fieldsOf(await post(link, 'fork session', route`/session/${sessionId}/fork`, { messageID })), 'id');
  },

  async deleteMessage(link, sessionId, messageId) {
    await ask(link, 'delete message', route`/session/${sessionId}/message/${messageId}`, { method: 'DELETE' });
  },

  async sessionFolder(link, sessionId) {
    return textOf(fieldsOf(await ask(link, 'read session', route`/session/${sessionId}`)), 'directory');
  },

  async hasMessages(link, sessionId) {
    // One message is enough to know, so the rest of the history is not loaded.
    return recordsIn(await ask(link, 'load messages', route`/session/${sessionId}/message?limit=1`)).length > 0;
  },

  async messages(link, sessionId) {
    const entries = recordsIn(await ask(link, 'load messages', route`/session/${sessionId}/message`));
    // An entry that maps to nothing is skipped, so the result may be shorter than the server's
    // list.
    return entries.flatMap((entry) => mapOpenCodeMessage(fieldsOf(entry, 'info'), recordsIn(entry['parts'])) ?? []);
  },

  /** A summary or a command's own sub-agent is pending until a later answer is finished, and comes before that. */
  async giveUpUnfinished(link, sessionId) {
    const messages = route`/session/${sessionId}/message`;
    const last = recordsIn(await ask(link, 'load messages', `${messages}?limit=${LAST_MESSAGES}`));
    // The search runs from the end. If the last finished entry of 20 is at index 16, those at 17,
    // 18 and 19 are handled. If none is finished the index is -1, and the slice starts at 0 and
    // takes them all.
    const finished = last.findLastIndex((entry) => textOf(fieldsOf(entry, 'info'), 'finish'));
    for (const entry of last.slice(finished + 1)) {
      const [info, parts] = [fieldsOf(entry, 'info'), recordsIn(entry['parts'])];
      const message = `${messages}/${String(info['id'])}`;
      // A summary is removed whole, and so is the message that asked for it. Either one left
      // behind would still count as pending.
      if (isCompactionSummary(info) || parts.some(({ type }) => type === 'compaction'))
        await ask(link, 'give up a summary', message, { method: 'DELETE' });
      // The part is rewritten in place under its own id as plain text. What the user asked for
      // stays in the history, but there is no longer a sub-agent to start.
      for (const { id, sessionID, messageID, prompt } of parts.filter(({ type }) => type === 'subtask')) {
        const body = { id, sessionID, messageID, type: 'text', text: prompt };
        await ask(link, 'give up a command', `${message}/part/${String(id)}`, { method: 'PATCH', body });
      }
    }
  },

  async prompt(link, options) {
    // The skill is looked up by the text as typed, before the recap is put in front, because the
    // name is expected at the beginning. The skill's instructions follow the text after an empty
    // line.
    const said = [options.text, ...(await skillCalledBy(link, options.text))].join('\n\n');
    const text = prependHistoryRecap(said, options.historyRecap);
    await sendPrompt(link, 'send prompt', { ...options, text }, options);
  },

  // OpenCode goes on with the model, agent and instructions of the newest message, so a steer repeats the turn's.
  async steer(link, options, running) {
    // `options` gives the new text and attachments, while `running` gives the model, agent,
    // instructions and tools.
    await sendPrompt(link, 'steer active OpenCode session', options, running);
  },

  async runCommand(link, { name: command }, options) {
    const { sessionId, text, settings } = options;
    const model = modelOf(settings);
    // The body of a command has no field for tools, so the limits are set on the session first.
    // Run the other way round, the command could start without them.
    const permission = commandRules(options);
    if (permission.length > 0)
      await ask(link, 'limit the command', route`/session/${sessionId}`, { method: 'PATCH', body: { permission } });
    const body = {
      command,
      agent: agentOf(options),
      arguments: text,
      model: model && `${model.providerID}/${model.modelID}`,
      variant: settings.thinkingLevel,
    };
    // The answer may take as long as the turn, hence 0 in place of the default minute. A default
    // applies only to undefined, so the 0 is passed on.
    await post(link, 'run command', route`/session/${sessionId}/command`, body, 0);
  },

  async compact(link, sessionId, settings) {
    const body = { ...modelOf(settings), auto: false };
    // Only a literal `true` counts as success. Another answer is thrown as an error, even though
    // the request itself went through.
    if ((await post(link, 'compact session', route`/session/${sessionId}/summarize`, body, 0)) !== true)
      throw new Error('OpenCode did not accept the manual compaction request');
  },

  async interrupt(link, sessionId) {
    await post(link, 'stop the turn', route`/session/${sessionId}/abort`, undefined, ABORT_TIMEOUT_MS);
  },

  async isBusy(link, sessionId) {
    // The answer is keyed by session id. A session that isn't in it has no type and counts as
    // idle, while one that waits to retry is still busy.
    const { type } = fieldsOf(await ask(link, 'read session status', '/session/status'), sessionId);
    return type === 'busy' || type === 'retry';
  },

  async replyPermission(link, _sessionId, requestId, reply, message) {
    // The request id alone finds the permission, so the session id of the shared signature is not
    // used here.
    await post(link, 'answer permission', route`/permission/${requestId}/reply`, { reply, message });
  },

  async replyToQuestion(link, _sessionId, requestId, answers) {
    await post(link, 'answer question', route`/question/${requestId}/reply`, { answers });
  },

  async rejectQuestion(link, _sessionId, requestId, isSteered) {
    // A rejection ends the turn, and what the user said meanwhile would go unheard.
    if (isSteered) await post(link, 'dismiss question', route`/question/${requestId}/reply`, { answers: [] });
    else await post(link, 'dismiss question', route`/question/${requestId}/reject`);
  },

  async pendingQuestions(link) {
    const requests = recordsIn(await ask(link, 'list pending questions', '/question'));
    return requests.flatMap((request) => mapOpenCodeQuestionRequest(request) ?? []);
  },
};

/** None when the server refuses to list them. */
async function commandsOf(link: Link): Promise<UnknownRecord[]> {
  try {
    return recordsIn(await ask(link, 'list commands', '/command'));
  } catch (error) {
    // `ask` wraps a refusal in the same class, which is what makes this test work. Other failures
    // are passed on, so they aren't mistaken for an empty list.
    if (error instanceof OpenCodeRequestError) return [];
    throw error;
  }
}

/** The instructions of the skill that a message begins with, if it does. */
async function skillCalledBy(link: Link, text: string): Promise<string[]> {
  const called = calledName(text);
  // The list is fetched only if the text begins with a name, which spares ordinary prompts a
  // request.
  const commands = called ? await commandsOf(link) : [];
  return commands.flatMap(
    (each) => (each['name'] === called && each['source'] === 'skill' && textOf(each, 'template')) || [],
  );
}

async function sendPrompt(
  link: Link,
  doing: string,
  { sessionId, text, attachments, userMessageId }: TurnSendOptions,
  turn: TurnSendOptions | undefined,
): Promise<void> {
  // The message id comes from the caller, so the app can recognise its own message later. Without
  // a turn, the fields from `model` to `tools` are left out altogether, not sent empty.
  await post(link, doing, route`/session/${sessionId}/prompt_async`, {
    messageID: userMessageId,
    parts: [{ type: 'text', text }, ...(await attachmentParts(attachments, link.projectPath, SOUND_AND_FILM))],
    ...(turn && {
      model: modelOf(turn.settings),
      variant: turn.settings.thinkingLevel,
      system: systemPromptOf(turn) || undefined,
      agent: agentOf(turn),
      // Never true, which would let the tool run unasked.
      tools: Object.fromEntries([...PLAN_TOOLS, ...withheldTools(turn)].map((tool) => [tool, false])),
    }),
  });
}

/**
 * Leaving out the limit gives the default, and an explicit 0 is kept.
 */
function post(
  link: Link,
  doing: string,
  path: string,
  body?: unknown,
  timeoutMs = REQUEST_TIMEOUT_MS,
): Promise<unknown> {
  return ask(link, doing, path, { method: 'POST', body, timeoutMs });
}

async function ask(
  { server, projectPath }: Link,
  doing: string,
  path: string,
  options: RequestOptions = {},
): Promise<unknown> {
  // A path may hold characters that a header can't carry, so it is encoded.
  const headers = { 'x-opencode-directory': encodeURIComponent(projectPath) };
  try {
    // The default limit comes before the options, so a caller can change it. The headers come
    // last, so the project can't be replaced by accident.
    return await server.client.json(path, { timeoutMs: REQUEST_TIMEOUT_MS, ...options, headers });
  } catch (error) {
    if (!(error instanceof OpenCodeRequestError)) throw error;
    // Status and tag are kept, so callers can still tell the cases apart, and only the message
    // gains what was being done.
    throw new OpenCodeRequestError(error.status, error.tag, `Failed to ${doing}: ${errorText(error)}`);
  }
}
