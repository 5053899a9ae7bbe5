/*
 * Shows the version, the account, the data folders and the ways to report a problem. The folder
 * sizes are asked for when the page opens, while the report and the web form are asked for on a
 * click. Those clicks run inside `notices.attempt`, which receives the promise and with it any
 * failure.
 */
import { APP_NAME } from '../../lib/brand.ts';
import { showInFolder } from '../state/show-in-folder.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { AccountSetting } from './account-setting.tsx';
import { AppFolders } from './app-folders.tsx';
import { SettingsAt } from './setting-field.tsx';
import { Setting } from './setting.tsx';

export function AboutSettings() {
  const { api, notices } = useWorkspace();
  // Undefined until the answer is there, and also when it failed. The list of folders is then left
  // out while the rest of the page stays usable.
  const folders = useAnswer('storage', () => api.invoke('storageManager:usage'))?.value?.folders;
  const exportReport = () =>
    void notices.attempt(async () => {
      const path = await api.invoke('diagnostics:export');
      // An empty path means that no file was written to tell of, so no notice follows.
      if (path)
        notices.add({
          kind: 'info',
          message: `The report is in ${path}.`,
          action: {
            label: 'Show it',
            // Runs when the notice's button is pressed, long after the outer attempt has ended, so
            // it needs an attempt of its own.
            run: () => void notices.attempt(() => showInFolder(api, path, 'shell:revealExternalPath')),
          },
        });
    });
  const openForm = () =>
    void notices.attempt(async () => {
      // The address is asked for at each click. `noreferrer` keeps the opened page from getting a
      // referrer or a handle on this window.
      window.open(await api.invoke('community:getIssueUrl'), '_blank', 'noreferrer');
    });
  return (
    <div className="sheet-of-settings">
      <h2>{APP_NAME}</h2>
      <Setting name="Version">
        <span>{import.meta.env.VITE_APP_VERSION}</span>
      </Setting>
      <AccountSetting />
      <Setting
        name="Your data"
        note="Lies on this machine, in the first of these folders. The others can be made again."
      >
        <button
          type="button"
          className="plain"
          onClick={() => void notices.attempt(() => api.invoke('storageManager:reveal', 'root'))}
        >
          Show the folder
        </button>
      </Setting>
      {folders && <AppFolders folders={folders} />}
      <Setting
        name="Diagnostic report"
        note="A file that tells how the app runs, to send along when something is wrong. It holds no conversations and no secrets."
      >
        <button type="button" className="plain" onClick={exportReport}>
          Export
        </button>
      </Setting>
      <Setting name="Report a problem" note="Opens a form on the web that already names this version and your system.">
        <button type="button" className="plain" onClick={openForm}>
          Open the form
        </button>
      </Setting>
      <SettingsAt place="about/reports" />
    </div>
  );
}
