/*
 * Fills a test home with two speech models, the list that declares them installed and a copy of
 * the native engine from `node_modules`. The returned variables must reach the app's environment:
 * they load the scripted recognition, which answers with the given text.
 */
import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { InstalledSpeechArtifact } from '../../src/lib/types/speech.ts';
import { SHERPA_VERSION } from '../../src/main/speech/engine/sherpa-release.ts';
import type { TestHome } from '../running-app.ts';
import { writeSpeechModel } from './speech-model.ts';

/**
 * Speech models with their engine, as downloads leave them. Reading aloud is real; every recording is heard as the
 * given text. Answers what the app's environment needs for that.
 */
export function installSpeech(home: TestHome, heard: string): Record<string, string> {
  const root = join(home.configRoot, 'speech');
  writeSpeechModel(join(root, 'models/kokoro-en-v0.19'));
  const whisper = join(root, 'models/whisper-base-int8');
  mkdirSync(whisper, { recursive: true });
  // Recognition is replaced before a model would be read, so these files hold only a placeholder.
  for (const name of ['base-encoder.int8.onnx', 'base-decoder.int8.onnx', 'base-tokens.txt'])
    writeFileSync(join(whisper, name), 'scripted');
  const installed = (artifactId: string, capability: 'asr' | 'tts'): InstalledSpeechArtifact => ({
    artifactId,
    capability,
    runtime: 'sherpa-onnx',
    installedAt: 1,
    source: 'download',
    externalReference: false,
    available: true,
  });
  const artifacts = [installed('whisper-base-int8', 'asr'), installed('kokoro-en-v0.19', 'tts')];
  writeFileSync(join(root, 'installed-models.json'), JSON.stringify({ version: 1, artifacts }));
  // On 64-bit Linux, for example, this gives `sherpa-onnx-linux-x64`.
  const engine = `sherpa-onnx-${process.platform}-${process.arch}`;
  // Links are followed, so the home gets real files even where the package is only linked into
  // `node_modules`.
  cpSync(
    join(import.meta.dirname, '../../node_modules', engine),
    join(root, `runtime/sherpa/${SHERPA_VERSION}-${engine}/node_modules`, engine),
    {
      recursive: true,
      dereference: true,
    },
  );
  return { TEST_HEARD: heard, NODE_OPTIONS: `--import ${join(import.meta.dirname, 'scripted-recognition.ts')}` };
}
