/*
 * Builds and updates the card that stands for a worker in its parent's transcript. The call that
 * starts the worker gives a pending card; what is heard later is first reduced to a partial
 * activity and then laid over that card. Cards are not changed in place: each update returns a new
 * one, which the caller has to publish.
 */
import { parseJson } from '../../../lib/formats/parse-json.ts';
import {
  ACTIVITY_STATUSES,
  type ActivityStatus,
  type AgentMessage,
  type SubagentActivity,
  type SubagentPart,
} from '../../../lib/types/agent-message.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { SUBAGENT_MARKER } from './pi-markers.ts';
import { parsePiThinkingLevel } from './pi-thinking.ts';

type ActivityPatch = Partial<SubagentActivity>;

export function isTerminal(status: ActivityStatus): boolean {
  return status !== 'pending' && status !== 'running';
}

/** The card of a call that starts a worker. */
export function tdlSubagentPart(messageID: string, callID: string, input: UnknownRecord): SubagentPart {
  const purpose = textOf(input, 'purpose') || 'sub-agent';
  return {
    id: `pi-subagent-${callID}`,
    messageID,
    type: 'subagent',
    callID,
    activity: withoutAbsent({
      status: 'pending',
      agent: purpose,
      description: purpose,
      prompt: textOf(input, 'instructions'),
      harnessId: 'pi',
      background: input['background'] === true,
    }),
  };
}

/** A card that has ended keeps how it ended, and still takes the report that comes later. */
export function withActivity(card: SubagentPart, patch: ActivityPatch): SubagentPart {
  const { activity } = card;
  // An ended status wins over the patch: a card that is 'completed' stays so when 'running'
  // arrives, while an output in the same patch is still taken.
  const status = isTerminal(activity.status) ? activity.status : (patch.status ?? activity.status);
  const start = activity.time?.start ?? Date.now();
  // The end is stamped by the first update that finds the card ended, and later ones keep it.
  const time = isTerminal(status) ? { start, end: activity.time?.end ?? Date.now() } : { start };
  // Status and time stand last, so the values worked out above override those in the patch.
  return { ...card, activity: { ...activity, ...withoutAbsent(patch), status, time } };
}

/**
 * Without an agentId the payload counts as no report at all, and the caller gets undefined instead
 * of an empty patch.
 */
export function subagentActivityFromPayload(payload: unknown): ActivityPatch | undefined {
  if (!isRecord(payload) || !textOf(payload, 'agentId')) return undefined;
  const text = (field: string) => textOf(payload, field);
  const files = listOf(payload, 'files')?.filter((file) => typeof file === 'string');
  const sessionFile = text('sessionFile');
  return withoutAbsent({
    status: ACTIVITY_STATUSES.find((status) => status === payload['status']),
    agent: text('purpose'),
    description: text('purpose'),
    childSessionId: text('childSessionId'),
    modelId: text('model'),
    thinkingLevel: parsePiThinkingLevel(payload['thinkingLevel']),
    files: files?.length ? files : undefined,
    output: text('output'),
    error: text('error'),
    agentId: text('agentId'),
    sessionFile,
    metadata: sessionFile === undefined ? undefined : { sessionFile },
  });
}

/** What the output of the call says: a worker's report, or why there is no worker. */
export function spawnResultPatch(output = ''): ActivityPatch | undefined {
  // Once the marker is there, an unusable payload gives undefined; the text is not tried as an
  // error as well.
  if (output.startsWith(SUBAGENT_MARKER))
    return subagentActivityFromPayload(parseJson(output.slice(SUBAGENT_MARKER.length)));
  // Output such as {"error":"no model"} ends the card with that text; any other output gives no
  // patch.
  const failure = parseJson(output);
  const error = isRecord(failure) && textOf(failure, 'error');
  return error ? { status: 'error', error, background: false } : undefined;
}

export function findSubagentPartByChildSession(
  messages: readonly AgentMessage[],
  childSessionId: string | undefined,
): SubagentPart | undefined {
  // Without this check an undefined id would match a card whose worker has no session yet.
  if (childSessionId === undefined) return undefined;
  return messages
    .flatMap(({ parts }) => parts.filter((part) => part.type === 'subagent'))
    .findLast(({ activity }) => activity.childSessionId === childSessionId);
}
