import { Paperclip } from 'lucide-react';
import { createContext, useContext, useState } from 'react';
import { addressAt } from '../../../lib/windows/app-file-address.ts';
import { useOpenFolder } from '../../files/use-open-folder.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { ContextMenu, type MenuEntry } from '../../ui/menu.tsx';
import { LargePicture } from './large-picture.tsx';
import { type NamingFile, pathInFolder, pictureAddress, pictureBeside, pictureName } from './picture-address.ts';
import { useCurrentThread } from '../use-current-thread.ts';

/** The file whose text is shown, where it is no agent's. */
export const ShownFile = createContext<NamingFile | null>(null);

/**
 * What a picture was shown with, and until when its file could change for that: whoever works for the agent may draw it while the
 * message is being written. The same file may show another picture beside something later.
 */
export const ShownWith = createContext<{ id: string; until?: number | undefined } | undefined>(undefined);

/** A picture by its path or address, which a click shows in full. Any other file is a name, which opens it where it lies in the thread's folder. */
export function Picture({ source, name, small = false }: { source: string; name: string; small?: boolean }) {
  const { api, navigation, notices } = useWorkspace();
  const thread = useCurrentThread();
  const file = useContext(ShownFile);
  const [openedAt] = useState(Date.now);
  const shownWith = useContext(ShownWith);
  const address = file ? pictureBeside(file, source) : pictureAddress(source, thread);
  const url = address && addressAt(address.url, shownWith?.id ?? openedAt, shownWith?.until);
  const folder = useOpenFolder();
  const [missing, setMissing] = useState('');
  const [isLarge, setLarge] = useState(false);
  const show = (path: string) => {
    navigation.openDock('files');
    void folder?.tree.reveal(path);
    void folder?.files.show(path);
  };
  if (!url || missing === url) {
    const path = file ? undefined : pathInFolder(source, thread);
    const face = (
      <>
        <Paperclip className="i" />
        <span className="cut">{name}</span>
      </>
    );
    return path && !missing ? (
      <button type="button" className="file" title={`Open ${path}`} onClick={() => show(path)}>
        {face}
      </button>
    ) : (
      <span className="file" title={name}>
        {face}
      </span>
    );
  }
  const { path } = address;
  const entries: MenuEntry[] = [
    { label: 'Show it in full', run: () => setLarge(true) },
    ...(path ? [{ label: 'Show it in the files', run: () => show(path) }] : []),
    ...(url.startsWith('appfile:')
      ? [
          {
            label: 'Save a copy…',
            apart: true,
            run: () =>
              void notices.attempt(() => api.invoke('dialog:saveCopy', { url, suggestedName: pictureName(source) })),
          },
        ]
      : []),
  ];
  return (
    <>
      <ContextMenu entries={entries}>
        <button
          type="button"
          className={small ? 'picture small' : 'picture'}
          title={name}
          onClick={() => setLarge(true)}
        >
          <img src={url} alt={name} decoding="async" onError={() => setMissing(url)} />
        </button>
      </ContextMenu>
      <LargePicture url={url} name={name} open={isLarge} onOpenChange={setLarge} />
    </>
  );
}
