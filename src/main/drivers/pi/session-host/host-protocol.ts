/*
 * Defines the line protocol between the app and a session host, and parses the requests that
 * arrive on it. A line is first checked as an envelope with an id and a command, then the command
 * is rebuilt field by field, so unknown fields do not get through. The result is either a typed
 * request or an error, with the id and session where they could be read. The remaining types
 * describe what a host writes back.
 */
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import type { PiDialogAnswer, PiImage } from '../pi-client.ts';
import { parsePiThinkingLevel, type PiThinkingLevel } from '../pi-thinking.ts';

/**
 * Only `cwd` is required. The flags are typed as true or absent, so there is no separate false to
 * handle.
 */
export interface CreateSessionCommand {
  type: 'create_session';
  cwd: string;
  agentDir?: string;
  /** A transcript to go on with. */
  sessionPath?: string;
  extensionPaths?: string[];
  tools?: string[];
  model?: { provider: string; id: string };
  thinkingLevel?: PiThinkingLevel;
  dialogs?: true;
  /** Pi may load the project's own extensions and settings. */
  projectTrusted?: true;
  parentSessionId?: string;
  /** Reaches every session of the host, so it holds nothing that is one session's own. */
  sessionEnv?: Record<string, string>;
}

/**
 * Commands that carry nothing but their type. The list serves both the type below and the lookup
 * in `parseHostCommand`, so adding a name here extends both.
 */
const PLAIN_COMMANDS = [
  'abort',
  'clear_queue',
  'get_state',
  'get_messages',
  'get_session_stats',
  'get_available_models',
  'get_commands',
  'new_session',
  'dispose_session',
  'list_sessions',
] as const;

export type PiHostCommand =
  | CreateSessionCommand
  | { type: (typeof PLAIN_COMMANDS)[number] }
  | { type: 'prompt'; message: string; images?: PiImage[]; streamingBehavior?: 'steer' | 'followUp' }
  | { type: 'steer' | 'follow_up'; message: string; images?: PiImage[] }
  | { type: 'set_model'; provider: string; modelId: string }
  | { type: 'set_thinking_level'; level: PiThinkingLevel }
  | { type: 'set_auto_compaction' | 'set_auto_retry'; enabled: boolean }
  | { type: 'switch_session'; sessionPath: string }
  | { type: 'compact'; instructions?: string }
  | { type: 'ui_response'; requestId: string; response: PiDialogAnswer };

export interface PiHostRequest {
  id: string;
  /** The app's key of the session, which stays the same over every transcript and host. */
  sessionId?: string;
  command: PiHostCommand;
}

export interface PiHostSessionState {
  sessionId: string;
  nativeSessionId: string;
  /** Absent until Pi has written the transcript. */
  sessionFile?: string;
  cwd: string;
  agentDir: string;
  model?: { provider: string; id: string };
  thinkingLevel: string;
  isStreaming: boolean;
  isCompacting: boolean;
  messageCount: number;
  pendingMessageCount: number;
}

/** What a host writes, one to a line. */
export type PiHostLine =
  | { type: 'response'; id: string; sessionId?: string; ok: boolean; data?: unknown; error?: string }
  | { type: 'event'; sessionId: string; event: UnknownRecord }
  | { type: 'ui_request'; sessionId: string; request: UnknownRecord }
  | { type: 'host_notice'; sessionId?: string; level: 'error'; message: string };

/**
 * Tell the two apart by the presence of `request` or `error`. An `id` beside the error lets a
 * refusal be matched to its request.
 */
export type ParsedHostLine = { request: PiHostRequest } | { error: string; id?: string; sessionId?: string };

/**
 * Checks run from the outside in, since each later error can name more of the request than the one
 * before. Input that is faulty is reported in the result and not thrown.
 */
export function parseHostLine(line: string): ParsedHostLine {
  const record = parseJson(line);
  if (!isRecord(record) || record['type'] !== 'request') return { error: 'Unparseable request line' };
  const [id, sessionId, written] = [textOf(record, 'id'), textOf(record, 'sessionId'), recordOf(record, 'command')];
  if (id === undefined) return { error: 'Request has no id' };
  // Built once the id is known, and shared by the later refusals and the request. An absent
  // session leaves no key behind.
  const address = withoutAbsent({ id, sessionId });
  if (!written) return { ...address, error: 'Request has no command' };
  const command = parseHostCommand(written);
  // An unknown type and a known one with missing fields end up here alike, so the message names
  // the type but not the field.
  if (!command) return { ...address, error: `Unsupported command: ${textOf(written, 'type') ?? 'unknown'}` };
  // The parser sets optional fields to undefined freely, and they are removed here in one place.
  // Callers of `parseHostCommand` itself still see those keys.
  return { request: { ...address, command: withoutAbsent(command) } };
}

/** Nothing for an unknown command, or one that lacks what it needs. A faulty optional field counts as absent. */
export function parseHostCommand(command: UnknownRecord): PiHostCommand | undefined {
  const { type, enabled, streamingBehavior } = command;
  const text = (field: string) => textOf(command, field);
  const message = text('message');
  switch (type) {
    case 'create_session':
      return parseCreation(command);
    case 'prompt': {
      // Any other value yields undefined, so the prompt goes through without a streaming behavior
      // instead of being refused.
      const behavior = (['steer', 'followUp'] as const).find((each) => each === streamingBehavior);
      if (message === undefined) return undefined;
      return { type, message, images: imagesField(command), streamingBehavior: behavior };
    }
    case 'steer':
    case 'follow_up':
      return message === undefined ? undefined : { type, message, images: imagesField(command) };
    case 'set_model': {
      const [provider, modelId] = [text('provider'), text('modelId')];
      // Both parts are needed, and an empty text counts as missing.
      return provider && modelId ? { type, provider, modelId } : undefined;
    }
    case 'set_thinking_level': {
      const level = parsePiThinkingLevel(command['level']);
      return level && { type, level };
    }
    case 'set_auto_compaction':
    case 'set_auto_retry':
      // Tested by type and not by truth, because false is a valid request to switch the setting
      // off.
      return typeof enabled === 'boolean' ? { type, enabled } : undefined;
    case 'switch_session': {
      const sessionPath = text('sessionPath');
      return sessionPath ? { type, sessionPath } : undefined;
    }
    case 'compact':
      // Instructions are optional, so this command is not refused for lack of them.
      return { type, instructions: text('instructions') };
    case 'ui_response': {
      const [requestId, response] = [text('requestId'), uiResponseField(command)];
      return requestId && response ? { type, requestId, response } : undefined;
    }
    default: {
      // Looking the name up narrows the type to the listed ones. A fresh object is returned, so
      // extra fields in the request are dropped.
      const plain = PLAIN_COMMANDS.find((each) => each === type);
      return plain && { type: plain };
    }
  }
}

/**
 * Refuses the creation only when `cwd` is missing or empty; other faulty fields become absent.
 */
function parseCreation(command: UnknownRecord): CreateSessionCommand | undefined {
  const cwd = textOf(command, 'cwd');
  if (!cwd) return undefined;
  // Entries that are not strings are dropped one by one, so `["a", 1]` becomes `["a"]`. A list
  // left without entries stays an empty list, which is not the same as absent.
  const texts = (field: string) => listOf(command, field)?.filter((each) => typeof each === 'string');
  // Variables with a value that is not a string are left out, while the rest of the set is kept.
  const variables = recordOf(command, 'sessionEnv');
  // The two flags accept only a literal true, so 1 or "true" does not make a project trusted or
  // turn dialogs on.
  return {
    type: 'create_session',
    cwd,
    agentDir: textOf(command, 'agentDir'),
    sessionPath: textOf(command, 'sessionPath'),
    extensionPaths: texts('extensionPaths'),
    tools: texts('tools'),
    model: modelField(command),
    thinkingLevel: parsePiThinkingLevel(command['thinkingLevel']),
    dialogs: command['dialogs'] === true || undefined,
    projectTrusted: command['projectTrusted'] === true || undefined,
    parentSessionId: textOf(command, 'parentSessionId'),
    sessionEnv:
      variables &&
      Object.fromEntries(
        Object.entries(variables).flatMap(([name, value]) => (typeof value === 'string' ? [[name, value]] : [])),
      ),
  };
}

/**
 * A provider without a model id, or the reverse, is no usable choice, so half a pair gives
 * undefined.
 */
export function modelField(record: UnknownRecord): CreateSessionCommand['model'] {
  const model = recordOf(record, 'model') ?? {};
  const [provider, id] = [textOf(model, 'provider'), textOf(model, 'id')];
  return provider && id ? { provider, id } : undefined;
}

/** All of them or none. */
function imagesField(command: UnknownRecord): PiImage[] | undefined {
  // Comparing the lengths shows whether an image was dropped. One good and one faulty image give 1
  // against 2, so none is passed on. Without a list both sides are undefined and so is the result.
  const listed = listOf(command, 'images');
  const images = listed?.filter(isRecord).flatMap((image): PiImage[] => {
    const [data, mimeType] = [textOf(image, 'data'), textOf(image, 'mimeType')];
    return image['type'] === 'image' && data && mimeType ? [{ type: 'image', data, mimeType }] : [];
  });
  return images?.length === listed?.length ? images : undefined;
}

/**
 * The order decides when several answers are present: cancelling wins over a confirmation, and
 * that over a value. A `cancelled` of false is no answer, so the other fields are looked at, while
 * a `confirmed` of false is one.
 */
function uiResponseField(command: UnknownRecord): PiDialogAnswer | undefined {
  const { cancelled, confirmed, value } = recordOf(command, 'response') ?? {};
  if (cancelled === true) return { cancelled };
  if (typeof confirmed === 'boolean') return { confirmed };
  return typeof value === 'string' ? { value } : undefined;
}
