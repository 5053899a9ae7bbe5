/*
 * Shows one project as a page of tabs. The tab and its subject come in as props; choosing another
 * tab goes out through navigation.openProject, so the open tab is not held here. Tabs with a
 * condition join the row once their check has answered. If the project lies on another machine, a
 * note replaces the tabs, unless the subject names a thread's scope.
 */
import { useEffect, useState } from 'react';
import type { Project } from '../../lib/types/project.ts';
import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import type { ProjectTab } from '../feature.ts';
import type { ProjectTabId } from '../state/places.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { MissingFolder } from '../threads/missing-folder.tsx';
import { Frame, Page } from '../ui/patterns/frame.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { useMachineOf } from '../vantles/use-machine-of.ts';

interface Props {
  project: Project;
  tab: ProjectTabId | undefined;
  /**
   * Read as a query string for its scope here, and handed to the open tab unchanged.
   */
  subject: string | undefined;
}

/** Everything that belongs to a project, a tab for each. */
export function ProjectPage({ project, tab, subject }: Props) {
  const { features, navigation, projects } = useWorkspace();
  const isMissing = useSelected(projects.missing, (missing) => missing.has(project.id));
  const machine = useMachineOf(project);
  const applying = useApplyingTabs(project);
  // Where each tab was left. The map is changed in place and never set anew, since nothing drawn
  // depends on it.
  const [leftAt] = useState(() => new Map<ProjectTabId, string | undefined>());
  // A tab that somebody was led to says itself why it has nothing to show.
  const tabs = features.projectTabs.filter((each) => !each.when || each.id === tab || applying.has(each));
  // A tab id that matches nothing opens the first tab.
  const open = tabs.find(({ id }) => id === tab) ?? tabs[0];
  // A thread's checkout on another machine has a page of its own, for its history and its conflicts.
  const isOfThread = parseRemoteScopeKey(new URLSearchParams(subject).get('scope')) !== undefined;
  if (!open || (machine && !isOfThread))
    return (
      <Page title={project.name} back>
        <Frame>
          {machine && (
            <StateLine mark="todo">
              This project lies on {machine}. Its files and its git are beside each of its threads.
            </StateLine>
          )}
        </Frame>
      </Page>
    );
  return (
    <Page
      title={project.name}
      back
      tabs={
        !machine && (
          <Tabs
            label="Project"
            tabs={tabs.map(({ id, name, Fact }) => ({ id, name, fact: Fact && <Fact project={project} /> }))}
            value={open.id}
            onChange={(id) => {
              // Noted before navigating: leave one tab at subject a, come back to it, and a is
              // passed again. A tab not left before gets undefined.
              leftAt.set(open.id, subject);
              navigation.openProject(project.id, id, leftAt.get(id));
            }}
          />
        )
      }
    >
      {isMissing ? (
        <Frame>
          <MissingFolder project={project} />
        </Frame>
      ) : (
        <open.Page key={open.id} project={project} subject={subject} />
      )}
    </Page>
  );
}

/** Each joins as soon as it has answered. */
function useApplyingTabs(project: Project): ReadonlySet<ProjectTab> {
  const workspace = useWorkspace();
  const [applying, setApplying] = useState<ReadonlySet<ProjectTab>>(new Set());
  useEffect(() => {
    // Answers that arrive after the project or workspace has changed are dropped through this
    // flag.
    let current = true;
    for (const tab of workspace.features.projectTabs) {
      // A check may answer at once or later. A tab without one yields undefined here and is let
      // through by the filter above instead.
      Promise.resolve(tab.when?.(workspace, project)).then(
        (applies) => {
          // Built on the latest set, so that two answers close together both stay, and copied,
          // since React skips a state that is the same object.
          if (current && applies) setApplying((now) => new Set(now).add(tab));
        },
        () => undefined,
      );
    }
    return () => {
      current = false;
    };
  }, [workspace, project]);
  return applying;
}
