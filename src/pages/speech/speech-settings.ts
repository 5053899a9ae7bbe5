/*
 * Names the tabs of the speech page, and the settings by which it can be found along with other
 * words for them.
 */
import type { NamedSetting } from '../feature.ts';

/**
 * `as const` keeps the ids as literal types. A new tab also needs an entry in the page's `COLUMNS`
 * or a branch of its own there, or the types no longer fit.
 */
export const SPEECH_TABS = [
  { id: 'dictation', name: 'Dictation' },
  { id: 'models', name: 'Models' },
  { id: 'recordings', name: 'Recordings' },
  { id: 'lessons', name: 'Lessons' },
  { id: 'playground', name: 'Playground' },
] as const;
/**
 * Follows the list above, so `'models'` fits and `'Models'` doesn't.
 */
export type SpeechTabId = (typeof SPEECH_TABS)[number]['id'];

/** Those of the first tab that it always has, and the other tabs by their names. */
export const SPEECH_SETTINGS: readonly NamedSetting[] = [
  { name: 'Recording key', also: 'shortcut microphone voice dictate' },
  { name: 'Send recordings to the thread’s model', also: 'remote audio voice language transcription' },
  { name: 'Clean up on this computer', also: 'cleanup filler remote refine transcript' },
  { name: 'Volume', also: 'cues signals sounds dictation' },
  { name: 'Voice', also: 'read aloud tts speech' },
  { name: 'Models', also: 'speech whisper import engine sherpa unload memory' },
  { name: 'Recordings', also: 'dictation history transcript play export' },
  { name: 'Lessons', also: 'dictation corrections learned' },
  { name: 'Playground', also: 'sound speech try' },
];
