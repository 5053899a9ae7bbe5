/*
 * Shows one film with its toolbar, its stage and the controls for playing it. The stage and the
 * buttons are exported apart from the sheet, so each can be placed elsewhere with only a place.
 * FilmView supplies the tab that shows the film, and Playback steers the film through that tab's
 * id.
 */
import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import type { WorkFolderEntry } from '../../lib/types/design.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { ExportDialog, useExport } from '../video/export-dialog.tsx';
import { FilmView } from '../video/film-view.tsx';
import { openFilm } from '../video/open-film.ts';
import { NameDialog, type Naming } from './name-dialog.tsx';
import { Playback } from './playback.tsx';
import { folderEntries } from './work-actions.ts';
import type { WorkPlace } from './work-history.ts';

/** One film, which plays where it stands. */
export function FilmSheet({ place, item }: { place: WorkPlace; item: WorkFolderEntry }) {
  const workspace = useWorkspace();
  // Set by the entries that folderEntries builds; null closes the dialog.
  const [naming, setNaming] = useState<Naming | null>(null);
  return (
    <>
      <div className="toolbar studio-toolbar">
        <b className="cut">{item.name}</b>
        <span className="push" />
        <FilmButtons place={place} />
        <Menu
          entries={() => folderEntries(workspace, place, 'video', item, setNaming)}
          trigger={<IconButton label="More" icon={Ellipsis} />}
        />
      </div>
      <FilmStage place={place} />
      {naming && <NameDialog naming={naming} onClose={() => setNaming(null)} />}
    </>
  );
}

/**
 * The thread is passed straight on, and only with one does Playback offer to add a moment to the
 * message. The key on the tab id makes a new Playback for another tab, so the last tab's time and
 * open picture don't carry over.
 */
export function FilmStage({ place, thread }: { place: WorkPlace; thread?: Thread | undefined }) {
  return (
    <FilmView place={place}>
      {(tabId, stage) => (
        <>
          {stage}
          <Playback key={tabId} tabId={tabId} thread={thread} />
        </>
      )}
    </FilmView>
  );
}

export function FilmButtons({ place }: { place: WorkPlace }) {
  const workspace = useWorkspace();
  // The job is held by useExport and not by the dialog, so closing the dialog only hides it and
  // the button goes on showing progress. A progress of 0.426 reads as 43%.
  const { job, start } = useExport(place);
  const [isExporting, setExporting] = useState(false);
  const startExport = async (): Promise<void> => {
    // The dialog opens only if start reports success. While a job is running the button skips this
    // and just shows the dialog again, so a second press doesn't begin a second export.
    if (await start()) setExporting(true);
  };
  return (
    <>
      <button type="button" className="quiet" onClick={() => openFilm(workspace, place)}>
        Edit
      </button>
      <button
        type="button"
        className="quiet"
        onClick={() => (job?.state === 'running' ? setExporting(true) : void startExport())}
      >
        {job?.state === 'running' ? `Exporting, ${Math.round(job.progress * 100)}%` : 'Export'}
      </button>
      {isExporting && (
        <ExportDialog place={place} job={job} onAgain={() => void startExport()} onClose={() => setExporting(false)} />
      )}
    </>
  );
}
