/*
 * Draws the open choice as a modal list and turns keys and clicks into calls on the switcher. The
 * marked row comes from `at` in the choice, so arrow keys do not move a selection here: they ask
 * the switcher for a step, and the new choice is drawn. The list itself keeps the focus, and the
 * row is only announced through its id.
 */
import { useEffect, useRef, type KeyboardEvent } from 'react';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { faceOf } from '../threads/thread-face.ts';
import { Mark } from '../ui/mark.tsx';
import { useNow } from '../ui/use-now.ts';
import { switcherOf, type Choice, type Stop } from './switcher.ts';
import './switcher.css';

const STEPS: Readonly<Record<string, 1 | -1>> = { ArrowDown: 1, ArrowUp: -1 };

/** What the reader was at, the latest first. */
export function SwitcherView({ choice: { stops, at, isHeld } }: { choice: Choice }) {
  const switcher = switcherOf(useWorkspace());
  const list = useRef<HTMLUListElement>(null);
  // Read during the first render, before the effect below moves the focus into the list; later
  // renders leave the ref as it is.
  const cameFrom = useRef(document.activeElement);
  const chosen = stops[at];
  // The key handler sits on the list, so without focus there the arrows, Enter and Escape would
  // not reach it.
  useEffect(() => list.current?.focus(), []);
  useEffect(() => {
    // Only the chosen row has this attribute, because the others get undefined and not false.
    list.current?.querySelector('[aria-selected]')?.scrollIntoView({ block: 'nearest' });
  }, [at]);

  const cancel = () => {
    // Taking undefined closes the list and opens nothing, after which the focus goes back to where
    // it was.
    switcher.take(undefined);
    if (cameFrom.current instanceof HTMLElement) cameFrom.current.focus();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // `isHeld` is passed on unchanged, so after an arrow key letting go of Ctrl still takes the
    // chosen stop if it did before.
    const by = STEPS[event.key];
    if (event.key === 'Escape') cancel();
    else if (event.key === 'Enter') switcher.take(chosen);
    else if (by) switcher.step(by, isHeld);
    else return;
    event.preventDefault();
  };

  return (
    <div
      className="over switcher"
      onPointerDown={(event) => {
        // A press inside the palette bubbles up to here too, and must not cancel.
        if (event.target === event.currentTarget) cancel();
      }}
    >
      <section className="palette" role="dialog" aria-modal="true" aria-label="Switch to">
        <ul
          ref={list}
          role="listbox"
          aria-label="What you were at"
          tabIndex={0}
          aria-activedescendant={chosen && `stop-${at}`}
          onKeyDown={onKeyDown}
        >
          {stops.map((stop, index) => (
            <li
              key={stop.id}
              id={`stop-${index}`}
              className="hit"
              role="option"
              aria-selected={stop === chosen || undefined}
              onClick={() => switcher.take(stop)}
            >
              <StopWords stop={stop} />
            </li>
          ))}
        </ul>
      </section>
    </div>
  );
}

/**
 * A part shows its own name, then its tab and its place, or the thread's title if it has no place.
 * A conversation shows its state, its title and its project, or "Chats" when no listed project
 * matches.
 */
function StopWords({ stop: { thread, part } }: { stop: Stop }) {
  const { waiting, projects, threads } = useWorkspace();
  const cards = useStore(waiting.cards).get(thread.id) ?? [];
  const project = useStore(projects.list)?.find(({ id }) => id === thread.projectId);
  const now = useNow(60_000);
  if (part)
    return (
      <>
        <span className="m" />
        <span className="cut">{part.name}</span>
        <span className="where cut">{[part.tab.name, part.where || thread.title].join(', ')}</span>
      </>
    );
  return (
    <>
      <Mark name={faceOf(threads.shown(thread), cards, now).mark} />
      <span className="cut">{thread.title}</span>
      <span className="where cut">{project?.name ?? 'Chats'}</span>
    </>
  );
}
