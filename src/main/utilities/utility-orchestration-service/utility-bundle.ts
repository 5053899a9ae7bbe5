/*
 * Turns a utility bundle of unknown shape into a name and a list of uniform definitions, or throws
 * a TypeError that tells the agent the expected shape. Entries are normalized in order, and the
 * first bad one refuses the whole bundle.
 */
import { MAX_BUNDLE_ENTRIES } from '../../../lib/gateway/utility-tools.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { requiredString } from '../gateway-input.ts';

const MAX_NAME_LENGTH = 120;
export const BUNDLE_SHAPE = '{"name":"...","utilities":[{"definition":{"kind":"skill"|"mcp","name":"...",...}}]}';
export const DEFINITION_EXAMPLE =
  '{"kind":"mcp","name":"Docs","description":"...","config":{"transport":"http","url":"https://docs.example/mcp"}}';

/** A bundle as an agent sends it. Three near misses are taken, since each can mean one thing only; credentials never are. */
export function normalizeBundleDefinitions(bundle: unknown): { name: string; definitions: UnknownRecord[] } {
  if (!isRecord(bundle)) throw new TypeError(`Utility bundle must be an object shaped ${BUNDLE_SHAPE}`);
  const name = requiredString(bundle['name'], 'Utility bundle name', MAX_NAME_LENGTH);
  // The first of the two that is an array is taken, even when it is empty: `utilities: []` beside
  // a filled `entries` is refused.
  const entries = [bundle['utilities'], bundle['entries']].find(Array.isArray);
  if (!entries?.length || entries.length > MAX_BUNDLE_ENTRIES) {
    throw new TypeError(
      `Utility bundle needs a "utilities" array holding 1 to ${MAX_BUNDLE_ENTRIES} entries, each shaped ${BUNDLE_SHAPE}. Received keys: ${Object.keys(bundle).join(', ')}`,
    );
  }
  // `map` supplies the index, so refusals count entries from 0.
  return { name, definitions: entries.map(definitionOf) };
}

function definitionOf(entry: unknown, index: number): UnknownRecord {
  const refusal = (reason: string) => new TypeError(`Utility bundle entry ${index} ${reason}`);
  if (!isRecord(entry)) throw refusal(`must be an object shaped ${BUNDLE_SHAPE}`);
  // On the entry itself the mere presence of the key is refused, even with an empty array.
  if ('credentials' in entry) throw refusal('cannot contain credentials');
  // Without a `definition`, the entry itself is taken as one. Null does not trigger the default
  // and is refused below.
  const { definition = entry } = entry;
  if (!isRecord(definition))
    throw refusal('has a "definition" that is not an object: it must be {"kind":"skill"|"mcp","name":"...",...}');
  // `type` stands in only when `kind` is undefined, and neither it nor `id` stays among the
  // fields: `{ type: 'mcp', name: 'Docs' }` becomes kind `mcp`, name `Docs`, with an empty
  // description and no credentials.
  const { id: _assignedByRegistry, type, kind = type, credentials = [], ...fields } = definition;
  if (kind !== 'skill' && kind !== 'mcp') {
    throw refusal(
      `must be a skill or MCP server: put "kind" set to "skill" or "mcp" inside "definition", for example ${DEFINITION_EXAMPLE}`,
    );
  }
  // Inside a definition an absent or empty list passes; null or a filled list does not.
  if (!Array.isArray(credentials) || credentials.length > 0) throw refusal('cannot contain credentials');
  // The schema that models are given does not ask for a description.
  return { description: '', ...fields, kind, credentials: [] };
}
