import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { AppWindow, Shell } from '../../shell/index.ts';
import { signalNativeSplashReady } from './native-splash.ts';

const WIDTH = 420;
const HEIGHT = 320;
/** Most starts are over by then, and a picture that flashes up tells nobody anything. */
const SPLASH_DELAY_MS = 500;

/** Shows that the app is coming up when that takes longer than usual. */
export class Splash {
  readonly #shell: Pick<Shell, 'app' | 'windows'>;
  #timer: NodeJS.Timeout | undefined;
  #window: AppWindow | undefined;

  constructor(shell: Pick<Shell, 'app' | 'windows'>) {
    this.#shell = shell;
  }

  showLater(delayMs = SPLASH_DELAY_MS): void {
    this.#timer = setTimeout(() => this.#show(), delayMs);
  }

  /** The window is there, or will not come. */
  close(): void {
    clearTimeout(this.#timer);
    this.#window?.destroy();
    signalNativeSplashReady();
  }

  #show(): void {
    const { app, windows } = this.#shell;
    const url = pathToFileURL(join(app.paths.pages, 'splash.html'));
    url.searchParams.set('version', app.version);
    const window = windows.create({
      url: url.href,
      width: WIDTH,
      height: HEIGHT,
      show: false,
      frame: false,
      resizable: false,
      skipTaskbar: true,
    });
    this.#window = window;
    window.onFirstFrame(() => {
      if (window.isDestroyed()) return;
      window.show();
      signalNativeSplashReady();
    });
  }
}
