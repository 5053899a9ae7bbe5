import { fileURLToPath, pathToFileURL } from 'node:url';

/** A name that can exist nowhere: the shell answers every request for it. */
export const PAGE_ORIGIN = 'https://app.reroruv.invalid';

/** Callers know the app's documents by their `file:` address, the browser by one below the page origin. */
export class PageAddresses {
  readonly #base: string;

  constructor(folder: string) {
    this.#base = pathToFileURL(folder).href.replace(/\/*$/, '/');
  }

  toBrowser(url: string): string {
    if (!url.startsWith(this.#base)) throw new Error(`${url} is not one of the app's pages`);
    return `${PAGE_ORIGIN}/${url.slice(this.#base.length)}`;
  }

  toCaller(url: string): string {
    return this.isPage(url) ? this.#base + url.slice(PAGE_ORIGIN.length + 1) : url;
  }

  isPage(url: string): boolean {
    return url.startsWith(`${PAGE_ORIGIN}/`);
  }

  /** The file behind a browser address; URLs cannot climb out of their root. */
  toPath(url: string): string {
    const { pathname } = new URL(url);
    return fileURLToPath(this.#base + pathname.slice(1));
  }
}
