import { Ellipsis, Plus, Search, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { Project } from '../../lib/types/project.ts';
import { useSelected, useStore } from '../state/store.ts';
import type { ThreadHit } from '../state/thread-search.ts';
import { useWorkspace } from '../state/workspace.ts';
import { ContextMenu, Menu, type MenuEntry } from '../ui/menu.tsx';
import { putBeside, useLineOrder } from '../ui/use-line-order.ts';
import { DeleteProject } from './delete-project.tsx';
import { ProjectLook } from './project-look.tsx';
import { ProjectMark } from './project-mark.tsx';
import { RenameField, ThreadItem } from './thread-item.tsx';
import { useThreadSearch } from './use-thread-search.ts';

/** How many threads of a project stand in the list before somebody asks for more. */
const PAGE = 12;

export function ProjectSection({ project, openId }: { project: Project; openId: string | null }) {
  const workspace = useWorkspace();
  const all = useStore(workspace.threads.all);
  const threads = workspace.threads.ofProject(project.id, all);
  const [wanted, setShown] = useState(PAGE);
  const [older, setOlder] = useState<'unknown' | 'loading' | 'none'>('unknown');
  const [renaming, setRenaming] = useState(false);
  const search = useThreadSearch(project.id);
  const order = useLineOrder('.item[data-line]', (id, beside, after) => {
    const thread = workspace.threads.get(id);
    if (thread) void workspace.threads.sort(putBeside(workspace.threads.around(thread), id, beside, after));
  });

  // The open thread is in view wherever it stands in the list.
  const shown = Math.max(wanted, threads.findIndex(thread => thread.id === openId) + 1);

  const hidden = Math.max(0, threads.length - shown);
  const loadOlder = async () => {
    setOlder('loading');
    const more = await workspace.threads.loadOlder(project.id);
    setShown(count => count + PAGE);
    setOlder(more ? 'unknown' : 'none');
  };

  return (
    <section aria-label={project.name} data-line={project.id} data-among={project.pinned ? 'pinned' : 'rest'} {...order}>
      {renaming
        ? <div className="project"><ProjectMark project={project} /><RenameField title={project.name} onDone={name => { setRenaming(false); if (name && name !== project.name) void workspace.projects.change(project.id, { name }); }} /></div>
        : <ProjectHead project={project} onRename={() => setRenaming(true)} onSearch={search.open} />}
      {search.text !== null && (
        <div className="item renaming">
          <input id={`project-search-${project.id}`} className="field" autoFocus placeholder={`Search threads in ${project.name}…`} aria-label={`Search threads in ${project.name}`}
            value={search.text} onChange={event => search.change(event.target.value)} onKeyDown={event => { if (event.key === 'Escape') { event.stopPropagation(); search.close(); } }} />
          <button type="button" className="icon" aria-label="Close the search" onClick={search.close}><X className="i" /></button>
        </div>
      )}
      {search.active
        ? <Results found={search.found} query={search.text ?? ''} openId={openId} />
        : <>
          {threads.slice(0, shown).map(thread => <ThreadItem key={thread.id} thread={thread} open={thread.id === openId} list="project" />)}
          {!threads.length && <button type="button" className="item more past" onClick={() => void workspace.newThread(project.id)}><span className="name">No threads yet. Begin one</span></button>}
          {hidden > 0 && <button type="button" className="item more past" tabIndex={-1} onClick={() => setShown(shown + PAGE)}><span className="name">Show {hidden} more</span></button>}
          {!hidden && threads.length >= PAGE && older !== 'none' && (
            <button type="button" className="item more past" tabIndex={-1} disabled={older === 'loading'} onClick={() => void loadOlder()}><span className="name">{older === 'loading' ? 'Loading…' : 'Show more'}</span></button>
          )}
          {Math.min(shown, threads.length) > PAGE && <button type="button" className="item more past" tabIndex={-1} onClick={() => setShown(PAGE)}><span className="name">Show fewer</span></button>}
        </>}
    </section>
  );
}

function Results({ found, query, openId }: { found: readonly ThreadHit[] | null; query: string; openId: string | null }) {
  if (!found) return <p className="none">Searching…</p>;
  if (!found.length) return <p className="none">No matching threads</p>;
  return found.map(hit => <ThreadItem key={hit.thread.id} thread={hit.thread} open={hit.thread.id === openId} found={hit} query={query} />);
}

function ProjectHead({ project, onRename, onSearch }: { project: Project; onRename: () => void; onSearch: () => void }) {
  const workspace = useWorkspace();
  const [asked, setAsked] = useState<'look' | 'delete' | null>(null);
  const branch = useSelected(workspace.scopes.sources, sources => sources.get(project.id)?.currentBranch);
  useEffect(() => {
    const read = () => void workspace.scopes.readSource(project.id);
    read();
    addEventListener('focus', read);
    return () => removeEventListener('focus', read);
  }, [workspace, project.id]);
  const around = workspace.projects.around(project);
  const entries: MenuEntry[] = [
    { label: 'Scopes and branches', run: () => workspace.navigation.openSheet({ kind: 'scopes', projectId: project.id }) },
    { label: 'Open in editor', run: () => void workspace.notices.attempt(() => workspace.api.invoke('project:openInEditor', project.id)) },
    { label: 'Rename', apart: true, run: onRename },
    { label: 'Colour and icon…', run: () => setAsked('look') },
    { label: project.pinned ? 'Unpin' : 'Pin', run: () => void workspace.projects.setPinned(project.id, !project.pinned) },
    { label: 'Move up', disabled: around[0]?.id === project.id, run: () => void workspace.projects.step(project, -1) },
    { label: 'Move down', disabled: around.at(-1)?.id === project.id, run: () => void workspace.projects.step(project, 1) },
    { label: 'Archive', apart: true, run: () => void workspace.projects.archive(project.id) },
    { label: 'Delete…', run: () => setAsked('delete') },
  ];
  return (
    <ContextMenu entries={entries}><div className="project" draggable>
      <ProjectMark project={project} />
      <h2 data-short={shortName(project.name)} title={project.path || project.name}><span className="name">{project.name}</span></h2>
      <span className="doings">
        <button type="button" className="icon" aria-label={`Search threads in ${project.name}`} onClick={onSearch}><Search className="i" /></button>
        <button type="button" className="icon" aria-label={`New thread in ${project.name}`} onClick={() => void workspace.newThread(project.id)}><Plus className="i" /></button>
        <Menu entries={entries} trigger={<button type="button" className="icon" aria-label={`More for ${project.name}`}><Ellipsis className="i" /></button>} />
      </span>
      {branch && <button type="button" className="of-project cut" title="Scopes and branches" onClick={() => workspace.navigation.openSheet({ kind: 'scopes', projectId: project.id })}>{branch}</button>}
      {asked === 'look' && <ProjectLook project={project} onClose={() => setAsked(null)} />}
      {asked === 'delete' && <DeleteProject project={project} onClose={() => setAsked(null)} />}
    </div></ContextMenu>
  );
}

/** Two letters that stand for the project where there is no room for its name. */
function shortName(name: string): string {
  const words = name.split(/[^\p{L}\p{N}]+/u).filter(Boolean);
  return (words.length > 1 ? words.slice(0, 2).map(word => word[0]).join('') : name.slice(0, 2)).toLowerCase();
}
