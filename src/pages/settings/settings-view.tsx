/*
 * Puts together the settings: the way back, the menu and the page that the sheet names. The page
 * is looked up once, and menu, title and content all follow from it. One with its own Page fills
 * the whole area and gets the sheet's subject; one with a Body gets a scrolling frame, with the
 * sections of other features below.
 */
import { ArrowLeft } from 'lucide-react';
import type { SettingsSheet } from '../state/navigation.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Frame, Page } from '../ui/patterns/frame.tsx';
import { SettingsMenu } from './settings-menu.tsx';
import { SettingsSections } from './settings-sections.tsx';
import { useShownSetting } from './use-shown-setting.ts';

export function SettingsView({ sheet }: { sheet: SettingsSheet }) {
  const { features, navigation } = useWorkspace();
  // An unknown id falls back to the first page, and the menu marks that one as open.
  const shown = features.settingsPages.find(({ id }) => id === sheet.page) ?? features.settingsPages[0];
  useShownSetting(sheet);
  if (!shown) return null;
  return (
    <>
      <header className="bar head-threads">
        <button type="button" className="quiet back" onClick={() => navigation.back()}>
          <ArrowLeft className="i" />
          Settings
        </button>
        <span className="push" />
        <kbd>Esc</kbd>
      </header>
      <SettingsMenu page={shown.id} />
      <Page key={shown.id} title={shown.name} about={shown.about}>
        <div className="settings-page">
          {'Page' in shown ? (
            <shown.Page subject={sheet.subject} />
          ) : (
            <Frame actions={shown.Actions && <shown.Actions />}>
              <div className="scroll">
                <div className="column">
                  <shown.Body />
                  <SettingsSections page={shown.id} />
                </div>
              </div>
            </Frame>
          )}
        </div>
      </Page>
    </>
  );
}
