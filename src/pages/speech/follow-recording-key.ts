import { showsConversation } from '../state/conditions.ts';
import type { Workspace } from '../state/workspace.ts';
import { whileIdle } from '../state/while-idle.ts';
import { hasDictated, PAUSE_MS, watchRecordingKey } from './recording-key.ts';

/** Starts and stops a dictation with the key that the reader has chosen, wherever the focus is. */
export function followRecordingKey(workspace: Workspace): void {
  const { api, settings } = workspace;
  const watch = watchRecordingKey();
  // Whoever dictates finds the recorder running at the first press.
  if (hasDictated()) void whileIdle(() => api.invoke('speech:getCapabilities')).catch(() => undefined);
  /** Whether the device has a recorder of its own, which opens the microphone at the first tap. */
  let armed: Promise<boolean> = Promise.resolve(false);
  let disarming: ReturnType<typeof setTimeout> | undefined;
  /** From the press until the microphone hears. */
  let isOpening = false;
  const arm = () => {
    if (!hasDictated()) return;
    armed = api.invoke('speech:armNativeCapture').then(
      (answer) => answer.ok && answer.value,
      () => false,
    );
  };
  const onKey = (event: KeyboardEvent) => {
    const key = settings.config.get()?.sound.voiceRecordingShortcut;
    if (!key || (event.target instanceof Element && event.target.closest('[data-shortcut-capture]'))) return;
    const stroke = watch(event, key);
    if (!stroke || (!workspace.spoken.get() && !showsConversation(workspace))) return;
    clearTimeout(disarming);
    if (stroke === 'press') event.preventDefault();
    // Whoever presses again has not seen yet that it opens.
    if (isOpening) return;
    if (stroke === 'tap') {
      if (workspace.spoken.get()) return;
      arm();
      disarming = setTimeout(() => void api.invoke('speech:disarmNativeCapture'), PAUSE_MS);
      return;
    }
    if (!key.doubleTap && !workspace.spoken.get()) arm();
    const pressedAt = Date.now();
    const native = armed.then((isNative) => (isNative ? { pressedAt } : undefined));
    isOpening = !workspace.spoken.get();
    void import('./dictation.ts')
      .then(({ dictationOf }) => dictationOf(workspace).toggle(workspace.currentThread(), native))
      .finally(() => (isOpening = false));
  };
  addEventListener('keydown', onKey, true);
  addEventListener('keyup', onKey, true);
}
