import type { DockTabId } from '../state/places.ts';
import type { Workspace } from '../state/workspace.ts';
import { TEXT_FIELDS } from '../ui/text-fields.ts';
import { typeAhead } from '../ui/type-ahead.ts';

/** What somebody works with in a panel. */
const ENTRIES = ['.xterm-helper-textarea', '.item[tabindex="0"]', '[role=tree]', '.cm-content', '.address input'];
/** What takes the keyboard where there is nothing of the kind; a head is often there before its list. */
const OTHERS = [':is(input, textarea):enabled', '[tabindex="0"]:not(button)'];
const HEAD_START_MS = 300;
const READING = '#dock .working';
const OPEN_TAB = '.head-dock [role=tab][aria-selected=true]';
/** A panel that opens for the first time is still on its way. */
const PATIENCE_MS = 2_000;

/** Before that, its panel may be about to take the keyboard, as a terminal does. */
export const isDockRead = (): boolean => document.querySelector('#dock:not(:empty, :has(.working))') !== null;

const isInDock = (): boolean => Boolean(document.activeElement?.closest('.dock, .head-dock'));

/** Gives the keyboard to the open panel, and there to what is worked with, or wanted, once it is read; not if the reader goes elsewhere meanwhile. */
export function enterDock(wanted?: string): void {
  let from = document.activeElement;
  const began = performance.now();
  const look = (): void => {
    if (document.activeElement !== from) return;
    const waited = performance.now() - began;
    const isReading = document.querySelector(READING) !== null;
    const isLate = !wanted && !isReading && waited > HEAD_START_MS;
    const entry = (wanted ? [wanted] : [...ENTRIES, ...(isLate ? OTHERS : [])])
      .map((each) => document.querySelector<HTMLElement>(`#dock ${each}`))
      .find(Boolean);
    if (entry) return entry.focus();
    from = enterBeforeButtons('#dock') ?? from;
    if (isReading || waited < PATIENCE_MS) requestAnimationFrame(look);
  };
  look();
}

/** What is typed there goes to no agent and presses no button: a space would end a program. Tab leads to the first. */
function enterBeforeButtons(place: '#dock' | '.rail'): HTMLElement | null {
  const panel = document.querySelector<HTMLElement>(place);
  if (!panel || panel === document.activeElement) return panel;
  panel.tabIndex = -1;
  panel.focus();
  // A click beside the buttons leaves the keyboard to the message.
  panel.addEventListener('blur', () => panel.removeAttribute('tabindex'), { once: true });
  return panel;
}

/** Opens a panel that the reader asks for, with the keyboard: what they type next is for it, not for the agent. */
export function callPanel({ navigation }: Workspace, tab: DockTabId, wanted?: string): void {
  if (wanted) typeAhead();
  navigation.openDock(tab);
  // The list of commands first gives the keyboard back to where it was.
  requestAnimationFrame(() => enterDock(wanted));
}

/** The same for the rail of everything that waits. */
export function callRail({ navigation }: Workspace): void {
  navigation.toggleRail(true);
  requestAnimationFrame(() => enterBeforeButtons('.rail'));
}

/** Does what may put another panel in the place of the one that has the keyboard, which then goes to that. */
export function goOnInDock(change: () => void): void {
  const from = document.activeElement;
  const wasInDock = isInDock();
  change();
  if (wasInDock)
    requestAnimationFrame(() => {
      if (!from?.isConnected && document.activeElement === document.body && document.querySelector('#dock'))
        enterDock();
    });
}

/** Whoever crosses over from the message goes on writing there. */
export function noteField({ dockField }: Workspace, focused: HTMLElement): void {
  dockField.current = focused.matches(TEXT_FIELDS) ? focused : null;
}

/** Between the message and the dock, which opens for it. */
export function crossOver({ navigation, composer, dockField }: Workspace): void {
  if (!isInDock()) {
    navigation.openDock();
    return dockField.current?.checkVisibility() ? dockField.current.focus() : enterDock();
  }
  // There it lies over the message.
  if (navigation.floats.get()) navigation.back();
  composer.current?.focus();
}

/** Where the reader was before; from a panel of the dock to its tab, and from there to the message. Answers whether there was a way. */
export function stepBack({ navigation, composer }: Workspace): boolean {
  const wasInDock = isInDock();
  const { rail } = navigation.place.get();
  const isBack = navigation.back();
  const tab = document.activeElement?.closest('.dock') && document.querySelector<HTMLElement>(OPEN_TAB);
  if (!isBack && tab) tab.focus();
  // What had the keyboard goes with the rail, or with a dock that lies over the message.
  else if (wasInDock && (!isBack || rail || navigation.floats.get())) composer.current?.focus();
  return isBack || wasInDock;
}

/** Does what may close the dock. Whoever was in it goes on with the message. */
export function closingDock({ composer }: Workspace, close: () => void): void {
  const wasInDock = isInDock();
  close();
  if (wasInDock) composer.current?.focus();
}
