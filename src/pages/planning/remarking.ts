import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';

/** Words about a whole document that somebody is about to write. */
interface Remark {
  /** Names what is typed until it is sent. */
  id: string;
  title: string;
  /** Who reads it. */
  why: string;
  confirm: string;
  /** Fails with the reason. */
  send: (text: string) => Promise<unknown>;
}

export const remarking = perWorkspace(() => new Store<Remark | null>(null));
