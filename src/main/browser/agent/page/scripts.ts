// Runs inside the pages that agents work on. Each script carries a fresh copy of this bundle.
import type { PageRequests } from '../page-requests.ts';
import { cursor } from './cursor.ts';
import {
  check,
  combobox,
  fieldValue,
  fileInput,
  focus,
  listboxOptions,
  prepareTyping,
  select,
  type,
} from './fields.ts';
import {
  clickElement,
  elementRect,
  hitTest,
  placeInParent,
  pointOf,
  revealFrame,
  scroll,
  viewport,
} from './pointing.ts';
import { query } from './query.ts';
import { actionTarget, snapshot, summarize, wait } from './reading.ts';
import { resolveElement, setRefPrefix } from './references.ts';
import { publishToolkit } from './toolkit.ts';

/**
 * The mapped type demands an entry for each name in PageRequests and checks that its function
 * takes the matching request, so adding a request without a script fails to compile.
 */
const SCRIPTS: { [Name in keyof PageRequests]: (request: PageRequests[Name]) => unknown } = {
  snapshot,
  query,
  actionTarget,
  wait,
  prepareTyping,
  type,
  fieldValue,
  focus,
  select,
  check,
  combobox,
  listboxOptions,
  fileInput,
  // `pointOf` and `clickElement` take elements, so the selector is resolved here; a null goes on
  // to them and comes back as "not found".
  elementPoint: ({ selector }) => pointOf(resolveElement(selector)),
  elementRect,
  // An element that isn't found counts as not hovered.
  isHovered: ({ selector }) => ({ hovered: resolveElement(selector)?.matches(':hover') === true }),
  domClick: ({ selector }) => clickElement(resolveElement(selector)),
  hitTest,
  scroll,
  viewport,
  placeInParent,
  revealFrame,
  cursor,
};

export { resolveElement };

export function run<Name extends keyof PageRequests>(prefix: string, name: Name, request: PageRequests[Name]) {
  // Comes first because references made by the script carry the prefix. The result may be a
  // promise, as with `wait`.
  setRefPrefix(prefix);
  return SCRIPTS[name](request);
}

export function evaluate(prefix: string, expression: () => Promise<unknown>) {
  setRefPrefix(prefix);
  // Has to happen before `summarize` starts the expression.
  publishToolkit();
  return summarize(expression);
}
