/*
 * Lists the designs or the videos of one project and shows the chosen one beside its history.
 * Which kind, work and screen are shown comes from the page's subject, and a choice goes back
 * through navigation, not into local state. One answer holds the works of both kinds, and a second
 * one holds the groups and the view of the kind in sight. Each work is then matched with a thread
 * that can show it and with a thread that is at it now. The first gives the place that the sheets
 * and menus need, the second the mark and the bar.
 */
import { FolderPlus, Image } from 'lucide-react';
import { useState } from 'react';
import type { WorkFolderEntry } from '../../lib/types/design.ts';
import type { Project } from '../../lib/types/project.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isThreadBusyStatus, isUnderWay, type ThreadStatus } from '../../lib/workspace/thread-status.ts';
import type { SubjectProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { UnderWay } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import { EmptyPage, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { moment } from '../ui/times.ts';
import { DesignSheet, DesignSide } from './design-sheet.tsx';
import { FilmSheet } from './film-sheet.tsx';
import { AskForWork, NOTHING } from './ask-for-work.tsx';
import { HistorySection } from './history-section.tsx';
import { MissingWork } from './missing-work.tsx';
import { NameDialog, type Naming } from './name-dialog.tsx';
import { openStudio, readStudioSubject } from './open-studio.ts';
import { WorkPicture } from './screen-picture.tsx';
import { useStudioVersion } from './studio-news.ts';
import { folderEntries } from './work-actions.ts';
import { groupWork, moveEntries } from './work-groups.tsx';
import { keyOfWork, type WorkPlace } from './work-history.ts';
import './studio.css';

/** All that a project's agents have designed and filmed. */
export function StudioPage({ project, subject }: { project: Project } & SubjectProps) {
  const workspace = useWorkspace();
  const { api, navigation, notices, threads } = workspace;
  const now = useNow(60_000);
  const all = useStore(threads.all);
  const version = useStudioVersion(project.id);
  const { kind, directory, screen } = readStudioSubject(subject);
  const [naming, setNaming] = useState<Naming | null>(null);
  // Holds both kinds at once, which is why the tab that isn't open can show its number too.
  const answer = useAnswer(project.id, () => api.invoke('design:projectWork', project.id), version);
  // The kind is part of the key because designs and videos have their own groups and their own
  // view.
  const board = useAnswer(
    `${project.id} ${kind}`,
    () => api.invoke('design:workGroups', project.id, kind),
    version,
  )?.value;
  const items = answer?.value?.[kind] ?? [];
  // A directory that isn't in the list, such as one that was renamed or belongs to the other kind,
  // falls back to the first work. With no works this is undefined, and the page offers to ask for
  // one.
  const chosen = items.find((item) => item.directory === directory) ?? items[0];
  // False as well while the board is still being read, so pressing the button then asks for
  // “cards”.
  const hasPictures = board?.view === 'cards';
  const showPictures = (): void =>
    void notices.attempt(() => api.invoke('design:setWorkView', project.id, kind, hasPictures ? 'list' : 'cards'));
  const grouping = { workspace, board, ask: setNaming };
  // Undefined in a project without threads. Together with a work whose maker isn't found, that
  // leaves the work without a place.
  const [newest] = threads.ofProject(project.id).toSorted((one, other) => other.lastActivity - one.lastActivity);
  const creatorOf = (item: WorkFolderEntry): Thread | undefined => {
    // A work without a known maker is looked up by an empty id, which ends in undefined like a
    // maker that is gone.
    const thread = all.get(item.creatorThreadId ?? '');
    return thread && threads.shown(thread);
  };
  /** Who is at it now, those at work first. Its maker may have gone on to another one. */
  const workerOn = ({ directory: at }: WorkFolderEntry): Thread | undefined =>
    Object.entries(answer?.value?.current ?? {})
      .flatMap(([id, current]) => (current === at ? (all.get(id) ?? []) : []))
      .map((thread) => threads.shown(thread))
      .toSorted((one, other) => urgencyOf(other) - urgencyOf(one))[0];
  /** Another thread of the project can show what its maker no longer can. */
  const placeOf = (item: WorkFolderEntry): WorkPlace | undefined => {
    // The maker comes first, and the newest thread stands in for it. Requests about a work name a
    // thread, so without either there is no place, and with it no picture, no folder entries and
    // no sheet.
    const thread = creatorOf(item) ?? newest;
    return thread && { projectId: project.id, threadId: thread.id, directory: item.directory };
  };
  // Two threads matter here: the worker decides the mark, and the maker gives the line under the
  // name. A missing folder overrides both.
  const itemOf = (item: WorkFolderEntry): ListItem => {
    const thread = creatorOf(item);
    const place = placeOf(item);
    return {
      id: item.directory,
      name: item.name,
      ...markOf(item, workerOn(item)?.status),
      fact: moment(item.updatedAt, now),
      under: item.missing ? 'Its folder is gone' : (thread?.title ?? item.directory),
      ...(hasPictures && place && !item.missing && { picture: <WorkPicture place={place} kind={kind} item={item} /> }),
      // Moving between groups needs only the directory, so those entries stay even when there is
      // no place for the others.
      menu: () => [
        ...(place ? folderEntries(workspace, place, kind, item, setNaming) : []),
        ...moveEntries(grouping, item.directory),
      ],
    };
  };
  const newGroup = (): void =>
    setNaming({
      title: 'New group',
      label: 'Name',
      confirm: 'Make it',
      save: (name) => api.invoke('design:createWorkGroup', project.id, kind, name),
    });
  const place = chosen && placeOf(chosen);
  const worker = chosen && workerOn(chosen);
  // A missing work is kept out of the sheets and the side, since both would show a folder that is
  // gone. It gets a view of its own, as long as it has a place.
  const isShown = chosen !== undefined && place !== undefined && !chosen.missing;

  // The sheets and sides are keyed by their work, so choosing another one mounts them anew and no
  // state of the last work carries over. The name dialog stands outside the list and is shared by
  // the menus and the button for a new group.
  return (
    <>
      <List
        label={kind === 'video' ? 'Videos' : 'Designs'}
        groups={groupWork(items, itemOf, grouping)}
        chosen={chosen?.directory}
        onChoose={(next) => openStudio(workspace, project.id, { kind, directory: next })}
        above={
          <div className="toolbar">
            <Tabs
              label="Kind"
              tabs={[
                { id: 'design', name: 'Designs', fact: answer?.value?.design.length },
                { id: 'video', name: 'Videos', fact: answer?.value?.video.length },
              ]}
              value={kind}
              onChange={(next) => openStudio(workspace, project.id, { kind: next })}
            />
            <span className="push" />
            <IconButton label="Pictures" icon={Image} aria-pressed={hasPictures} onClick={showPictures} />
            <IconButton label="New group" icon={FolderPlus} onClick={newGroup} />
          </div>
        }
        end={
          answer?.failure ? (
            <StateLine mark="fail">{answer.failure}</StateLine>
          ) : (
            !answer && <WorkingLine>Looking for designs</WorkingLine>
          )
        }
        about={screen}
        side={
          isShown &&
          (kind === 'design' ? (
            <DesignSide key={keyOfWork(place)} place={place} screen={screen} />
          ) : (
            <HistorySection key={keyOfWork(place)} place={place} />
          ))
        }
        bar={
          worker &&
          isThreadBusyStatus(worker.status) && (
            <UnderWay what={worker.title}>
              <button type="button" className="quiet" onClick={() => navigation.openThread(worker.id)}>
                Open its thread
              </button>
            </UnderWay>
          )
        }
      >
        {answer?.value && items.length === 0 && (
          <EmptyPage action={<AskForWork kind={kind} projectId={project.id} />}>{NOTHING[kind]}</EmptyPage>
        )}
        {chosen?.missing && place ? (
          <MissingWork key={keyOfWork(place)} place={place} item={chosen} />
        ) : isShown && kind === 'design' ? (
          <DesignSheet
            key={keyOfWork(place)}
            place={place}
            item={chosen}
            screen={screen}
            onChoose={(next) => openStudio(workspace, project.id, { kind, directory: chosen.directory, screen: next })}
          />
        ) : (
          isShown && <FilmSheet key={keyOfWork(place)} place={place} item={chosen} />
        )}
      </List>
      {naming && <NameDialog naming={naming} onClose={() => setNaming(null)} />}
    </>
  );
}

/**
 * Adds up to 2 for a thread that is both busy and under way, 1 if only one of them holds and 0 for
 * one at rest. Sorted from high to low, the first is the one to show, and equals keep their order.
 */
const urgencyOf = ({ status }: Thread): number => Number(isThreadBusyStatus(status)) + Number(isUnderWay(status));

/** How it stands, as far as the thread tells that is at it. */
function markOf(
  { missing }: WorkFolderEntry,
  status: ThreadStatus = 'completed',
): Pick<ListItem, 'mark' | 'markLabel'> {
  // Comes before the status, because even a busy agent doesn't bring the folder back into the
  // list.
  if (missing) return { mark: 'fail', markLabel: 'Its folder is gone' };
  // Busy has to be asked before under way. The other way round, a thread that is both would be
  // marked as waiting.
  if (isThreadBusyStatus(status)) return { mark: 'run', markLabel: 'An agent works on it' };
  if (isUnderWay(status)) return { mark: 'pause', markLabel: 'Its agent waits' };
  // A work that no thread is at has no status, takes the default “completed” and so ends as
  // finished.
  return status === 'failed' || status === 'interrupted'
    ? { mark: 'stop', markLabel: 'Its agent stopped' }
    : { mark: 'done', markLabel: 'Finished' };
}
