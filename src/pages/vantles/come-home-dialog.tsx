/*
 * Offers the ways in which the files of a thread can follow it from another machine to this
 * computer, and carries out the one that is picked. What lookAtWork answers decides which ways are
 * listed, what is said about work not committed or not pushed, and whether a commit message is
 * needed. Submitting either hands over to bringHome, moves the thread alone, or swaps the form for
 * the copy dialog, which moves the thread once the folder is copied. Without an answer about the
 * work, leaving it there is the one way on offer, so a machine that is silent does not hold the
 * thread.
 */
import { type ComponentProps, useEffect, useState } from 'react';
import { slugOf } from '../../lib/slug.ts';
import type { GitStatus } from '../../lib/types/source-control/git.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { LOCAL_VANTLE_ID } from '../../lib/vantles/vantle.ts';
import { checkoutOf } from '../git/checkout.ts';
import { someOf } from '../scopes/scope-facts.ts';
import { placeOfThread } from '../state/file-place.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Choices } from '../ui/choices.tsx';
import { count } from '../ui/count.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { backHome, bringHome, lookAtWork, type WorkThere } from './bring-home.ts';
import { CopyFolderDialog } from './copy-folder-dialog.tsx';
import { vantlesOf } from './vantles.ts';

/**
 * 'bring' goes through git, 'copy' takes the folder as it is, and 'leave' moves the thread without
 * its files.
 */
type Way = 'bring' | 'copy' | 'leave';

/** A machine that is gone is given up only after minutes. */
const LONG_LOOK_MS = 5_000;

/** Where a thread comes from, which the thread itself soon knows no more. */
export interface Departure {
  thread: Thread;
  vantleId: string;
  /** The folder there. */
  root: string;
  /** Of the machine. */
  name: string;
}

/** Asks what becomes of the files on another machine when their thread comes back to this computer. */
export function ComeHomeDialog({ from, onClose }: { from: Departure; onClose: () => void }) {
  const { thread, vantleId, root, name } = from;
  const workspace = useWorkspace();
  const vantles = vantlesOf(workspace);
  // Undefined while the machine is being asked. After that it holds a value or a failure, and the
  // form tells these three states apart.
  const found = useAnswer(thread.id, () => lookAtWork(workspace, thread));
  const work = found?.value;
  // Bringing the work home has steps at both ends, so the running step of each checkout is
  // followed. If both have one, the line below shows the one on the other machine.
  const stepThere = useStore(checkoutOf(workspace, placeOfThread(thread)).busy);
  const stepHere = useStore(checkoutOf(workspace, placeOfThread(backHome(thread))).busy);
  // Stays undefined until the reader picks, so that the preselected way can still follow from the
  // answer when it arrives.
  const [chosen, setWay] = useState<Way>();
  const [message, setMessage] = useState(thread.title);
  // Undefined shows the form, and a string shows the copy dialog. An empty string counts as a
  // string here, which is why the test below compares with undefined.
  const [copyTo, setCopyTo] = useState<string>();
  const [isLong, setIsLong] = useState(false);
  // The timer changes nothing but the words of the waiting line. The question to the machine goes
  // on.
  useEffect(() => {
    const timer = setTimeout(() => setIsLong(true), LONG_LOOK_MS);
    return () => clearTimeout(timer);
  }, []);
  const unsaved = workspace.folders.of(thread).files.unsaved();
  // Answers whether the move came about: an undefined result of moveThread becomes false. The copy
  // dialog takes this same answer to learn whether it is done.
  const comeBack = async () => (await vantles.moveThread(thread, LOCAL_VANTLE_ID)) !== undefined;

  // This return has to stay below the hooks above, since React needs the same hooks in the same
  // order on each render.
  if (copyTo !== undefined)
    return (
      <CopyFolderDialog
        source={{ vantleId, root }}
        target={{ root: copyTo }}
        confirm="Copy, and work here"
        onCopied={comeBack}
        onClose={onClose}
      />
    );
  // The order matters, because the first entry is the one preselected. With a status and a branch
  // to merge into, that is 'bring'. For a folder without a git status it is 'copy', and if the
  // look failed, 'leave'.
  const ways: ComponentProps<typeof Choices<Way>>['choices'] = [
    ...(work?.status && work.into
      ? [
          {
            value: 'bring' as const,
            label: 'Bring the work into the project here',
            note: wayHome(work.status, work.into),
          },
        ]
      : []),
    ...(work
      ? [
          {
            value: 'copy' as const,
            label: 'Copy the whole folder',
            note: 'It comes beside the project. You see first how much is copied.',
          },
        ]
      : []),
    {
      value: 'leave',
      label: `Leave it on ${name}`,
      note: work ? root : `All that is in ${root} stays there, and nothing of it comes here.`,
    },
  ];
  // Nothing is preselected before the answer, so the form is not ready until then unless the
  // reader picks a way.
  const way = chosen ?? (found ? ways[0]?.value : undefined);
  // Compared with false and not merely negated, since a missing status must not ask for a commit
  // message.
  const commits = way === 'bring' && work?.status?.clean === false;
  const submit = async () => {
    if (way === 'bring') return bringHome(workspace, thread, message.trim());
    if (way !== 'copy') return comeBack();
    const project = workspace.projects.get(thread.projectId)?.path;
    // A new folder each time: one from before stays as it is.
    const today = new Date().toLocaleDateString('sv');
    // The 'sv' locale writes the date as year-month-day with dashes, which suits a folder name.
    // With the project at /src/app and the slug 'box', the proposal is /src/app-box- and then the
    // date. If the project has no path, the field starts empty and the reader has to fill it in.
    setCopyTo(project ? `${project}-${slugOf(name) || 'copy'}-${today}` : '');
    // Not done yet: false keeps this component open, and the next render shows the copy dialog in
    // place of the form.
    return false;
  };
  return (
    <FormDialog
      title="Work on this computer"
      confirm={way === 'copy' ? 'Choose the folder…' : 'Work here'}
      ready={way !== undefined && (!commits || message.trim() !== '')}
      onSubmit={submit}
      onClose={onClose}
    >
      {!found && (
        <WorkingLine>
          {isLong
            ? `${name} has not answered yet. You can leave the work there and go on without waiting.`
            : `Looking at the files on ${name}`}
        </WorkingLine>
      )}
      {found?.failure !== undefined && <FailedAnswer of={found} />}
      {work && <p className="why">{[standOf(work, name), work.obstacle].filter(Boolean).join(' ')}</p>}
      {unsaved.length > 0 && (
        <StateLine mark="review">What you typed in {someOf(unsaved)} is not saved, and would stay there.</StateLine>
      )}
      <Choices label="What becomes of the work there" value={way} onChange={setWay} choices={ways} />
      {(stepThere || stepHere) && (
        <StateLine mark="run">{stepThere ? `${stepThere} on ${name}` : `${stepHere} on this computer`}</StateLine>
      )}
      {commits && <TextLine label="Commit message" value={message} onChange={setMessage} />}
    </FormDialog>
  );
}

/**
 * A count of zero commits ahead is not enough, since a branch without an upstream has nowhere to
 * be ahead of. Files not committed or another unpushed branch also make this false, and so does a
 * missing status.
 */
const isAllPushed = ({ status, alsoUnpushed }: WorkThere): boolean =>
  status?.clean === true && status.upstream !== null && status.ahead === 0 && alsoUnpushed.length === 0;

/**
 * Puts into words what exists only on the other machine. The two early answers cover a folder
 * without git and work that is wholly pushed, so the list below is about what remains.
 */
function standOf(work: WorkThere, name: string): string {
  const { status, alsoUnpushed } = work;
  if (!status) return `The folder on ${name} is no git repository.`;
  if (isAllPushed(work)) return `All that was done on ${name} is committed and pushed.`;
  const { changes, upstream, ahead, branch, detached } = status;
  // A path that occurs in several changes is counted and named once.
  const paths = [...new Set(changes.map(({ path }) => path))];
  // Parts that do not apply are false and are filtered out. Commits ahead are mentioned just for a
  // branch with an upstream, because without one the sentence about the remote repository already
  // says it.
  return [
    paths.length > 0 && `${count(paths.length, 'file is', 'files are')} not committed on ${name}: ${someOf(paths)}.`,
    upstream === null
      ? `${detached || !branch ? 'What is checked out there' : branch} is on no remote repository.`
      : ahead > 0 && `${count(ahead, 'commit is', 'commits are')} not pushed.`,
    alsoUnpushed.length > 0 && `Other branches are not pushed, or not wholly: ${someOf(alsoUnpushed)}.`,
  ]
    .filter(Boolean)
    .join(' ');
}

/**
 * Names the steps of 'bring' in their order. Uncommitted work on branch fix, with main as the
 * target, gives "It is committed there, pushed as fix, and merged into main here."
 */
function wayHome({ clean, branch, upstream, ahead }: GitStatus, into: string): string {
  // Uncommitted changes count as not pushed even with nothing ahead, because committing them
  // creates a commit that has yet to be pushed.
  const isPushed = clean && upstream !== null && ahead === 0;
  const steps = [
    ...(clean ? [] : ['committed there']),
    ...(isPushed ? [] : [`pushed as ${branch}`]),
    branch === into ? 'pulled here' : `merged into ${into} here`,
  ];
  return `It is ${new Intl.ListFormat('en').format(steps)}.`;
}
