/*
 * Shows one of three views of what a project's commits set off, with tabs to change between them.
 * The view and the chosen entry live in the subject's query fields, so picking a tab or an entry
 * opens the page again with other fields. Views that need GitHub are wrapped: the repository is
 * found first, then its activity is asked for, and only then does the view learn whether it is
 * unused.
 */
import { type FC, type ReactNode, useRef } from 'react';
import type { Project } from '../../../lib/types/project.ts';
import { ContainersView } from '../../cloud/containers-view.tsx';
import type { SubjectProps } from '../../feature.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { Tabs } from '../../ui/tabs.tsx';
import { useAnswer } from '../../ui/use-answer.ts';
import { findOrigin, openDeployments } from '../github-places.ts';
import type { RepositoryProps } from '../github-repository.ts';
import { WithRepository } from '../with-repository.tsx';
import { DeploymentsView } from './deployments-view.tsx';
import { RunsView } from './runs-view.tsx';

export interface ViewProps {
  project: Project;
  chosen: string | undefined;
  onChoose: (id: string) => void;
  /** The tabs of the views, for the top of the pane. */
  above: ReactNode;
}

export interface GitHubViewProps extends ViewProps, RepositoryProps {
  /** The repository has neither runs nor deployments. */
  isUnused: boolean;
}

/**
 * The wrappers are made once, when the module loads. Made during a render they would be new
 * component types each time, and React would mount the view afresh and lose its state.
 */
const VIEWS = [
  { id: 'runs', name: 'Runs', View: onGitHub(RunsView) },
  { id: 'deployments', name: 'Deployments', View: onGitHub(DeploymentsView) },
  { id: 'containers', name: 'Containers', View: ContainersView },
] as const;

/** What a project's commits set off. */
export function DeploymentsPage({ project, subject }: { project: Project } & SubjectProps) {
  const workspace = useWorkspace();
  const fields = new URLSearchParams(subject);
  // Only null counts as having no origin on GitHub; while the answer is pending the value is
  // undefined and Runs remains the default.
  const isElsewhere = useAnswer(project.id, () => findOrigin(workspace, project.id))?.value === null;
  // A view named in the subject wins. Otherwise index 2, Containers, is taken without an origin
  // and index 0, Runs, with one.
  const { id, View } = VIEWS.find((view) => view.id === fields.get('view')) ?? VIEWS[isElsewhere ? 2 : 0];
  const tabsKeepFocus = useRef(false);
  // Each view draws the tabs anew.
  const refocus = (toolbar: HTMLElement | null) => {
    // React calls this with null when a toolbar goes, and that must not use up the flag before the
    // new toolbar arrives. Clearing it afterwards keeps later renders from taking the focus.
    if (!toolbar || !tabsKeepFocus.current) return;
    tabsKeepFocus.current = false;
    toolbar.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
  };
  const show = (view: string) => {
    // Set before the page opens, so that the toolbar of the next view finds it.
    tabsKeepFocus.current = true;
    openDeployments(workspace, project.id, view);
  };
  return (
    <View
      project={project}
      chosen={fields.get('chosen') || undefined}
      onChoose={(chosen) => openDeployments(workspace, project.id, id, chosen)}
      above={
        <div ref={refocus} className="toolbar">
          <Tabs label="Kind" tabs={VIEWS} value={id} onChange={show} />
        </div>
      }
    />
  );
}

function onGitHub(View: FC<GitHubViewProps>): FC<ViewProps> {
  // Separate from OnGitHub because its hook needs the repository, which exists only inside
  // WithRepository's callback.
  function WithActivity(props: ViewProps & RepositoryProps) {
    const { api, args } = props.repository;
    const activity = useAnswer('', () => api.invoke('deployment:activity', ...args))?.value;
    // Only a definite false marks the repository as unused; a pending or failed answer does not.
    return <View {...props} isUnused={activity?.hasDeployments === false} />;
  }
  return function OnGitHub(props) {
    return (
      <WithRepository projectId={props.project.id} what="its workflow runs and deployments" above={props.above}>
        {(repository) => <WithActivity {...props} repository={repository} />}
      </WithRepository>
    );
  };
}
