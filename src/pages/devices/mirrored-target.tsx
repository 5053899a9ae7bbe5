/*
 * Shows one source live, with its control buttons, a line of status and the picture.
 * MirroredTarget creates a MirrorSession, useMirror opens it on the canvas, and the session's
 * state and size stores then drive what is rendered. While the state reports that input is taken,
 * Picture passes pointer, wheel, keys and pasted text to a MirrorInput, which sends them through
 * the same session. Unmounting stops the observers and closes the session.
 */
import {
  ArrowLeft,
  GalleryHorizontalEnd,
  House,
  type LucideIcon,
  Power,
  SunMoon,
  Volume1,
  Volume2,
  X,
} from 'lucide-react';
import { type PointerEvent, type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  DISPLAY_CONTROLS_BY_KIND,
  type DisplayCaptureState,
  type DisplayControlAction,
  type DisplaySourceKind,
} from '../../lib/types/display.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Stage } from '../ui/patterns/stage.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import type { ShownTarget } from './displays.ts';
import { InputLeave } from './input-leave.tsx';
import { inside, MirrorInput } from './mirror-input.ts';
import { MirrorSession } from './mirror-session.ts';

/**
 * Typed over all control actions, so a new action without a name and an icon fails the type check.
 */
const BUTTONS: Readonly<Record<DisplayControlAction, { name: string; Icon: LucideIcon }>> = {
  home: { name: 'Home', Icon: House },
  back: { name: 'Back', Icon: ArrowLeft },
  recents: { name: 'Recent apps', Icon: GalleryHorizontalEnd },
  'volume-up': { name: 'Louder', Icon: Volume2 },
  'volume-down': { name: 'Quieter', Icon: Volume1 },
  power: { name: 'Lock or wake', Icon: Power },
  appearance: { name: 'Light or dark', Icon: SunMoon },
};

/** What helps when no picture comes. */
const NEXT_STEPS: Readonly<Record<DisplaySourceKind, string>> = {
  android: 'Connect the device again, and allow this computer on it.',
  ios: 'Start the simulator again.',
  'desktop-screen': 'It comes back with the screen.',
  'desktop-window': 'The window may be minimized or closed. Bring it back, or show something else.',
};

interface Props {
  target: ShownTarget;
  threadId: string;
  onClose: () => void;
}

/** Give it the target as its key. */
export function MirroredTarget({ target: { source, byAgent }, threadId, onClose }: Props) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const workspace = useWorkspace();
  // The initial function serves the first render only: a changed source under the same key would
  // go on with the old session.
  const [session] = useState(() => new MirrorSession(workspace, source, threadId));
  // The canvas is rendered, though hidden, before any picture has come, because the session needs
  // it to open.
  useMirror(session, canvas);
  const state = useStore(session.state);
  const size = useStore(session.size);
  const takesInput = state?.input === true;
  // Also the phase that the session sets itself when display:start is rejected. The detail loses
  // its final full stop further down, because the sentence around it adds one.
  const hasFailed = state?.phase === 'failed';
  return (
    <Stage
      fitted
      toolbar={
        <>
          <span className="cut" title={source.label}>
            {source.label}
          </span>
          <span className="push" />
          {DISPLAY_CONTROLS_BY_KIND[source.kind].map((action) => {
            const { name, Icon } = BUTTONS[action];
            return <IconButton key={action} label={name} icon={Icon} onClick={() => void session.press(action)} />;
          })}
          <IconButton label="Show something else" icon={X} onClick={onClose} />
        </>
      }
      line={
        <>
          <span className="cut fact">{words(byAgent, takesInput, state)}</span>
          {source.kind === 'ios' && <InputLeave />}
        </>
      }
    >
      {!size && !hasFailed && <WorkingLine>Waiting for the first picture</WorkingLine>}
      {hasFailed && (
        <StateLine mark="fail">
          {`No picture comes: ${state.detail?.replace(/\.$/, '') ?? 'the target gave no reason'}. ${NEXT_STEPS[source.kind]}`}
        </StateLine>
      )}
      <Picture
        canvas={canvas}
        session={session}
        // An old picture would pass for the present one.
        size={hasFailed ? null : size}
        label={source.label}
        takesInput={takesInput}
      />
    </Stage>
  );
}

/**
 * A hint from the session comes first, then a problem with input; the general sentence appears
 * only without both.
 */
function words(byAgent: boolean, takesInput: boolean, state: DisplayCaptureState | null): string {
  if (state?.hint) return state.hint;
  if (state?.inputProblem) return state.inputProblem;
  const who = byAgent ? 'Shown by this thread’s agent.' : 'You watch.';
  return takesInput ? `${who} Click, drag and type in the picture to step in.` : who;
}

/** Opens the session on its picture, and tells it how large that is and whether anybody can see it. */
function useMirror(session: MirrorSession, canvas: RefObject<HTMLCanvasElement | null>): void {
  useEffect(() => {
    const element = canvas.current;
    const stage = element?.closest('.stage');
    // The stage is looked up as an ancestor by its class; without it the session is never opened
    // and no picture comes.
    if (!element || !stage) return undefined;
    const close = session.open(element);
    // The last demand as text, for example '1400 true', so that repeated events with the same
    // outcome send nothing.
    let told = '';
    const tell = (): void => {
      // The stage is measured, not the canvas, which has no size while hidden and later takes its
      // shape from the picture.
      const { width, height } = stage.getBoundingClientRect();
      // In device pixels: a stage of 400 by 700 at a ratio of 2 asks for 1400.
      const longest = Math.round(Math.max(width, height) * devicePixelRatio);
      // A stage without any area counts as unseen, even while the document is visible.
      const visible = document.visibilityState === 'visible' && longest > 0;
      if (told === `${longest} ${visible}`) return;
      told = `${longest} ${visible}`;
      session.demand(longest, visible);
    };
    const resized = new ResizeObserver(tell);
    // Observing brings a first call by itself, so the initial demand needs no call of its own.
    resized.observe(stage);
    document.addEventListener('visibilitychange', tell);
    // The observers go first, so that no demand follows for a session that is closed.
    return () => {
      resized.disconnect();
      document.removeEventListener('visibilitychange', tell);
      close();
    };
  }, [session, canvas]);
}

interface PictureProps {
  canvas: RefObject<HTMLCanvasElement | null>;
  session: MirrorSession;
  size: { width: number; height: number } | null;
  label: string;
  takesInput: boolean;
}

function Picture({ canvas, session, size, label, takesInput }: PictureProps) {
  // Kept for the life of the component, because it holds a press, turned wheel steps and typed
  // letters between events.
  const [input] = useState(() => new MirrorInput(session));
  const place = ({ clientX, clientY }: { clientX: number; clientY: number }) => {
    // Turns page coordinates into fractions of the picture, whatever its shown size: with left 100
    // and width 300, a clientX of 250 gives 0.5. A pointer outside is held to the edge, so 50
    // gives 0.
    const { left = 0, top = 0, width = 1, height = 1 } = canvas.current?.getBoundingClientRect() ?? {};
    return { x: inside((clientX - left) / width), y: inside((clientY - top) / height) };
  };
  const onPointer = (action: 'down' | 'move' | 'up' | 'cancel') => (event: PointerEvent) => {
    // Drops the secondary buttons. A plain move reports -1 and the main button 0, so both pass.
    if (event.button > 0) return;
    // Captured so that a drag that leaves the canvas still delivers its moves and its release
    // here; otherwise the press could stay open.
    if (action === 'down') canvas.current?.setPointerCapture(event.pointerId);
    input.pointer(action, place(event));
  };
  // React listens to wheels passively, and the dock must not scroll along.
  const onWheel = useEffectEvent((event: WheelEvent) => {
    event.preventDefault();
    input.wheel(place(event), event.deltaX, event.deltaY);
  });
  // Attached by hand with passive set to false, as preventDefault would have no effect otherwise.
  // It follows takesInput, so a picture that is only watched lets the dock scroll.
  useEffect(() => {
    const element = canvas.current;
    if (!element || !takesInput) return undefined;
    const listen = (event: WheelEvent): void => onWheel(event);
    element.addEventListener('wheel', listen, { passive: false });
    return () => element.removeEventListener('wheel', listen);
  }, [canvas, takesInput]);
  return (
    <canvas
      ref={canvas}
      className="mirror"
      hidden={!size}
      style={size ? shapeOf(size) : undefined}
      aria-label={takesInput ? `${label}. Shift Tab leaves it.` : label}
      {...(takesInput
        ? {
            role: 'application',
            tabIndex: 0,
            onPointerDown: onPointer('down'),
            onPointerMove: onPointer('move'),
            onPointerUp: onPointer('up'),
            onPointerCancel: onPointer('cancel'),
            onKeyDown: (event) => {
              // Keys that the device doesn't take, such as Shift Tab or those with Ctrl, keep
              // their usual effect. The others are stopped here, so they neither scroll the page
              // nor reach handlers further up.
              if (!input.key(event)) return;
              event.preventDefault();
              event.stopPropagation();
            },
            // Ctrl+V isn't taken by input.key, so the browser goes on to raise this event, and the
            // text is sent in pieces.
            onPaste: (event) => input.text(event.clipboardData.getData('text/plain')),
          }
        : { role: 'img' })}
    />
  );
}

/** As large as the stage allows, which is measured in `cqw` and `cqh`. */
const shapeOf = ({ width, height }: { width: number; height: number }) => ({
  aspectRatio: `${width} / ${height}`,
  width: `min(100cqw, ${(100 * width) / height}cqh)`,
});
