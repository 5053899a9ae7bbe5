/*
 * Shows the GitHub notifications of the signed-in account in three tabs, or an offer to sign in
 * while there is no account. The list and the counts on the tabs come from two separate readings
 * that share the inbox's counter of changes, so one change or refresh concerns both. Choosing a
 * row opens it beside the list and marks it read on GitHub, while a local copy keeps it in the
 * list until the reader changes the tab or the filter. Writes go through the inbox, which counts
 * up afterwards whether or not they succeeded.
 */
import '../github.css';
import { useState } from 'react';
import {
  NOTIFICATION_FILTERS,
  type NotificationFilter,
  type NotificationTab,
} from '../../../lib/github/github-lists.ts';
import type { GitHubNotification } from '../../../lib/types/source-control/github-notification.ts';
import type { Project } from '../../../lib/types/project.ts';
import { useStore } from '../../state/store.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { Frame } from '../../ui/patterns/frame.tsx';
import { List, type ListItem } from '../../ui/patterns/list.tsx';
import { Pick } from '../../ui/pick.tsx';
import { EmptyPage } from '../../ui/state-line.tsx';
import { Tabs } from '../../ui/tabs.tsx';
import { githubAccountOf } from '../github-account.ts';
import { useMomentOf } from '../people.tsx';
import { ListingEnd, RefreshButton } from '../reading-lines.tsx';
import { useListing, useReading } from '../use-reading.ts';
import { inboxOf, useActiveAccountId } from './inbox.ts';
import { NotificationSheet } from './notification-sheet.tsx';

const FILTERS: Record<NotificationFilter, string> = {
  default: 'Unread',
  all: 'All',
  participating: 'Taking part',
  assigned: 'Assigned',
  mentioned: 'Mentioned',
  'review-requested': 'To review',
  authored: 'Yours',
  'ci-activity': 'Runs',
};
const EMPTY: Record<NotificationTab, string> = {
  inbox: 'Nothing waits here.',
  saved: 'Nothing is saved.',
  done: 'Nothing was marked done here.',
};

/** By GitHub's clock, which tells whole seconds: what has come since the list was read was not seen. */
const justAfter = (time: string | undefined): string | undefined =>
  time && new Date(Date.parse(time) + 1_000).toISOString();

export function InboxPage({ project }: { project: Project }) {
  const accountId = useActiveAccountId();
  const account = githubAccountOf(useWorkspace());
  const canSignIn = useStore(account.status)?.configured;
  // The key mounts the list anew for another account, so the tab, the filter and the opened
  // notification of one account do not carry over to the next.
  if (accountId) return <Notifications key={accountId} projectId={project.id} />;
  const signIn = (
    <button type="button" className="plain" onClick={() => account.dialog.set('sign-in')}>
      Sign in
    </button>
  );
  // Null means that nobody is signed in, undefined that it is not known yet. The frame stays empty
  // for undefined, so the offer to sign in does not flash up before the account is known.
  return (
    <Frame>
      {accountId === null && (
        <EmptyPage action={canSignIn && signIn}>
          {canSignIn
            ? 'What GitHub tells you about all your repositories is read and answered here.'
            : 'The inbox needs a sign-in to GitHub, which is not set up in this build.'}
        </EmptyPage>
      )}
    </Frame>
  );
}

function Notifications({ projectId }: { projectId: string }) {
  const workspace = useWorkspace();
  const { api } = workspace;
  const inbox = inboxOf(workspace);
  const { changes } = inbox;
  const momentOf = useMomentOf();
  const [tab, setTab] = useState<NotificationTab>('inbox');
  const [filter, setFilter] = useState<NotificationFilter>('default');
  // A copy of the row and not just its id, because the sheet must still have something to show
  // when the list no longer holds the row.
  const [opened, setOpened] = useState<GitHubNotification>();
  // Tab and filter together are the key, so each pair is a listing of its own.
  const listing = useListing(
    `${tab} ${filter}`,
    async (page) => ({ ...(await inbox.readPage(tab, filter, page)), page }),
    ({ id }) => id,
    { changes },
  );
  // Read whichever tab is shown: it gives the counts on the Saved and Done tabs, and its items
  // tell whether the opened notification is saved.
  const saved = useReading('', () => inbox.readPage('saved'), { changes }).value;
  // Not yet read counts as empty for the rows. The end of the list is still given undefined items
  // in that case, so that it can tell unread from empty.
  const listed = listing.items ?? [];
  // What was just opened is read by that, and stays in a list of the unread until the reader moves on.
  const rows = (opened && !listed.some(({ id }) => id === opened.id) ? [...listed, opened] : listed).toSorted((a, b) =>
    b.updatedAt.localeCompare(a.updatedAt),
  );
  // Rows of the other two tabs count as read whatever their own flag says, so choosing one there
  // sends nothing and the button for marking all stays disabled.
  const isUnread = (row: GitHubNotification): boolean => tab === 'inbox' && row.unread;
  const items = rows.map((row): ListItem => ({
    id: row.id,
    name: row.title,
    under: row.repositoryFullName,
    fact: momentOf(row.updatedAt),
    ...(isUnread(row) ? { mark: 'fresh', markLabel: 'Unread', tone: 'fresh' } : { mark: 'done', markLabel: 'Read' }),
  }));
  // GitHub marks all that there is, and knows nothing of the filter.
  const markAll = () =>
    filter === 'default' || filter === 'all'
      ? api.invoke('githubNotification:markAllRead', justAfter(rows[0]?.updatedAt))
      : Promise.all(rows.filter(isUnread).map(({ id }) => api.invoke('githubNotification:markRead', id)));
  const open = (id: string) => {
    const row = rows.find((each) => each.id === id);
    // The copy is set before the write, because the list read afterwards may lack the row. Under
    // "Unread" with three rows, the next reading may bring two; the copy is then added and sorted
    // back to its place by time. An id that is not among the rows closes the sheet.
    setOpened(row && { ...row, unread: false });
    if (row && isUnread(row)) void inbox.change(() => api.invoke('githubNotification:markRead', id));
  };
  const leaving =
    <Value,>(set: (value: Value) => void) =>
    (value: Value) => {
      // Without this the opened row would be added to the list of the next tab or filter, where it
      // may not belong.
      setOpened(undefined);
      set(value);
    };
  // Marking all is possible only while some row is unread, so there is a first row to take the
  // time from. The rows are sorted newest first: with 12:00:00Z on top, 12:00:01.000Z is sent as
  // the limit.
  return (
    <List
      label="Notifications"
      search
      groups={[{ items }]}
      chosen={opened?.id}
      onChoose={open}
      above={
        <div className="toolbar">
          <Tabs
            label="List"
            value={tab}
            onChange={leaving(setTab)}
            tabs={[
              { id: 'inbox', name: 'Inbox' },
              { id: 'saved', name: 'Saved', fact: saved?.counts.saved || undefined },
              { id: 'done', name: 'Done', fact: saved?.counts.done || undefined },
            ]}
          />
        </div>
      }
      filter={
        tab === 'inbox' && (
          <Pick
            label="Filter"
            choices={NOTIFICATION_FILTERS.map((value) => ({ value, label: FILTERS[value] }))}
            value={filter}
            onChange={leaving(setFilter)}
          />
        )
      }
      end={
        <ListingEnd listing={{ ...listing, items: listing.items && rows }} onRetry={inbox.refresh}>
          {EMPTY[tab]}
        </ListingEnd>
      }
      actions={
        <>
          <button
            type="button"
            className="quiet"
            disabled={!rows.some(isUnread)}
            onClick={() => void inbox.change(markAll)}
          >
            Mark all as read
          </button>
          <RefreshButton onClick={inbox.refresh} />
        </>
      }
    >
      {opened ? (
        <NotificationSheet
          key={opened.id}
          projectId={projectId}
          notification={{ ...opened, saved: saved?.items.some(({ id }) => id === opened.id) ?? false }}
          tab={tab}
          onGone={() => setOpened((now) => (now === opened ? undefined : now))}
        />
      ) : (
        rows.length > 0 && <EmptyPage>Choose a notification. They come from all your repositories.</EmptyPage>
      )}
    </List>
  );
}
