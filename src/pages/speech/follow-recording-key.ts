import { showsConversation } from '../state/conditions.ts';
import type { Workspace } from '../state/workspace.ts';
import { hasDictated, PAUSE_MS, watchRecordingKey } from './recording-key.ts';

/** Starts and stops a dictation with the key that the reader has chosen, wherever the focus is. */
export function followRecordingKey(workspace: Workspace): void {
  const { api, settings } = workspace;
  const watch = watchRecordingKey();
  /** Whether the device has a recorder of its own, which opens the microphone at the first tap. */
  let armed: Promise<boolean> = Promise.resolve(false);
  let disarming: ReturnType<typeof setTimeout> | undefined;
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
    if (stroke === 'tap') {
      if (workspace.spoken.get()) return;
      arm();
      disarming = setTimeout(() => void api.invoke('speech:disarmNativeCapture'), PAUSE_MS);
      return;
    }
    event.preventDefault();
    if (!key.doubleTap && !workspace.spoken.get()) arm();
    const pressedAt = Date.now();
    void (async () => {
      const { dictationOf } = await import('./dictation.ts');
      const isNative = await armed;
      await dictationOf(workspace).toggle(workspace.currentThread(), isNative ? { pressedAt } : undefined);
    })();
  };
  addEventListener('keydown', onKey, true);
  addEventListener('keyup', onKey, true);
}
