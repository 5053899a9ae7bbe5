/*
 * Shows one monitored container with its state, its logs and its deployments, and lets the reader
 * remap it or stop monitoring it. The sheet reads state and deployments together and passes them
 * to LogAndHistory, which makes a list of log sources from them and mounts a ContainerLog for the
 * chosen one. Changes end in a refresh of the cloud state, on which both the sheet and the log
 * read again.
 */
import { IconButton } from '../ui/icon-button.tsx';
import './cloud.css';
import { Ellipsis } from 'lucide-react';
import { Fragment, useState } from 'react';
import type {
  CloudDeploymentContainer,
  CloudDeploymentDeployment,
} from '../../lib/types/source-control/cloud-deployment.ts';
import { FailureLine, isWebAddress } from '../github/reading-lines.tsx';
import { AT_REST_MS, UNDER_WAY_MS, useReading } from '../github/use-reading.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { Mark } from '../ui/mark.tsx';
import { Menu } from '../ui/menu.tsx';
import { Pick } from '../ui/pick.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { moment } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { KIND, STANDINGS, useCloud } from './cloud-state.ts';
import { ContainerLog, type ContainerProps, type LogSource } from './container-log.tsx';

export function ContainerSheet(props: ContainerProps) {
  const { projectId, container } = props;
  const { id, accountId } = container;
  const cloud = useCloud();
  const { api, changes } = cloud;
  const [isEditing, setIsEditing] = useState(false);
  const read = async () => {
    // Both or nothing: if one call fails the whole reading fails, so the state and the deployments
    // on show come from the same reading.
    const [live, deployments] = await Promise.all([
      api.invoke('cloudDeploy:containerStatus', projectId, KIND, id, accountId),
      api.invoke('cloudDeploy:deployments', projectId, KIND, id, accountId),
    ]);
    // `live` may be null in a successful answer, when the platform does not know the container.
    // That is told apart from having no value yet, which shows the waiting line.
    return { live, deployments };
  };
  const { value, failure } = useReading('', read, {
    changes,
    // Goes by the status of the latest deployment and not by whether the container runs: during a
    // build the sheet reads at the quick pace, else at the slow one.
    againMs: (last) => (last?.live?.status === 'building' ? UNDER_WAY_MS : AT_REST_MS),
  });
  // Until there is a live answer, or when it is null, the saved container stands in. What that
  // lacks as well becomes 'unknown' and an empty list of addresses.
  const { runtimeStatus = 'unknown', urls = [] } = value?.live ?? container;
  const stopMonitoring = () => void cloud.change(() => api.invoke('cloudDeploy:removeContainer', projectId, KIND, id));
  // `runtimeStatus` gives the first words and `status` the addition, so a container can read
  // 'Running, its latest deployment failed'. Addresses that do not pass `isWebAddress` are not
  // shown, as the others become links.
  return (
    <Detail
      title={container.label}
      lead={
        <>
          {STANDINGS[runtimeStatus].words.replace(/^./, (letter) => letter.toUpperCase())}
          {value?.live?.status === 'failed' && ', its latest deployment failed'}
          {urls.filter(isWebAddress).map((url) => (
            <Fragment key={url}>
              ,{' '}
              <a className="link" href={url} target="_blank" rel="noreferrer">
                {url}
              </a>
            </Fragment>
          ))}
        </>
      }
      actions={
        <Menu
          entries={[
            { label: 'Change its name or ID…', run: () => setIsEditing(true) },
            { label: 'Stop monitoring it', apart: true, run: stopMonitoring },
          ]}
          trigger={<IconButton label="More of the container" icon={Ellipsis} title="More" />}
        />
      }
    >
      {failure && <FailureLine failure={failure} onRetry={cloud.refresh} />}
      {!value && !failure && <WorkingLine>Asking the platform</WorkingLine>}
      {value?.live === null && (
        <StateLine mark="fail">
          The platform no longer knows this container. Change its ID, or stop monitoring it.
        </StateLine>
      )}
      {value?.live && <LogAndHistory {...props} live={value.live} deployments={value.deployments} />}
      {isEditing && <MappingDialog {...props} onClose={() => setIsEditing(false)} />}
    </Detail>
  );
}

/**
 * The saved container and the live one travel side by side: the log is asked for with the saved id
 * and account, while `live` tells what the platform answered.
 */
interface LiveProps extends ContainerProps {
  live: CloudDeploymentContainer;
  deployments: readonly CloudDeploymentDeployment[];
}

function LogAndHistory({ live, deployments, ...props }: LiveProps) {
  const now = useNow(60_000);
  const [chosen, choose] = useState<string>();
  const when = ({ updatedAt }: CloudDeploymentDeployment): string => (updatedAt ? moment(updatedAt, now) : '');
  // The order matters, because the first entry is shown by default: deployments, then services,
  // with the plain output in front only if there is no deployment. Two deployments and one service
  // give three entries. The prefix 'service ' keeps a service's id from being taken for that of a
  // deployment.
  const sources: (LogSource & { value: string; label: string })[] = [
    ...deployments.map((deployment) => ({
      value: deployment.id,
      label: `Deployment ${deployment.commit?.slice(0, 7) ?? ''} ${when(deployment)}`,
      deploymentId: deployment.id,
      status: deployment.status,
    })),
    ...(deployments.length === 0 ? [{ value: 'output', label: 'Its output' }] : []),
    ...(live.logSources ?? []).map(({ id, label }) => ({
      value: `service ${id}`,
      label: `Service ${label}`,
      serviceName: id,
    })),
  ];
  // If the chosen source is missing after a new reading, the first takes its place. As long as
  // nothing was chosen, a new deployment at the head of the list is shown by itself.
  const source = sources.find(({ value }) => value === chosen) ?? sources[0];
  // Satisfies the types: without deployments the list still has the output, so it is not empty.
  if (!source) return null;
  // The log is keyed by its source, so choosing another one drops the earlier pages that were held
  // and the scroll position.
  return (
    <>
      <DetailHeading title="Log">
        <Pick label="Log of" choices={sources} value={source.value} onChange={choose} />
      </DetailHeading>
      {source.deploymentId && !live.log && live.status !== 'building' && (
        <StateLine mark="todo">
          Where Coolify tells no build log, this is what the running container writes. Build logs need an
          administrator’s token with the right read:sensitive.
        </StateLine>
      )}
      {source.serviceName && (
        <StateLine mark="todo">
          Some versions of Coolify answer with the first running service, whichever is chosen.
        </StateLine>
      )}
      <ContainerLog key={source.value} {...props} source={source} />
      {deployments.length > 0 && <DetailHeading title="Deployments" />}
      {deployments.map((deployment, index) => {
        // The button of each row sets the same choice as the picker above, and is disabled for the
        // source on show.
        const { mark, words } = STANDINGS[deployment.status];
        return (
          <div key={index} className="record">
            <Mark name={mark} label={words} />
            <span className="when">{when(deployment)}</span>
            <code>{deployment.commit?.slice(0, 7)}</code>
            <span className="cut">{words}</span>
            <button
              type="button"
              className="quiet small"
              disabled={deployment.id === source.value}
              onClick={() => choose(deployment.id)}
            >
              Show its log
            </button>
          </div>
        );
      })}
    </>
  );
}

/**
 * Changes the name and the id under which the project keeps a container. The old id goes along to
 * tell which entry is meant, the new one is part of the patch. The refresh follows failure too,
 * and the rejection still reaches the form.
 */
function MappingDialog({ projectId, container, onClose }: ContainerProps & { onClose: () => void }) {
  const cloud = useCloud();
  // Both fields start from the saved container and are then on their own: a refresh behind the
  // dialog does not overwrite what was typed.
  const [label, setLabel] = useState(container.label);
  const [id, setId] = useState(container.id);
  // Blanks at the ends are cut, so ' web ' is saved as 'web', and a field of blanks alone keeps
  // the form from being ready.
  const patch = { label: label.trim(), id: id.trim() };
  return (
    <FormDialog
      title={`Change ${container.label}`}
      confirm="Save"
      ready={patch.label !== '' && patch.id !== ''}
      onSubmit={() =>
        cloud.api.invoke('cloudDeploy:updateContainer', projectId, KIND, container.id, patch).finally(cloud.refresh)
      }
      onClose={onClose}
    >
      <TextLine label="Name here" autoFocus value={label} onChange={setLabel} />
      <TextLine label="ID on the platform" value={id} onChange={setId} />
    </FormDialog>
  );
}
