/*
 * Runs OpenCode as a program of its own, one `opencode run` for a turn, and turns the JSON lines
 * it prints into the app's messages and events. The account part pairs the files to take along
 * with the variables that point OpenCode at their new places. A run's lines go in order through
 * one reader, which remembers how the last step ended, so its closing questions make sense only
 * after the last line. Results build on the session's stored messages, so each result must be
 * stored before the next line is mapped.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { CUT_ANSWER } from '../../../lib/conversation/cut-answer.ts';
import { messageTokens } from '../../../lib/conversation/message-tokens.ts';
import { sumUsage } from '../../../lib/conversation/turn-usage.ts';
import type { AgentMessage, StepFinishPart } from '../../../lib/types/agent-message.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import { isOpenCodeV2Version, OPENCODE_HARNESS_ID } from '../../../lib/opencode-version.ts';
import { mimeTypeForPath } from '../../../lib/formats/mime-types.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { isPictureForModels } from '../attachment-reference.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { type Elsewhere, filesIn, option } from '../elsewhere.ts';
import { joinResults } from '../headless/run-message.ts';
import { mapOpenCodePart } from './v1/parts.ts';
import { fieldsOf, openCodeIssue } from './wire.ts';

export const elsewhere: Elsewhere = {
  account(local, root) {
    const data = local['XDG_DATA_HOME'] ?? join(homedir(), '.local/share');
    const config = local['XDG_CONFIG_HOME'] ?? join(homedir(), '.config');
    // The `data/` and `config/` prefixes of the targets must match XDG_DATA_HOME and
    // XDG_CONFIG_HOME below, or OpenCode won't find the files.
    const credentials = filesIn(data, ['opencode/auth.json']).map((file) => ({ ...file, target: `data/${file.name}` }));
    const settings = ['opencode.json', 'opencode.jsonc'].map((name) => ({
      name: `config/${name}`,
      source: join(config, 'opencode', name),
      target: `config/opencode/${name}`,
      isCredential: false,
    }));
    return {
      files: [...credentials, ...settings],
      environment: {
        XDG_DATA_HOME: `${root}/data`,
        XDG_CONFIG_HOME: `${root}/config`,
        XDG_STATE_HOME: `${root}/state`,
        XDG_CACHE_HOME: `${root}/cache`,
        OPENCODE_CONFIG_DIR: `${root}/config/opencode`,
      },
    };
  },
  run({ modelId, providerId, nativeSessionId, paths, prompt, version, isFree }) {
    // An unknown version counts as the second generation and gets `--standalone`.
    const isFirstGeneration = version !== undefined && !isOpenCodeV2Version(version);
    // Model `m` of provider `p` becomes `p/m`; an id that already has a slash, or comes without a
    // provider, stays as it is.
    const model = modelId && (modelId.includes('/') || !providerId ? modelId : `${providerId}/${modelId}`);
    // The `--` ends the options, so a prompt that starts with a dash is still read as text.
    return {
      args: [
        'run',
        // Else a service in the background does the work, which no stop of this program ends.
        ...(isFirstGeneration ? [] : ['--standalone', ...(isFree ? ['--auto'] : [])]),
        '--format',
        'json',
        ...option('--session', nativeSessionId),
        ...option('--model', model),
        ...paths.filter(isHandedOn).flatMap((path) => ['--file', path]),
        '--',
        prompt,
      ],
    };
  },
  records(session, run) {
    /** Why the last step ended; undefined when it failed. */
    let end: string | undefined;
    return {
      map(record) {
        const part = isRecord(record) ? recordOf(record, 'part') : undefined;
        // A later step overwrites an earlier one: `tool-calls` and then `stop` counts as answered.
        // An error clears it, so a failed run isn't also reported as cut off.
        if (part?.['type'] === 'step-finish') end = textOf(part, 'reason');
        else if (isRecord(record) && record['type'] === 'error') end = undefined;
        return mapRecord(record, session, run.id);
      },
      // Behind a call OpenCode goes on by itself; else it ends there without a word.
      close: () => (end === 'length' ? failed(session.id, CUT_ANSWER) : {}),
      hasAnswered: () => end === 'stop',
    };
  },
  endsConversation: (failure) => failure.includes('Session not found'),
};

/** A turn with another file ends as a failed one. The prompt names them all. */
function isHandedOn(path: string): boolean {
  const mime = mimeTypeForPath(path);
  return isPictureForModels({ mime }) || /^(?:text\/|application\/(?:json|pdf))/.test(mime);
}

function failed(sessionId: string, error: unknown): CliParseResult {
  const issue = openCodeIssue(error, 'The OpenCode session failed');
  return { events: [{ type: 'session.error', sessionId, error: issue.message, issue }] };
}

/** One line of `opencode run --format json`. All of a run's parts make one message. */
function mapRecord(value: unknown, session: CliSessionRecord, runId: string): CliParseResult | undefined {
  if (!isRecord(value)) return undefined;
  const sessionId = session.id;
  const nativeSessionId = textOf(value, 'sessionID');
  const native: CliParseResult = nativeSessionId ? { nativeSessionId } : {};
  // The native session id goes along even with an error or a part that can't be mapped, so it
  // isn't lost when a run fails early.
  if (value['type'] === 'error') return { ...native, ...failed(sessionId, value['error']) };
  const messageId = `${runId}:assistant`;
  const received = recordOf(value, 'part');
  const part = received && mapOpenCodePart(ownPart(received, runId, messageId));
  if (!part) return native;
  // The message is announced once, with the first part that can be mapped; later parts find it in
  // the session by the id made from the run.
  const known = session.messages.find(({ id }) => id === messageId);
  const message: AgentMessage = known ?? {
    id: messageId,
    role: 'assistant',
    createdAt: Date.now(),
    parts: [],
    harnessId: OPENCODE_HARNESS_ID,
  };
  return joinResults(
    native,
    known ? {} : { messages: [message] },
    part.type === 'step-finish' ? figuresAfter(part, message, sessionId) : {},
    { events: [{ type: 'message.part.updated', sessionId, part }] },
  );
}

/** Each step tells what it used itself, and the message is all of them. */
function figuresAfter(step: StepFinishPart, message: AgentMessage, sessionId: string): CliParseResult {
  const earlier = message.parts.filter((part): part is StepFinishPart => part.type === 'step-finish');
  // A step that is told again replaces its earlier self instead of counting twice: costs of 1 and
  // 2, with the second told again as 3, make 4.
  const steps = [...earlier.filter(({ id }) => id !== step.id), step];
  const normalizedUsage = sumUsage(steps.flatMap((each) => each.normalizedUsage ?? []));
  if (!normalizedUsage) return {};
  // A cost of 0 is kept and a missing one dropped. With none left the sum is skipped, as `reduce`
  // without a start value throws on an empty list.
  const costs = steps.flatMap(({ cost }) => cost ?? []);
  const completedAt = Date.now();
  // Tokens and cost cover the whole message, but `contextUsed` is this step's own total. A step
  // that ends in `tool-calls` leaves the message open, since another is to follow.
  return {
    messages: [
      {
        ...message,
        ...(costs.length > 0 && {
          cost: costs.reduce((sum, cost) => sum + cost),
          costProvenance: { source: 'provider', currency: 'USD', capturedAt: completedAt },
        }),
        ...(step.reason !== 'tool-calls' && { completedAt }),
      },
    ],
    events: [
      withoutAbsent({
        type: 'usage.updated',
        sessionId,
        messageId: message.id,
        tokens: messageTokens(normalizedUsage, normalizedUsage.rawTotal),
        normalizedUsage,
        contextUsed: step.tokens?.total,
      }),
    ],
  };
}

/** The second generation wraps what a tool tells beside its output once more. */
function ownPart(part: UnknownRecord, runId: string, messageID: string): UnknownRecord {
  // Lifts `state.metadata.metadata` up to `state.metadata`; a part without the inner record keeps
  // its state untouched.
  const metadata = recordOf(fieldsOf(part, 'state', 'metadata'), 'metadata');
  // The run's id in front keeps parts of different runs apart: `p1` in run `r1` becomes `r1:p1`,
  // and a text part without an id `r1:text`. Both ids come after the spread so that they replace
  // OpenCode's own.
  return {
    ...part,
    ...(metadata && { state: { ...recordOf(part, 'state'), metadata } }),
    id: `${runId}:${textOf(part, 'id') ?? textOf(part, 'type') ?? 'part'}`,
    messageID,
  };
}
