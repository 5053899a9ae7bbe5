import { validateBrowserUrl } from '../../../lib/browser/addresses.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, textOf } from '../../../lib/wire-readers.ts';
import type { BrowserActionTarget } from './action-policy.ts';
import { normalizeAgentModifiers } from './keyboard.ts';
import { REDACTED } from './page-requests.ts';
import { agentSelector, namesElement, requiredInputString } from './tool-input.ts';

/** What the card says that the action will do. */
export function describeAgentAction(operation: string, input: UnknownRecord, target: BrowserActionTarget | null) {
  const json = (...fields: string[]): string =>
    JSON.stringify(Object.fromEntries(fields.map((field) => [field, input[field]])));
  switch (operation) {
    case 'click':
      return `Click the element matching this selector:\n${agentSelector(input)}`;
    case 'type': {
      const text = requiredInputString(input, 'text', true);
      const opening = input['append'] === true ? 'Add to the value' : 'Replace the value';
      return `${opening} of this element:\n${agentSelector(input)}\n\nWith this text:\n${target?.type === 'password' ? REDACTED : text}`;
    }
    case 'press': {
      const chord = [...normalizeAgentModifiers(input['modifiers']), textOf(input, 'key')].join('+');
      return `Press ${chord} ${namesElement(input) ? `in this element:\n${agentSelector(input)}` : 'on the focused element.'}`;
    }
    case 'select':
      return `Choose an option in this select:\n${agentSelector(input)}\n\nOption:\n${json('value', 'label', 'values')}`;
    case 'check':
      return `${input['checked'] === false ? 'Untick' : 'Tick'} this control:\n${agentSelector(input)}`;
    case 'scroll':
      return 'Scroll the page.';
    case 'mouse':
      return `Move or press the pointer in the page:\n${json('action', 'x', 'y', 'selector', 'ref', 'button')}`;
    case 'query':
      return `Read one element of the page in full:\n${json('ref', 'selector', 'text', 'properties', 'style')}`;
    case 'run': {
      const steps = listOf(input, 'steps') ?? [];
      return `Run this sequence of ${steps.length} actions in the page:\n${steps.map(stepLine).join('\n')}`;
    }
    case 'drag':
      return `Drag in the page:\n${json('from', 'to')}`;
    case 'evaluate':
      return `Run this expression in the page:\n${cutText(requiredInputString(input, 'expression'), 2_000)}`;
    case 'navigate':
      return `Navigate the current tab to:\n${validateBrowserUrl(input['url'])}`;
    case 'reload':
      return 'Reload the current page.';
    case 'viewport':
      return `Change the page viewport to:\n${JSON.stringify(input)}`;
    default:
      return `Open this file for the page to read:\n${JSON.stringify(input['paths'] ?? 'the file chooser')}`;
  }
}

function stepLine(value: unknown, index: number): string {
  const step = isRecord(value) ? value : {};
  const labelled = (field: string): string | undefined => textOf(step, field) && `${field}: ${textOf(step, field)}`;
  const target = textOf(step, 'ref', 'selector', 'url') ?? labelled('text') ?? labelled('key');
  return [`${index + 1}.`, textOf(step, 'op') ?? 'unknown', target].filter(Boolean).join(' ');
}
