/*
 * Puts a scripted answer into the form of Anthropic's Messages API, as one JSON message or as a
 * stream of events. Both start from the finished message that `messageOf` builds; `stream` takes
 * it apart again, opening each block empty, filling it with small deltas and closing it. Frames
 * marked `closes` are held back when a step hangs or breaks, so they must come after all the
 * content.
 */
import { isRecord, type UnknownRecord } from '../../src/lib/validation.ts';
import type { AnswerPart, ModelApi, ModelUsage } from './model-server.ts';

/**
 * Keeps ids apart that are made within the same millisecond.
 */
let serial = 0;

/** Anthropic's message interface, as Claude Code uses it. */
export const anthropicMessages: ModelApi = {
  path: /\/messages$/,

  // Without a list of tools the result is empty, which the server takes for a side job.
  offeredTools({ tools }) {
    return (Array.isArray(tools) ? tools : []).filter(isRecord).map(({ name }) => String(name));
  },

  shellCall: (command) => ({ tool: 'Bash', input: { command, description: 'Run a command' } }),

  stream(parts, body, usage) {
    // Built once, because every call makes new ids.
    const message = messageOf(parts, body, usage);
    const event = (value: UnknownRecord, closes?: boolean) => ({
      frame: `event: ${String(value['type'])}\ndata: ${JSON.stringify(value)}\n\n`,
      ...(closes && { closes }),
    });
    // Only the stop of the last block is marked, so a hanging answer has sent all its content but
    // never closes that block.
    const blocks = message.content.flatMap((block, index) => [
      event({ type: 'content_block_start', index, content_block: emptied(block) }),
      ...deltasOf(block).map((delta) => event({ type: 'content_block_delta', index, delta })),
      event({ type: 'content_block_stop', index }, index === message.content.length - 1),
    ]);
    return [
      event({ type: 'message_start', message: { ...message, content: [], stop_reason: null } }),
      ...blocks,
      event(
        {
          type: 'message_delta',
          delta: { stop_reason: message.stop_reason, stop_sequence: null },
          usage: message.usage,
        },
        true,
      ),
      event({ type: 'message_stop' }, true),
    ];
  },

  whole: messageOf,

  error: (status, message) => ({
    type: 'error',
    error: { type: status === 529 ? 'overloaded_error' : 'api_error', message },
  }),
};

type Block =
  | { type: 'thinking'; thinking: string; signature: string }
  | { type: 'text'; text: string }
  | { type: 'tool_use'; id: string; name: string; input: UnknownRecord };

/**
 * Cached tokens stay apart from the input: 100 new and 900 cached give `input_tokens` 100 and
 * `cache_read_input_tokens` 900.
 */
function messageOf(
  parts: readonly AnswerPart[],
  { model }: UnknownRecord,
  { input, cached, output, thinking }: ModelUsage,
) {
  return {
    id: newId('msg'),
    type: 'message',
    role: 'assistant',
    model,
    content: parts.map(blockOf),
    stop_sequence: null,
    usage: {
      input_tokens: input,
      output_tokens: output,
      cache_read_input_tokens: cached,
      cache_creation_input_tokens: 0,
      ...(thinking > 0 && { output_tokens_details: { thinking_tokens: thinking } }),
    },
    stop_reason: parts.some((part) => 'call' in part) ? 'tool_use' : 'end_turn',
  };
}

function blockOf(part: AnswerPart): Block {
  if ('reasoning' in part) return { type: 'thinking', thinking: part.reasoning, signature: 'c2lnbmVk' };
  if ('text' in part) return { type: 'text', text: part.text };
  return { type: 'tool_use', id: newId('toolu'), name: part.call.tool, input: part.call.input };
}

/**
 * A tool's input starts as an empty object, since the real one arrives as pieces of JSON.
 */
function emptied(block: Block): UnknownRecord {
  switch (block.type) {
    case 'thinking':
      return { ...block, thinking: '', signature: '' };
    case 'text':
      return { ...block, text: '' };
    case 'tool_use':
      return { ...block, input: {} };
  }
}

/**
 * The signature follows the thinking in one piece. JSON is cut without regard to its syntax and
 * parses only when joined: `{"command":"ls"}` leaves as `{"command":"` and `ls"}`.
 */
function deltasOf(block: Block): UnknownRecord[] {
  switch (block.type) {
    case 'thinking':
      return [
        ...piecesOf(block.thinking).map((thinking) => ({ type: 'thinking_delta', thinking })),
        { type: 'signature_delta', signature: block.signature },
      ];
    case 'text':
      return piecesOf(block.text).map((text) => ({ type: 'text_delta', text }));
    case 'tool_use':
      return piecesOf(JSON.stringify(block.input)).map((json) => ({ type: 'input_json_delta', partial_json: json }));
  }
}

/**
 * Pieces have at most twelve characters and keep line breaks; an empty text gives none.
 */
function piecesOf(text: string): string[] {
  return text.match(/[\s\S]{1,12}/g) ?? [];
}

/**
 * The serial is in base 36 with at least four places, so the 37th id ends in `0011`.
 */
function newId(prefix: string): string {
  serial += 1;
  return `${prefix}_${Date.now().toString(36)}${serial.toString(36).padStart(4, '0')}`;
}
