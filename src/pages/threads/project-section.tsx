/*
 * Shows one project in the list of threads, in a light form until it comes near or is edited, and
 * from then on in full with its head, its lines of threads and its dialogs. The shared editing
 * state names one project and one kind of edit; the menu, the palette or the missing-folder button
 * sets it, and the section whose id matches answers with a field or a dialog and sets it back to
 * null when done. The search state is made above both head and lines, since the head opens it and
 * the lines show it.
 */
import { Ellipsis, Plus, Search } from 'lucide-react';
import { memo, useCallback, useState } from 'react';
import type { Project } from '../../lib/types/project.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { ContextMenu, Menu } from '../ui/menu.tsx';
import { DeleteProject } from './delete-project.tsx';
import { DistantProject } from './distant-project.tsx';
import { projectEntries } from './project-entries.ts';
import { ProjectLook } from './project-look.tsx';
import { ProjectMark } from './project-mark.tsx';
import { ProjectSettings } from './project-settings.tsx';
import { RenameField } from '../ui/rename-field.tsx';
import { useMachineOf } from '../vantles/use-machine-of.ts';
import { ThreadLines, useThreadOrder } from './thread-lines.tsx';
import { useThreadSearch } from './use-thread-search.ts';

export function ProjectSection({ project, openId }: { project: Project; openId: string | null }) {
  // An edit may be asked for from elsewhere, such as the palette, while the project is still in
  // its light form, which has no field or dialog; hence it counts like being near.
  const isEdited = useSelected(useWorkspace().navigation.editing, (edited) => edited?.id === project.id);
  // Goes from false to true and never back, so a project scrolled away again keeps its full form
  // along with its search and the number of lines shown.
  const [wasNear, setNear] = useState(false);
  const onNear = useCallback(() => setNear(true), []);
  return (
    <section
      aria-label={project.name}
      data-line={project.id}
      data-among={project.pinned ? 'pinned' : 'rest'}
      {...useThreadOrder()}
    >
      {wasNear || isEdited ? (
        <NearProject project={project} openId={openId} />
      ) : (
        <DistantProject project={project} onNear={onNear} />
      )}
    </section>
  );
}

function NearProject({ project, openId }: { project: Project; openId: string | null }) {
  const workspace = useWorkspace();
  const { editing } = workspace.navigation;
  // Null for an edit of another project, so its field or dialog does not open here as well.
  const edit = useSelected(editing, (edited) => (edited?.id === project.id ? edited.kind : null));
  const endEdit = () => editing.set(null);
  const search = useThreadSearch(project.id);
  return (
    <>
      {edit === 'rename' ? (
        <div className="project">
          <ProjectMark project={project} />
          <RenameField
            title={project.name}
            onDone={(name) => {
              // The field closes before the name is looked at, so an empty or unchanged name ends
              // the edit too, without a call to the store.
              endEdit();
              if (name && name !== project.name) void workspace.projects.change(project.id, { name });
            }}
          />
        </div>
      ) : (
        <ProjectHead project={project} onSearch={search.open} />
      )}
      <ThreadLines projectId={project.id} where={`threads in ${project.name}`} search={search} openId={openId} />
      {edit === 'look' && <ProjectLook project={project} onClose={endEdit} />}
      {edit === 'settings' && <ProjectSettings project={project} onClose={endEdit} />}
      {edit === 'delete' && <DeleteProject project={project} onClose={endEdit} />}
    </>
  );
}

/**
 * Memoised so that typing in the search, which renders the parent again, can leave the head alone.
 * That works as long as the project and the search handler keep their identity between renders.
 */
const ProjectHead = memo(function ProjectHead({ project, onSearch }: { project: Project; onSearch: () => void }) {
  const workspace = useWorkspace();
  const branch = useSelected(workspace.projects.branches, (branches) => branches.get(project.id));
  const isMissing = useSelected(workspace.projects.missing, (missing) => missing.has(project.id));
  const machine = useMachineOf(project);
  // A function rather than a list, so labels and disabled flags are computed when a menu asks for
  // them, not at each render of the head.
  const entries = () => projectEntries(workspace, project);
  return (
    <ContextMenu entries={entries}>
      <div className="project" draggable>
        <ProjectMark project={project} />
        <h2
          data-short={shortName(project.name)}
          title={[machine, project.path || project.name].filter(Boolean).join(': ')}
        >
          <span className="name">{project.name}</span>
        </h2>
        <span className="doings">
          <IconButton label={`Search threads in ${project.name}`} icon={Search} onClick={onSearch} />
          <IconButton
            label={`New thread in ${project.name}`}
            icon={Plus}
            onClick={() => void workspace.newThread(project.id)}
          />
          <Menu entries={entries} trigger={<IconButton label={`More for ${project.name}`} icon={Ellipsis} />} />
        </span>
        {machine && (
          <button
            type="button"
            className="of-project cut"
            title="The machine that the project lies on"
            onClick={() => workspace.navigation.openSettings('vantles', project.vantleId)}
          >
            {machine}
          </button>
        )}
        {isMissing && (
          <button
            type="button"
            className="of-project cut"
            title={`${project.path} is not there`}
            onClick={() => workspace.navigation.editing.set({ kind: 'settings', id: project.id })}
          >
            Folder missing
          </button>
        )}
        {branch && !isMissing && (
          <button
            type="button"
            className="of-project cut"
            title="Scopes and branches"
            onClick={() => workspace.navigation.openProject(project.id)}
          >
            {branch}
          </button>
        )}
      </div>
    </ContextMenu>
  );
});

/** Two letters that stand for the project where there is no room for its name. */
function shortName(name: string): string {
  // Words start with a letter or digit and may go on with combining marks; NFC first joins an
  // accent to its letter where one character exists for both. A name without such words, like
  // “***”, is taken whole and gives “**”.
  const [first = name, second] = name.normalize('NFC').match(/[\p{L}\p{N}][\p{L}\p{N}\p{M}]*/gu) ?? [];
  // Destructuring a string goes by code points, so a letter outside the basic plane is not cut in
  // half.
  const [one = '', two = ''] = first;
  // Takes the start of the second word, or else the second character of the first: “My App” gives
  // “ma”, “Threads” gives “th”.
  const [other = two] = second ?? '';
  return (one + other).toLowerCase();
}
