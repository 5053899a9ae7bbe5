import { estimateTextTokens } from '../../src/lib/conversation/prompt-budget.ts';
import { isRecord } from '../../src/lib/validation.ts';
import type { ModelRequest } from './model-server.ts';

/** What a provider reads, in the order in which it keeps it: tools, system prompt, conversation. */
function piecesOf({ body }: ModelRequest): string[] {
  const conversation = listOf(body['messages'] ?? body['input']).flatMap((message) => {
    if (!isRecord(message) || message['content'] === undefined) return [message];
    const { content, ...about } = message;
    return listOf(content).map((piece) => [
      about['role'],
      typeof piece === 'string' ? { type: 'text', text: piece } : piece,
    ]);
  });
  return [...listOf(body['tools']), ...listOf(body['system'] ?? body['instructions']), ...conversation].map(asRead);
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : value === undefined ? [] : [value]);

/** Without what is no word for the model: ids, marks for the cache, and a line for the bill that Claude Code puts first. */
const asRead = (piece: unknown): string =>
  JSON.stringify(piece, (name, value) => (name === 'id' || name === 'cache_control' ? undefined : value)).replace(
    /x-anthropic-billing-header[^"]*/,
    '',
  );

/** What a provider has in its cache of a request since it read the earlier one, and how many tokens it must read anew. */
export function cacheOf(earlier: ModelRequest, request: ModelRequest): { kept: string; paidAnew: number } {
  const before = piecesOf(earlier);
  const pieces = piecesOf(request);
  const changed = pieces.findIndex((piece, index) => piece !== before[index]);
  const length = changed === -1 ? pieces.length : changed;
  return { kept: pieces.slice(0, length).join('\n'), paidAnew: estimateTextTokens(pieces.slice(length).join('')) };
}
