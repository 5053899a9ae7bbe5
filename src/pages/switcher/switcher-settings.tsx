/*
 * Shows the switcher's part of the keyboard settings: a heading, an explanation and the fields of
 * one place.
 */
import { SettingsAt } from '../settings/setting-field.tsx';

export function SwitcherSettings() {
  return (
    <>
      <h2>Switcher</h2>
      <p className="why fact">Ctrl Tab goes back to the conversations you were at, and to what is open beside them.</p>
      <SettingsAt place="keyboard/switcher" />
    </>
  );
}
