import type { SettingsPageId } from '../state/places.ts';
import { useWorkspace } from '../state/workspace.ts';

/** What other features add to a page of the settings. */
export function SettingsSections({ page }: { page: SettingsPageId }) {
  const sections = useWorkspace().features.settingsSections.filter((section) => section.page === page);
  return (
    sections.length > 0 && (
      <div className="sheet-of-settings">
        {sections.map(({ Section }, index) => (
          <Section key={index} />
        ))}
      </div>
    )
  );
}
