import './program-picture.css';
import { AppWindow, MousePointer2, MoveDiagonal2, X } from 'lucide-react';
import { useEffect, useState, type CSSProperties, type KeyboardEvent, type PointerEvent } from 'react';
import type { PipFrame } from '../../lib/types/computer-use.ts';
import { useWorkspace } from '../state/workspace.ts';

type Style = CSSProperties & Record<'--wide' | '--from-right' | '--from-bottom', string>;

const WIDTH = 320;
const STEP = 32;
const GROWS: Readonly<Record<string, number>> = { ArrowLeft: STEP, ArrowUp: STEP, ArrowRight: -STEP, ArrowDown: -STEP };

/** The window that an agent operates, small and live, with the agent's cursor. It keeps its corner while it is resized. */
export function ProgramPicture({ frame }: { frame: PipFrame }) {
  const { api, notices } = useWorkspace();
  const [place, setPlace] = useState({ right: 24, bottom: 96 });
  const [width, setWidth] = useState(WIDTH);
  const { appName, cursor } = frame;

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

  const resize = (to: number) => setWidth(Math.min(Math.max(to, WIDTH), 2 * WIDTH));
  const drag = (start: PointerEvent<HTMLElement>, move: (x: number, y: number) => void) => {
    if (start.button !== 0) return;
    const ended = new AbortController();
    const { signal } = ended;
    const follow = ({ clientX, clientY }: globalThis.PointerEvent) =>
      move(clientX - start.clientX, clientY - start.clientY);
    window.addEventListener('pointermove', follow, { signal });
    for (const end of ['pointerup', 'pointercancel']) window.addEventListener(end, () => ended.abort(), { signal });
  };

  const style: Style = {
    '--wide': `${width}px`,
    '--from-right': `${place.right}px`,
    '--from-bottom': `${place.bottom}px`,
  };
  return (
    <section className="program-picture" aria-label={`An agent works in ${appName}`} style={style}>
      <header
        role="group"
        aria-label="Computer-use preview controls"
        title="Drag to move · click preview to bring the app to the front"
        onPointerDown={(event) => drag(event, (x, y) => setPlace({ right: place.right - x, bottom: place.bottom - y }))}
      >
        <AppWindow className="i" />
        <b className="cut">{appName}</b>
        <button
          type="button"
          className="icon"
          aria-label="Close computer-use preview"
          title="Close computer-use preview"
          onPointerDown={(event) => event.stopPropagation()}
          onClick={() => void notices.attempt(() => api.invoke('utilities:pipClose'))}
        >
          <X className="i" />
        </button>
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
      <button
        type="button"
        className="icon grip"
        aria-label="Resize the preview"
        title="Drag to resize the computer-use preview (up to twice its default size). Arrow keys also resize."
        onPointerDown={(event) => {
          drag(event, (x) => resize(width - x));
        }}
        onKeyDown={({ key }: KeyboardEvent) => resize(width + (GROWS[key] ?? 0))}
      >
        <MoveDiagonal2 className="i" />
      </button>
    </section>
  );
}
