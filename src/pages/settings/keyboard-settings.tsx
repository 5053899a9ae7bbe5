/*
 * Shows the keys of each command and lets a person press new ones. `KeyBindings` listens on one
 * button at a time: a click starts it, `listen` judges each key press, and `bind` stores the
 * result under the command's id in `keybindings`. Only deviations are stored there; `keysOf`
 * combines them with the shortcut to get the keys in force. Two commands may share keys, which is
 * pointed out but not prevented.
 */
import { useState, type KeyboardEvent } from 'react';
import type { Shortcut } from '../state/feature-set.ts';
import { chordOf, isForWriting, keysOf, showKeys } from '../state/shortcuts.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';

export function KeyboardSettings() {
  const { features, api } = useWorkspace();
  return (
    <div className="sheet-of-settings">
      <h2>Keys</h2>
      <KeyBindings shortcuts={features.shortcuts} />
      <p className="why fact">
        On a question that has the focus, 1 to 9 choose and Enter answers. On a permission card,{' '}
        {showKeys('Mod Enter', api.windowInfo.platform)} allows once and R rejects.
      </p>
    </div>
  );
}

const sameAs = (title: string): string => `The same keys as “${title}”.`;

/** One line for each of some commands that work in the same place. */
export function KeyBindings({ shortcuts }: { shortcuts: readonly Pick<Shortcut, 'id' | 'title' | 'keys'>[] }) {
  const { settings, api, notices } = useWorkspace();
  const { platform } = api.windowInfo;
  // Selects just the bindings from the configuration. The empty object covers both a configuration
  // not yet loaded and one without bindings.
  const bindings = useSelected(settings.config, (config) => config?.keybindings) ?? {};
  // Id of the command whose button waits for keys, or null. A single id means that listening on
  // one button ends it on another, and losing the focus ends it too.
  const [listening, setListening] = useState<string | null>(null);
  const [request, setRequest] = useState('');
  const listenFor = (id: string) => {
    setListening(id);
    setRequest('Press the new keys');
  };

  // Null removes the entry, so the command falls back to its own keys. Any string is stored as an
  // entry, which also makes the "As it was" button appear.
  const bind = (id: string, keys: string | null) => {
    setListening(null);
    // The old entry is taken out inside the updater, from the configuration as it is then, so
    // bindings of other commands are carried over.
    void settings.change(({ keybindings: { [id]: _before, ...others } }) => ({
      keybindings: keys === null ? others : { ...others, [id]: keys },
    }));
    // `bindings` is still the state from before this change. That does no harm, since the command
    // being changed is left out of the comparison and the others keep their keys.
    const twin = keys && shortcuts.find((other) => other.id !== id && keysOf(other, bindings) === keys);
    if (twin) notices.say(sameAs(twin.title));
  };
  const listen = (event: KeyboardEvent, id: string) => {
    // Tab is let through so that the keyboard can still leave the button; the blur that follows
    // ends the listening.
    if (listening !== id || event.key === 'Tab') return;
    // Otherwise Enter or Space would also click the button and start listening anew, and the chord
    // could reach handlers further up.
    event.preventDefault();
    event.stopPropagation();
    if (event.key === 'Escape') return setListening(null);
    // Takes the keys away from the command, unlike "As it was", which passes null to bring back
    // its own.
    if (event.key === 'Backspace' || event.key === 'Delete') return bind(id, '');
    const chord = chordOf(event, platform);
    // A chord that would be needed for writing is refused with a hint, and the button goes on
    // listening. It also goes on when `chordOf` yields nothing usable.
    if (isForWriting(chord)) setRequest(`Hold ${showKeys('Mod', platform)} or ${showKeys('Alt', platform)} with it`);
    else if (chord) bind(id, chord);
  };

  return (
    <>
      {shortcuts.map((shortcut) => {
        const { id, title } = shortcut;
        const keys = keysOf(shortcut, bindings);
        const twin = keys && shortcuts.find((other) => other !== shortcut && keysOf(other, bindings) === keys);
        return (
          <div key={id} className="setting">
            <div>
              <b>{title}</b>
              {twin && <p className="fact">{sameAs(twin.title)}</p>}
            </div>
            <span className="do">
              {bindings[id] !== undefined && (
                <button type="button" className="quiet" onClick={() => bind(id, null)}>
                  As it was
                </button>
              )}
              <button
                type="button"
                className="plain"
                aria-label={`Keys for “${title}”: ${listening === id ? request : keys ? showKeys(keys, platform) : 'none'}`}
                data-shortcut-capture={listening === id || undefined}
                onClick={() => listenFor(id)}
                onBlur={() => setListening(null)}
                onKeyDown={(event) => listen(event, id)}
              >
                {listening === id ? request : keys ? showKeys(keys, platform) : 'None'}
              </button>
            </span>
          </div>
        );
      })}
    </>
  );
}
