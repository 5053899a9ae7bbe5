/*
 * Draws the expert and generation settings from one stored config, handing each part only its own
 * piece; while the config is falsy, nothing is drawn.
 */
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { ExpertSettings } from './expert-settings.tsx';
import { GenerationSettings } from './generation-settings.tsx';

export function DesignSettings() {
  const config = useStore(useWorkspace().settings.config);
  return (
    config && (
      <div className="sheet-of-settings">
        <ExpertSettings assignments={config.design.assignments} />
        <GenerationSettings providerId={config.mediaGeneration.providerId} />
      </div>
    )
  );
}
