/*
 * Turns the open questions of the layers into interface: a picker, a menu or a dialog for each,
 * put into the body of the document. The store of questions and the places of the layers drive the
 * rendering, and each component sends its result back through one callback bound to the question's
 * id. Menus and pickers stand at an anchor, while a dialog lies over its layer's place. Refusal
 * travels as null from the first two and as `accept: false` from a dialog.
 */
import { Menu as BaseMenu } from '@base-ui/react/menu';
import { useEffect, useEffectEvent, useRef, useState, type FormEvent } from 'react';
import { createPortal } from 'react-dom';
import type {
  FieldPicker,
  LayerMenuEntry,
  PageDialog,
  PageDialogAnswer,
  Rectangle,
} from '../../lib/windows/view-layers.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Entries, type MenuEntry } from '../ui/menu.tsx';
import { useReturningFocus } from '../ui/use-returning-focus.ts';
import { layersOf } from './layers.ts';

/** What the pages in the layers ask: the menus, lists, pickers and alerts that their pictures don't hold. */
export function Questions() {
  const layers = layersOf(useWorkspace());
  const places = useStore(layers.places);
  const shown = useStore(layers.questions).map(({ id, question }) => {
    const answer = (value: unknown): void => layers.answer(id, value);
    // The id as key gives each question a component of its own. The three kinds keep values from
    // their first render, such as the menu's place and whether a dialog takes the focus, which
    // must not pass to the next question.
    if (question.kind === 'picker') return <Picker key={id} {...question} onAnswer={answer} />;
    if (question.kind === 'menu') {
      // Without an anchor the menu opens where the pointer is, as a rectangle of no size.
      // `PopupMenu` tells the two cases apart by that zero width.
      const anchor = question.anchor ?? { ...layers.pointer, width: 0, height: 0 };
      return <PopupMenu key={id} entries={question.entries} anchor={anchor} onAnswer={answer} />;
    }
    const place = places.get(question.layer);
    // While the layer has no place, its dialog isn't rendered, but the question stays in the store
    // unanswered and shows once there is a place.
    return place && <Dialog key={id} {...question} place={place} onAnswer={answer} />;
  });
  return createPortal(shown, document.body);
}

const styleOf = ({ x, y, width, height }: Rectangle) => ({ left: x, top: y, width, height });

interface PopupMenuProps {
  entries: readonly LayerMenuEntry[];
  anchor: Rectangle;
  onAnswer: (id: number | null) => void;
}

function PopupMenu({ entries, anchor, onAnswer }: PopupMenuProps) {
  useReturningFocus();
  // Held from the first render: the pointer's position is read again whenever `Questions` renders,
  // and an open menu must not follow it.
  const [place] = useState(() => ({ getBoundingClientRect: () => DOMRect.fromRect(anchor) }));
  const toEntry = ({ id, entries: inner, ...entry }: LayerMenuEntry): MenuEntry => ({
    ...entry,
    key: id,
    entries: inner?.map(toEntry),
    // Inner entries are mapped the same way, so one chosen at any depth answers with its own id.
    run: () => onAnswer(id),
  });
  // A page's list opens at what is chosen in it.
  const focusChosen = (menu: HTMLElement | null): void => {
    const chosen = anchor.width > 0 ? menu?.querySelector('.ticked > *')?.closest<HTMLElement>('.entry') : undefined;
    // Waits two frames from when the popup is attached, so that the focus moves after the opening
    // render and not within it.
    if (chosen) requestAnimationFrame(() => requestAnimationFrame(() => chosen.focus()));
  };
  // A pressed entry has its answer from `run`, so that reason is left out here; otherwise null
  // would be sent for it as well. Closing in another way answers null.
  return (
    <BaseMenu.Root open onOpenChange={(open, { reason }) => !open && reason !== 'item-press' && onAnswer(null)}>
      <BaseMenu.Portal>
        <BaseMenu.Positioner className="floating" anchor={place} align="start">
          <BaseMenu.Popup
            ref={focusChosen}
            className="menu"
            style={anchor.width > 0 ? { minWidth: anchor.width } : undefined}
            finalFocus={false}
          >
            <Entries entries={entries.map(toEntry)} />
          </BaseMenu.Popup>
        </BaseMenu.Positioner>
      </BaseMenu.Portal>
    </BaseMenu.Root>
  );
}

/** The window's own calendar, clock or palette, opened from an unseen field that lies over the page's. */
function Picker({
  picker,
  anchor,
  onAnswer,
}: {
  picker: FieldPicker;
  anchor: Rectangle;
  onAnswer: (value: string | null) => void;
}) {
  useReturningFocus();
  const field = useRef<HTMLInputElement>(null);
  const { value, ...limits } = picker;
  // An unchanged value counts as no choice: with 10:30 given, closing at 10:30 answers null, and
  // closing at 10:45 answers 10:45. As an effect event it uses the current `onAnswer` though the
  // effect runs only once.
  const close = useEffectEvent((chosen: string) => onAnswer(chosen === value ? null : chosen));
  useEffect(() => {
    const input = field.current;
    if (!input) return undefined;
    // No event tells that a picker has closed.
    const timer = setInterval(() => input.matches(':open') || close(input.value), 50);
    input.focus({ preventScroll: true });
    // `showPicker` throws without a recent action of the user. When it is skipped, the timer finds
    // the field not open at its first tick and answers with what the field holds, so the question
    // doesn't stay pending.
    if (navigator.userActivation.isActive) input.showPicker();
    return () => clearInterval(timer);
  }, []);
  return (
    <input
      ref={field}
      className="view-picker"
      aria-label="Value for the page"
      defaultValue={value}
      {...limits}
      style={styleOf(anchor)}
    />
  );
}

/**
 * A type without `refuse` gets a single button, though Escape still answers `accept: false` there.
 * The record must name every type of dialog, or it doesn't compile.
 */
const WORDS: Record<PageDialog['type'], { kind: string; accept: string; refuse?: string }> = {
  alert: { kind: 'Alert', accept: 'OK' },
  confirm: { kind: 'Confirm', accept: 'OK', refuse: 'Cancel' },
  prompt: { kind: 'Prompt', accept: 'OK', refuse: 'Cancel' },
  beforeunload: { kind: 'Confirm', accept: 'Leave', refuse: 'Stay' },
  'sign-in': { kind: 'Sign-in', accept: 'Sign in', refuse: 'Cancel' },
  'send-again': { kind: 'Confirm', accept: 'Send it again', refuse: 'Cancel' },
};

interface DialogProps {
  dialog: PageDialog;
  label: string | null;
  place: Rectangle;
  onAnswer: (answer: PageDialogAnswer) => void;
}

/** Covers its own page only: the rest of the window goes on, and the tab can be closed. */
function Dialog({ dialog: { type, host, message, defaultText }, label, place, onAnswer }: DialogProps) {
  useReturningFocus();
  // A page must not take the keys of somebody who writes elsewhere.
  const [takesFocus] = useState(() => document.activeElement?.matches('body, [data-foreign-keys], button') ?? true);
  const { kind, accept, refuse } = WORDS[type];
  // Decides where the focus goes if the dialog may take it: into the first field, or onto the
  // accepting button when there is none.
  const hasField = type === 'prompt' || type === 'sign-in';
  const site = host || 'This page';
  const titles: Partial<Record<typeof type, string>> = {
    beforeunload: 'Leave this page?',
    'sign-in': `Sign in to ${site}`,
    'send-again': 'Send the form again?',
  };
  const title = titles[type] ?? `${site} says`;
  const submit = (event: FormEvent<HTMLFormElement>): void => {
    // Otherwise the browser would submit the form itself and load the window anew.
    event.preventDefault();
    // Goes by the order of the inputs in the form. A sign-in gives the user name and then the
    // password, a prompt gives `text` alone, and the other types leave both undefined.
    const [text, password] = [...event.currentTarget.querySelectorAll('input')].map(({ value }) => value);
    onAnswer({ accept: true, text, password });
  };
  return (
    <div className="view-cover" style={styleOf(place)}>
      <form
        className="view-card"
        role="alertdialog"
        aria-label={title}
        onSubmit={submit}
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return;
          event.preventDefault();
          onAnswer({ accept: false });
        }}
      >
        {label && <p className="fact cut">{`${label} ${kind}`}</p>}
        <h2>{title}</h2>
        <p className="why">{type === 'beforeunload' ? 'What you have entered may not be saved.' : message}</p>
        {hasField && (
          <input
            className="field"
            aria-label={type === 'prompt' ? 'Answer' : 'User name'}
            placeholder={type === 'prompt' ? '' : 'User name'}
            defaultValue={defaultText}
            autoFocus={takesFocus}
            onFocus={({ target }) => target.select()}
          />
        )}
        {type === 'sign-in' && <input className="field" type="password" aria-label="Password" placeholder="Password" />}
        <div className="answers">
          <button className="primary" autoFocus={takesFocus && !hasField}>
            {accept}
          </button>
          {refuse && (
            <button type="button" className="plain" onClick={() => onAnswer({ accept: false })}>
              {refuse}
            </button>
          )}
        </div>
      </form>
    </div>
  );
}
