import type { DesignScreen, WorkThumbnail } from '../../lib/types/design.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useStudioVersion } from './studio-news.ts';
import { keyOfWork, type WorkPlace } from './work-history.ts';

/** Sharp on a screen with twice the pixels. */
const WIDTH = 640;

/** A page that never comes to rest has no picture, and keeps no other from having one. */
export function ScreenPicture({ place, screen: { entry, updatedAt } }: { place: WorkPlace; screen: DesignScreen }) {
  const { api } = useWorkspace();
  const { projectId, threadId, directory } = place;
  const take = (): Promise<WorkThumbnail> =>
    api.invoke('design:thumbnail', projectId, threadId, directory, entry, WIDTH, 'design');
  const version = `${useStudioVersion(projectId)} ${updatedAt}`;
  const dataUrl = useAnswer(`${keyOfWork(place)} ${entry}`, take, version)?.value?.dataUrl;
  return dataUrl ? <img src={dataUrl} alt="" /> : <span className="no-picture" />;
}
