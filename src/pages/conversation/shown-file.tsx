import { File, Folder } from 'lucide-react';
import type { FilePart } from '../../lib/types/agent-message.ts';
import { useOpenFolder } from '../files/use-open-folder.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Picture } from './markdown/picture.tsx';

/** A file in an answer: work that the agent cites, something to play, or a picture. */
export function ShownFile({ part: { url, mime, filename = 'File', cited } }: { part: FilePart }) {
  if (cited) return <CitedEntry name={filename} cited={cited} />;
  if (!url.startsWith('appfile:') || !/^(?:audio|video)\//.test(mime)) return <Picture source={url} name={filename} />;
  const Player = mime.startsWith('audio/') ? 'audio' : 'video';
  return <Player className="player" controls preload="metadata" src={url} aria-label={filename} />;
}

function CitedEntry({ name, cited: { path, kind } }: { name: string; cited: NonNullable<FilePart['cited']> }) {
  const { navigation } = useWorkspace();
  const folder = useOpenFolder();
  const Icon = kind === 'directory' ? Folder : File;
  const open = () => {
    navigation.openDock('files');
    void folder?.tree.reveal(path);
    if (kind === 'file') void folder?.files.show(path);
  };
  return (
    <button type="button" className="shown-file" title={`Open ${path}`} onClick={open}>
      <Icon className="i" />
      <b className="cut">{name}</b>
      {path !== name && <span className="fact cut">{path}</span>}
    </button>
  );
}
