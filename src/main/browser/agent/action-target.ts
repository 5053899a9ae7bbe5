import { cutText } from '../../../lib/text-bounds.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { textOf } from '../../../lib/wire-readers.ts';
import type { View } from '../../../shell/index.ts';
import type { BrowserActionTarget } from './action-policy.ts';
import { agentTarget, type AgentTarget } from './agent-document.ts';
import { refSelector } from './page-requests.ts';
import { agentPointFrom } from './pointer-targeting.ts';
import { namesElement } from './tool-input.ts';

const EXACT_FIELDS = [
  'tag',
  'type',
  'role',
  'name',
  'href',
  'download',
  'expanded',
  'formMethod',
  'formAction',
] as const;

/** The control that the operation would work now; null where it has none, or none can be read. */
export async function reviewedActionTarget(
  view: View,
  operation: string,
  input: UnknownRecord,
): Promise<BrowserActionTarget | null> {
  const element = await touchedElement(view, operation, input);
  const read = await element?.document.run('actionTarget', { selector: element.selector });
  if (!read) return null;
  const text = (field: string): string => textOf(read, field) ?? '';
  return {
    tag: text('tag'),
    type: text('type'),
    role: text('role'),
    label: cutText(text('label'), 300),
    name: text('name'),
    href: text('href'),
    download: read['download'] === true,
    expanded: read['expanded'] === true,
    formMethod: text('formMethod'),
    formAction: text('formAction'),
  };
}

/** A pointer works whatever lies at its point, which need not be the element that it was aimed at. */
async function touchedElement(view: View, operation: string, input: UnknownRecord): Promise<AgentTarget | undefined> {
  if (operation === 'query') return undefined;
  if (operation !== 'mouse' && operation !== 'drag') return namesElement(input) ? agentTarget(view, input) : undefined;
  const point = await agentPointFrom(view, input, operation === 'drag' ? 'to' : 'point').catch(() => undefined);
  const ref = point && textOf((await point.document.run('hitTest', point.local)) ?? {}, 'ref');
  return point && ref ? { document: point.document, selector: refSelector(ref) } : undefined;
}

/** Why the control is no longer the one that was approved; null while it is. */
export function agentTargetChange(reviewed: BrowserActionTarget, now: BrowserActionTarget | null): string | null {
  if (!now)
    return 'The control this action was reviewed for is no longer on the page: it was removed or replaced after the review. Read the page again and act on the control that is there now.';
  const changed: string[] = EXACT_FIELDS.filter((field) => reviewed[field] !== now[field]);
  if (!holdsWords(reviewed.label, now.label) && !holdsWords(now.label, reviewed.label)) changed.push('label');
  if (changed.length === 0) return null;
  return `The control this action was reviewed for changed after the review (${changed.join(', ')}), so nothing was done. Read the page again and retry on the control that is there now.`;
}

/** Whole ones: who has agreed to "Pay 10" has not agreed to "Pay 100". */
const holdsWords = (label: string, words: string): boolean => words === '' || ` ${label} `.includes(` ${words} `);
