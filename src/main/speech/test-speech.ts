/*
 * Builds the options for a speech service confined to one folder. The shipped model catalog goes
 * in parsed, while the list of backends is empty and calls to a conversation fail.
 */
import { join } from 'node:path';
import shippedCatalog from '../../lib/speech/model-catalog.json' with { type: 'json' };
import { parseSpeechModelCatalog } from '../../lib/speech/speech-model-catalog.ts';
import { NativeSpeechCapture } from './capture/native-speech-capture.ts';
import type { SpeechServiceOptions } from './speech-service.ts';

/** Speech in this folder, where no model of a conversation can be asked and nothing is fetched. */
export function speechOptions(folder: string): SpeechServiceOptions {
  // Rejects instead of throwing, so a caller meets the failure where it awaits the call.
  const unreachable = () => Promise.reject(new Error('There is no conversation'));
  return {
    root: join(folder, 'speech'),
    catalog: parseSpeechModelCatalog(shippedCatalog),
    target: { platform: 'linux', architecture: 'x64' },
    backends: [],
    native: new NativeSpeechCapture({ platform: 'win32' }),
    conversation: {
      cleanupSpeechTranscript: unreachable,
      transcribeSpeechAudio: unreachable,
      learnSpeechLessons: unreachable,
    },
    historyLimit: () => 30,
    emit: () => undefined,
    // Holds no state: `cancel` answers false, and `download` resolves without having written a
    // file.
    downloads: () => ({ active: [], abortAll: () => undefined, cancel: () => false, download: async () => undefined }),
  };
}
