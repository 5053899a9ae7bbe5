/*
 * Carries out one request from the main process and sends the outcome back under the same request
 * id. A request calls a channel, asks for the list of actions, or runs one of them.
 */
import type { AppControlRequest, AppControlTarget } from '../../lib/types/tools/app-control.ts';
import { sentenceOf } from '../state/notices.ts';
import type { Workspace } from '../state/workspace.ts';
import { navigationActions } from './navigation-actions.ts';

export async function answer(workspace: Workspace, { requestId, target }: AppControlRequest): Promise<void> {
  const { api } = workspace;
  try {
    // The action is awaited inside the `try`, so its error becomes an answer too instead of
    // leaving the request open.
    await api.invoke('appControl:respond', requestId, { ok: true, value: await perform(workspace, target) });
  } catch (error) {
    // If even this can't be delivered, nobody is left to tell, and the failure is dropped.
    await api.invoke('appControl:respond', requestId, { ok: false, error: sentenceOf(error) }).catch(() => undefined);
  }
}

/** The main process has checked what may be asked. */
async function perform(workspace: Workspace, target: AppControlTarget): Promise<unknown> {
  const { api, features, projects } = workspace;
  if (target.kind === 'channel') {
    // The channel is known only at run time, so the typed `invoke` is called through Reflect, with
    // `api` kept as its `this`.
    const value: unknown = await Reflect.apply(Reflect.get(api, 'invoke'), api, [target.channel, ...target.args]);
    // Whoever changes the projects reads them again; no event tells of it.
    if (target.channel.startsWith('project:')) await projects.load();
    return value;
  }
  // The window's own actions come first, so they win over a feature's action with the same id.
  const actions = [...navigationActions(workspace), ...features.all.flatMap(({ agentActions = [] }) => agentActions)];
  // `run` is left out: a function can't be sent to another process.
  if (target.kind === 'actions') return actions.map(({ id, description, params }) => ({ id, description, params }));
  const action = actions.find(({ id }) => id === target.action);
  if (!action) throw new Error(`This window has no action "${target.action}".`);
  // An action that returns nothing answers `null`.
  return (await action.run(workspace, target.params)) ?? null;
}
