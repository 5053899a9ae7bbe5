import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';

/** True from a command to write a note until the note has the keyboard. */
export const noteCalledFor = perWorkspace(() => new Store(false));
