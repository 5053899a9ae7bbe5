/*
 * Lets a person edit two line-based lists, each shown as text with one entry a line and cut back
 * into entries by filledLines on saving. The hosts live in the workspace settings and go through
 * settings.change, while the names are fetched and saved over their own API channels.
 */
import { useState } from 'react';
import { SettingsAt } from '../settings/setting-field.tsx';
import { TextSetting } from '../settings/text-setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { filledLines } from '../ui/filled-lines.ts';

/** What the workers of Assignments are called, and what the prototypes of a Brainstorm may load. */
export function PlanningSettings() {
  const { api, notices, settings } = useWorkspace();
  const config = useStore(settings.config);
  // Counts the saves that went through, and is handed to useAnswer below along with the question
  // for the names.
  const [saves, setSaves] = useState(0);
  const names = useAnswer('names', () => api.invoke('workerNames:list'), saves)?.value;
  // The hooks stand above this return because React needs them called in the same order on each
  // render, with or without a config.
  if (!config) return null;
  const { allowPrototypeExternalCdn, prototypeCdnAllowlist } = config;
  return (
    <>
      <h2>Prototypes</h2>
      <SettingsAt place="rules/prototypes" />
      {allowPrototypeExternalCdn && (
        <>
          <p className="fact">Further hosts, one a line</p>
          <TextSetting
            label="Further hosts, one a line"
            rows={3}
            value={prototypeCdnAllowlist.join('\n')}
            shipped=""
            onSave={(text) => settings.change({ prototypeCdnAllowlist: filledLines(text) })}
          />
        </>
      )}
      {names && (
        <>
          <h2>Names of workers</h2>
          <p className="fact">
            One a line. Where you name fewer than ten, names of the app’s own fill the list up to ten.
          </p>
          <TextSetting
            label="Names of workers, one a line"
            rows={8}
            value={names.join('\n')}
            shipped={names.join('\n')}
            onSave={(text) =>
              notices.succeeds(async () => {
                // The count goes up only after this call has resolved. A failed save throws here,
                // so the count stays as it was.
                await api.invoke('workerNames:saveCustom', filledLines(text));
                setSaves(saves + 1);
              })
            }
          />
        </>
      )}
    </>
  );
}
