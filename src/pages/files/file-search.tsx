/*
 * Puts a search field above whatever it is given as children and swaps those for results while a
 * query stands. What is typed is searched for in the folder's project, and the arrow keys move a
 * mark through the files found. Opening one clears the field, which brings the children back,
 * reveals the file in the tree, shows it and hands the keyboard to its text. The same words can
 * also be passed on to the search through file contents.
 */
import { Search } from 'lucide-react';
import { useState, type KeyboardEvent } from 'react';
import type { ProjectFileEntry } from '../../lib/types/project-file.ts';
import { enterText } from './file-body.tsx';
import { folderOf, nameOf } from './path-names.ts';
import { ideOf } from '../ide/ide.ts';
import { reach } from '../state/file-place.ts';
import type { WorkFolder } from './work-folder.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';

/** Finds files by name; the tree stands below until something is typed. */
export function FileSearch({ folder, children }: { folder: WorkFolder; children: React.ReactNode }) {
  const workspace = useWorkspace();
  const ide = ideOf(workspace);
  const { place, files, tree } = folder;
  const { api, projectId, rest } = reach(workspace.api, place);
  const changes = useStore(tree.changes);
  const [text, setText] = useState('');
  const [at, setAt] = useState(0);
  // Blanks alone count as nothing typed, so the children stay and no search is sent.
  const query = text.trim();
  const answer = useAnswer(
    query,
    async () => (query ? api.invoke('projectFiles:search', projectId, query, 'all', ...rest) : []),
    // Others make files and rename them meanwhile. Another machine is read every few seconds, changed or not.
    rest.length ? changes : undefined,
  );
  // Folders are dropped here, so `at` counts files only. Until an answer is there, the list is
  // empty.
  const found = answer?.value?.filter((entry) => entry.kind === 'file') ?? [];
  const open = (entry: ProjectFileEntry | undefined) => {
    // Enter without a marked file ends here, and the typed words stay.
    if (!entry) return;
    setText('');
    void tree.reveal(entry.path);
    void files.show(entry.path);
    enterText();
  };
  const searchTexts = () => {
    // The words go in before the search starts, since `search` is given only the place. The other
    // settings of the query are kept.
    ide.query.set({ ...ide.query.get(), words: query });
    setText('');
    ide.openSearch();
    void ide.search(place);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.altKey) return;
    // With three files found and the first marked, the down arrow goes from 0 to 1 to 2 and then
    // stays, as the lower of 3 and 2 is 2. Escape in an empty field falls through to the last
    // branch and is left to whatever stands around.
    if (event.key === 'Escape' && text) setText('');
    else if (event.key === 'ArrowDown') setAt(Math.min(at + 1, found.length - 1));
    else if (event.key === 'ArrowUp') setAt(Math.max(at - 1, 0));
    else if (event.key === 'Enter') open(found[at]);
    else return;
    // Only keys that were used here get this far. It keeps the arrows from moving the caret and
    // the handlers further out from acting on the same key.
    event.preventDefault();
    event.stopPropagation();
  };
  const toTexts = (
    <button type="button" className="quiet small" onClick={searchTexts}>
      Search the text of all files
    </button>
  );
  return (
    <>
      <label className="find">
        <Search className="i" />
        <input
          placeholder="Find a file"
          aria-label="Find a file"
          value={text}
          onChange={(event) => {
            setText(event.target.value);
            // Another query brings another list, in which the old mark could lie past the end.
            setAt(0);
          }}
          onKeyDown={onKeyDown}
          aria-autocomplete="list"
          aria-controls={found.length ? 'found-files' : undefined}
          aria-activedescendant={found[at] && `found-file-${at}`}
        />
      </label>
      {query && !answer ? (
        <WorkingLine key={query}>Looking for files</WorkingLine>
      ) : query && answer?.failure !== undefined ? (
        <FailedAnswer of={answer} />
      ) : query && !found.length ? (
        <p className="none">
          No file is called that. Folders like build, out and node_modules aren’t searched. {toTexts}
        </p>
      ) : query ? (
        <>
          <div id="found-files" className="scroll" role="listbox" aria-label="Found files">
            {found.map((entry, index) => (
              <button
                key={entry.path}
                id={`found-file-${index}`}
                type="button"
                role="option"
                className="item change"
                aria-selected={index === at}
                tabIndex={-1}
                title={entry.path}
                onClick={() => open(entry)}
              >
                <span className="name">
                  {nameOf(entry.path)}
                  <span className="dir">{folderOf(entry.path)}</span>
                </span>
              </button>
            ))}
          </div>
          <p className="none">{toTexts}</p>
        </>
      ) : (
        children
      )}
    </>
  );
}
