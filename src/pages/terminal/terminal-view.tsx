import { useEffect, useEffectEvent, useRef, type KeyboardEvent } from 'react';
import { terminalsOf, type TerminalSize } from './terminals.ts';
import { chordsOf, keysOf } from '../state/shortcuts.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { TEXT_FIELDS } from '../ui/text-fields.ts';
import { XtermScreen } from './xterm-screen.ts';

interface Props {
  id: string;
  start: (size: TerminalSize) => Promise<unknown>;
  onEnd: (exitCode: number) => void;
  /** Shows an address in its own way, and answers whether it did. */
  opens?: (address: string) => boolean;
  /** False where it is only read. */
  takesFocus?: boolean;
}

/** These lead out of a terminal by whatever keys the reader has chosen; a program gets all others but those of the window. */
const WAYS_OUT: readonly string[] = ['cross-over', 'palette-anywhere'];

/** The place where a terminal is shown; the terminal itself goes on when nobody looks. */
export default function TerminalView({ id, start, onEnd, opens, takesFocus = true }: Props) {
  const workspace = useWorkspace();
  const terminals = terminalsOf(workspace);
  const host = useRef<HTMLDivElement>(null);
  const make = useEffectEvent(
    () => new XtermScreen(workspace.api, id, start, onEnd, opens, () => workspace.projects.lookAgain()),
  );
  useEffect(() => {
    const place = host.current;
    if (!place) return;
    const screen = terminals.screenOf(id, make);
    place.append(screen.element);
    // What somebody is about to write elsewhere must not end up in a shell, nor the keys that go from tab to tab.
    if (takesFocus && !document.activeElement?.closest(`.composer, [role=tab], ${TEXT_FIELDS}`)) screen.focus();
    const observer = new ResizeObserver(() => screen.fit());
    observer.observe(place);
    return () => {
      observer.disconnect();
      screen.element.remove();
    };
  }, [id, terminals, takesFocus]);
  // Whoever has just called it from the composer writes there, also when it was in view before.
  const { dockFocus } = workspace.navigation;
  const isCalled = useStore(dockFocus);
  useEffect(() => {
    if (!takesFocus || !isCalled) return;
    dockFocus.set(false);
    const at = document.activeElement;
    if (at?.closest('.composer') || !at?.matches(TEXT_FIELDS)) terminals.screenOf(id, make).focus();
  }, [id, terminals, takesFocus, dockFocus, isCalled]);
  const leave = (event: KeyboardEvent<HTMLElement>) => {
    const { api, features, settings } = workspace;
    const chords = chordsOf(event.nativeEvent, api.windowInfo.platform);
    const bindings = settings.config.get()?.keybindings;
    const way = features.shortcuts.find(
      (each) => WAYS_OUT.includes(each.id) && chords.includes(keysOf(each, bindings)),
    );
    if (!way) return;
    event.preventDefault();
    event.stopPropagation();
    const dialog = event.currentTarget.closest('.dialog');
    if (dialog) dialog.querySelector<HTMLElement>('.answers button')?.focus();
    else if (way.when?.(workspace) ?? true) way.run(workspace);
  };
  return <div ref={host} className="terminal-place" onKeyDownCapture={leave} />;
}
