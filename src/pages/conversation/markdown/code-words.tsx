/*
 * Turns code words and links in a text into buttons that open a file of the thread's folder. Both
 * kinds cut a name and perhaps a line number from what they hold and pass them to one shared
 * component, which looks the name up in `citedFiles`. Until a path comes back, and when none does,
 * the words stand there without a button.
 */
import { useContext, useEffect, useState, type ReactNode } from 'react';
import { useOpenFolder } from '../../files/use-open-folder.ts';
import { fileNameIn, lineIn } from '../../files/cited-files.ts';
import { ideOf } from '../../ide/ide.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { ShownFile } from './picture.tsx';
import { linkedPath } from './picture-address.ts';
import { useCurrentThread } from '../use-current-thread.ts';

/** Words in code letters. Those that name a file of the thread's open it. */
export function CodeWords({ text }: { text: string }) {
  const name = fileNameIn(text);
  return name ? (
    <PerhapsFile name={name} line={lineIn(text)}>
      <code>{text}</code>
    </PerhapsFile>
  ) : (
    <code>{text}</code>
  );
}

/** A link to a path: `src/a.ts`, `src/a.ts#L12`, `file:///home/ada/ledger/src/a.ts`. */
export function FileLink({ href, children }: { href: string; children: ReactNode }) {
  const folder = useCurrentThread()?.workingDirectory ?? '';
  const file = useContext(ShownFile);
  // The path is resolved from the file being shown, if there is one, and the thread's folder. The
  // line is read from `href` itself, as `linkedPath` drops what follows the `#`.
  const name = fileNameIn(linkedPath(href, folder, file));
  if (!name) return <span title={href}>{children}</span>;
  return (
    <PerhapsFile name={name} line={lineIn(href)}>
      {children}
    </PerhapsFile>
  );
}

function PerhapsFile({ name, line, children }: { name: string; line: number | undefined; children: ReactNode }) {
  const workspace = useWorkspace();
  const { citedFiles, navigation } = workspace;
  const folder = useOpenFolder();
  const [path, setPath] = useState<string | null>(null);
  useEffect(() => {
    if (!folder) return;
    // The cleanup turns this off, so an answer that comes after the name or folder changed, or
    // after unmounting, is ignored.
    let here = true;
    void citedFiles.find(folder.place, name).then((found) => {
      if (here) setPath(found);
    });
    return () => {
      here = false;
    };
  }, [citedFiles, folder, name]);
  if (!path || !folder) return children;
  const open = () => {
    navigation.openDock('files');
    void folder.tree.reveal(path);
    if (line === undefined) void folder.files.show(path);
    else void ideOf(workspace).goTo(folder, { path, line, character: 0 });
  };
  return (
    <button type="button" className="cited" title={`Open ${path}`} onClick={open}>
      {children}
    </button>
  );
}
