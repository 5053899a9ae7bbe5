/*
 * Lists the cloud accounts and lets the reader change the chosen one. The page reads them through
 * the shared cloud state; after a change, a refresh makes it read again and hand the new account
 * down to the detail, which keeps no copy of its own. Saved fields receive the promise of their
 * call, while switching and removing go through `cloud.change`, which tells the reader about a
 * failure.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import type { CloudDeploymentAccount } from '../../lib/types/source-control/cloud-deployment.ts';
import { HIDDEN_CONTAINER_PROJECT_IDS } from '../../lib/types/thread.ts';
import { openDeployments } from '../github/github-places.ts';
import { FailureLine } from '../github/reading-lines.tsx';
import { SavedField } from '../settings/saved-field.tsx';
import { Setting } from '../settings/setting.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import { Menu } from '../ui/menu.tsx';
import { Segments } from '../ui/segments.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { AddAccountDialog, ConnectionTest } from './account-dialogs.tsx';
import { useAccounts, useCloud } from './cloud-state.ts';

export function AccountsPage() {
  const { refresh } = useCloud();
  // Undefined until an answer is there, so the line about having no account appears for a list
  // that is really empty and not while it is being read.
  const { value: accounts, failure } = useAccounts();
  const [chosenId, choose] = useState<string>();
  const [isAdding, setIsAdding] = useState(false);
  // Falls back to the first account when nothing is chosen, when the chosen one was removed, or
  // when a new one is not in the list yet. With accounts a and b, removing the chosen b shows a.
  const chosen = accounts?.find(({ id }) => id === chosenId) ?? accounts?.[0];
  // The detail is keyed by the account's id, so choosing another one mounts new fields and a new
  // test instead of carrying over what was typed or found for the last.
  return (
    <List
      label="Cloud accounts"
      groups={[{ items: (accounts ?? []).map(itemOf) }]}
      chosen={chosen?.id}
      onChoose={choose}
      actions={
        <button type="button" className="quiet" onClick={() => setIsAdding(true)}>
          <Plus className="i" />
          Add a cloud account
        </button>
      }
    >
      {failure && <FailureLine failure={failure} onRetry={refresh} />}
      {accounts?.length === 0 && (
        <StateLine
          mark="todo"
          action={
            <button type="button" className="plain" onClick={() => setIsAdding(true)}>
              Add one
            </button>
          }
        >
          No account is added yet. With one of Coolify, a project shows its containers and their logs.
        </StateLine>
      )}
      {chosen && <AccountDetail key={chosen.id} account={chosen} />}
      {isAdding && <AddAccountDialog onAdded={choose} onClose={() => setIsAdding(false)} />}
    </List>
  );
}

/**
 * An account that is switched off keeps its place in the list and can still be chosen, as its
 * detail holds the switch that turns it on.
 */
function itemOf({ id, label, baseUrl, enabled }: CloudDeploymentAccount): ListItem {
  return {
    id,
    name: label,
    under: baseUrl,
    ...(enabled
      ? { mark: 'done', markLabel: 'Switched on' }
      : { mark: 'stop', markLabel: 'Switched off', fact: 'Off', tone: 'past' }),
  };
}

function AccountDetail({
  account: { id, label, baseUrl = '', enabled, updatedAt },
}: {
  account: CloudDeploymentAccount;
}) {
  const workspace = useWorkspace();
  const cloud = useCloud();
  const { api, refresh } = cloud;
  // Empty until the projects are known, and also if they cannot be read; the button that leads to
  // a project is disabled then.
  const projects = useAnswer('', () => api.invoke('project:list'))?.value ?? [];
  // Sends just the fields in the patch. The refresh follows success alone, and a rejection goes on
  // to the caller, so whoever calls this has to handle it: the saved fields take the promise, and
  // the switch wraps it in `cloud.change`.
  const update = (patch: { label?: string; baseUrl?: string; enabled?: boolean }) =>
    api.invoke('cloudDeploy:updateAccount', id, patch).then(refresh);
  // Only puts a question to the workspace; nothing is removed before it is confirmed.
  const remove = () =>
    workspace.asked.set({
      title: `Remove ${label}?`,
      text: 'Its token is deleted here, and every project stops monitoring the containers that it read through it. Nothing changes on the platform.',
      confirm: 'Remove',
      // The id is the one from the moment of asking, so choosing another account meanwhile does
      // not alter which one goes. The refresh afterwards takes it off the list, and the page shows
      // the first that remains.
      run: () => void cloud.change(() => api.invoke('cloudDeploy:removeAccount', id)),
    });
  // Projects that are hidden for containers are left out. If none remains, the menu has no entries
  // and its button is disabled.
  const places = projects
    .filter((project) => !HIDDEN_CONTAINER_PROJECT_IDS.includes(project.id))
    .map((project, key) => ({
      key,
      label: project.name,
      run: () => openDeployments(workspace, project.id, 'containers'),
    }));
  // The token field starts out empty, as the account that is read brings no token to this page.
  // The test is given nothing but the id, so no typed value takes part in it, and its key is
  // `updatedAt`: when a saved change moves that time, an old result vanishes.
  return (
    <Detail
      title={label}
      lead="A Coolify account, for any of your projects"
      actions={
        <button type="button" className="quiet" onClick={remove}>
          Remove…
        </button>
      }
    >
      <DetailHeading title="Connection" />
      <SavedField name="Name" of={id} value={label} onSave={(text) => update({ label: text })} />
      <SavedField name="Base URL" of={id} value={baseUrl} onSave={(text) => update({ baseUrl: text })} />
      <SavedField
        name="API token"
        note="Kept encrypted, and never shown again."
        kind="secret"
        value=""
        placeholder="Enter a new one"
        onSave={(token) => api.invoke('cloudDeploy:rotateAccountSecret', id, token).then(refresh)}
      />
      <ConnectionTest key={updatedAt} accountId={id} />
      <DetailHeading title="Use" />
      <Setting name="Read through this account" note="Switched off, its containers stay listed without their state.">
        <Segments
          label="Read through this account"
          choices={[
            { value: 'on', label: 'On' },
            { value: 'off', label: 'Off' },
          ]}
          value={enabled ? 'on' : 'off'}
          onChange={(value) => void cloud.change(() => update({ enabled: value === 'on' }))}
        />
      </Setting>
      <Setting name="Containers" note="Each project chooses its own, under Deployments.">
        <Menu
          entries={places}
          trigger={
            <button type="button" className="plain" disabled={places.length === 0}>
              Go to a project
            </button>
          }
        />
      </Setting>
    </Detail>
  );
}
