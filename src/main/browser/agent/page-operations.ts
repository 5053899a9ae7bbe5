/*
 * Maps the name of each page operation to the function that carries it out. A call brings the
 * page, the loosely typed input and its surroundings; handlers read what they need through
 * checking helpers, then pass the work to the page's document, mouse, keyboard, cursor or tab.
 * Those that act on an element first turn the input into a target, and typing, selecting and
 * ticking mark that target before going on. A refusal is thrown, while the returned record is the
 * answer to the call.
 */
import { validateBrowserUrl } from '../../../lib/browser/addresses.ts';
import { isUnrestrictedLevel, type PermissionLevel } from '../../../lib/permission-level.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import { assertEnum, type UnknownRecord } from '../../../lib/validation.ts';
import { textOf, textsIn } from '../../../lib/wire-readers.ts';
import type { BrowserService } from '../browser-service.ts';
import { validateViewportRequest } from '../validation/viewports.ts';
import { AgentDocument, agentTarget, dialogSentence } from './agent-document.ts';
import { captureScreenshot, uploadFiles, type ChooseFiles } from './agent-files.ts';
import type { AgentPage } from './agent-page.ts';
import { chooseCombobox } from './combobox.ts';
import { agentKeyCode, MAX_KEY_REPEATS, normalizeAgentModifiers, pressAgentKey } from './keyboard.ts';
import { MOUSE_ACTIONS } from './mouse.ts';
import { loadOutcome, reloadPage } from './page-loading.ts';
import { readConsole, readQuery, readSnapshot, waitInPage } from './page-reads.ts';
import { agentPointFrom, clickAgentTarget, markAgentTarget } from './pointer-targeting.ts';
import {
  agentBoundedNumber,
  agentSelector,
  agentSignedNumber,
  isGiven,
  namesElement,
  requiredInputString,
} from './tool-input.ts';
import { typeWithKeys } from './typing.ts';

/**
 * The fallback for deltaY when the input names no element and gives no deltaX.
 */
const DEFAULT_SCROLL_PIXELS = 600;
/**
 * Measured on the JSON text of an evaluated value, not on the value itself.
 */
const MAX_VALUE_CHARS = 20_000;

export interface OperationCall {
  readonly browser: BrowserService;
  readonly page: AgentPage;
  readonly input: UnknownRecord;
  readonly contextKey: string;
  readonly permissionLevel: PermissionLevel | undefined;
  readonly chooseFiles: ChooseFiles;
}

type Answer = UnknownRecord | undefined;

/**
 * A missing level counts as restricted, so a call has to carry a level to gain anything from it.
 */
export const isUnrestricted = (level: PermissionLevel | undefined): boolean =>
  level !== undefined && isUnrestrictedLevel(level);

/** What an agent can do on a page that is resolved and, where that is needed, approved. */
export const PAGE_OPERATIONS = new Map<string, (call: OperationCall) => Answer | Promise<Answer>>([
  ['snapshot', ({ page, input }) => readSnapshot(page.view, input)],
  ['query', ({ page, input }) => readQuery(page.view, input)],
  ['wait', ({ page, input }) => waitInPage(page.tab, input)],
  ['console', ({ page, input }) => readConsole(page.tab, input)],
  ['screenshot', ({ page, input, contextKey }) => captureScreenshot(page, input, contextKey)],
  ['click', ({ page, input }) => clickAgentTarget(page, agentTarget(page.view, input), input)],
  ['type', type],
  ['press', press],
  ['select', select],
  ['check', check],
  ['scroll', scroll],
  ['mouse', mouse],
  ['drag', drag],
  ['upload', upload],
  ['evaluate', evaluate],
  ['navigate', navigate],
  ['reload', ({ page }) => reloadPage(page.tab)],
  ['viewport', viewport],
]);

/**
 * The text is read before the target is marked, so a call without one fails with the page
 * untouched. Only a literal true appends; the string "true" is passed on as false.
 */
async function type({ page, input }: OperationCall): Promise<Answer> {
  const text = requiredInputString(input, 'text', true);
  const target = await markAgentTarget(page, agentTarget(page.view, input));
  return typeWithKeys(page, target, text, input['append'] === true);
}

async function press({ page: { view }, input }: OperationCall): Promise<Answer> {
  const key = agentKeyCode(input['key']);
  const modifiers = normalizeAgentModifiers(input['modifiers']);
  const dialog = view.dialogs.open;
  // An open dialog takes the key in place of the page. Enter accepts it and Escape dismisses it,
  // but a sign-in dialog has more to fill in than a key can give, so for that type Enter throws
  // like any other key. Naming an element throws as well, because the key could not reach it.
  if (dialog) {
    const accept = key === 'Enter' && dialog.type !== 'sign-in';
    if (namesElement(input) || (!accept && key !== 'Escape')) throw new Error(dialogSentence(dialog));
    view.dialogs.answer({ accept, text: dialog.defaultText });
    // This path does not read times: a call with times 5 still answers the dialog once and reports
    // 1.
    return { pressed: 1, keyCode: key, modifiers, dialogAnswer: accept ? 'accepted' : 'dismissed' };
  }
  if (namesElement(input)) {
    const { document, selector } = agentTarget(view, input);
    // A missing report becomes an empty record, which fails the check below instead of slipping
    // through it.
    const focus = (await document.run('focus', { selector })) ?? {};
    // The key would go to another element than the one that was named, and reviewed.
    if (focus['focused'] !== true)
      throw new Error(`The element could not be reached: ${textOf(focus, 'reason') ?? 'it does not take the focus'}`);
  }
  return pressAgentKey(view, key, modifiers, agentBoundedNumber(input['times'], 1, 1, MAX_KEY_REPEATS));
}

async function select({ page, input }: OperationCall): Promise<Answer> {
  const target = await markAgentTarget(page, agentTarget(page.view, input));
  const [value, label, values] = [textOf(input, 'value'), textOf(input, 'label'), textsIn(input['values'])];
  // The page script sends native: false when the element is not a real select. The flag is taken
  // out here, so it steers this function and does not show in the answer.
  const { native, ...answer } =
    (await target.document.run('select', { selector: target.selector, value, label, values })) ?? {};
  // A combobox gets a single text: the label if there is one, then the value, then the first of
  // values. With value "de" and label "Germany" it is "Germany". When chooseCombobox yields
  // nothing, the page script's own refusal is returned.
  return (native === false && (await chooseCombobox(page, target, label || value || values[0] || ''))) || answer;
}

async function check({ page, input }: OperationCall): Promise<Answer> {
  const { document, selector } = await markAgentTarget(page, agentTarget(page.view, input));
  // Leaving checked out means ticking; it takes a literal false to clear the control.
  return document.run('check', { selector, checked: input['checked'] !== false });
}

function scroll({ page, input }: OperationCall): Promise<Answer> {
  const selector = namesElement(input) ? agentSelector(input) : undefined;
  // Decides the default distance. An empty input scrolls by 600 pixels, while { deltaX: 200 }
  // leaves deltaY at 0, so that a sideways scroll does not also move down. The same 0 holds for a
  // named element.
  const isBare = selector === undefined && !isGiven(input['deltaX']);
  return AgentDocument.named(page.view, input).run('scroll', {
    selector,
    to: isGiven(input['to']) ? assertEnum(input['to'], ['top', 'bottom'], 'to') : undefined,
    deltaX: agentSignedNumber(input['deltaX']),
    deltaY: agentSignedNumber(input['deltaY'], isBare ? DEFAULT_SCROLL_PIXELS : 0),
  });
}

async function mouse({ page, input }: OperationCall): Promise<Answer> {
  const request = {
    action: assertEnum(input['action'], MOUSE_ACTIONS, 'action'),
    button: assertEnum(input['button'] ?? 'left', ['left', 'middle', 'right'], 'button'),
    clickCount: agentBoundedNumber(input['clickCount'], 1, 1, 3),
    deltaX: agentSignedNumber(input['deltaX']),
    deltaY: agentSignedNumber(input['deltaY']),
    modifiers: normalizeAgentModifiers(input['modifiers']),
  };
  // The request above is complete before the point is looked for, so a wrong action, button or
  // modifier throws before finding the point can scroll the page.
  const { x, y } = await agentPointFrom(page.view, input, 'point');
  await page.mouse.send({ ...request, x, y });
  await page.cursor.paint({ x, y });
  return { action: request.action, x, y };
}

async function drag({ page, input }: OperationCall): Promise<Answer> {
  const modifiers = normalizeAgentModifiers(input['modifiers']);
  const find = (end: string) => agentPointFrom(page.view, input, end);
  // Finding an end scrolls to it, so the last is looked for twice: before anything is pressed, and to go there.
  await find('to');
  // The point from the first search is not kept, since finding the start can scroll the page and
  // leave those coordinates over something else.
  const answer = await page.mouse.drag(await find('from'), () => find('to'), modifiers);
  await page.cursor.paint(answer.to);
  return { steps: answer.steps };
}

function upload({ page, input, permissionLevel, chooseFiles }: OperationCall): Promise<Answer> {
  // The flag is computed from the permission level alone, and nothing in the input can change it.
  return uploadFiles(page, input, { trusted: isUnrestricted(permissionLevel), choose: chooseFiles });
}

async function evaluate({ page, input }: OperationCall): Promise<Answer> {
  const answer = await AgentDocument.named(page.view, input).evaluate(requiredInputString(input, 'expression'));
  // JSON.stringify(undefined) gives undefined, which has no length, so a missing value is measured
  // as null.
  const json = JSON.stringify(answer?.['value'] ?? null);
  // Past the limit the value changes its kind: it becomes a piece of JSON text that may break off
  // in the middle and not parse, and truncated says so. Up to the limit the answer is returned as
  // it came.
  return json.length > MAX_VALUE_CHARS ? { ...answer, value: cutText(json, MAX_VALUE_CHARS), truncated: true } : answer;
}

/**
 * The address is validated while the arguments are put together, so a refused one throws before
 * the tab begins to load. As the function is not async, that error is thrown directly and not as a
 * rejected promise.
 */
function navigate({ browser, page: { tab }, input }: OperationCall): Promise<Answer> {
  return loadOutcome(tab, browser.navigation.navigateTo(tab, validateBrowserUrl(input['url'])));
}

function viewport({ browser: { views }, page: { tab }, input }: OperationCall): Answer {
  const size = validateViewportRequest(input, views.parkedViewportFor(tab));
  // The size is validated even for a page on screen, but there it is not used. That outcome is an
  // ordinary answer with applied: false and the parked viewport, not an error.
  if (views.isPageOnScreen(tab.tabId)) {
    const detail = 'The user is looking at this page, so it keeps the size of its place in the window.';
    return { applied: false, viewport: views.parkedViewportFor(tab), detail };
  }
  tab.displayedViewport = { viewport: size, at: Date.now() };
  views.parkTab(tab.tabId, { keepActive: true });
  return { applied: true, viewport: size };
}
