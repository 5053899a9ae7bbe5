/*
 * Shows the recording key as a button and, once clicked, takes the next fitting key as the new
 * one. While it listens, modifiers go through the same watcher that recognizes the key in use, and
 * other keys are judged by the normalizer. Taking a key, Escape or losing the focus ends the
 * listening.
 */
import { useRef, useState, type KeyboardEvent } from 'react';
import { MODIFIER_KEY_CODES, normalizeVoiceRecordingShortcut } from '../../lib/speech/voice-shortcut.ts';
import type { VoiceRecordingShortcut } from '../../lib/types/app-config.ts';
import { Setting } from '../settings/setting.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { nameRecordingKey, watchRecordingKey } from './recording-key.ts';

const PLAIN = { ctrl: false, meta: false, alt: false, shift: false };

/** Takes a modifier that is pressed twice, or keys held together. */
export function RecordingKey({
  value,
  onChange,
}: {
  value: VoiceRecordingShortcut;
  onChange: (key: VoiceRecordingShortcut) => Promise<boolean>;
}) {
  const { platform } = useWorkspace().api.windowInfo;
  const [isListening, setListening] = useState(false);
  const [isPlain, setPlain] = useState(false);
  // Kept across renders, since the watcher must remember the first tap when the second one comes.
  const watch = useRef(watchRecordingKey());
  const take = (key: VoiceRecordingShortcut) => {
    setListening(false);
    void onChange(key);
  };
  const onKey = ({ nativeEvent: event }: KeyboardEvent) => {
    // Tab keeps its usual work, so the keyboard can still leave the button.
    if (!isListening || event.code === 'Tab') return;
    event.preventDefault();
    event.stopPropagation();
    if (event.code === 'Escape') return setListening(false);
    const { code, ctrlKey: ctrl, metaKey: meta, altKey: alt, shiftKey: shift } = event;
    if (MODIFIER_KEY_CODES.includes(code)) {
      // The pressed modifier is watched as if it were already the key to be tapped twice: Left Alt
      // down at 0 ms, up at 80 and down again at 200 is taken at 200.
      const twice = { code, ...PLAIN, doubleTap: true };
      if (watch.current(event, twice) === 'press') take(twice);
    } else if (event.type === 'keydown') {
      const held = normalizeVoiceRecordingShortcut({ code, ctrl, meta, alt, shift, doubleTap: false });
      // A key the normalizer turns down leaves the button listening and changes the note.
      setPlain(!held);
      if (held) take(held);
    }
  };
  const name = nameRecordingKey(value, platform);
  return (
    <Setting
      name="Recording key"
      note={
        isListening && isPlain
          ? 'That key writes. Hold Ctrl or Alt with it, or press a key such as Alt twice.'
          : 'Starts a dictation in the open conversation, and stops it.'
      }
    >
      <button
        type="button"
        className="plain"
        aria-label={`Recording key: ${name}`}
        data-shortcut-capture={isListening || undefined}
        onClick={() => {
          setPlain(false);
          setListening(true);
        }}
        onBlur={() => setListening(false)}
        onKeyDown={onKey}
        onKeyUp={onKey}
      >
        {isListening ? 'Press the new key' : name}
      </button>
    </Setting>
  );
}
