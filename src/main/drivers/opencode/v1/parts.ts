/*
 * Maps the loosely typed parts, tool states and question requests of the wire to the app's own
 * message types. A part is dispatched on its `type`, and a tool call is split further into a
 * sub-agent, a question or a plain tool. Tool states are normalised first, and the later steps
 * read only that normalised form. Delegated tasks come in three shapes, a subtask part, a `task`
 * call and a synthetic text, and they end up as the same kind of activity. Unknown or not yet
 * usable input gives undefined, which callers must expect.
 */
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { OPENCODE_HARNESS_ID } from '../../../../lib/opencode-version.ts';
import type { QuestionRequest } from '../../../../lib/types/agent-event.ts';
import {
  ACTIVITY_STATUSES,
  type AgentPart,
  type AgentQuestion,
  type SubagentActivity,
  type ToolState,
} from '../../../../lib/types/agent-message.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf, textsIn } from '../../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { fieldsOf, mapOpenCodeUsage, questionOption, recordsIn, reportedCost, withOutcome } from '../wire.ts';

/**
 * Stands in where a delegated task comes without a description.
 */
const DELEGATED_TASK = 'Delegated task';
/**
 * The pattern is anchored at both ends, so text around the envelope makes it no match. The groups
 * are id, state, summary, tag and body, and `\4` demands that the closing tag be the same as the
 * opening one. The body is matched greedily, so it may hold line breaks and even a closing tag of
 * its own. The destructuring in `parseTaskEnvelope` depends on this order of groups.
 */
const TASK_ENVELOPE =
  /^<task id="([^"]+)" state="(running|completed|error)">\n(?:<summary>([^]*?)<\/summary>\n)?<(task_result|task_error)>\n([^]*)\n<\/\4>\n<\/task>$/;

/** How OpenCode writes the outcome of a delegated task. */
interface TaskEnvelope {
  id: string;
  state: 'running' | 'completed' | 'error';
  summary: string | undefined;
  text: string;
}

/**
 * Gives undefined for a value that is no record, for the text that resumes after a compaction and
 * for types without a case here. A missing id becomes an empty string instead of dropping the
 * part.
 */
export function mapOpenCodePart(part: unknown): AgentPart | undefined {
  if (!isRecord(part) || isCompactionContinuePart(part)) return undefined;
  const ids = { id: textOf(part, 'id') ?? '', messageID: textOf(part, 'messageID') ?? '' };
  const text = textOf(part, 'text') ?? '';
  switch (part['type']) {
    case 'text': {
      // Only synthetic text is tried as an envelope, so a user who pastes the same markup still
      // sees it as text.
      const envelope = part['synthetic'] === true ? parseTaskEnvelope(text) : undefined;
      return envelope
        ? { type: 'subagent', ...ids, activity: backgroundResult(envelope) }
        : { type: 'text', ...ids, text };
    }
    case 'reasoning': {
      // Start and end are read apart, since a part still being written may have only a start. With
      // neither, the `time` field is left out altogether.
      const time = withoutAbsent({
        start: numberOf(fieldsOf(part, 'time'), 'start'),
        end: numberOf(fieldsOf(part, 'time'), 'end'),
      });
      const summary = textOf(part, 'summary');
      return {
        type: 'reasoning',
        ...ids,
        text,
        ...(summary && { summary }),
        ...(Object.keys(time).length > 0 && { time }),
      };
    }
    case 'tool':
      return mapToolPart(part, ids);
    // The request to delegate, before there is a child session, hence always pending and without a
    // session id.
    case 'subtask':
      return {
        type: 'subagent',
        ...ids,
        activity: withoutAbsent({
          status: 'pending',
          agent: textOf(part, 'agent') ?? '',
          description: textOf(part, 'description') ?? DELEGATED_TASK,
          prompt: textOf(part, 'prompt'),
          providerId: textOf(fieldsOf(part, 'model'), 'providerID'),
          modelId: textOf(fieldsOf(part, 'model'), 'modelID'),
          background: false,
        }),
      };
    case 'file':
      return withoutAbsent({
        type: 'file',
        ...ids,
        mime: textOf(part, 'mime') ?? '',
        url: textOf(part, 'url') ?? '',
        filename: textOf(part, 'filename'),
      });
    case 'step-start':
      return { type: 'step-start', ...ids };
    case 'step-finish':
      return withoutAbsent({
        type: 'step-finish',
        ...ids,
        reason: textOf(part, 'reason') ?? '',
        cost: reportedCost(part),
        ...mapOpenCodeUsage(part['tokens']),
      });
    case 'compaction':
      return { type: 'compaction', ...ids, auto: part['auto'] === true, overflow: part['overflow'] === true };
    default:
      return undefined;
  }
}

/** The words by which OpenCode has the model go on after a compaction. */
export function isCompactionContinuePart(part: UnknownRecord): boolean {
  return part['type'] === 'text' && fieldsOf(part, 'metadata')['compaction_continue'] === true;
}

/**
 * Shared by the mapping of tool parts and open to other callers. An unknown status counts as
 * pending. Input may come as a record or as JSON text, and both end up as fields. An end without a
 * start is dropped together with the whole time.
 */
export function mapOpenCodeToolState(state: UnknownRecord): ToolState {
  const { input } = state;
  const start = numberOf(fieldsOf(state, 'time'), 'start');
  const told = withoutAbsent<ToolState>({
    status: ACTIVITY_STATUSES.find((status) => status === state['status']) ?? 'pending',
    input: fieldsOf(typeof input === 'string' ? parseJson(input) : input),
    title: textOf(state, 'title'),
    output: textOf(state, 'output'),
    error: textOf(state, 'error'),
    metadata: recordOf(state, 'metadata'),
    time: start === undefined ? undefined : withoutAbsent({ start, end: numberOf(fieldsOf(state, 'time'), 'end') }),
  });
  return withOutcome(told);
}

/**
 * Needs both ids and at least one question with a prompt, otherwise there is nothing to show or to
 * answer. In a request that passes, a question without a prompt shows its header, or `?` if that
 * is missing too.
 */
export function mapOpenCodeQuestionRequest(request: UnknownRecord): QuestionRequest | undefined {
  const [requestId, sessionId] = [textOf(request, 'id', 'requestID'), textOf(request, 'sessionID')];
  const questions = recordsIn(request['questions']).map(mapQuestion);
  if (!requestId || !sessionId || !questions.some(({ prompt }) => prompt)) return undefined;
  const tool = recordOf(request, 'tool');
  return {
    requestId,
    sessionId,
    // Answers go back by their place, so a question without words keeps its own.
    questions: questions.map((question) => ({ ...question, prompt: question.prompt || (question.header ?? '?') })),
    ...(tool && { tool: { messageID: textOf(tool, 'messageID') ?? '', callID: textOf(tool, 'callID') ?? '' } }),
  };
}

/**
 * Serves both pending requests and `question` tool calls, so it accepts either spelling of the
 * prompt.
 */
function mapQuestion(question: UnknownRecord): AgentQuestion {
  // The two lists are read as one. A plain string is its own label, a record gives its `label`,
  // and entries without a label are left out. From `['Yes', { label: 'No' }]` the options are
  // `Yes` and `No`, but only `No` is a rich option.
  const entries = [...(listOf(question, 'options') ?? []), ...(listOf(question, 'richOptions') ?? [])];
  const labelOf = (entry: unknown) => (typeof entry === 'string' ? entry : textOf(fieldsOf(entry), 'label'));
  const options = entries.flatMap((entry) => labelOf(entry) || []);
  const richOptions = recordsIn(entries).flatMap((entry) => {
    const label = labelOf(entry);
    return label ? [questionOption(label, entry)] : [];
  });
  // Empty lists become undefined, so a question without choices has no option fields. A free
  // answer is allowed unless `custom` is exactly false.
  return withoutAbsent({
    prompt: textOf(question, 'question', 'prompt')?.trim() ?? '',
    header: textOf(question, 'header'),
    description: textOf(question, 'description'),
    options: options.length > 0 ? options : undefined,
    richOptions: richOptions.length > 0 ? richOptions : undefined,
    multiple: question['multiple'] === true,
    custom: question['custom'] !== false,
  });
}

function mapToolPart(part: UnknownRecord, ids: { id: string; messageID: string }): AgentPart | undefined {
  const state = mapOpenCodeToolState(fieldsOf(part, 'state'));
  const [tool = '', callID = ''] = [textOf(part, 'tool'), textOf(part, 'callID')];
  if (tool === 'task') {
    // The state's metadata is spread last, so it wins over the part's own where both have a key.
    const activity = taskActivity(state, { ...fieldsOf(part, 'metadata'), ...state.metadata });
    return { type: 'subagent', ...ids, ...(callID && { callID }), activity };
  }
  if (tool !== 'question' && tool !== 'ask') return { type: 'tool', ...ids, callID, tool, state };
  // Only the first question of a call is shown. Without a list, the input itself is read as the
  // question.
  const question = mapQuestion(recordsIn(state.input['questions'])[0] ?? state.input);
  // The call is announced before its input.
  if (!question.prompt) return undefined;
  // Answers are a list for each question, so `[['Red', 'Blue']]` gives `Red, Blue`. If that comes
  // out empty, the tool's output serves as the answer.
  const answer = textsIn(listOf(state.metadata ?? {}, 'answers')?.[0]).join(', ') || state.output;
  return {
    type: 'question',
    ...ids,
    ...(callID && { callID }),
    question: { ...question, ...(answer && { answer }), rawInput: JSON.stringify(state.input) },
  };
}

/**
 * Joins three sources: the call's input, its metadata and the envelope in its output. For the
 * child session the metadata comes first, then the envelope, then the `task_id` of the input.
 */
function taskActivity({ input, time, ...state }: ToolState, metadata: UnknownRecord): SubagentActivity {
  const envelope = parseTaskEnvelope(state.output ?? '');
  // A task in the background goes on after its call has returned.
  const status = state.status === 'completed' ? (envelope?.state ?? 'completed') : state.status;
  // While the envelope says `running`, its body is not a result, so the output stays undefined and
  // the end time of the call is dropped. Otherwise the task would look finished as soon as the
  // call returned. A call that is completed with an envelope in state `error` becomes an error,
  // with the envelope's text as its message.
  return withoutAbsent({
    status,
    agent: textOf(input, 'subagent_type') ?? '',
    description: textOf(input, 'description') || state.title || envelope?.summary || DELEGATED_TASK,
    prompt: textOf(input, 'prompt'),
    harnessId: OPENCODE_HARNESS_ID,
    childSessionId: textOf(metadata, 'sessionId') ?? envelope?.id ?? textOf(input, 'task_id'),
    providerTaskId: textOf(metadata, 'jobId') ?? textOf(input, 'task_id'),
    providerId: textOf(fieldsOf(metadata, 'model'), 'providerID'),
    modelId: textOf(fieldsOf(metadata, 'model'), 'modelID'),
    background: metadata['background'] === true || input['background'] === true,
    output: envelope?.state === 'running' ? undefined : (envelope?.text ?? state.output),
    error: status === 'error' ? (envelope?.text ?? state.error ?? 'Sub-agent task failed') : undefined,
    time: time && status === 'running' ? { start: time.start } : time,
  });
}

/**
 * For a background task that reports back in a synthetic text. The agent isn't named there, so it
 * stays empty. `Background task completed: Fix tests` is shown as `Fix tests`, and a failed task
 * carries its text both as output and as error.
 */
function backgroundResult({ id, state, summary, text }: TaskEnvelope): SubagentActivity {
  return {
    status: state,
    agent: '',
    description: summary?.replace(/^Background task (?:completed|failed):\s*/i, '').trim() ?? DELEGATED_TASK,
    childSessionId: id,
    background: true,
    ...(state !== 'running' && { output: text }),
    ...(state === 'error' && { error: text }),
  };
}

function parseTaskEnvelope(output: string): TaskEnvelope | undefined {
  // Without a match the array is empty and the id undefined. The id is the test because a match
  // can't have an empty one, while summary and body may be missing or empty.
  const [, id, state, summary, , text = ''] = TASK_ENVELOPE.exec(output) ?? [];
  if (id === undefined) return undefined;
  return { id, state: state === 'running' || state === 'error' ? state : 'completed', summary, text };
}
