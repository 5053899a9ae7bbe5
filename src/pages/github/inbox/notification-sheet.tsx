/*
 * Shows one notification with the reason why it came, and lets the reader open it, mark it done,
 * save it or ignore it. Changes go through the inbox, which has the lists read again, and the
 * sheet tells its owner when a change has taken the notification out of the shown tab. It can be
 * opened inside the app only if some project has the repository of its address as origin. That
 * search is asynchronous, so the button for it appears once a project was found.
 */
import { Ellipsis } from 'lucide-react';
import type { NotificationTab } from '../../../lib/github/github-lists.ts';
import { repositoryPermalink } from '../../../lib/github/github-remote.ts';
import type { GitHubNotification } from '../../../lib/types/source-control/github-notification.ts';
import { useWorkspace, type Workspace } from '../../state/workspace.ts';
import { Detail } from '../../ui/patterns/frame.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import { Menu } from '../../ui/menu.tsx';
import { useAnswer } from '../../ui/use-answer.ts';
import { findOrigin, openIssue, openPullRequest } from '../github-places.ts';
import { useMomentOf } from '../people.tsx';
import { isWebAddress } from '../reading-lines.tsx';
import { inboxOf } from './inbox.ts';

/**
 * A reason that is not listed here is still shown, with its underscores turned into spaces:
 * some_reason becomes "GitHub’s reason: some reason."
 */
const REASONS: Record<string, string> = {
  assign: 'It is assigned to you.',
  author: 'You opened it.',
  ci_activity: 'A run that you set off has ended.',
  comment: 'You commented on it.',
  manual: 'You follow it.',
  mention: 'You were mentioned.',
  review_requested: 'Your review is asked for.',
  security_alert: 'GitHub found a vulnerability.',
  state_change: 'You changed its state.',
  subscribed: 'You watch the repository.',
  team_mention: 'Your team was mentioned.',
};

interface Props {
  projectId: string;
  notification: GitHubNotification;
  tab: NotificationTab;
  /** It has left the list that is shown. */
  onGone: () => void;
}

export function NotificationSheet({ projectId, notification, tab, onGone }: Props) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const inbox = inboxOf(workspace);
  const { id, title, url, saved, done, reason, subjectType, repositoryFullName, actorLogin } = notification;
  const showHere = useShowingHere(projectId, url);
  // The type is split before a capital that follows a small letter, so PullRequest reads "Pull
  // request" and its first letter stays large. Facts that do not apply, such as a missing actor,
  // are false or empty and are dropped before joining.
  const facts = [
    `${subjectType.replace(/(?<=[a-z])[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`)} in ${repositoryFullName}`,
    notification.repositoryPrivate && 'private',
    actorLogin,
    useMomentOf()(notification.updatedAt),
  ];
  // The caller says with `leaves` whether the change takes the notification out of the shown tab.
  // Changing Done does so in Inbox and Done but not in Saved; changing Saved does so only in
  // Saved.
  const move = async (
    channel: 'githubNotification:setSaved' | 'githubNotification:setDone',
    isOn: boolean,
    leaves: boolean,
  ) => {
    // After a failure the sheet stays open, since the notification is still where it was.
    if ((await inbox.change(() => api.invoke(channel, id, isOn))) && leaves) onGone();
  };
  // The menu offers both directions, as the sheet does not read whether the notification is
  // ignored now. A notice follows only on success; a failure is told by the inbox.
  const subscribe = async (isOn: boolean) => {
    if (await inbox.change(() => api.invoke('githubNotification:setSubscribed', id, isOn)))
      notices.add({
        kind: 'info',
        message: isOn ? 'It is no longer ignored.' : 'GitHub ignores it for you from now on.',
      });
  };
  return (
    <Detail
      title={title}
      lead={facts.filter(Boolean).join(', ')}
      actions={
        <Menu
          entries={[
            { label: 'Ignore it from now on', run: () => void subscribe(false) },
            { label: 'Stop ignoring it', run: () => void subscribe(true) },
          ]}
          trigger={<IconButton label="More of the notification" icon={Ellipsis} title="More" />}
        />
      }
    >
      <article className="remark">
        <p>{REASONS[reason] ?? `GitHub’s reason: ${reason.replaceAll('_', ' ')}.`}</p>
        <div className="answers">
          {showHere && (
            <button type="button" className="primary" onClick={showHere}>
              Show it
            </button>
          )}
          {isWebAddress(url) && (
            <a className={showHere ? 'plain' : 'primary'} href={url} target="_blank" rel="noreferrer">
              Open on GitHub
            </a>
          )}
          <button
            type="button"
            className="plain"
            onClick={() => void move('githubNotification:setDone', !done, tab !== 'saved')}
          >
            {done ? 'Remove from Done' : 'Mark as done'}
          </button>
          <button
            type="button"
            className="quiet"
            onClick={() => void move('githubNotification:setSaved', !saved, tab === 'saved')}
          >
            {saved ? 'Remove from Saved' : 'Save'}
          </button>
        </div>
      </article>
    </Detail>
  );
}

/** For an issue or a pull request of a repository that is open as a project. */
function useShowingHere(projectId: string, url: string | null): (() => void) | undefined {
  const workspace = useWorkspace();
  // An address ending in /octo/app/pull/12 gives the kind "pull", the number "12", and as
  // repository all that stands before /pull. With no address, or one that has anything after the
  // number, all three are undefined and no button is offered.
  const [, repository, kind, number] = /^(.*)\/(pull|issues)\/(\d+)$/.exec(url ?? '') ?? [];
  const home = useAnswer(
    repository ?? '',
    async () => repository && findProjectOf(workspace, repository, projectId),
  )?.value;
  if (!home) return undefined;
  return () => (kind === 'pull' ? openPullRequest : openIssue)(workspace, home, Number(number));
}

/** The given project is asked first. */
async function findProjectOf(workspace: Workspace, repository: string, projectId: string): Promise<string | undefined> {
  // The set keeps the order of insertion and drops the repeated id: for project b in a list of a,
  // b, c the order is b, a, c. They are asked one after another, and the first match ends the
  // search.
  const all = workspace.projects.list.get() ?? [];
  for (const id of new Set([projectId, ...all.map((project) => project.id)])) {
    // A project whose origin cannot be found out counts as having none, so that it does not end
    // the search for the others.
    const origin = await findOrigin(workspace, id).catch(() => null);
    // GitHub does not tell repository names apart by case, and a remote may be spelled differently
    // from the notification.
    if (origin && repositoryPermalink(origin).toLowerCase() === repository.toLowerCase()) return id;
  }
  return undefined;
}
