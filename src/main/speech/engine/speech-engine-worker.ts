import { isEngineRequest, SHERPA_MODULE_ROOT_ENV } from './engine-messages.ts';
import { loadSherpaLibrary } from './sherpa-library.ts';
import { SpeechEngine } from './speech-engine.ts';

const engine = new SpeechEngine(() => loadSherpaLibrary(process.env[SHERPA_MODULE_ROOT_ENV] ?? ''), {
  post: (response) => process.send?.(response),
  // Once the last answer has left.
  exit: () => process.disconnect?.(),
});
process.on('message', (message) => {
  if (isEngineRequest(message)) engine.receive(message);
});
// The app is gone, or needs it no longer.
process.on('disconnect', () => process.exit());
