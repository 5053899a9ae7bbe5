/*
 * Draws one open file: a head with the actions that fit its present state, and the body below. The
 * file comes from files, and whether its path is still there from tree. The value of tree.rows
 * goes unused: it is subscribed to because tree.lacks looks into lists that announce nothing
 * themselves, and the offer to let a file go would otherwise miss a change of the tree.
 */
import { BookOpen, Braces, Globe, Save, X } from 'lucide-react';
import { OpenInEditor } from '../changes/change-actions.tsx';
import { FileHead } from './file-head.tsx';
import { nameOf } from './path-names.ts';
import { ideOf } from '../ide/ide.ts';
import { useSelected, useStore } from '../state/store.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { useKept } from '../ui/use-kept.ts';
import type { WorkFolder } from './work-folder.ts';
import { useWorkspace } from '../state/workspace.ts';
import { askToSave, FileBody, isShownAsText, useShownFile } from './file-body.tsx';
import { isWebPage, openInBrowser } from './open-in-browser.ts';

/**
 * Only the end of the path counts, in either case: README.MD is one, notes.md.txt is not.
 */
const isMarkdown = (path: string): boolean => /\.(?:md|markdown)$/i.test(path);

/** One file: its text to read and to change, or what it shows. */
export function FileView({ folder, path }: { folder: WorkFolder; path: string }) {
  const workspace = useWorkspace();
  const { files, place, tree } = folder;
  const file = useShownFile(files, path);
  useStore(tree.rows);
  // The key names no path, so the choice belongs to Markdown files together, not to this one.
  const [reading, setReading] = useKept('markdown-files', ['source', 'read'], 'source');
  // Guards the body as well as the button: a choice to read has no effect on a file that is not
  // shown as text or is not Markdown.
  const canRead = file !== undefined && isShownAsText(file, path) && isMarkdown(path);
  // Nothing is dropped yet: the text goes when run is called. The button stands there while the
  // file is dirty and the lists that were read lack its path.
  const letGo = () =>
    workspace.asked.set({
      title: `Let go of ${nameOf(path)}?`,
      text: 'The file is gone from the disk, and its text is nowhere but here.',
      confirm: 'Let it go',
      run: () => files.forget(path),
    });
  return (
    <>
      <FileHead path={path}>
        <span className="push" />
        {/* Tab writes there for whoever came to write. */}
        <span className="fact text-exit">Esc leaves it</span>
        {file?.dirty && !file.theirs && (
          <button type="button" className="quiet" onClick={askToSave}>
            <Save className="i" />
            Save
          </button>
        )}
        {file?.dirty && tree.lacks(path) && (
          <button type="button" className="quiet" onClick={letGo}>
            Let it go
          </button>
        )}
        {isWebPage(path) && (
          <IconButton
            label="Open in the browser"
            icon={Globe}
            onClick={() => void openInBrowser(workspace, place, path)}
          />
        )}
        {canRead && (
          <IconButton
            label="Read it"
            icon={BookOpen}
            aria-pressed={reading === 'read'}
            title="Read it beside its source"
            onClick={() => setReading(reading === 'read' ? 'source' : 'read')}
          />
        )}
        {file && isShownAsText(file, path) && <IdeSwitch folder={folder} />}
        <OpenInEditor path={path} />
        <IconButton label="Close the file" icon={X} onClick={() => void files.show(null)} />
      </FileHead>
      <FileBody files={files} folder={folder} path={path} file={file} reads={canRead && reading === 'read'} />
    </>
  );
}

function IdeSwitch({ folder: { place } }: { folder: WorkFolder }) {
  const ide = ideOf(useWorkspace());
  // Asked of ide and not kept here, so the switch has no state of its own that could differ.
  const isOn = useSelected(ide.places, () => ide.isOn(place));
  return (
    <IconButton
      label="IDE Mode"
      icon={Braces}
      aria-pressed={isOn}
      title={isOn ? 'Leave IDE Mode' : 'IDE Mode: language servers, and the tools that this project brings'}
      onClick={() => ide.toggle(place)}
    />
  );
}
