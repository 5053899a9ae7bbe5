/*
 * Shows one checkout of a project as a page with four views. Its subject holds the scope, the view
 * and the chosen item. Picking a tab, an item or another checkout goes through openGit and comes
 * back as a new subject, so the page keeps none of these itself. Without a snapshot there is only
 * the picker and word of why; a failed state that still has a snapshot is drawn in full, with the
 * failure above it.
 */
import { type FC, type ReactNode, useEffect, useRef } from 'react';
import type { Project } from '../../lib/types/project.ts';
import { isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { SubjectProps } from '../feature.ts';
import { keyOfPlace } from '../state/file-place.ts';
import { useSelected, useStore } from '../state/store.ts';
import { Frame, InHead } from '../ui/patterns/frame.tsx';
import { Pick } from '../ui/pick.tsx';
import { type Tab, Tabs } from '../ui/tabs.tsx';
import { BranchBar } from './branch-bar.tsx';
import { BranchesView } from './branches-view.tsx';
import { ChangesView } from './changes-view.tsx';
import { type Checkout, type GitProps, knownIn, useCheckout } from './checkout.ts';
import { GitDialogs } from './git-dialogs.tsx';
import { type GitView, openGit, parseGitSubject } from './git-subject.ts';
import { HistoryView } from './history-view.tsx';
import { IntegrationBar } from './integration-bar.tsx';
import { NoStatus } from './no-status.tsx';
import { StashesView } from './stashes-view.tsx';
import './git.css';

export interface ViewProps extends GitProps {
  /**
   * The chosen item as the subject names it, undefined if it names none.
   */
  chosen: string | undefined;
  onChoose: (id: string) => void;
  /** The tabs of the views, for the top of the pane. */
  above: ReactNode;
  /**
   * Made by the page, since its button navigates, and handed to the view to be placed.
   */
  bar: ReactNode;
}

/**
 * As a Record over GitView, this fails to compile when a view has no component. The list of tabs
 * has no such check, so a new view must be added there by hand.
 */
const VIEWS: Record<GitView, FC<ViewProps>> = {
  changes: ChangesView,
  history: HistoryView,
  branches: BranchesView,
  stashes: StashesView,
};
const TABS: Tab<GitView>[] = [
  { id: 'changes', name: 'Changes' },
  { id: 'history', name: 'History' },
  { id: 'branches', name: 'Branches' },
  { id: 'stashes', name: 'Stashes' },
];

/** One checkout of a project, with all that git knows of it. */
export function GitPage({ project, subject }: { project: Project } & SubjectProps) {
  const { scopeBucketId, view, chosen } = parseGitSubject(subject);
  const checkout = useCheckout({ projectId: project.id, ...(scopeBucketId && { scopeBucketId }) });
  const state = useStore(checkout.state);
  const { workspace, place } = checkout;
  // Raised by a change of tab and read by the next toolbar that is drawn. It is a ref because it
  // has to last from one view to the next without causing a render.
  const tabsKeepFocus = useRef(false);
  const scopePick = <ScopePick checkout={checkout} view={view} />;
  // Either nothing was read yet or the last read failed. This does not rule out a snapshot, so
  // both can be on the page.
  const unread = (!state || 'failure' in state) && <NoStatus checkout={checkout} failure={state?.failure} />;
  const snapshot = knownIn(state);
  // The picker stays even here, so that the reader can leave a checkout that can't be read.
  if (!snapshot) return <Frame actions={scopePick}>{unread}</Frame>;
  const props = { checkout, snapshot };
  const View = VIEWS[view];
  // Each view draws the tabs anew.
  const refocus = (toolbar: HTMLElement | null) => {
    // React calls this with null when a toolbar goes and, as the function is new in each render,
    // again with the element after renders that change no view. The flag makes the focus move
    // once, and only after a change of tab.
    if (!toolbar || !tabsKeepFocus.current) return;
    tabsKeepFocus.current = false;
    toolbar.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
  };
  const show = (next: GitView) => {
    // Raised before openGit, so that it is already up when the next view draws its toolbar.
    tabsKeepFocus.current = true;
    openGit(workspace, place, next);
  };
  return (
    <>
      <InHead
        actions={
          <>
            {scopePick}
            <BranchBar {...props} wide />
          </>
        }
      />
      <View
        key={keyOfPlace(place)}
        {...props}
        chosen={chosen}
        onChoose={(id) => openGit(workspace, place, view, id)}
        above={
          <>
            {unread}
            <div ref={refocus} className="toolbar">
              <Tabs label="Git" tabs={TABS} value={view} onChange={show} />
            </div>
          </>
        }
        bar={
          <IntegrationBar {...props}>
            <button type="button" className="plain" onClick={() => openGit(workspace, place)}>
              Resolve
            </button>
          </IntegrationBar>
        }
      />
      <GitDialogs {...props} />
    </>
  );
}

/** Absent while the project has one checkout. */
function ScopePick({ checkout: { workspace, projectId, scope }, view }: { checkout: Checkout; view: GitView }) {
  const board = useSelected(workspace.scopes.boards, (boards) => boards.get(projectId));
  // Until the board is there, no worktrees are known and the pick stays away.
  useEffect(() => void workspace.scopes.load(projectId), [workspace, projectId]);
  // Buckets without a managed root are no choices of their own here.
  const worktrees = board?.buckets.filter(({ root }) => isManagedScopeRoot(root)) ?? [];
  if (worktrees.length === 0) return null;
  // If the scope is not among the worktrees, the project's folder is shown as chosen. Going to
  // another checkout keeps the view but drops the chosen item, which belongs to the old one.
  return (
    <Pick
      label="Checkout"
      choices={[
        { value: '', label: 'The project’s folder' },
        ...worktrees.map(({ id, name }) => ({ value: id, label: name })),
      ]}
      value={worktrees.find(({ id }) => id === scope)?.id ?? ''}
      onChange={(scopeBucketId) => openGit(workspace, { projectId, scopeBucketId }, view)}
    />
  );
}
