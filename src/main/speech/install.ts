import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { LocalAi } from '../local-ai/start-local-ai.ts';
import type { AuxiliaryUsage } from '../memory/auxiliary-usage.ts';
import type { SpeechService } from './speech-service.ts';

/** Dictation and reading aloud. Nothing of them is loaded until a page asks. */
export function installSpeech(
  core: Core,
  localAi: FirstUse<LocalAi>,
  usage: AuxiliaryUsage | undefined,
): FirstUse<SpeechService> {
  const speech = core.atFirstUse('speech', ['speech:'], async () =>
    (await import('./start-speech.ts')).startSpeech(core, localAi, usage),
  );
  // Before the model servers end, which clean-ups ask.
  core.onQuit('before', 'speech', () => speech.loaded?.dispose());
  return speech;
}
