const STOPS =
  ':is(button, input, textarea, select):enabled:not([tabindex="-1"]), a[href], [tabindex="0"], [contenteditable="true"]';
/** Whoever answered one card by a key must not find the next one under it. */
const CARD = '.card';
const CARD_FIELDS = '.card :is(input, textarea)';
/** Beside what a page shows. Whoever has decided on that goes on with it, and not with a choice among its details. */
const SIDE = '.side';
const REGIONS = '[role=dialog], main, aside, nav, header.bar, .notices';
/** In front of the page. One that stands in a panel goes with what is pressed there. */
const QUESTION = '[role=alertdialog]';
/** They go as soon as something is chosen in them. */
const PASSING = '.menu:not(.sticky), .notice';

let last: EventTarget | null = null;
/** What had the keyboard before it went into one of those. */
let lasting: HTMLElement | null = null;
let follow: (target: EventTarget | null, isDone?: boolean) => void = () => undefined;
let awaitEnd: (place: HTMLElement) => void = () => undefined;

/** Before a command that may take away what has the keyboard, as if it had been pressed there. */
export const followKeyboard = (): void => follow(document.activeElement);

/**
 * The same for what a dialog has already decided. What stands next to it would do something to another one, so one goes on
 * in the page.
 */
export const followToPage = (): void => follow(document.activeElement, true);

/** Gives the keyboard back to a place, which may be disabled for the work that was just begun. */
export function giveBack(place: HTMLElement): void {
  place.focus({ preventScroll: true });
  if (place.matches(':disabled')) awaitEnd(place);
}

/** What has the keyboard, or had it until it was disabled for its work. */
export const keyboardPlace = (): EventTarget | null =>
  document.activeElement === document.body ? last : document.activeElement;

/** Where somebody goes on after what they have begun from there, or from a menu or notice. */
export function lastingPlace(): EventTarget | null {
  const place = keyboardPlace();
  return place instanceof Element && place.closest(PASSING) ? lasting && placeAfterChoice(lasting) : place;
}

/** Below a message, whoever has chosen goes on writing. */
export const placeAfterChoice = (place: HTMLElement): HTMLElement =>
  place.closest('.composer')?.querySelector<HTMLElement>('textarea:enabled') ?? place;

const isThere = (each: HTMLElement): boolean =>
  each.isConnected && each.matches(STOPS) && each.checkVisibility({ visibilityProperty: true });

const firstThere = (selector: string): HTMLElement | undefined =>
  [...document.querySelectorAll<HTMLElement>(selector)].find(isThere);

/** Where one goes on in a page once what had the keyboard is gone. */
export const placeInPage = (): HTMLElement | null =>
  document.querySelector<HTMLElement>('.composer textarea:enabled') ??
  // What was just made or chosen in a list.
  firstThere('main [aria-current]') ??
  firstThere('main *') ??
  document.querySelector<HTMLElement>('nav [aria-current=page]');

/**
 * A button that is disabled while it works loses the keyboard. It gets it back then, unless the person has gone on. One that
 * was pressed by a key and goes leaves it to what stands next to it, as does whatever Escape closes, and a card's field that
 * Enter closes; whoever clicked types for the agent.
 */
export function returnFocusAfterWork(): void {
  let pressed: Element | undefined;
  /** What it stood in, from the inside out. */
  let around: Element[] = [];
  /** What comes next there, the nearest first, and where it all was. */
  let heirs: HTMLElement[] = [];
  let region: Element | null = null;
  let card: HTMLElement | null = null;
  /** What the button showed. One that shows the same does the same to something else, such as ending the next program. */
  let face = '';
  const isSameDeed = (each: Element): boolean => face !== '' && each.innerHTML === face;
  const removals = new MutationObserver(() => {
    if (!pressed || pressed.isConnected) return;
    forget();
    const before = last;
    // A dialog that closes, or whatever took its place, may take the keyboard itself, and hand it on if it goes at once.
    requestAnimationFrame(() => {
      if (document.activeElement !== document.body || last !== before) return;
      if (card?.isConnected) return card.focus({ preventScroll: true });
      const newIn = (place: Element | null | undefined): HTMLElement | undefined =>
        [...(place?.isConnected ? place.querySelectorAll<HTMLElement>(STOPS) : [])].find(
          (each) => isThere(each) && !each.closest(CARD) && !isSameDeed(each),
        );
      // Further away something else is done, which a second press must not begin.
      const place = region && around.find((each) => each.isConnected && region?.contains(each));
      const next =
        heirs.find((each) => place?.contains(each) && isThere(each)) ??
        newIn(place) ??
        heirs.find(isThere) ??
        newIn(region) ??
        // Another page may have taken the place of the one on which it was pressed, or be about to.
        placeInPage();
      next?.focus({ preventScroll: true });
    });
  });
  const forget = (): void => {
    pressed = undefined;
    removals.disconnect();
  };
  awaitEnd = (place) => {
    last = place;
    forget();
  };
  const remember = ({ type, target }: Event): void => {
    const isBack = last instanceof Element && last.closest(PASSING) !== null;
    last = target;
    forget();
    if (type !== 'focusin' || !(target instanceof HTMLElement) || target.closest(PASSING)) return;
    lasting = target;
    // What was chosen in a menu may take away the button that opened it.
    if (isBack && target.matches('button')) followToPage();
  };
  addEventListener('focusin', remember);
  addEventListener('pointerdown', remember);
  follow = (target, isDone = false) => {
    if (!(target instanceof Element) || target !== document.activeElement || target === document.body) return;
    pressed = target;
    face = target.matches('button') ? target.innerHTML : '';
    card = target.closest<HTMLElement>(CARD);
    // Next to a card that is answered stands what stops the agent.
    region = card || isDone ? null : (target.closest(REGIONS) ?? target.closest(QUESTION));
    const side = target.closest(SIDE);
    const stops = [...(region?.querySelectorAll<HTMLElement>(STOPS) ?? [])].filter(
      (each) => !each.closest(CARD) && each.closest(SIDE) === side && !isSameDeed(each),
    );
    around = [];
    for (let place = target.parentElement; place; place = place.parentElement) around.push(place);
    const isAfter = (each: Element): boolean =>
      Boolean(target.compareDocumentPosition(each) & Node.DOCUMENT_POSITION_FOLLOWING);
    heirs = [...stops.filter(isAfter), ...stops.filter((each) => !isAfter(each) && each !== target).reverse()];
    // Around a message one goes on writing it.
    const message = target.closest('.composer')?.querySelector('textarea');
    if (message) heirs.unshift(message);
    removals.observe(document, { childList: true, subtree: true });
  };
  // Keys make clicks without a count.
  addEventListener('click', (event) => event.detail === 0 && follow(event.target), true);
  // Notices stand in front of a dialog. What is clicked there, or goes with it, leaves the keyboard nowhere.
  addEventListener('click', () => {
    const place = lasting?.closest('.dialog[data-open]') && lasting;
    if (place)
      requestAnimationFrame(() => {
        const isNowhere = document.activeElement === document.body && getSelection()?.type !== 'Range';
        if (isNowhere && place.closest('.dialog[data-open]')) giveBack(place);
      });
  });
  addEventListener(
    'keydown',
    ({ key, target }) => {
      const isAnswer = key === 'Enter' && target instanceof Element && target.matches(CARD_FIELDS);
      if (key === 'Escape' || isAnswer) follow(target);
    },
    true,
  );
  const ends = new MutationObserver((changes) => {
    const button = changes.find(({ target }) => target === last)?.target;
    if (button instanceof HTMLButtonElement && !button.disabled && document.activeElement === document.body)
      button.focus({ preventScroll: true });
  });
  ends.observe(document, { attributes: true, attributeFilter: ['disabled'], subtree: true });
}
