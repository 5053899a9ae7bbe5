/*
 * Draws the uncommitted files in up to three groups, each line with its kind, its counts and a
 * button that stages or unstages it. The snapshot's status gives the files, while line counts and
 * conflict documents come from stores of the checkout and are matched by path. Clicks call the
 * change actions or report the id of the line to the parent, which owns the choice. Since a staged
 * file moves to another group and its old element is removed, the list remembers which line had
 * the focus and restores it after the render. Long lists are drawn through a virtualizer.
 */
import { ChevronDown, Minus, Plus } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { Virtualizer } from 'virtua';
import type { GitFileChange, GitLineCount } from '../../lib/types/source-control/git.ts';
import { folderOf, nameOf } from '../files/path-names.ts';
import { someOf } from '../scopes/scope-facts.ts';
import { useSelected, useStore } from '../state/store.ts';
import { Delta } from '../ui/delta.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { KindLetter } from '../ui/kind-letter.tsx';
import { Mark } from '../ui/mark.tsx';
import { ContextMenu, Menu } from '../ui/menu.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { changeEntries, groupOf, idOf, stage, STATUS_LETTERS, unstage } from './change-actions.ts';
import type { Checkout, GitProps } from './checkout.ts';
import { openConflicts } from './conflict-document.ts';

/** Beyond so many lines only those in view are drawn. */
const MOST_DRAWN = 200;

interface Props extends GitProps {
  /**
   * Has to be the very object from `status.changes`: lines are compared with it by identity, and a
   * copy would mark no line and leave none in the tab order.
   */
  chosen?: GitFileChange | undefined;
  /**
   * Gets what `idOf` makes, group and path, not the path alone.
   */
  onChoose: (id: string) => void;
  /** Further sections, below the files. */
  children?: ReactNode;
}

/** Everything that is not committed: conflicts, what is staged, and the rest. */
export function ChangeList({ checkout, snapshot: { status }, chosen, onChoose, children }: Props) {
  const counts = useStore(checkout.counts);
  // `Object.groupBy` makes no entry for a group without files, hence the defaults.
  const { conflicts = [], staged = [], working = [] } = Object.groupBy(status.changes, groupOf);
  const list = useRef<HTMLDivElement>(null);
  // The element that last had the focus, and the position of its line among those drawn.
  const focused = useRef<{ element: Element; at: number }>(undefined);
  // Read from the page at each call, because lines come and go between renders. With the
  // virtualizer it finds only those drawn at the moment.
  const items = () => [...(list.current?.querySelectorAll<HTMLElement>('.change') ?? [])];
  // A staged file's line leaves its group, and would take the focus with it.
  useLayoutEffect(() => {
    // Runs after every render, as any of them can remove the line. An element that is still in the
    // page needs no help.
    if (!focused.current || focused.current.element.isConnected) return;
    const { at } = focused.current;
    // Cleared before the call of `focus`, which sets off `onFocus` and stores the new line;
    // clearing afterwards would wipe that.
    focused.current = undefined;
    // The browser falls back to the body when the focused element is removed. If the focus is
    // anywhere else, the reader has moved on and it is left there. When the last of four lines
    // goes, position 3 is empty and the new last line gets the focus.
    if (document.activeElement === document.body) (items()[at] ?? items().at(-1))?.focus({ preventScroll: true });
  });
  // A single line can be reached with Tab, the chosen one or else the first; `moveThroughItems`
  // handles the keys from there.
  const tabStop = chosen ?? conflicts[0] ?? staged[0] ?? working[0];
  // Answers a flat array, heading first, so that each heading and each file counts as one line for
  // the limit and is one child of the virtualizer. An empty group adds no heading.
  const group = (name: string, changes: GitFileChange[], counted: GitLineCount[], action: ReactNode) => {
    if (changes.length === 0) return [];
    // By path alone, which is enough since the counts passed in belong to this group.
    const countOf = new Map(counted.map((each) => [each.path, each]));
    return [
      <div key={name} className="label">
        <h2>{name}</h2>
        <span className="fact">{changes.length}</span>
        <span className="push" />
        {action}
      </div>,
      ...changes.map((change) => (
        <ChangeLine
          key={idOf(change)}
          checkout={checkout}
          change={change}
          counted={countOf.get(change.path)}
          chosen={change === chosen}
          tabStop={change === tabStop}
          onChoose={onChoose}
        />
      )),
    ];
  };
  // "Stage all" passes no list and so takes what is there by now, while "Unstage all" is bound to
  // the files shown. With 49 staged and 150 other files there are 201 lines with the headings, one
  // over the limit, and the virtualizer takes over.
  const lines = [
    ...group('Conflicts', conflicts, [], <TakeAll checkout={checkout} />),
    ...group(
      'Staged',
      staged,
      counts.staged,
      <button type="button" className="quiet small" onClick={() => unstage(checkout, staged)}>
        Unstage all
      </button>,
    ),
    ...group(
      'Not staged',
      working,
      counts.unstaged,
      <button type="button" className="quiet small" onClick={() => void stage(checkout)}>
        Stage all
      </button>,
    ),
  ];
  // The virtualizer stands outside the inner group because it takes its direct parent as the
  // element that scrolls.
  return (
    <div
      ref={list}
      className="scroll git-changes"
      onKeyDown={moveThroughItems}
      onFocus={({ target, currentTarget }) => {
        // React also passes on focus events from portals, whose elements are not inside this one
        // in the page. They say nothing about a line.
        if (!currentTarget.contains(target)) return;
        const at = items().findIndex((item) => item.closest('.git-line')?.contains(target));
        // The icon button counts for its line, as the search goes through `.git-line`. A heading's
        // button belongs to none, which gives -1, and the first line stands in for it.
        focused.current = { element: target, at: Math.max(at, 0) };
      }}
    >
      <div role="group" aria-label="Uncommitted changes">
        {lines.length > MOST_DRAWN ? null : lines}
        {status.clean && <StateLine mark="done">Nothing to commit.</StateLine>}
      </div>
      {lines.length > MOST_DRAWN && <Virtualizer>{lines}</Virtualizer>}
      {status.submodules && (
        <p className="fact">Changes inside {someOf(status.submodules)} show here once they are committed there.</p>
      )}
      {status.emptySubmodules && (
        <p className="fact">
          The files of {someOf(status.emptySubmodules)} are not here yet.{' '}
          {/* Without names, it would take those that are here off their commits. */}
          <code>git submodule update --init {status.submodules && status.emptySubmodules.join(' ')}</code> brings them.
        </p>
      )}
      {children}
    </div>
  );
}

function TakeAll({ checkout: { conflicts } }: { checkout: Checkout }) {
  // Without a path `takeSide` is not limited to one file, unlike in the menu of a single line.
  return (
    <Menu
      entries={[
        { label: 'Take all current…', run: () => conflicts.takeSide('current') },
        { label: 'Take all incoming…', run: () => conflicts.takeSide('incoming') },
      ]}
      trigger={
        <button type="button" className="pick small">
          <b>Take all</b>
          <ChevronDown className="i" />
        </button>
      }
    />
  );
}

interface LineProps {
  checkout: Checkout;
  change: GitFileChange;
  counted: GitLineCount | undefined;
  chosen: boolean;
  tabStop: boolean;
  onChoose: (id: string) => void;
}

/** It surprises whoever finds it among the changes. */
function OwnIgnoreLine({ checkout, change: { path, staged } }: Pick<LineProps, 'checkout' | 'change'>) {
  const { api, projectId, scope } = checkout;
  // `staged` is part of the key because .gitignore can stand in both groups, each with a diff of
  // its own.
  const answer = useAnswer(
    `${path} ${staged}`,
    () => api.invoke('git:diff', projectId, path, staged, scope),
    useStore(checkout.looks),
  );
  // Looks for an added line of the diff that names the folder and nothing else: '+.tdl/' and
  // '+/.tdl' match, an unchanged ' .tdl/' or '+.tdl/x' does not. Until the diff is there nothing
  // is shown.
  if (!/^\+\/?\.tdl\/?\s*$/m.test(answer?.value?.content ?? '')) return null;
  return <p className="fact">The app added .tdl/, where its own files lie, so that git leaves them out.</p>;
}

function ChangeLine({ checkout, change, counted, chosen, tabStop, onChoose }: LineProps) {
  const { path, oldPath, status, staged } = change;
  // Picks the document of this path alone; there is one only for a file whose conflicts have been
  // read, and its count of open conflicts is shown then.
  const document = useSelected(checkout.conflicts.documents, (all) => all.get(path));
  const Icon = staged ? Minus : Plus;
  const verb = staged ? 'Unstage' : 'Stage';
  // The icon button stays out of the tab order, so that Tab does not stop twice per line. A
  // conflicted file gets none, since it is settled by taking sides.
  return (
    <div className="git-line">
      <ContextMenu entries={() => changeEntries(checkout, change)}>
        <button
          type="button"
          className="item change"
          title={oldPath ? `${oldPath} → ${path}` : path}
          aria-current={chosen || undefined}
          tabIndex={tabStop ? 0 : -1}
          onClick={() => onChoose(idOf(change))}
        >
          <FileName change={change} />
          {counted &&
            (counted.binary ? (
              <span className="fact">binary</span>
            ) : (
              <Delta added={counted.additions} removed={counted.deletions} />
            ))}
          {document && document.conflicts.length > 0 && (
            <span className="fact">
              {openConflicts(document)} of {document.conflicts.length} left
            </span>
          )}
        </button>
      </ContextMenu>
      {status !== 'conflicted' && (
        <IconButton
          label={`${verb} ${path}`}
          icon={Icon}
          className="icon small"
          title={verb}
          tabIndex={-1}
          onClick={() => (staged ? unstage : stage)(checkout, [change])}
        />
      )}
      {change.isLeftBehind && (
        <p className="fact">
          Not on the commit that this branch names, as after a pull or a switch.{' '}
          <code>git submodule update {path}</code> brings it there, if that commit was pushed.
        </p>
      )}
      {nameOf(path) === '.gitignore' && <OwnIgnoreLine checkout={checkout} change={change} />}
    </div>
  );
}

export function FileName({ change: { path, status } }: { change: GitFileChange }) {
  const { letter, label } = STATUS_LETTERS[status];
  // Git names a repository inside this one with a closing slash.
  const file = path.replace(/\/$/, '');
  // A conflict gets the failure mark in place of its letter. For 'vendor/lib/' the name and the
  // folder are taken from 'vendor/lib'.
  return (
    <>
      {status === 'conflicted' ? <Mark name="fail" label={label} /> : <KindLetter letter={letter} label={label} />}
      <span className="name">
        {nameOf(file)}
        <span className="dir">{folderOf(file)}</span>
      </span>
    </>
  );
}
