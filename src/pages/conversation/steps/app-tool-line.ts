/*
 * Words a call of one of the app's own tools as three verb forms with code or a note. appToolLine
 * tries the browser's wording first, then lineOfCall, which goes by the tool's name, and last
 * corrects the line by what the output says. lineOfCall leaves the use of a utility to lineOfUse,
 * which goes by the utility's id and calls lineOfCall again for a tool wrapped in a gateway call.
 */
import { bareToolName } from '../../../lib/conversation/tool-names.ts';
import type { ToolPart } from '../../../lib/types/agent-message.ts';
import type { Utility } from '../../../lib/types/utility.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { count } from '../../ui/count.ts';
import { utilityName } from '../../utilities/utility-names.ts';
import { browserCallLine } from './browser-call-line.ts';

export type NamedUtilities = readonly Pick<Utility, 'id' | 'name'>[];

export interface AppToolLine {
  /** Done, under way, and as the running line says it. */
  verbs: readonly [string, string, string];
  code?: string;
  note?: string;
}

const VERBS = {
  look: ['Looked', 'Look', 'Looking'],
  load: ['Loaded', 'Load', 'Loading'],
  use: ['Used', 'Use', 'Using'],
  start: ['Started', 'Start', 'Starting'],
  run: ['Ran', 'Run', 'Running'],
  stop: ['Stopped', 'Stop', 'Stopping'],
  show: ['Showed', 'Show', 'Showing'],
  cite: ['Cited', 'Cite', 'Citing'],
  offer: ['Offered', 'Offer', 'Offering'],
  add: ['Added', 'Add', 'Adding'],
} as const;

/** How a call of one of the app's own tools reads; undefined where its general label says all. */
export function appToolLine({ tool, state }: ToolPart, utilities: NamedUtilities): AppToolLine | undefined {
  const { input, output } = state;
  const name = bareToolName(tool);
  // Only a single browser operation is worded in detail. A call with a list of `inputs` goes on to
  // lineOfUse, which names the utility and counts them.
  const browses = name === 'tdl_util_use' && input['utility_id'] === 'tdl:browser' && !listOf(input, 'inputs');
  const browsed = browses && browserCallLine(textOf(input, 'operation') ?? '', recordOf(input, 'input') ?? {}, output);
  // `browsed` is false for other tools and undefined for an operation without verbs; both fall
  // through to the general wording.
  const line = browsed || lineOfCall(name, input, utilities);
  // The output is searched as text, and the optional backslashes let it match JSON that is itself
  // quoted inside a JSON string: `"status":"invalid"` and `\"status\":\"invalid\"` both count.
  if (name === 'tdl_util_suggest' && /"status\\?":\s*\\?"invalid/.test(output ?? ''))
    return { verbs: VERBS.look, note: `at ${line?.note}, which can’t be installed` };
  // The verbs are compared by identity, which works because lineOfCall hands out the shared tuple
  // itself; a copy of it would never match. The command stays in `code`, while the new note takes
  // the place of the label.
  const hasEnded = line?.verbs === VERBS.start && /"ended\\?":/.test(output ?? '');
  return hasEnded ? { ...line, verbs: VERBS.run, note: 'ended at once with exit code 0' } : line;
}

function lineOfCall(tool: string, input: UnknownRecord, utilities: NamedUtilities): AppToolLine | undefined {
  const nameOf = ({ utility_id: wanted }: UnknownRecord): string | undefined =>
    utilityName(wanted, utilities.find(({ id }) => id === wanted)?.name);
  const query = textOf(input, 'query');
  const bundle = textOf(recordOf(input, 'bundle') ?? {}, 'name') ?? 'utilities';
  switch (tool) {
    case 'tdl_util_find':
      return { verbs: VERBS.look, note: query ? `for a utility: ${query}` : 'for utilities' };
    case 'tdl_util_init':
    case 'tdl_util_docs_lookup': {
      // A single call is treated as a batch of one. Entries that are no records or have no name
      // drop out, so a batch naming A and B reads `A, B`, and one without names gives no line at
      // all.
      const names = (listOf(input, 'inputs') ?? [input]).filter(isRecord).flatMap((entry) => nameOf(entry) ?? []);
      return names.length > 0 ? { verbs: VERBS.load, note: names.join(', ') } : undefined;
    }
    case 'tdl_util_use':
      return lineOfUse(input, nameOf(input), utilities);
    case 'tdl_util_suggest':
      return { verbs: VERBS.offer, note: bundle };
    case 'tdl_util_manage':
      return { verbs: VERBS.add, note: `${bundle} to Utilities` };
    case 'tdl_util_diagnose':
      return { verbs: VERBS.look, note: `into the app: ${inWords(textOf(input, 'action'))}` };
    case 'tdl_process_list':
      return { verbs: VERBS.look, note: 'at what runs' };
    case 'tdl_process_start':
      return { verbs: VERBS.start, code: textOf(input, 'command'), note: textOf(input, 'label') };
    case 'tdl_process_stop':
      return { verbs: VERBS.stop, note: typeof input['pid'] === 'number' ? `process ${input['pid']}` : 'a process' };
    case 'tdl_app_catalog':
      return { verbs: VERBS.look, note: 'at what the app can do' };
    case 'tdl_app_call':
      return input['capture'] === true
        ? { verbs: VERBS.look, note: 'at the window' }
        : { verbs: VERBS.use, note: `the app: ${inWords(textOf(input, 'channel', 'action'))}` };
    default:
      return undefined;
  }
}

function lineOfUse(call: UnknownRecord, name: string | undefined, utilities: NamedUtilities): AppToolLine | undefined {
  const operation = textOf(call, 'operation');
  const input = recordOf(call, 'input') ?? {};
  switch (call['utility_id']) {
    case 'tdl:artifact':
      return { verbs: VERBS.show, code: textOf(input, 'path') };
    case 'tdl:cite-report':
      return { verbs: VERBS.cite, note: count(listOf(input, 'paths')?.length ?? 0, 'result') };
    case 'tdl:gateway': {
      if (operation === 'catalog') return { verbs: VERBS.look, note: 'at the app’s tools' };
      const tool = textOf(input, 'tool') ?? '';
      const calls = listOf(input, 'calls');
      // Several calls are only counted. A single one is worded as if it had been made directly,
      // with its `arguments` as the input: a wrapped `tdl_process_list` reads `Looked at what
      // runs`. Where that gives no line, the tool's name is put in words, so
      // `tdl_util_docs_lookup` without names becomes `the app: util docs lookup`.
      return calls
        ? { verbs: VERBS.use, note: count(calls.length, 'tool') }
        : (lineOfCall(tool, recordOf(input, 'arguments') ?? {}, utilities) ?? {
            verbs: VERBS.use,
            note: `the app: ${inWords(tool.replace(/^tdl_/, ''))}`,
          });
    }
    default: {
      if (name === undefined) return undefined;
      const inputs = listOf(call, 'inputs');
      // A missing operation becomes an empty string and is filtered out, which leaves the name
      // alone without a dangling colon.
      const what = [name, inWords(operation)].filter(Boolean).join(': ');
      return { verbs: VERBS.use, note: inputs ? `${what}, ${count(inputs.length, 'time')}` : what };
    }
  }
}

/**
 * Capitals are split off before the text is lowercased, since afterwards the word boundaries would
 * be gone: `agent:retryChildSession` becomes `agent retry child session`. A missing name gives an
 * empty string.
 */
function inWords(name = ''): string {
  return name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/[_\-:.]+/g, ' ')
    .toLowerCase();
}
