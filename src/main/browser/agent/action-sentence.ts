/*
 * Puts browser actions into words for the card on which a user approves them. A single action gets
 * a detailed text with its selector or raw fields; a group gets a numbered list of short
 * sentences. The list falls back on the detailed text for operations that have no short form. Text
 * meant for a password field is replaced in both forms, and incomplete input throws in the
 * detailed text but still yields a line in the list.
 */
import { validateBrowserUrl } from '../../../lib/browser/addresses.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { textOf, textsIn } from '../../../lib/wire-readers.ts';
import type { BrowserActionTarget } from './action-policy.ts';
import { normalizeAgentModifiers } from './keyboard.ts';
import { REDACTED } from './page-requests.ts';
import { agentSelector, namesElement, requiredInputString } from './tool-input.ts';

/** What the card says that the action will do. */
export function describeAgentAction(operation: string, input: UnknownRecord, target: BrowserActionTarget | null) {
  // Fields that the input lacks are undefined, and JSON.stringify drops them: a select with just a
  // value of "de" shows {"value":"de"}.
  const json = (...fields: string[]): string =>
    JSON.stringify(Object.fromEntries(fields.map((field) => [field, input[field]])));
  switch (operation) {
    case 'click':
      return `Click the element matching this selector:\n${agentSelector(input)}`;
    case 'type': {
      // Read before the password check, so a missing text fails for a password field too.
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
    case 'drag':
      return `Drag in the page:\n${json('from', 'to')}`;
    case 'evaluate':
      return `Run this expression in the page:\n${requiredInputString(input, 'expression')}`;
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

export interface DescribedStep {
  operation: string;
  input: UnknownRecord;
  /** Null also while an earlier step has yet to bring it. */
  target: BrowserActionTarget | null;
}

/** What the card says of actions that are approved together: each as a person would tell it. */
export function describeAgentSteps(steps: readonly DescribedStep[]): string {
  // A step may span several lines: an expression starts on the line below its number.
  return steps.map((step, index) => `${index + 1}. ${stepInWords(step)}`).join('\n');
}

const KINDS: Readonly<Record<string, string>> = {
  a: 'link',
  link: 'link',
  button: 'button',
  input: 'field',
  textarea: 'field',
  textbox: 'field',
  select: 'list',
};

function stepInWords({ operation, input, target }: DescribedStep): string {
  // Missing attributes are empty strings, hence || and not ??. The role wins over the tag, so a
  // link with the role "button" is called a button; a kind not listed becomes "control".
  const kind = KINDS[target?.role || target?.tag || ''] ?? 'control';
  const name = target?.label || target?.name;
  const written = textOf(input, 'ref', 'selector');
  // Falls back from the control's own name to the ref or selector in the input, and then to the
  // page as a whole.
  const control = name ? `the ${kind} “${name}”` : written ? `the element ${written}` : 'the page';
  switch (operation) {
    case 'click':
      return `Click ${control}`;
    case 'type': {
      // Without a target the selector is the one hint: "#password" hides the text. With a target
      // its type decides, whatever the selector says.
      const isPassword = target ? target.type === 'password' : /passw/i.test(written ?? '');
      const text = isPassword ? 'a password (hidden)' : `“${textOf(input, 'text') ?? ''}”`;
      return `Type ${text} into ${control}`;
    }
    case 'press':
      return `Press ${[...textsIn(input['modifiers']), textOf(input, 'key')].join('+')} in ${control}`;
    case 'select': {
      // An absent single option becomes an empty array, which flat() removes, so values of "a" and
      // "b" read as “a”, “b” with no gap in front.
      const options = [textOf(input, 'label', 'value') ?? [], textsIn(input['values'])].flat();
      return `Choose ${options.map((option) => `“${option}”`).join(', ')} in ${control}`;
    }
    case 'check':
      return `${input['checked'] === false ? 'Untick' : 'Tick'} ${control}`;
    default:
      // Validation may throw here, as for a navigation without an address. Catching it per step
      // keeps the rest of the list readable.
      try {
        return describeAgentAction(operation, input, target);
      } catch {
        // It fails when its turn comes.
        return `${operation || 'A step'}, with something missing`;
      }
  }
}
