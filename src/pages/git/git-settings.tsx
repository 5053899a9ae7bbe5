import { SettingsAt } from '../settings/setting-field.tsx';

export function GitSettings() {
  return (
    <>
      <h2>Git</h2>
      <SettingsAt place="general/git" />
    </>
  );
}
