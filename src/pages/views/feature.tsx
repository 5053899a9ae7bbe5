import { LAYERS_CHANNEL } from '../../lib/windows/view-layers.ts';
import type { Feature } from '../feature.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';

const Questions = later(async () => (await import('./questions.tsx')).Questions);
const isInvited = perWorkspace(() => new Store(false));

/** Pages of the web, which the main process lays over the window where a feature has left room for them. */
export const views: Feature = {
  start: (workspace) => {
    workspace.api.on(LAYERS_CHANNEL, (address) => {
      isInvited(workspace).set(true);
      void import('./layers.ts').then(({ layersOf }) => layersOf(workspace).connect(address));
    });
  },
  Overlay: function ViewQuestions() {
    return useStore(isInvited(useWorkspace())) && <Questions />;
  },
};
