/*
 * Rates an action that an agent wants to take in a page as low, medium or high risk, and approves
 * the low ones without asking. The operation decides first; where the effect depends on the
 * control, the review goes on to the control's label, name, type and link. Checks for risky words
 * run before the allowances for controls, and whatever matches no allowance ends in a question or
 * a warning. The functions keep no state, so the result rests on the arguments alone.
 */
import type { BrowserActionReview } from '../../../lib/types/browser/browser-agent.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { optionalText } from './tool-input.ts';

/** The control that an action would touch. */
export interface BrowserActionTarget {
  tag: string;
  type: string;
  role: string;
  label: string;
  name: string;
  href: string;
  download: boolean;
  /** Whether it has `aria-expanded` at all. */
  expanded: boolean;
  formMethod: string;
  formAction: string;
}

const CONSEQUENTIAL =
  /\b(delete|remove|destroy|erase|wipe|purchase|buy|pay|checkout|order|send|publish|deploy|submit|save|confirm|authorize|approve|grant|revoke|reset|unsubscribe|logout|update|execute|install|share|sign[ -]?out)\b/i;
const SENSITIVE = /\b(password|passwd|secret|token|credential|api[ _-]?key|credit|card|payment|ssn)\b/i;
/**
 * Must stand at the start of the label: "Show more" matches, "Go to next" does not.
 */
const BROWSING =
  /^(open|show|view|expand|collapse|menu|more|next|previous|back|forward|search|filter|sort|close|cancel)\b/i;
/**
 * Anchored at both ends and written for lower-cased keys: "arrowdown" and "down" match, "enter"
 * does not.
 */
const NAVIGATION_KEY = /^(tab|escape|esc|(arrow)?(up|down|left|right)|pageup|pagedown|home|end)$/;

const allow = (reason: string): BrowserActionReview => ({ approved: true, risk: 'low', reason });
const ask = (reason: string): BrowserActionReview => ({ approved: false, risk: 'medium', reason });
const warn = (reason: string): BrowserActionReview => ({ approved: false, risk: 'high', reason });

const isSearchField = ({ type, role, name }: BrowserActionTarget): boolean =>
  type === 'search' || role === 'searchbox' || /^(q|query|search|search_query)$/i.test(name);

function isOrdinaryAddress(address: unknown): boolean {
  const url = typeof address === 'string' ? URL.parse(address) : null;
  // An address that carries a user name or password is refused, as is any scheme but http and
  // https.
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false;
  try {
    // Separators become spaces because an underscore counts as a word character: in delete_account
    // the pattern would find no word boundary after "delete".
    return !CONSEQUENTIAL.test(decodeURIComponent(url.pathname + url.search).replaceAll(/[/_+=&-]/g, ' '));
  } catch {
    // Malformed escapes such as a lone %E0 make decodeURIComponent throw; an address that cannot
    // be read is not ordinary.
    return false;
  }
}

/** Whether an action on a page that the user handed over needs their consent. What is not known to be harmless does. */
export function reviewBrowserAction(
  operation: string,
  input: UnknownRecord,
  target: BrowserActionTarget | null,
): BrowserActionReview {
  switch (operation) {
    case 'viewport':
    case 'reload':
    case 'scroll':
      return allow('Assistant browser presentation, reload, or scroll action.');
    case 'query':
      return allow('Reading one element of the page describes it and changes nothing.');
    case 'run':
      return warn('This runs a sequence of actions in the page, one after another.');
    case 'mouse':
      if (['move', 'hover', 'wheel'].some((action) => action === input['action']))
        return allow('Pointer movement without a press.');
      // Pressing and releasing are rated like a click on the control beneath, so "up" over
      // "Delete" is high risk while "hover" is low.
      return target ? reviewControl('click', target) : ask('The control under the pointer could not be inspected.');
    case 'drag':
      return target ? reviewControl('click', target) : ask('The control a drag would end on could not be inspected.');
    case 'press': {
      // A missing key becomes an empty string, which matches no allowance and ends in the warning
      // below.
      const key = optionalText(input['key'])?.toLowerCase() ?? '';
      if (NAVIGATION_KEY.test(key)) return allow('A caret or navigation key with no commit of its own.');
      if (key === 'enter' && target && isSearchField(target)) return allow('Submit a search query.');
      return warn(`Pressing "${key || 'this key'}" may submit a form or change data.`);
    }
    case 'evaluate':
      return warn('Running an expression in the page can do anything the page can do.');
    case 'navigate':
      return isOrdinaryAddress(input['url'])
        ? allow('Navigation to an ordinary web page.')
        : warn('This destination may perform an account or consequential action.');
    default:
      return target ? reviewControl(operation, target) : ask('The browser target could not be inspected.');
  }
}

function reviewControl(operation: string, target: BrowserActionTarget): BrowserActionReview {
  const { tag, type, label, name } = target;
  // Comes before every allowance here, so "Show password" is high risk although it opens with a
  // browsing word. The type is included to catch a password field that has neither label nor name.
  if (CONSEQUENTIAL.test(`${label} ${name}`) || SENSITIVE.test(`${label} ${name} ${type}`))
    return warn('This control may change data, send information, or access sensitive fields.');
  if (operation === 'type')
    return tag === 'input' && (type === 'text' || type === 'search') && isSearchField(target)
      ? allow('Enter a search query without submitting a consequential form.')
      : ask('Editing this field may autosave or transmit data.');
  if (operation === 'select' || operation === 'check') return allow('Choose an option in an ordinary form control.');
  // Operations without a rule of their own, such as upload, end in the question, and so does a
  // click for which reviewClick finds no answer.
  return (operation === 'click' && reviewClick(target)) || ask('The effect of this browser control is not known.');
}

function reviewClick(target: BrowserActionTarget): BrowserActionReview | undefined {
  const { tag, type, role, label, href } = target;
  // A link to nowhere is a button: what it does is up to the page's script.
  const leadsNowhere = tag === 'a' && href.endsWith('#');
  if (tag === 'a' && !leadsNowhere && !target.download && isOrdinaryAddress(href))
    return allow('Follow an ordinary web link.');
  // Form submission is settled before the browsing words are tried. Otherwise a "Search" button
  // that posts its form would pass by its label.
  const submits = ((tag === 'input' || tag === 'button') && type === 'submit') || (tag === 'input' && type === 'image');
  // A button without a type calls itself one that submits, also where there is no form.
  if (submits && target.formMethod !== '')
    return target.formMethod === 'get' && /\bsearch\b/i.test(label) && isOrdinaryAddress(target.formAction)
      ? allow('Submit a search using a GET form.')
      : warn('Submitting this form may send information or change data.');
  const browses = (tag === 'button' || role === 'button' || leadsNowhere) && BROWSING.test(label);
  if (isSearchField(target) || role === 'tab' || target.expanded || browses)
    return allow('Operate a browsing, search, or navigation control.');
  // Leaves the decision to the caller, which then asks.
  return undefined;
}
