import type { DesignScreen, WorkFolderEntry, WorkThumbnail } from '../../lib/types/design.ts';
import type { AuthoredWorkKind } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useStudioVersion } from './studio-news.ts';
import { keyOfWork, type WorkPlace } from './work-history.ts';

/** Sharp on a screen with twice the pixels. */
const WIDTH = 640;

export function ScreenPicture({ place, screen }: { place: WorkPlace; screen: DesignScreen }) {
  return <PagePicture place={place} kind="design" {...screen} />;
}

/** Of what a design or film opens with. */
export function WorkPicture({
  place,
  kind,
  item,
}: {
  place: WorkPlace;
  kind: AuthoredWorkKind;
  item: WorkFolderEntry;
}) {
  return <PagePicture place={place} kind={kind} entry={null} updatedAt={item.updatedAt} />;
}

interface PageProps {
  place: WorkPlace;
  kind: AuthoredWorkKind;
  entry: string | null;
  updatedAt: number;
}

/** A page that never comes to rest has no picture, and keeps no other from having one. */
function PagePicture({ place, kind, entry, updatedAt }: PageProps) {
  const { api } = useWorkspace();
  const { projectId, threadId, directory } = place;
  const take = (): Promise<WorkThumbnail> =>
    api.invoke('design:thumbnail', projectId, threadId, directory, entry, WIDTH, kind);
  const version = `${useStudioVersion(projectId)} ${updatedAt}`;
  const dataUrl = useAnswer(`${keyOfWork(place)} ${entry}`, take, version)?.value?.dataUrl;
  return dataUrl ? <img src={dataUrl} alt="" /> : <span className="no-picture" />;
}
