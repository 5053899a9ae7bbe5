import type { NamedSetting } from '../feature.ts';

export const SPEECH_TABS = [
  { id: 'dictation', name: 'Dictation' },
  { id: 'models', name: 'Models' },
  { id: 'recordings', name: 'Recordings' },
  { id: 'lessons', name: 'Lessons' },
  { id: 'playground', name: 'Playground' },
] as const;
export type SpeechTabId = (typeof SPEECH_TABS)[number]['id'];

/** Each with the tab where it stands. */
export const SPEECH_SETTINGS: readonly (NamedSetting & { tab: SpeechTabId })[] = [
  { tab: 'dictation', name: 'Recording key', also: 'shortcut microphone voice dictate' },
  { tab: 'dictation', name: 'Language', also: 'speech transcription' },
  { tab: 'dictation', name: 'Clean-up', also: 'cleanup filler remote refine transcript' },
  { tab: 'dictation', name: 'Signals', also: 'cues sounds volume' },
  { tab: 'dictation', name: 'Voice', also: 'read aloud tts' },
  { tab: 'models', name: 'Import a model', also: 'speech whisper onnx gguf mlx' },
  { tab: 'models', name: 'Engines', also: 'sherpa unload memory' },
];
