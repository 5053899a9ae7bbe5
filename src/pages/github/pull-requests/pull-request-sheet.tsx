/*
 * Lays out one pull request: its title and state, a menu of actions, and tabs for the
 * conversation, the files and the commits. All tabs draw on the same bundle, and changes go out
 * through the repository. Handing work to an agent is left to the caller, through a callback that
 * the conversation also receives.
 */
import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import { Detail } from '../../ui/patterns/frame.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import { Menu } from '../../ui/menu.tsx';
import { Tabs } from '../../ui/tabs.tsx';
import { useMomentOf } from '../people.tsx';
import { FailureLine, OpenOnGitHub } from '../reading-lines.tsx';
import { RenameDialog } from '../rename-dialog.tsx';
import type { Handover } from './agent-briefs.ts';
import { ChangedFiles, Commits } from './changed-files.tsx';
import { PullRequestConversation } from './pull-request-conversation.tsx';
import type { PullProps } from './pull-request-words.ts';

export interface HandingProps extends PullProps {
  onHandOver: (handover: Handover) => void;
}

export function PullRequestSheet(props: HandingProps) {
  const { repository, bundle } = props;
  const { api, args } = repository;
  const { detail, comments, reviewComments, unread } = bundle;
  const { number, title, state, draft } = detail;
  // Only the chosen tab is mounted, so state held inside the conversation, such as an unfolded
  // thread, is lost on switching.
  const [tab, setTab] = useState<'conversation' | 'files' | 'commits'>('conversation');
  const [isRenaming, setIsRenaming] = useState(false);
  const since = useMomentOf()(detail.createdAt);
  // Only puts the question; the request is sent from run, once the user has confirmed.
  const close = () =>
    repository.workspace.asked.set({
      title: `Close #${number} without merging?`,
      text: 'Its branch stays, and it can be reopened.',
      confirm: 'Close it',
      run: () => void repository.write(() => api.invoke('pr:close', ...args, number)),
    });
  // An open pull request is described by when it was created, as open or as a draft, and an ended
  // one by its bare state. A conversation count of 0 becomes undefined, so that tab shows no
  // number. If parts of the bundle failed to load, their names are joined into one sentence, two
  // of them as "files and reviews", while the rest stays usable. Renaming passes just the title,
  // leaving the description out of the call.
  return (
    <Detail
      title={title}
      lead={
        <>
          #{number}, {state === 'open' ? `${draft ? 'a draft' : 'open'} since ${since}` : state}, from{' '}
          <code>{detail.headRef}</code> into <code>{detail.baseRef}</code>
        </>
      }
      actions={
        <>
          <OpenOnGitHub url={detail.url} />
          <Menu
            entries={[
              { label: 'Rename…', run: () => setIsRenaming(true) },
              { label: 'Hand to an agent…', run: () => props.onHandOver({ kind: 'triage' }) },
              { label: 'Close without merging…', apart: true, disabled: state !== 'open', run: close },
            ]}
            trigger={<IconButton label="More of the pull request" icon={Ellipsis} title="More" />}
          />
        </>
      }
    >
      <Tabs
        label="Pull request"
        value={tab}
        onChange={setTab}
        tabs={[
          { id: 'conversation', name: 'Conversation', fact: comments.length + reviewComments.length || undefined },
          { id: 'files', name: 'Files', fact: detail.changedFiles },
          { id: 'commits', name: 'Commits', fact: detail.commitCount },
        ]}
      />
      {unread && (
        <FailureLine
          failure={`Its ${new Intl.ListFormat('en').format(unread)} could not be read.`}
          onRetry={repository.refresh}
        />
      )}
      {tab === 'conversation' && <PullRequestConversation {...props} />}
      {tab === 'files' && <ChangedFiles files={bundle.files} />}
      {tab === 'commits' && <Commits {...props} />}
      {isRenaming && (
        <RenameDialog
          repository={repository}
          item={detail}
          rename={(text) => api.invoke('pr:update', ...args, number, text)}
          onClose={() => setIsRenaming(false)}
        />
      )}
    </Detail>
  );
}
