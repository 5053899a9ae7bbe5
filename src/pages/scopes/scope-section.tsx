/*
 * Draws one scope of a project's board: a header with its state and menu, the steps of its set-up,
 * its threads, and the dialogs opened from the menu. Facts come from the stores by scope key and
 * are put into words by `scopeFacts`, whose remedy decides which repair or retry is offered.
 * Changes to the board's layout and looks go through `scopes.change`. A drag inside the section
 * sorts threads, while one from another scope moves the thread here.
 */
import { ChevronRight, Ellipsis, GitBranch, Plus } from 'lucide-react';
import { useRef, useState, type DragEvent, type HTMLAttributes } from 'react';
import {
  DEFAULT_SCOPE_BUCKET_ID,
  isManagedScopeRoot,
  type ScopeBoard,
  type ScopeBucket,
  type ScopeSlice,
} from '../../lib/types/scope.ts';
import type { Project } from '../../lib/types/project.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { sliceOf } from './scope-slices.ts';
import { scopeKey } from './scopes.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { RenameField } from '../ui/rename-field.tsx';
import { ThreadItem } from '../threads/thread-item.tsx';
import { Mark } from '../ui/mark.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { DRAGGED_LINE, putBeside, useLineOrder } from '../ui/use-line-order.ts';
import { MergeScope } from './merge-scope.tsx';
import { NewScope } from './new-scope.tsx';
import { RemoveScope } from './remove-scope.tsx';
import { scopeFacts, setupSteps } from './scope-facts.ts';
import { ScopeLook, ScopeMark } from './scope-look.tsx';
import { Operation } from '../ui/patterns/operation.tsx';

/**
 * The order here is the order on the page, and the ids must match what `sliceOf` answers, or a
 * thread would be in no group.
 */
const SLICES: { id: ScopeSlice; name: string }[] = [
  { id: 'attention', name: 'Needs you' },
  { id: 'working', name: 'At work' },
  { id: 'done', name: 'At rest' },
];

interface Props {
  project: Project;
  board: ScopeBoard;
  bucket: ScopeBucket;
}

export function ScopeSection({ project, board, bucket }: Props) {
  const workspace = useWorkspace();
  const { scopes, api } = workspace;
  const target = { projectId: project.id, scopeBucketId: bucket.id };
  const health = useSelected(scopes.health, (all) => all.get(scopeKey(target)));
  const progress = useSelected(scopes.progress, (all) => all.get(scopeKey(target)));
  // Decides whether a scope without a work tree is offered one: a missing or null source counts as
  // no repository.
  const hasGit = useSelected(scopes.sources, (all) => Boolean(all.get(project.id)));
  const checkedOut = useSelected(workspace.projects.branches, (all) => all.get(project.id));
  const title = useRef<HTMLButtonElement>(null);
  // One value for them all, so that no two dialogs or the rename field are open together.
  const [asked, setAsked] = useState<'rename' | 'look' | 'worktree' | 'merge' | 'detach' | 'delete' | null>(null);
  const { root } = bucket;
  const managed = isManagedScopeRoot(root);
  const isDefault = bucket.id === DEFAULT_SCOPE_BUCKET_ID;
  const { mark, state, remedy, advice } = scopeFacts(bucket, health, progress);
  const steps = setupSteps(bucket);
  const setUpAgain = () => void scopes.retrySetup(target, true);
  const change = (work: () => Promise<ScopeBoard>) => void scopes.change(project.id, work);
  // The field closes first, whatever was typed. Null, an empty name or the same name then ends it
  // without a call.
  const rename = (name: string | null) => {
    setAsked(null);
    if (name && name !== bucket.name)
      change(() => api.invoke('scope:updateAppearance', project.id, bucket.id, { name }));
  };

  // The new value is the opposite of the one on the board, so the fold is part of the board's data
  // and not of this component.
  const fold = () =>
    change(() => api.invoke('scope:updateCollapse', project.id, bucket.id, { collapsed: !bucket.collapsed }));

  const ids = board.buckets.map(({ id }) => id);
  const at = ids.indexOf(bucket.id);
  // The scope is taken out before it is put in, so `to` is an index in the shortened list. From a,
  // b, c with b at 1, `move(2)` gives a, c, b and `move(0)` gives b, a, c. `toSpliced` copies,
  // which leaves `ids` as it was.
  const move = (to: number) =>
    change(() => api.invoke('scope:updateLayout', project.id, ids.toSpliced(at, 1).toSpliced(to, 0, bucket.id)));
  // The default scope gets only the first four entries; it can be neither pinned, archived nor
  // deleted here, nor given a work tree. For the others, the middle entries depend on whether
  // there is a managed work tree, or else a repository to make one from.
  const entries: MenuEntry[] = [
    { label: 'Rename', run: () => setAsked('rename') },
    { label: 'Colour and icon…', run: () => setAsked('look') },
    { label: 'Move up', disabled: at === 0, run: () => move(at - 1) },
    { label: 'Move down', disabled: at === ids.length - 1, run: () => move(at + 1) },
    ...(isDefault
      ? []
      : [
          {
            label: bucket.pinned ? 'Unpin' : 'Pin',
            run: () => change(() => api.invoke('scope:setPinned', project.id, bucket.id, !bucket.pinned)),
          },
          {
            label: bucket.archivedAt === undefined ? 'Archive' : 'Bring it back',
            // The flag is true for a scope that has no archive time, so the same entry archives it
            // or brings it back.
            run: () =>
              change(() => api.invoke('scope:setArchive', project.id, bucket.id, bucket.archivedAt === undefined)),
          },
          ...(managed
            ? [
                {
                  label: 'Repair worktree',
                  apart: true,
                  disabled: remedy !== 'repair',
                  run: () => void scopes.repair(target),
                },
                { label: 'Bring over the environment files', run: () => void scopes.retrySetup(target, false) },
                { label: 'Merge…', run: () => setAsked('merge') },
                { label: 'Give up its work tree…', run: () => setAsked('detach') },
              ]
            : hasGit
              ? [{ label: 'Give it a work tree…', apart: true, run: () => setAsked('worktree') }]
              : []),
          { label: 'Delete…', run: () => setAsked('delete') },
        ]),
  ];

  // A scope that is well shows its own mark, and any other state takes that place. The header's
  // "Try again" appears only if no step is marked failed, as when a set-up was interrupted between
  // commands and has just finished and waiting ones.
  return (
    <section className="scope" aria-label={bucket.name} {...useScopeDrop(project.id, bucket.id)}>
      <header>
        {mark === 'done' ? <ScopeMark bucket={bucket} /> : <Mark name={mark} label={state} />}
        {asked === 'rename' ? (
          <RenameField title={bucket.name} next={title} onDone={rename} />
        ) : (
          <h3>
            <button ref={title} type="button" aria-expanded={!bucket.collapsed} onClick={fold}>
              <span className="cut">{bucket.name}</span>
              <ChevronRight className="i fold" />
            </button>
          </h3>
        )}
        {managed ? (
          <span className="fact branch">
            <GitBranch className="i" />
            {root.branch}
            {root.baseBranch && ` from ${root.baseBranch}`}
          </span>
        ) : (
          <span className="fact branch">
            {checkedOut ? (
              <>
                <GitBranch className="i" />
                {checkedOut}
              </>
            ) : (
              'The project’s folder'
            )}
          </span>
        )}
        <span className="push" />
        {state && (
          <span className="fact cut" role="status">
            {state}
          </span>
        )}
        {remedy === 'repair' && (
          <button type="button" className="plain" onClick={() => void scopes.repair(target)}>
            Repair
          </button>
        )}
        {remedy === 'setup' && !steps.some((step) => step.state === 'failed') && (
          <button type="button" className="plain" onClick={setUpAgain}>
            Try again
          </button>
        )}
        <IconButton
          label={`New thread in ${bucket.name}`}
          icon={Plus}
          title="New thread here"
          onClick={() => void workspace.newThread(project.id, bucket.id)}
        />
        <Menu entries={entries} trigger={<IconButton label={`More for ${bucket.name}`} icon={Ellipsis} />} />
      </header>
      {advice && <p className="fact">{advice}</p>}
      {steps.length > 0 && (
        <Operation label="Set-up" steps={steps} {...(remedy === 'setup' && { onRetry: setUpAgain })} />
      )}
      {!bucket.collapsed && <ScopeThreads project={project} bucket={bucket} />}
      {asked === 'worktree' && <NewScope projectId={project.id} bucket={bucket} onClose={() => setAsked(null)} />}
      {asked === 'look' && <ScopeLook projectId={project.id} bucket={bucket} onClose={() => setAsked(null)} />}
      {asked === 'merge' && <MergeScope board={board} bucket={bucket} target={target} onClose={() => setAsked(null)} />}
      {(asked === 'detach' || asked === 'delete') && (
        <RemoveScope bucket={bucket} target={target} action={asked} onClose={() => setAsked(null)} />
      )}
    </section>
  );
}

/** A thread changes its place within its scope, or moves to the scope it is dropped on. */
function useScopeDrop(projectId: string, scopeBucketId: string): HTMLAttributes<HTMLElement> {
  const { threads } = useWorkspace();
  // During a drag over a page, browsers reveal only the types of the data and not their content,
  // so the scope's id is put into a type. It is in lower case because `setData` lowers the type,
  // and `includes` would otherwise miss it.
  const own = `application/x-scope-${scopeBucketId.toLowerCase()}`;
  // Places the dragged thread beside the line it was dropped at, among the threads around it in
  // the scope. An id the store does not know is ignored.
  const order = useLineOrder('.item[data-line]', (id, beside, after) => {
    const thread = threads.get(id);
    if (thread) void threads.sort(putBeside(threads.around(thread, 'scope'), id, beside, after), 'scope');
  });
  // Both tests are needed: the first leaves out drags that carry no thread line, such as files or
  // text, and the second those that began in this section.
  const isFromElsewhere = ({ dataTransfer: { types } }: DragEvent) =>
    types.includes(DRAGGED_LINE) && !types.includes(own);
  // The handlers below replace those of the spread, so each that needs the sorting must call its
  // counterpart in `order` itself.
  return {
    ...order,
    onDragStart: (event) => {
      order.onDragStart?.(event);
      // Only the presence of this type matters; its content is not read.
      event.dataTransfer.setData(own, '');
    },
    onDragOver: (event) => {
      order.onDragOver?.(event);
      if (!isFromElsewhere(event)) return;
      // Without this the browser refuses the drop and sends no `drop` event.
      event.preventDefault();
      event.currentTarget.dataset.over = '';
    },
    onDragLeave: (event) => {
      // Moving onto a child also fires this event. The mark stays while the pointer is still
      // within the section, and goes when the target is outside or unknown.
      if (!(event.relatedTarget instanceof Node && event.currentTarget.contains(event.relatedTarget)))
        delete event.currentTarget.dataset.over;
    },
    onDrop: (event) => {
      // A drop is not followed by a `dragleave`, so the mark has to go here, before any of the
      // returns below.
      delete event.currentTarget.dataset.over;
      order.onDrop?.(event);
      const thread = isFromElsewhere(event) && threads.get(event.dataTransfer.getData(DRAGGED_LINE));
      // A thread of another project is turned away, as is one that is in this scope already, and
      // the event keeps its default.
      if (!thread || thread.projectId !== projectId || thread.scopeBucketId === scopeBucketId) return;
      event.preventDefault();
      void threads.moveToScope(thread, scopeBucketId);
    },
  };
}

/** Marks say how each thread is; only those at rest have a heading, by which they fold away. */
function ScopeThreads({ project, bucket }: { project: Project; bucket: ScopeBucket }) {
  const { threads, scopes, api, navigation } = useWorkspace();
  // Subscribes to the whole collection, so a change to any thread draws the list anew.
  const all = useStore(threads.all);
  const openId = useSelected(navigation.place, (place) => place.threadId);
  const own = threads.ofScope(project.id, bucket.id, all);
  const restFolded = bucket.collapsedSlices.includes('done');
  // Writes the whole list of folded slices, which holds either "done" or nothing.
  const foldRest = () =>
    void scopes.change(project.id, () =>
      api.invoke('scope:updateCollapse', project.id, bucket.id, { collapsedSlices: restFolded ? [] : ['done'] }),
    );
  if (!own.length) return <p className="none">No threads of your own</p>;
  return SLICES.map((slice) => {
    // Groups by the thread as `shown` gives it, not by the stored record. Groups without threads
    // are not drawn.
    const held = own.filter((thread) => sliceOf(threads.shown(thread)) === slice.id);
    // The heading at rest stays while folded, since it is the only way to unfold, and otherwise
    // appears only beside other groups. With 2 of 3 threads at rest it shows the number 2; with
    // all 3 at rest and unfolded there is no heading.
    const folded = slice.id === 'done' && restFolded;
    return (
      held.length > 0 && (
        <div key={slice.id} role="group" aria-label={slice.name}>
          {slice.id === 'done' && (folded || held.length < own.length) && (
            <button type="button" className="slice" aria-expanded={!folded} onClick={foldRest}>
              {slice.name}
              <span className="fact">{held.length}</span>
              <ChevronRight className="i fold" />
            </button>
          )}
          {!folded &&
            held.map((thread, index) => (
              <ThreadItem key={thread.id} thread={thread} first={!index} open={thread.id === openId} list="scope" />
            ))}
        </div>
      )
    );
  });
}
