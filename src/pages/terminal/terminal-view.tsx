import { useEffect, useEffectEvent, useRef } from 'react';
import { terminalsOf, type TerminalSize } from './terminals.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { XtermScreen } from './xterm-screen.ts';

interface Props {
  id: string;
  start: (size: TerminalSize) => Promise<unknown>;
  onEnd: (exitCode: number) => void;
  /** False where it is only read. */
  takesFocus?: boolean;
}

/** The place where a terminal is shown; the terminal itself goes on when nobody looks. */
export default function TerminalView({ id, start, onEnd, takesFocus = true }: Props) {
  const workspace = useWorkspace();
  const terminals = terminalsOf(workspace);
  const host = useRef<HTMLDivElement>(null);
  const make = useEffectEvent(() => new XtermScreen(workspace.api, id, start, onEnd));
  useEffect(() => {
    const place = host.current;
    if (!place) return;
    const screen = terminals.screenOf(id, make);
    place.append(screen.element);
    // A message somebody is about to write must not end up in a shell.
    if (takesFocus && !document.activeElement?.closest('.composer')) screen.focus();
    const observer = new ResizeObserver(() => screen.fit());
    observer.observe(place);
    return () => {
      observer.disconnect();
      screen.element.remove();
    };
  }, [id, terminals, takesFocus]);
  // Whoever has just called it writes there, also when it was in view before.
  const { dockFocus } = workspace.navigation;
  const isCalled = useStore(dockFocus);
  useEffect(() => {
    if (!takesFocus || !isCalled) return;
    terminals.screenOf(id, make).focus();
    dockFocus.set(false);
  }, [id, terminals, takesFocus, dockFocus, isCalled]);
  return <div ref={host} className="terminal-place" />;
}
