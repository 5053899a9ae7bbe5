/*
 * Puts a scripted answer into the form of OpenAI's chat completions, whole or as chunks. A stream
 * names the role, sends the parts in order, gives the finish reason, then the usage in a chunk
 * without choices, and ends with `[DONE]`. `callOf`, `finishOf` and `usageOf` serve both forms, so
 * that they agree on calls, ending and token counts.
 */
import { isRecord, type UnknownRecord } from '../../src/lib/validation.ts';
import type { AnswerPart, ModelApi, ModelUsage } from './model-server.ts';

/**
 * Any other status is reported as `server_error`.
 */
const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  429: 'rate_limit_error',
};
let serial = 0;

/** OpenAI's older interface, which most other providers speak as well. */
export const openAiChat: ModelApi = {
  path: /\/chat\/completions$/,

  // The name is inside `function` here; entries without that record are passed over.
  offeredTools({ tools }) {
    return (Array.isArray(tools) ? tools : []).flatMap((tool) =>
      isRecord(tool) && isRecord(tool['function']) ? [String(tool['function']['name'])] : [],
    );
  },

  // The agent's offer decides, in this order, and `bash` is used when neither of the others is
  // there. `run_commands` wants a list even for one command.
  shellCall: (command, offered) =>
    offered.includes('run_commands')
      ? { tool: 'run_commands', input: { commands: [command] } }
      : offered.includes('shell')
        ? { tool: 'shell', input: { command } }
        : { tool: 'bash', input: { command, description: 'Run a command' } },

  stream(parts, { model }, used) {
    // One id for all chunks, which marks them as the same answer.
    const id = newId('chatcmpl');
    // A finish reason marks the chunk as closing. For a cut answer the server replaces
    // `"finish_reason":"stop"` in this very text, so the field must keep that spelling.
    const chunk = (delta: UnknownRecord, finish: string | null = null, closes = finish !== null) => ({
      frame: `data: ${JSON.stringify({ id, object: 'chat.completion.chunk', created: now(), model, choices: [{ index: 0, delta, finish_reason: finish }] })}\n\n`,
      ...(closes && { closes }),
    });
    // Holds the same objects as `parts`, so `indexOf` numbers the calls among themselves: a text
    // and two calls give -1, 0 and 1, and the -1 is never sent.
    const calls: readonly AnswerPart[] = parts.filter((part) => 'call' in part);
    const usage = { id, object: 'chat.completion.chunk', created: now(), model, choices: [], usage: usageOf(used) };
    return [
      chunk({ role: 'assistant', content: '' }),
      ...parts.flatMap((part) => deltasOf(part, calls.indexOf(part))).map((delta) => chunk(delta)),
      chunk({}, finishOf(parts)),
      { frame: `data: ${JSON.stringify(usage)}\n\n`, closes: true },
      { frame: 'data: [DONE]\n\n', closes: true },
    ];
  },

  whole(parts, { model }, used) {
    // Reasoning is left out of a whole answer, and the content is null when there is no text.
    const text = parts.map((part) => ('text' in part ? part.text : '')).join('');
    const calls = parts.flatMap((part) => ('call' in part ? [callOf(part.call.tool, part.call.input)] : []));
    const message = { role: 'assistant', content: text || null, ...(calls.length > 0 && { tool_calls: calls }) };
    return {
      id: newId('chatcmpl'),
      object: 'chat.completion',
      created: now(),
      model,
      choices: [{ index: 0, message, finish_reason: finishOf(parts) }],
      usage: usageOf(used),
    };
  },

  error: (status, message) => ({
    error: { message, type: ERROR_TYPES[status] ?? 'server_error', code: null },
  }),
};

/**
 * Cached tokens count as part of the prompt: 100 new, 900 cached and 20 out give a prompt of 1000
 * and a total of 1020.
 */
function usageOf({ input, cached, output, thinking }: ModelUsage) {
  return {
    prompt_tokens: input + cached,
    completion_tokens: output,
    total_tokens: input + cached + output,
    prompt_tokens_details: { cached_tokens: cached },
    completion_tokens_details: { reasoning_tokens: thinking },
  };
}

function deltasOf(part: AnswerPart, callIndex: number): UnknownRecord[] {
  if ('reasoning' in part) return piecesOf(part.reasoning).map((piece) => ({ reasoning_content: piece }));
  if ('text' in part) return piecesOf(part.text).map((piece) => ({ content: piece }));
  // A call goes out in one delta, with its arguments uncut.
  return [{ tool_calls: [{ index: callIndex, ...callOf(part.call.tool, part.call.input) }] }];
}

function callOf(name: string, input: UnknownRecord): UnknownRecord {
  // The arguments are a string of JSON, not an object.
  return { id: newId('call'), type: 'function', function: { name, arguments: JSON.stringify(input) } };
}

function finishOf(parts: readonly AnswerPart[]): string {
  return parts.some((part) => 'call' in part) ? 'tool_calls' : 'stop';
}

function piecesOf(text: string): string[] {
  // The pattern takes line breaks along, which a dot would not.
  return text.match(/[\s\S]{1,12}/g) ?? [];
}

function now(): number {
  return Math.floor(Date.now() / 1000);
}

function newId(prefix: string): string {
  serial += 1;
  return `${prefix}_${Date.now().toString(36)}${serial.toString(36).padStart(4, '0')}`;
}
