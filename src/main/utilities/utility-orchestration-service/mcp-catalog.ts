import type { McpToolDescriptor } from '../../../lib/types/utility.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { OperationDescriptor } from './gateway-executors.ts';

/** Counted in characters, as the output budget counts. */
export const COMPACT_THRESHOLD_BYTES = 12_000;

/** A server's tools as it described them, or, when that is too long, each with one line in place of its schema. */
export function mcpCatalogPayload(tools: readonly McpToolDescriptor[]): OperationDescriptor[] {
  if (JSON.stringify(tools).length <= COMPACT_THRESHOLD_BYTES) return [...tools];
  return tools.map(({ name, description, inputSchema }) => ({
    name,
    ...(description && { description }),
    input: inputSignature(inputSchema),
  }));
}

/** `{ path: string, depth?: integer }`. A call that gets a nested shape wrong is answered by the server. */
export function inputSignature(schema: unknown): string {
  if (!isRecord(schema) || !isRecord(schema['properties'])) return '{}';
  const required: unknown[] = Array.isArray(schema['required']) ? schema['required'] : [];
  const fields = Object.entries(schema['properties']).map(
    ([name, value]) => `${name}${required.includes(name) ? '' : '?'}: ${fieldType(value)}`,
  );
  return `{ ${fields.join(', ')} }`;
}

function fieldType(value: unknown): string {
  if (!isRecord(value)) return 'unknown';
  const { enum: choices, type, items } = value;
  if (Array.isArray(choices) && choices.length > 0) return choices.map((each) => JSON.stringify(each)).join(' | ');
  if (Array.isArray(type)) return type.filter((each) => typeof each === 'string').join(' | ');
  if (typeof type !== 'string') return 'unknown';
  return type === 'array' && isRecord(items) && typeof items['type'] === 'string' ? `${items['type']}[]` : type;
}
