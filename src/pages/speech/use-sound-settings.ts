import type { SpeechSettings } from '../../lib/types/app-config.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';

/** What is part of a group is changed in that as it is by then. */
export type ChangeSound = (
  change: Partial<SpeechSettings> | ((now: SpeechSettings) => Partial<SpeechSettings>),
) => Promise<boolean>;

/** The settings of speech, and how to change some of them. */
export function useSoundSettings(): [SpeechSettings | undefined, ChangeSound] {
  const { settings } = useWorkspace();
  const sound = useStore(settings.config)?.sound;
  return [
    sound,
    (change) =>
      settings.change(({ sound: now }) => ({
        sound: { ...now, ...(typeof change === 'function' ? change(now) : change) },
      })),
  ];
}
