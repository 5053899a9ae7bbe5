/*
 * Carries the address of a wanted navigation to listeners, who can veto it.
 */
import type { NavigationEvent } from './page-contents.ts';
import { Vetoable } from './signal.ts';

export class Navigation extends Vetoable implements NavigationEvent {
  readonly url: string;

  constructor(url: string) {
    super();
    this.url = url;
  }
}
