/*
 * Turns the text of the verbose model listing into typed records, then into one catalog for each
 * provider. The first step is a small line scanner that pairs a reference line with the JSON
 * object after it. The second groups the records by provider, drops repeated ids and hands each
 * model to a mapper that fills in defaults. The two exported steps share no state, so the caller
 * passes the records from one to the other along with the provider names.
 */
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { OPENCODE_HARNESS_ID } from '../../../../lib/opencode-version.ts';
import type { CatalogModel, ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { numberOf, textOf } from '../../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { fieldsOf, variantPresets } from '../wire.ts';

type ListedModel = UnknownRecord & { id: string; providerID: string };

/** Reads `opencode models --verbose`: for each model a line `provider/model`, then a JSON object over any number of lines. */
export function parseOpenCodeModels(output: string): ListedModel[] {
  const models: ListedModel[] = [];
  let [reference, block, depth] = ['', '', 0];
  for (const line of output.split('\n').map((each) => each.trim())) {
    // Outside an object, a line is a reference. A blank line keeps the last one, so empty lines
    // between a reference and its object do no harm.
    if (block === '' && !line.startsWith('{')) {
      reference = line || reference;
      continue;
    }
    block += line;
    // Strings are cut out first, so a brace in a description is not counted. The lines `{`,
    // `"limit": {`, `},` and `}` take the depth to 1, 2, 1 and 0, and the object is read at 0.
    for (const [brace] of line.replace(/"(?:[^"\\]|\\.)*"/g, '').matchAll(/[{}]/g)) depth += brace === '{' ? 1 : -1;
    if (depth > 0) continue;
    const model = parseJson(block);
    // A model id may itself hold slashes: `a/b/c` gives provider `a` and id `b/c`. The object's
    // own fields win over both.
    const [provider = '', ...rest] = reference.split('/');
    if (reference && isRecord(model)) {
      const [id, providerID] = [textOf(model, 'id') ?? rest.join('/'), textOf(model, 'providerID') ?? provider];
      if (id && providerID) models.push({ ...model, id, providerID });
    }
    [reference, block, depth] = ['', '', 0];
  }
  return models;
}

/** In the order in which the providers first appear. */
export function catalogsOf(models: readonly ListedModel[], names: ReadonlyMap<string, string>): ProviderCatalog[] {
  return Array.from(
    Map.groupBy(models, ({ providerID }) => providerID),
    ([id, listed]) => {
      // Of two models with the same id, the later one's data stays, in the place of the first. The
      // map also answers whether `x-fast` is listed beside `x`, which is what marks `x` as having
      // a fast form.
      const byId = new Map(listed.map((model) => [model.id, model]));
      return {
        id,
        name: names.get(id) ?? id,
        harnessId: OPENCODE_HARNESS_ID,
        models: Array.from(byId.values(), (model) => catalogModel(model, byId.has(`${model.id}-fast`))),
      };
    },
  );
}

function catalogModel(model: ListedModel, fastSupported: boolean): CatalogModel {
  const { reasoning, attachment, toolcall, input } = fieldsOf(model, 'capabilities');
  // Reasoning and tool calls must be stated as true, while attachments count as possible unless
  // denied. A context of 0 becomes undefined, so it is not shown as a real limit.
  return withoutAbsent({
    id: model.id,
    providerId: model.providerID,
    name: textOf(model, 'name') ?? model.id,
    reasoning: reasoning === true,
    thinkingPresets: variantPresets(Object.keys(fieldsOf(model, 'variants'))),
    // A model of the user's own file may name the kinds of its input and nothing else.
    attachment: attachment !== false || fieldsOf(input)['image'] === true,
    toolcall: toolcall === true,
    contextWindow: numberOf(fieldsOf(model, 'limit'), 'context') || undefined,
    fastSupported,
  });
}
