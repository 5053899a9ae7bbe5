import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import type { WorkFolderEntry } from '../../lib/types/design.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Menu } from '../ui/menu.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { NameDialog, type Naming } from './name-dialog.tsx';
import { useStudioVersion } from './studio-news.ts';
import { folderEntries } from './work-actions.ts';
import { keyOfWork, type WorkPlace } from './work-history.ts';

const PICTURE_WIDTH = 1_280;

/** One film, as a picture of its opening. */
export function FilmSheet({ place, item }: { place: WorkPlace; item: WorkFolderEntry }) {
  const workspace = useWorkspace();
  const { projectId, threadId, directory } = place;
  const [naming, setNaming] = useState<Naming | null>(null);
  const picture = useAnswer(
    keyOfWork(place),
    () => workspace.api.invoke('design:thumbnail', projectId, threadId, directory, null, PICTURE_WIDTH, 'video'),
    useStudioVersion(projectId),
  );
  return (
    <>
      <div className="toolbar studio-toolbar">
        <b className="cut">{item.name}</b>
        <span className="push" />
        <Menu
          entries={() => folderEntries(workspace, place, 'video', item, setNaming)}
          trigger={
            <button type="button" className="icon" aria-label="More" title="More">
              <Ellipsis className="i" />
            </button>
          }
        />
      </div>
      {picture?.value?.dataUrl ? (
        <div className="stage fitted">
          <img src={picture.value.dataUrl} alt={`The opening of ${item.name}`} />
        </div>
      ) : picture ? (
        <StateLine mark="todo">{picture.failure ?? 'There is no picture of this film yet.'}</StateLine>
      ) : (
        <WorkingLine>Taking a picture</WorkingLine>
      )}
      {naming && <NameDialog naming={naming} onClose={() => setNaming(null)} />}
    </>
  );
}
