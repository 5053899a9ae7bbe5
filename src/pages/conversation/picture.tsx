import { Paperclip } from 'lucide-react';
import { useState } from 'react';
import { useOpenFolder } from '../files/use-open-folder.ts';
import { useWorkspace } from '../state/workspace.ts';
import { ContextMenu, type MenuEntry } from '../ui/menu.tsx';
import { pictureAddress, pictureName } from './picture-address.ts';
import { useOpenThread } from './use-open-thread.ts';

/** A picture by its path or address. One that can't be had is a name. */
export function Picture({ source, name, className = 'picture' }: { source: string; name: string; className?: string }) {
  const { api, navigation, notices } = useWorkspace();
  const address = pictureAddress(source, useOpenThread());
  const folder = useOpenFolder();
  const [missing, setMissing] = useState('');
  if (!address || missing === address.url) return <span className="file" title={source.startsWith('data:') ? name : source}><Paperclip className="i" />{name}</span>;
  const { url, path } = address;
  const entries: MenuEntry[] = [
    ...(folder && path ? [{ label: 'Show it in the files', run: () => { navigation.openDock('files'); void folder.tree.reveal(path); void folder.files.show(path); } }] : []),
    ...(url.startsWith('appfile:') ? [{ label: 'Save a copy…', run: () => void notices.attempt(() => api.invoke('dialog:saveCopy', { url, suggestedName: pictureName(source) })) }] : []),
  ];
  const picture = <img className={className} src={url} alt={name} title={name} onError={() => setMissing(url)} />;
  return entries.length ? <ContextMenu entries={entries}>{picture}</ContextMenu> : picture;
}
