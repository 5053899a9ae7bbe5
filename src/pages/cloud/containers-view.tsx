/*
 * Shows a project's containers as a searchable list, grouped by platform project, with a sheet for
 * the chosen one. Two readings feed it: the stored configuration says which accounts are attached
 * and active, and the overview brings the containers with their status. Both take `changes` from
 * the shared cloud state. The attached accounts decide whether the side panel appears, whether
 * containers can be added and which hint fills an empty page.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import type { CloudDeploymentContainer } from '../../lib/types/source-control/cloud-deployment.ts';
import type { ViewProps } from '../github/deployments/deployments-page.tsx';
import { FailureLine, RefreshButton } from '../github/reading-lines.tsx';
import { AT_REST_MS, UNDER_WAY_MS, useReading } from '../github/use-reading.ts';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { AddContainersDialog } from './add-containers-dialog.tsx';
import { KIND, STANDINGS, useAccounts, useCloud } from './cloud-state.ts';
import { ContainerSheet } from './container-sheet.tsx';
import { AttachMenu, ProjectAccounts } from './project-accounts.tsx';

/** The containers that a project monitors on its cloud platform. */
export function ContainersView({ project: { id: projectId }, chosen: chosenId, onChoose, above }: ViewProps) {
  const { api, changes, refresh } = useCloud();
  const [isAdding, setIsAdding] = useState(false);
  const accounts = useAccounts().value;
  const stored = useReading(projectId, () => api.invoke('cloudDeploy:getConfig', projectId), { changes });
  const { value: overview, failure } = useReading(
    projectId,
    () => api.invoke('cloudDeploy:overview', projectId, KIND),
    {
      changes,
      // One container that is starting among ten is enough for the shorter wait. Before the first
      // answer `last` is undefined, so the longer wait applies.
      againMs: (last) =>
        last?.containers.some(({ runtimeStatus }) => runtimeStatus === 'starting') ? UNDER_WAY_MS : AT_REST_MS,
    },
  );
  const association = stored.value?.project.providerAccounts?.[KIND];
  // Empty while the accounts or the configuration are still loading, just as when none is
  // attached. The hint to attach one therefore also waits for `owned` and `overview`.
  const attached = accounts?.filter(({ id }) => association?.attachedAccountIds.includes(id)) ?? [];
  const active = attached.find(({ id }) => id === association?.activeAccountId);
  const containers = overview?.containers ?? [];
  // An id that is no longer in the list falls back to the first container; with no containers this
  // is undefined and no sheet is shown.
  const chosen = containers.find(({ id }) => id === chosenId) ?? containers[0];
  // Groups stand in the order in which their project first appears. A lone group without a project
  // gets no heading; beside a named group it is headed "Others".
  const groups = [...Map.groupBy(containers, ({ project }) => project)].map(([name, own], _index, all) => ({
    ...((name || all.length > 1) && { name: name ?? 'Others' }),
    items: own.map(itemOf),
  }));
  // A failed reading comes before the platform's own access error, which counts only once an
  // account is attached.
  const trouble = stored.failure ?? failure ?? (attached.length > 0 ? overview?.accessError : undefined);
  const owned = accounts && { projectId, accounts, attached };
  return (
    <List
      label="Containers"
      above={above}
      search
      groups={groups}
      chosen={chosen?.id}
      onChoose={onChoose}
      actions={
        <>
          <button type="button" className="quiet" disabled={attached.length === 0} onClick={() => setIsAdding(true)}>
            <Plus className="i" />
            Add containers
          </button>
          <RefreshButton onClick={refresh} />
        </>
      }
      end={
        trouble ? (
          <FailureLine failure={trouble} onRetry={refresh} />
        ) : (
          !overview && <WorkingLine>Asking the platform</WorkingLine>
        )
      }
      side={owned && attached.length > 0 && <ProjectAccounts {...owned} active={active} />}
    >
      {owned && overview && attached.length === 0 && (
        <StateLine mark="todo" action={<AttachMenu {...owned} className="plain" />}>
          Attach a cloud account to see this project’s containers and their logs.
        </StateLine>
      )}
      {overview && attached.length > 0 && !chosen && (
        <StateLine mark="todo">This project monitors no container yet. Add those that belong to it.</StateLine>
      )}
      {chosen && <ContainerSheet key={chosen.id} projectId={projectId} container={chosen} />}
      {isAdding && (
        <AddContainersDialog
          projectId={projectId}
          attached={attached}
          active={active}
          monitored={containers}
          onClose={() => setIsAdding(false)}
        />
      )}
    </List>
  );
}

/**
 * A container without a status is treated as "unknown", so the lookup in STANDINGS always has a
 * key.
 */
function itemOf({ id, label, url, runtimeStatus = 'unknown' }: CloudDeploymentContainer): ListItem {
  const { mark, words } = STANDINGS[runtimeStatus];
  return {
    id,
    name: label,
    mark,
    markLabel: words,
    fact: words,
    also: url,
    tone: mark === 'fail' ? 'ended' : undefined,
  };
}
