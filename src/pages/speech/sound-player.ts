import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';

/** Plays one sound at a time: a new one ends the last. */
class SoundPlayer {
  /** The name under which the sound was started that is heard now. */
  readonly heard = new Store<string | null>(null);
  #cut = (): void => undefined;

  stop(): void {
    this.#cut();
  }

  /** Answers whether it was heard to its end. */
  async play(name: string, bytes: Uint8Array, mimeType: string): Promise<boolean> {
    this.stop();
    const address = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: mimeType }));
    const audio = new Audio(address);
    this.heard.set(name);
    try {
      return await new Promise<boolean>((resolve, reject) => {
        const fail = () => reject(new Error('This sound can’t be played.'));
        this.#cut = () => resolve(false);
        audio.addEventListener('ended', () => resolve(true));
        audio.addEventListener('error', fail);
        audio.play().catch(fail);
        // Without a device it would play on, unheard.
        void navigator.mediaDevices.enumerateDevices().then((devices) => {
          if (!devices.some(({ kind }) => kind === 'audiooutput'))
            reject(new Error('No loudspeaker or headphones were found. Connect some, and try again.'));
        });
      });
    } finally {
      audio.pause();
      URL.revokeObjectURL(address);
      // The next one has begun already when it has cut this one off.
      if (this.heard.get() === name) this.heard.set(null);
    }
  }
}

export const soundPlayerOf = perWorkspace(() => new SoundPlayer());
