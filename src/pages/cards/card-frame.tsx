import {
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type RefObject,
} from 'react';
import { keyInputOf, readingsOf } from '../../lib/key-chords.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { dropSecondClick } from '../ui/second-click.ts';
import { Mark, type MarkName } from '../ui/mark.tsx';
import { TEXT_FIELDS } from '../ui/text-fields.ts';
import { useKeys } from '../ui/use-keys.ts';
import { useMeant } from '../ui/use-meant.ts';
import { placeInPage } from '../window/focus-after-work.ts';

/** A key this soon after a letter is part of a sentence. */
const TYPING_MS = 1_000;

/** A thick rule, a tile, a question, the answers. Its keys act while the card has the focus and nobody is typing. */
export function CardFrame({
  mark,
  label,
  title,
  aside,
  asked,
  choices = [],
  focus,
  onKey,
  onConfirm,
  field,
  children,
}: {
  mark: MarkName;
  label: string;
  title: string;
  aside?: ReactNode;
  /** All that one has to know to answer. Whoever comes to the card hears it before the answers. */
  asked?: ReactNode;
  /** The ids of the answers to choose from, which are heard with the question. */
  choices?: readonly string[];
  /** The card takes the focus when the reader is led to it. */
  focus: boolean;
  onKey?: (key: string) => boolean;
  /** Ctrl Enter, which nobody presses on the way through a sentence. */
  onConfirm?: () => void;
  /** For an answer in words. Whoever begins to write it on the card writes there. */
  field?: RefObject<HTMLInputElement | null>;
  children: ReactNode;
}) {
  const section = useRef<HTMLElement>(null);
  const id = useId();
  const isMeant = useMeant(section);
  const typedAt = useRef(-Infinity);
  const keys = useKeys();
  const workspace = useWorkspace();
  const { cardFocus } = workspace.navigation;
  const wanted = useStore(cardFocus);
  /** Where somebody wrote until they were led here. */
  const writing = useRef<HTMLElement>(null);
  useEffect(() => {
    if (!focus || !wanted) return;
    // A card in a conversation that is still being laid out, or behind a dialog, can't take the focus yet.
    const reach = () => {
      const { activeElement } = document;
      const isCovered = document.querySelector('.dialog[data-open]') !== null;
      if (!isCovered && activeElement?.matches(TEXT_FIELDS) && !section.current?.contains(activeElement))
        writing.current = activeElement as HTMLElement;
      if (!isCovered) enter(section.current);
      if (document.activeElement === section.current) cardFocus.set(false);
      else frame = requestAnimationFrame(reach);
    };
    let frame = requestAnimationFrame(reach);
    return () => cancelAnimationFrame(frame);
  }, [focus, wanted, cardFocus]);
  const usesKeys = useRef(false);
  // Whoever answered by keyboard goes on by keyboard, and with the text they were at.
  useLayoutEffect(() => {
    const card = section.current;
    return () => {
      if (!hasKeyboard(card, usesKeys.current)) return;
      if (writing.current?.checkVisibility()) writing.current.focus();
      else focusComposer(card, workspace);
    };
  }, [workspace]);
  // The next question takes the place of the last. Whoever answers by keyboard hears it, and has its keys or its field.
  const shown = useRef(title);
  useEffect(() => {
    if (shown.current === title) return;
    shown.current = title;
    if (!usesKeys.current || !hasKeyboard(section.current, true)) return;
    const { activeElement } = document;
    const isTyping = activeElement?.matches(TEXT_FIELDS);
    // A card that has the focus already isn't read out again for taking it.
    if (isTyping || activeElement === section.current)
      workspace.notices.say(descriptionOf(section.current), 'next question');
    if (!isTyping) enter(section.current);
  }, [title, workspace]);
  const onKeyDown = (event: KeyboardEvent) => {
    usesKeys.current = true;
    const typing = event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement;
    if (onConfirm && !typing && !event.repeat && event.key === 'Enter' && (event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      event.stopPropagation();
      return isMeant() && onConfirm();
    }
    const pressing = event.key === 'Enter' && event.target instanceof HTMLButtonElement;
    // A key that is held would take back what it chose.
    if (event.repeat || typing || pressing || event.ctrlKey || event.metaKey || event.altKey) return;
    const isOwn = isMeant() && performance.now() - typedAt.current > TYPING_MS;
    if (isOwn && onKey && readingsOf(keyInputOf(event)).some(({ key }) => onKey(key.toLowerCase()))) {
      event.preventDefault();
      event.stopPropagation();
    } else if (/^\p{L}$/u.test(event.key)) {
      typedAt.current = performance.now();
      if (isMeant()) field?.current?.focus();
    }
  };
  const onClickCapture = (event: MouseEvent) => {
    if (event.target instanceof Element && event.target.closest('.answers')) dropSecondClick(event);
  };
  return (
    <section
      ref={section}
      className="card"
      aria-label={label}
      aria-describedby={[`${id}-title`, `${id}-aside`, `${id}-asked`, ...choices].join(' ')}
      // Whoever comes past by Tab hears what is asked before the first answer.
      tabIndex={0}
      onKeyDown={onKeyDown}
      onClickCapture={onClickCapture}
      onPointerDown={() => (usesKeys.current = false)}
    >
      <header>
        <Mark name={mark} />
        <h3 id={`${id}-title`} title={title}>
          {title}
        </h3>
        <span className="push" />
        {focus && (onKey || onConfirm) && <span className="fact reach">{keys('next-waiting')}, then a key</span>}
        {aside && <span id={`${id}-aside`}>{aside}</span>}
      </header>
      {asked && <div id={`${id}-asked`}>{asked}</div>}
      {children}
    </section>
  );
}

/** What is heard of a card that takes the focus. */
const descriptionOf = (card: HTMLElement | null): string =>
  (card?.getAttribute('aria-describedby') ?? '')
    .split(' ')
    .flatMap((id) => document.getElementById(id)?.innerText ?? [])
    .join('\n');

/** A button that can't be pressed again while its answer is on the way has lost the keyboard. */
function hasKeyboard(card: HTMLElement | null, usesKeys: boolean): boolean {
  const { activeElement, body } = document;
  return Boolean(card?.contains(activeElement)) || (usesKeys && activeElement === body);
}

/** What is asked is in view, also where its answers then are not. */
function enter(card: HTMLElement | null): void {
  card?.focus({ preventScroll: true });
  card?.scrollIntoView({ block: 'start' });
}

/** The field below the card, which may stand in a side chat, or else what stands there. */
function focusComposer(card: HTMLElement | null, { composer }: Workspace): void {
  const beside = card?.closest('.side-chat')?.parentElement?.querySelector<HTMLElement>('.composer textarea');
  (beside ?? composer.current)?.focus();
  // Nobody writes to a thread that another one leads.
  if (hasKeyboard(card, true)) placeInPage()?.focus({ preventScroll: true });
}
