/*
 * Lists the accounts attached to a project, each with a menu to activate, reconnect, show or
 * detach it, and offers the remaining accounts for attaching. Changes to the project's
 * configuration go through `cloud.change`, which wraps the call to the api. Detaching one account
 * and forgetting all of them first put a question into the workspace's `asked` store, and the call
 * runs only from there. Nothing here keeps a copy of the accounts except the one being
 * reconnected.
 */
import { useState } from 'react';
import type { CloudDeploymentAccount } from '../../lib/types/source-control/cloud-deployment.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { AddAccountDialog, ReconnectDialog } from './account-dialogs.tsx';
import { KIND, useCloud } from './cloud-state.ts';

interface Props {
  projectId: string;
  /** All that the user has. */
  accounts: readonly CloudDeploymentAccount[];
  /**
   * These must be the same objects as in `accounts`, not copies, because AttachMenu tells them
   * apart by identity.
   */
  attached: readonly CloudDeploymentAccount[];
}

/** The accounts that a project reads through. */
export function ProjectAccounts({ active, ...props }: Props & { active: CloudDeploymentAccount | undefined }) {
  // `active` is split off, so that `props` can be spread into AttachMenu, which has no use for it.
  const { projectId, attached } = props;
  const { asked, navigation } = useWorkspace();
  const cloud = useCloud();
  const { api } = cloud;
  // The account whose dialog is open; undefined means that the dialog is closed.
  const [reconnecting, setReconnecting] = useState<CloudDeploymentAccount>();
  const detach = ({ id, label }: CloudDeploymentAccount) =>
    asked.set({
      title: `Detach ${label} from this project?`,
      text: 'The project stops monitoring the containers that it read through it. The account stays for your other projects.',
      confirm: 'Detach',
      run: () => void cloud.change(() => api.invoke('cloudDeploy:detachAccount', projectId, KIND, id)),
    });
  // Clears the whole configuration of the project in one call, where `detach` names a single
  // account.
  const forget = () =>
    asked.set({
      title: 'Forget this project’s containers?',
      text: 'The project gives up its accounts and monitors nothing any more. On the platform all stays as it is.',
      confirm: 'Forget them',
      run: () => void cloud.change(() => api.invoke('cloudDeploy:clearConfig', projectId)),
    });
  // `active` is compared by identity, so it has to come from the same list as `attached`. The
  // active account cannot be made active again, but it can be detached like the others.
  const entriesOf = (account: CloudDeploymentAccount): MenuEntry[] => [
    {
      label: 'Make it the active one',
      disabled: account === active,
      run: () => void cloud.change(() => api.invoke('cloudDeploy:setActiveAccount', projectId, KIND, account.id)),
    },
    { label: 'Reconnect…', run: () => setReconnecting(account) },
    { label: 'Show in Settings', run: () => navigation.openSettings('cloud-accounts') },
    { label: 'Detach…', apart: true, run: () => detach(account) },
  ];
  return (
    <section aria-label="Accounts">
      <div className="label">
        <h2>Accounts</h2>
        <span className="push" />
        <AttachMenu {...props} className="quiet small" />
      </div>
      {attached.map((account) => (
        <Menu
          key={account.id}
          entries={entriesOf(account)}
          trigger={
            <button type="button" className="item bare" title={account.baseUrl}>
              <span className="name">{account.label}</span>
              <span className="fact">{account.enabled ? account === active && 'active' : 'switched off'}</span>
            </button>
          }
        />
      ))}
      <button type="button" className="quiet" onClick={forget}>
        Forget all…
      </button>
      {reconnecting && (
        <ReconnectDialog projectId={projectId} account={reconnecting} onClose={() => setReconnecting(undefined)} />
      )}
    </section>
  );
}

/**
 * Serves both the side panel and the hint on a page without accounts; `className` is all that
 * differs in the trigger.
 */
export function AttachMenu({ projectId, accounts, attached, className }: Props & { className: string }) {
  const cloud = useCloud();
  const [isAdding, setIsAdding] = useState(false);
  // Used for an account picked from the menu and, as `onAdded`, for one just created, so a new
  // account is attached to the project as well.
  const attach = (id: string) => cloud.change(() => cloud.api.invoke('cloudDeploy:attachAccount', projectId, KIND, id));
  // With accounts A, B and C and B attached, A and C are offered. With none left, the menu holds
  // only the entry for a new account, without a gap above it.
  const others = accounts.filter((account) => !attached.includes(account));
  return (
    <>
      <Menu
        entries={[
          ...others.map(({ id, label }) => ({ label, run: () => void attach(id) })),
          { label: 'A new account…', apart: others.length > 0, run: () => setIsAdding(true) },
        ]}
        trigger={
          <button type="button" className={className}>
            Attach
          </button>
        }
      />
      {isAdding && <AddAccountDialog onAdded={attach} onClose={() => setIsAdding(false)} />}
    </>
  );
}
