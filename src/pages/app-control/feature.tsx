import type { Feature } from '../feature.ts';

/** Agents that may steer the app do it through this page. */
export const appControl: Feature = {
  start: (workspace) => {
    const { api } = workspace;
    api.on('appControl:request', (request) => void import('./perform.ts').then((it) => it.answer(workspace, request)));
    void api.invoke('appControl:ready').catch(() => undefined);
  },
};
