/*
 * Draws the latest frame of an operated window as a floating picture that can be moved, resized,
 * closed or clicked to bring its program forward. The frame comes in as a prop, while place and
 * width live in a store for each workspace, so they outlast the picture. Pointer handlers write to
 * that store and the new values reach the stylesheet as custom properties. The other side is told
 * through the api whether the picture can be seen.
 */
import { IconButton } from '../ui/icon-button.tsx';
import './program-picture.css';
import { AppWindow, MousePointer2, MoveDiagonal2, X } from 'lucide-react';
import { useEffect, useRef, type CSSProperties, type KeyboardEvent, type PointerEvent } from 'react';
import type { PipFrame } from '../../lib/types/computer-use.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { PICTURE_WIDTH, picturePlaceOf } from './picture.ts';

type Style = CSSProperties & Record<'--wide' | '--tall' | '--from-right' | '--from-bottom', string>;

const STEP = 32;
/**
 * The picture hangs from its right and bottom edges, so left and up make it wider: from 320,
 * ArrowLeft gives 352.
 */
const GROWS: Readonly<Record<string, number>> = { ArrowLeft: STEP, ArrowUp: STEP, ArrowRight: -STEP, ArrowDown: -STEP };

/** The window that an agent operates, small and live, with the agent's cursor. It keeps its corner while it is resized. */
export function ProgramPicture({ frame }: { frame: PipFrame }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const section = useRef<HTMLElement>(null);
  const place = picturePlaceOf(workspace);
  const { right, bottom, width } = useStore(place);
  const { appName, cursor } = frame;

  // Tells at once and again whenever the page is hidden or shown. The cleanup has to say false
  // itself, since unmounting fires no visibilitychange.
  useEffect(() => {
    const tell = () =>
      void api.invoke('utilities:pipVisible', document.visibilityState === 'visible').catch(() => undefined);
    tell();
    document.addEventListener('visibilitychange', tell);
    return () => {
      document.removeEventListener('visibilitychange', tell);
      void api.invoke('utilities:pipVisible', false).catch(() => undefined);
    };
  }, [api]);

  const resize = (to: number) =>
    place.update((now) => ({ ...now, width: Math.min(Math.max(to, PICTURE_WIDTH), 2 * PICTURE_WIDTH) }));
  /** From where the picture really stands: the window's edges may hold it back. */
  const move = (start: PointerEvent<HTMLElement>) => {
    const from = section.current?.getBoundingClientRect();
    if (!from) return;
    // In a window 1000 wide, a right edge at 976 gives 24; a drag of 10 to the left then gives 24
    // + 10 = 34.
    const [fromRight, fromBottom] = [innerWidth - from.right, innerHeight - from.bottom];
    drag(start, (x, y) => place.update((now) => ({ ...now, right: fromRight - x, bottom: fromBottom - y })));
  };
  const drag = (start: PointerEvent<HTMLElement>, move: (x: number, y: number) => void) => {
    if (start.button !== 0) return;
    // One abort takes off all three listeners. They sit on the window, so the drag goes on when
    // the pointer leaves the picture.
    const ended = new AbortController();
    const { signal } = ended;
    const follow = ({ clientX, clientY }: globalThis.PointerEvent) =>
      move(clientX - start.clientX, clientY - start.clientY);
    window.addEventListener('pointermove', follow, { signal });
    for (const end of ['pointerup', 'pointercancel']) window.addEventListener(end, () => ended.abort(), { signal });
  };

  const style: Style = {
    '--wide': `${width}px`,
    '--tall': String(frame.height / frame.width),
    '--from-right': `${right}px`,
    '--from-bottom': `${bottom}px`,
  };
  return (
    <section ref={section} className="program-picture" aria-label={`An agent works in ${appName}`} style={style}>
      <header
        role="group"
        aria-label="Computer-use preview controls"
        title="Drag to move · click preview to bring the app to the front"
        onPointerDown={move}
      >
        <AppWindow className="i" />
        <b className="cut">{appName}</b>
        <IconButton
          label="Close computer-use preview"
          icon={X}
          onPointerDown={(event) => event.stopPropagation()}
          onClick={() => void notices.attempt(() => api.invoke('utilities:pipClose'))}
        />
      </header>
      <button
        type="button"
        className="shown"
        aria-label={`Bring ${appName} to the front`}
        onClick={() => void notices.attempt(() => api.invoke('utilities:pipBringToFront'))}
      >
        <img src={frame.dataUrl} alt="" draggable={false} />
        {cursor && (
          <MousePointer2
            className="pointer"
            style={{ left: `${(cursor.x / frame.width) * 100}%`, top: `${(cursor.y / frame.height) * 100}%` }}
          />
        )}
      </button>
      <IconButton
        label="Resize the preview"
        icon={MoveDiagonal2}
        className="icon grip"
        title="Drag to resize the computer-use preview (up to twice its default size). Arrow keys also resize."
        onPointerDown={(event) => {
          // x counts from where the drag began, and width stays the one of that moment, so the
          // moves don't add up: 400 dragged 50 to the left is 450.
          drag(event, (x) => resize(width - x));
        }}
        onKeyDown={({ key }: KeyboardEvent) => resize(width + (GROWS[key] ?? 0))}
      />
    </section>
  );
}
