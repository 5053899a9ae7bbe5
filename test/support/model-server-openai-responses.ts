/*
 * Puts a scripted answer into the form of OpenAI's Responses API, whole or as events. `responseOf`
 * makes the finished response, with one output item per part; `stream` announces it empty, plays
 * each item and ends with the complete response. Reasoning and text travel as deltas between the
 * opening and closing of their item, while a tool call is already whole when its item opens.
 */
import { isRecord, type UnknownRecord } from '../../src/lib/validation.ts';
import type { AnswerPart, ModelApi, ModelUsage } from './model-server.ts';

let serial = 0;

/** OpenAI's newer interface, as Codex uses it. */
export const openAiResponses: ModelApi = {
  path: /\/responses$/,

  /** A server's tools come as a group under its name. */
  offeredTools({ tools }) {
    // A group `files` with a tool `read` gives `files/read`, the form that `itemOf` takes apart
    // again. A tool without a name goes by its type.
    return (Array.isArray(tools) ? tools : [])
      .filter(isRecord)
      .flatMap((tool) =>
        tool['type'] === 'namespace' && Array.isArray(tool['tools'])
          ? tool['tools'].filter(isRecord).map((inner) => `${String(tool['name'])}/${String(inner['name'])}`)
          : [String(tool['name'] ?? tool['type'])],
      );
  },

  shellCall: (command) => ({ tool: 'exec_command', input: { cmd: command } }),

  stream(parts, body, usage) {
    // Made once, so the ids in the deltas are those of the items in the final response.
    const response = responseOf(parts, body, usage);
    const event = (value: UnknownRecord, closes?: boolean) => ({
      frame: `event: ${String(value['type'])}\ndata: ${JSON.stringify(value)}\n\n`,
      ...(closes && { closes }),
    });
    // Only the end of the last item is marked as closing; with no items, `response.completed` is
    // the first frame held back.
    const items = response.output.flatMap((item, output_index) => [
      event({ type: 'response.output_item.added', output_index, item: emptied(item) }),
      ...deltasOf(item).map((delta) => event({ ...delta, item_id: item['id'], output_index })),
      event({ type: 'response.output_item.done', output_index, item }, output_index === response.output.length - 1),
    ]);
    return [
      event({ type: 'response.created', response: { ...response, status: 'in_progress', output: [], usage: null } }),
      ...items,
      event({ type: 'response.completed', response }, true),
    ];
  },

  whole: responseOf,

  error: (status, message) => ({
    error: { message, type: status === 429 ? 'rate_limit_error' : 'server_error', code: null },
  }),
};

/**
 * The input includes what came from the cache: 100 new and 900 cached are reported as 1000, of
 * which 900 are cached.
 */
function responseOf(
  parts: readonly AnswerPart[],
  { model }: UnknownRecord,
  { input, cached, output, thinking }: ModelUsage,
) {
  return {
    id: newId('resp'),
    object: 'response',
    created_at: Math.floor(Date.now() / 1000),
    status: 'completed',
    model,
    output: parts.map(itemOf),
    usage: {
      input_tokens: input + cached,
      input_tokens_details: { cached_tokens: cached },
      output_tokens: output,
      output_tokens_details: { reasoning_tokens: thinking },
      total_tokens: input + cached + output,
    },
  };
}

function itemOf(part: AnswerPart): UnknownRecord {
  if ('reasoning' in part) {
    return {
      type: 'reasoning',
      id: newId('rs'),
      summary: [{ type: 'summary_text', text: part.reasoning }],
      encrypted_content: 'c2VhbGVk',
    };
  }
  if ('text' in part) {
    return {
      type: 'message',
      id: newId('msg'),
      role: 'assistant',
      status: 'completed',
      content: [{ type: 'output_text', text: part.text, annotations: [] }],
    };
  }
  // Newer models write a program that calls the tools.
  if (part.call.tool === 'exec')
    return { type: 'custom_tool_call', call_id: newId('call'), name: 'exec', input: part.call.input['program'] };
  // Reversed so that the name comes first whether or not there is a group: `files/read` gives
  // `read` and `files`, plain `read` leaves the namespace undefined and out of the item.
  const [name, namespace] = part.call.tool.split('/').reverse();
  // `id` names the item in the stream, while `call_id` is what the tool's output refers to later.
  return {
    type: 'function_call',
    id: newId('fc'),
    call_id: newId('call'),
    name,
    ...(namespace && { namespace }),
    status: 'completed',
    arguments: JSON.stringify(part.call.input),
  };
}

/**
 * Clears only the fields that deltas fill again. Arguments stay, because `deltasOf` sends nothing
 * for a call.
 */
function emptied(item: UnknownRecord): UnknownRecord {
  return { ...item, ...('summary' in item && { summary: [] }), ...('content' in item && { content: [] }) };
}

function deltasOf({ summary, content }: UnknownRecord): UnknownRecord[] {
  // A summary part has to be opened before text can be added to it. An item with neither summary
  // nor content, such as a call, gives no deltas.
  if (Array.isArray(summary)) {
    return [
      { type: 'response.reasoning_summary_part.added', summary_index: 0, part: { type: 'summary_text', text: '' } },
      ...piecesOf(summary).map((delta) => ({ type: 'response.reasoning_summary_text.delta', summary_index: 0, delta })),
    ];
  }
  return Array.isArray(content)
    ? piecesOf(content).map((delta) => ({ type: 'response.output_text.delta', content_index: 0, delta }))
    : [];
}

/**
 * Reads the first block only, which is enough because `itemOf` writes just one. Empty text gives
 * no pieces.
 */
function piecesOf([block]: readonly unknown[]): string[] {
  return (isRecord(block) ? String(block['text']) : '').match(/[\s\S]{1,12}/g) ?? [];
}

function newId(prefix: string): string {
  // Shared by all kinds of id, so the number differs even between an item and its call.
  serial += 1;
  return `${prefix}_${Date.now().toString(36)}${serial.toString(36).padStart(4, '0')}`;
}
