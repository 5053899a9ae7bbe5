/*
 * Turns inline code into a button when it names a file that can be found in the open folder. Until
 * a path is found, or when there is none, the words stay plain code.
 */
import { useEffect, useState } from 'react';
import { useOpenFolder } from '../files/use-open-folder.ts';
import { fileNameIn } from '../state/cited-files.ts';
import { useWorkspace } from '../state/workspace.ts';

/** Words in code letters. Those that name a file of the thread's open it. */
export function CodeWords({ text }: { text: string }) {
  const name = fileNameIn(text);
  return name ? <PerhapsFile text={text} name={name} /> : <code>{text}</code>;
}

function PerhapsFile({ text, name }: { text: string; name: string }) {
  const { citedFiles, navigation } = useWorkspace();
  const folder = useOpenFolder();
  const [path, setPath] = useState<string | null>(null);
  useEffect(() => {
    if (!folder) return;
    // The cleanup clears this flag, so a slow search for an earlier name or folder can't set its
    // path over a newer one.
    let here = true;
    void citedFiles.find(folder.place, name).then(found => { if (here) setPath(found); });
    return () => { here = false; };
  }, [citedFiles, folder, name]);
  if (!path || !folder) return <code>{text}</code>;
  const open = () => {
    navigation.openDock('files');
    void folder.tree.reveal(path);
    void folder.files.show(path);
  };
  return <button type="button" className="cited" title={`Open ${path}`} onClick={open}><code>{text}</code></button>;
}
