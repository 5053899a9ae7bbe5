import type { Workspace } from './workspace.ts';

/** A feature's own state, made when it is first asked for: `const notesOf = perWorkspace(({ api }) => new Notes(api))`. */
export function perWorkspace<T>(make: (workspace: Workspace) => T): (workspace: Workspace) => T {
  const made = new WeakMap<Workspace, T>();
  return (workspace) => {
    const state = made.get(workspace) ?? make(workspace);
    made.set(workspace, state);
    return state;
  };
}
