import type { SpeechSettings } from '../../lib/types/app-config.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';

/** The settings of speech, and how to change some of them. */
export function useSoundSettings(): [SpeechSettings | undefined, (patch: Partial<SpeechSettings>) => Promise<boolean>] {
  const { settings } = useWorkspace();
  const sound = useStore(settings.config)?.sound;
  return [sound, async (patch) => (sound ? settings.change({ sound: { ...sound, ...patch } }) : false)];
}
