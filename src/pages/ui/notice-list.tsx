/*
 * Draws the notices straight into the body, in two live regions: rows with a mark and buttons, and
 * bare lines for the kind heard. Rows and lines alike hand their notice to useLifetime, which
 * counts the time it could be seen and then closes it in the shared store, the same call that the
 * buttons and Escape end in. Where the rows sit follows from the navigation place, and their
 * measured height goes to the root element as a custom property for the stylesheets.
 */
import { X } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { type FilePlace, placeOfThread } from '../state/file-place.ts';
import { withOneFullDisk } from '../state/full-disk.ts';
import { lifetimeOf, type Notice } from '../state/notices.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { vantlesOf } from '../vantles/vantles.ts';
import { followKeyboard } from '../window/focus-after-work.ts';
import { IconButton } from './icon-button.tsx';
import { Mark } from './mark.tsx';

/**
 * NoticeRow looks its mark up by kind, so heard needs an entry too, although the list draws that
 * kind as a line without a mark.
 */
const MARKS = { info: 'done', heard: 'done', runs: 'run', asks: 'question', error: 'fail' } as const;

/** Beside the page and not in it: a dialog hides the page, and what it did wrong must be seen and closed in front of it. */
export function NoticeList() {
  const { navigation, notices } = useWorkspace();
  const list = useStore(notices.list);
  const floats = useStore(navigation.floats);
  // The first match wins: the palette outranks the rail, and the rail outranks a sheet or dock.
  // With floats unset, an open thread with a dock gives dock; with floats set, a called dock gives
  // over.
  const seat = useSelected(navigation.place, (place) => {
    const { threadId, dock, dockCalled, sheet, palette } = place;
    if (palette) return 'palette';
    if (navigation.showsRail(place)) return floats ? 'over' : 'rail';
    if (sheet || (!floats && threadId && dock)) return 'dock';
    return floats && dockCalled ? 'over' : 'top';
  });
  const notes = useRef<HTMLDivElement>(null);
  // A card that asks makes room for them.
  useLayoutEffect(() => {
    // Runs again when the seat changes. The cleanup holds the old name, so on the way from top to
    // dock --news-above is gone before --news-below is set, and no stale height stays behind.
    const { current } = notes;
    if (!current) return undefined;
    const name = seat === 'top' ? '--news-above' : '--news-below';
    const { style } = document.documentElement;
    // The observer also reports once when it begins to observe, which sets the first height
    // without a call of its own.
    const observer = new ResizeObserver(() => style.setProperty(name, `${current.offsetHeight}px`));
    observer.observe(current);
    return () => {
      observer.disconnect();
      style.removeProperty(name);
    };
  }, [seat]);
  return createPortal(
    <>
      <div ref={notes} className="notices" data-seat={seat} role="log" aria-live="polite" aria-label="Notices">
        {withOneFullDisk(list.filter(({ kind }) => kind !== 'heard')).map((notice) => (
          <NoticeRow key={notice.id} notice={notice} />
        ))}
      </div>
      <div className="spoken" aria-live="polite">
        {list
          .filter(({ kind }) => kind === 'heard')
          .map((notice) => (
            <HeardLine key={notice.id} notice={notice} />
          ))}
      </div>
    </>,
    document.body,
  );
}

/**
 * Both the pause between two looks and what each look adds, so lifetimes round up to it: 2,500 ms
 * ends at the third look that counts.
 */
const LOOK_MS = 1_000;
/**
 * Counted by line breaks and not by wrapped lines: details of six lines get the button, one very
 * long line does not.
 */
const LINES_IN_SIGHT = 5;

const machineOf = (place: FilePlace | undefined) => parseRemoteScopeKey(place?.scopeBucketId)?.vantleId;

/** The project, and another machine, as far as the reader is not there. */
function nameFromHere(workspace: Workspace, place: FilePlace): string {
  // Gives "project on machine", one of the two alone, or an empty text when the reader is already
  // there, for which the row draws no prefix.
  const { sheet } = workspace.navigation.place.get();
  // Over the settings the thread does not count as the place of the reader, so the project of a
  // notice is named even if it is that of the thread.
  const thread = sheet?.kind === 'settings' ? undefined : workspace.currentThread();
  const here = sheet?.kind === 'project' ? sheet : thread && placeOfThread(thread);
  // A place without a remote machine adds no machine name, even when the reader is on a remote
  // one.
  const machine = machineOf(place);
  return [
    place.projectId !== here?.projectId && workspace.projects.get(place.projectId)?.name,
    machine && machine !== machineOf(here) && vantlesOf(workspace).named(machine)?.name,
  ]
    .filter(Boolean)
    .join(' on ');
}

/**
 * A component of its own, since each line needs its own timer and a hook cannot be called inside
 * the map of the list.
 */
function HeardLine({ notice }: { notice: Notice }) {
  useLifetime(notice);
  return <p>{notice.message}</p>;
}

function useLifetime(notice: Notice): void {
  const { notices } = useWorkspace();
  useEffect(() => {
    // Without a lifetime no timer starts, and the notice stays until something else closes it. The
    // count lives in this effect, so a new notice object under the same id begins again at zero.
    const lifetime = lifetimeOf(notice);
    if (lifetime === undefined) return undefined;
    // Only time in which it can be seen counts, not that of a hidden window or of a page that hangs. Nor does one go under the keys.
    let seen = 0;
    const timer = setInterval(() => {
      // The selector asks for the whole list: focus in one row stops the count of all notices, the
      // heard lines included.
      if (!document.hidden && !document.querySelector('.notices:focus-within')) seen += LOOK_MS;
      if (seen >= lifetime) notices.close(notice);
    }, LOOK_MS);
    return () => clearInterval(timer);
  }, [notice, notices]);
}

/** Where there are more than fit, the list is scrolled. */
const showNewest = (row: HTMLElement | null) => row?.scrollIntoView({ block: 'nearest' });

function NoticeRow({ notice }: { notice: Notice }) {
  const workspace = useWorkspace();
  const { navigation, notices } = workspace;
  const { kind, message, details, action, also, place } = notice;
  // The selector leaves its argument unused and reads the workspace instead. Subscribing to the
  // place is what works the name out again when the reader goes elsewhere.
  const elsewhere = useSelected(navigation.place, () => place && nameFromHere(workspace, place));
  const [isWhole, setWhole] = useState(false);
  useLifetime(notice);
  const buttons = [action, also].map(
    (way) =>
      way && (
        <button
          key={way.label}
          type="button"
          className="plain"
          onClick={() => {
            // The action runs first: if it throws here, the notice is not closed and can be used
            // again.
            way.run();
            notices.close(notice);
          }}
        >
          {way.label}
        </button>
      ),
  );
  return (
    <div
      ref={showNewest}
      className="notice"
      data-whole={isWhole || undefined}
      role={kind === 'error' ? 'alert' : 'status'}
      onKeyDown={(event) => {
        // Works from whatever holds the focus within the row. followKeyboard is called while that
        // element is still in the page, before closing takes the row away.
        if (event.key !== 'Escape') return;
        event.preventDefault();
        followKeyboard();
        notices.close(notice);
      }}
    >
      <Mark name={MARKS[kind]} {...(kind === 'asks' && { label: 'Waits for you' })} />
      <div className="said">
        {elsewhere && <b>{elsewhere}: </b>}
        {message}
        {details && <pre tabIndex={0}>{details}</pre>}
        {details && !isWhole && details.split('\n').length > LINES_IN_SIGHT && (
          <button type="button" className="quiet" onClick={() => setWhole(true)}>
            Show all of it
          </button>
        )}
        {also && <div className="answers">{buttons}</div>}
      </div>
      {!also && buttons}
      {/* Whoever clicks it goes on with what they were writing. */}
      <IconButton
        label="Close"
        icon={X}
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => notices.close(notice)}
      />
    </div>
  );
}
