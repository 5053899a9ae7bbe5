/*
 * Draws one revision as a heading with its words, a list of the files it changed and the diff of
 * one of them. The caller supplies the file list and the way to fetch a diff, so the sheet needs
 * to know only the hash. The picked path is the only state kept here; the file shown is worked out
 * from it on each render and feeds the list's highlight, the diff and its menu. Bringing a file's
 * version back goes through a question before git is called.
 */
import { Ellipsis } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Virtualizer } from 'virtua';
import type {
  GitChangeStatus,
  GitFileChange,
  GitFileDiff,
  GitRestoreTarget,
} from '../../lib/types/source-control/git.ts';
import { nameOf } from '../files/path-names.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { ContextMenu, Menu, type MenuEntry } from '../ui/menu.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { type Answer, useAnswer } from '../ui/use-answer.ts';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { FileName } from './change-list.tsx';
import type { Checkout } from './checkout.ts';
import { FileDiff } from './file-diff.tsx';

/** Where the version of a file is that a revision shows, if it isn't in there itself. */
const PLACES: Partial<Record<GitChangeStatus, string>> = {
  // It shows what it took away.
  deleted: '^',
  // A stash keeps files that git did not know.
  untracked: '^3',
};

interface Props {
  checkout: Checkout;
  /** The hash of a commit; a stash is one, too. */
  revision: string;
  title: string;
  lead: ReactNode;
  body?: string;
  actions: ReactNode;
  files: Answer<GitFileChange[]> | null;
  diffOf: (path: string) => Promise<GitFileDiff>;
}

/** A commit or a stash: its words, its files, and the changes of one of them. */
export function RevisionSheet({ checkout, revision, title, lead, body, actions, files, diffOf }: Props) {
  const [chosen, setChosen] = useState<string>();
  // Falls back to the first file when nothing is picked yet or the picked path is not in the list.
  // It is undefined while the files are being read, after a failure and for an empty list; the
  // state line then stands in place of list and diff.
  const shown = files?.value?.find(({ path }) => path === chosen) ?? files?.value?.[0];
  const entriesOf = ({ path, status }: GitFileChange): MenuEntry[] => {
    // For a deleted file of commit abc the source is abc^, its first parent, since abc itself no
    // longer holds the file. A status without an entry in PLACES uses the bare hash.
    const source = revision + (PLACES[status] ?? '');
    return [
      { label: 'Restore this version…', run: () => restore(checkout, source, path, 'worktree') },
      { label: 'Stage this version…', run: () => restore(checkout, source, path, 'staged') },
      { label: 'Copy the path', apart: true, run: () => void navigator.clipboard.writeText(path) },
    ];
  };
  return (
    <>
      <div className="detail git-revision">
        <header>
          <h2>{title}</h2>
          <span className="push" />
          {actions}
        </header>
        <p className="lead">{lead}</p>
        {body && <pre tabIndex={0}>{body}</pre>}
      </div>
      {shown ? (
        <>
          <div
            className="scroll git-revision-files"
            role="group"
            aria-label="Changed files"
            onKeyDown={moveThroughItems}
          >
            <Virtualizer>
              {files?.value?.map((change) => (
                <ContextMenu key={change.path} entries={() => entriesOf(change)}>
                  <button
                    type="button"
                    className="item change"
                    title={change.path}
                    aria-current={change === shown || undefined}
                    tabIndex={change === shown ? 0 : -1}
                    onClick={() => setChosen(change.path)}
                  >
                    <FileName change={change} />
                  </button>
                </ContextMenu>
              ))}
            </Virtualizer>
          </div>
          <RevisionFile path={shown.path} diffOf={diffOf} entries={entriesOf(shown)} />
        </>
      ) : (
        <div className="diff-state">
          {files ? (
            <StateLine mark={files.value ? 'todo' : 'fail'}>{files.failure ?? 'It changes no file.'}</StateLine>
          ) : (
            <WorkingLine>Reading its files</WorkingLine>
          )}
        </div>
      )}
    </>
  );
}

/**
 * A component of its own because it calls a hook: it is mounted only when there is a file to show,
 * while the sheet itself could not call useAnswer conditionally.
 */
function RevisionFile({ path, diffOf, entries }: { path: string; diffOf: Props['diffOf']; entries: MenuEntry[] }) {
  return (
    <FileDiff path={path} answer={useAnswer(path, () => diffOf(path))}>
      <Menu entries={entries} trigger={<IconButton label="More of this file" icon={Ellipsis} title="More" />} />
    </FileDiff>
  );
}

/**
 * The revision may carry a suffix from PLACES here, so it is not always a plain hash. Nothing is
 * changed before the question is confirmed; the git call sits in the callback.
 */
function restore(checkout: Checkout, revision: string, path: string, target: GitRestoreTarget): void {
  const verb = target === 'staged' ? 'Stage' : 'Restore';
  const loss =
    target === 'staged'
      ? 'It replaces what is staged of this file; the file on disk stays as it is.'
      : 'It replaces the file on disk and is staged. Uncommitted changes of this file are lost.';
  checkout.askThen(`${verb} this version of ${nameOf(path)}?`, loss, verb, async () => {
    const { api, projectId, scope } = checkout;
    // A falsy result of act skips the message. The same words serve both targets, because
    // restoring to the disk stages the file as well.
    if (
      await checkout.act('Restoring', () => api.invoke('git:restoreFiles', projectId, revision, [path], target, scope))
    )
      checkout.tell(`That version of ${nameOf(path)} is staged.`);
  });
}
