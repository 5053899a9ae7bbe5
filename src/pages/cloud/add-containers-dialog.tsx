/*
 * Offers the containers that an account sees and that the project does not monitor yet, and adds
 * the ticked ones. The chosen account decides what is asked of the platform; the answer, less the
 * monitored ones, becomes the list of ticks. Submitting reads the project's configuration anew,
 * appends to its containers and saves it as a whole. The cloud state is refreshed afterwards, even
 * if that failed.
 */
import { useState } from 'react';
import type {
  CloudDeploymentAccount,
  CloudDeploymentContainer,
} from '../../lib/types/source-control/cloud-deployment.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { KIND, useCloud } from './cloud-state.ts';

interface Props {
  projectId: string;
  attached: readonly CloudDeploymentAccount[];
  active: CloudDeploymentAccount | undefined;
  monitored: readonly CloudDeploymentContainer[];
  onClose: () => void;
}

export function AddContainersDialog({ projectId, attached, active, monitored, onClose }: Props) {
  const cloud = useCloud();
  const { api } = cloud;
  // Only the first render counts: a later change of the active account does not move the choice
  // while the dialog is open.
  const [accountId, setAccountId] = useState((active ?? attached[0])?.id ?? '');
  const [ticked, setTicked] = useState<string[]>([]);
  // Serves the notes alone. Until it is known, or if it fails, they lack the other project's name,
  // and adding works all the same.
  const owners = useAnswer('', () => api.invoke('cloudDeploy:containerOwners', projectId, KIND))?.value;
  const available = useAnswer(accountId, async () => {
    const answer = await api.invoke('cloudDeploy:availableContainers', projectId, KIND, accountId);
    // A refusal comes as an ordinary answer. Thrown, it takes the same way as a failed call and is
    // shown as one.
    if ('accessError' in answer) throw new Error(answer.accessError);
    return answer;
  });
  // Stays undefined without an answer, which keeps 'no further container' from showing too early.
  const offered = available?.value?.filter(({ id }) => !monitored.some((other) => other.id === id));
  // Ticks outlive a change of account, but only those among the offered containers count. One
  // ticked under the first account is not added while the second is shown, unless that one offers
  // it too. Each gets the account's id, with which its state and log are asked for later.
  const added = (offered ?? [])
    .filter(({ id }) => ticked.includes(id))
    .map((container) => ({ ...container, accountId }));
  const add = async () => {
    // Read at this moment and not taken from `monitored`, because the whole configuration is
    // written back: containers saved since the dialog opened would be lost otherwise.
    const config = await api.invoke('cloudDeploy:getConfig', projectId);
    if (!config) throw new Error('The account is no longer attached to this project.');
    const project = { ...config.project, containers: [...config.project.containers, ...added] };
    await api.invoke('cloudDeploy:saveConfig', projectId, { ...config, project, updatedAt: Date.now() });
  };
  // Parts that are missing leave no stray comma: project Shop without an address, monitored by
  // Blog, gives 'Shop, also monitored by Blog'.
  const noteOf = ({ id, project, urls }: CloudDeploymentContainer): string => {
    const owner = owners?.find(({ containerId }) => containerId === id);
    return [project, urls?.[0], owner && `also monitored by ${owner.projectName}`].filter(Boolean).join(', ');
  };
  return (
    <FormDialog
      title="Add containers"
      confirm="Add"
      ready={added.length > 0}
      onSubmit={() => add().finally(cloud.refresh)}
      onClose={onClose}
    >
      {attached.length > 1 && (
        <div className="line">
          Account
          <Pick
            label="Account"
            choices={attached.map(({ id, label }) => ({ value: id, label }))}
            value={accountId}
            onChange={setAccountId}
          />
        </div>
      )}
      {!available && <WorkingLine>Asking the platform</WorkingLine>}
      {available?.failure && <FailedAnswer of={available} />}
      {offered?.length === 0 && <StateLine mark="todo">This account sees no further container.</StateLine>}
      {offered?.map((container) => (
        <Tick
          key={container.id}
          note={noteOf(container)}
          checked={ticked.includes(container.id)}
          onChange={(isOn) => setTicked(isOn ? [...ticked, container.id] : ticked.filter((id) => id !== container.id))}
        >
          {container.label}
        </Tick>
      ))}
    </FormDialog>
  );
}
