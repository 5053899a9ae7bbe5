/*
 * Lists the names that one thread's programs would be started with, and lets the reader add,
 * replace or remove the thread's own. A launch preview gives the rows, while the thread's own
 * entries tell which left-out names can be edited here and which names are taken. Removal goes
 * through the shared object of `envSecretsOf`, whose version is passed to the fetch so that a
 * change brings fresh lists. Rows that come from the project lead to the settings page instead.
 */
import './secrets.css';
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { envFilePath } from '../../lib/secrets/project-env.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { Menu } from '../ui/menu.tsx';
import { FailedAnswer } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { envSecretsOf, envSubject } from './env-secrets.ts';
import { SecretValueDialog } from './secret-value-dialog.tsx';

/** The names that programs of the thread are started with, and whose they are. The thread's own win. */
export function ContextSecrets({ thread }: { thread: Thread }) {
  // The project may not be found, as the list can still be undefined; the section is then not
  // drawn.
  const project = useStore(useWorkspace().projects.list)?.find(({ id }) => id === thread.projectId);
  // Keyed by thread, so that another thread starts with fresh state. Without the key, a dialog
  // opened for one thread could go on to save into the next.
  return project && hasFolderHere(project) ? (
    <Secrets key={thread.id} thread={thread} projectName={project.name} />
  ) : null;
}

function Secrets({ thread: { id, projectId }, projectName }: { thread: Thread; projectName: string }) {
  const workspace = useWorkspace();
  const { api, asked, navigation } = workspace;
  const secrets = envSecretsOf(workspace);
  // Undefined means no dialog, `{}` a dialog that adds a name, and `{ name }` one that replaces
  // the value of that name.
  const [edited, setEdited] = useState<{ name?: string }>();
  const answer = useAnswer(
    id,
    () =>
      Promise.all([
        api.invoke('project:previewLaunchEnv', { projectId, threadId: id, directory: '' }),
        api.invoke('project:listThreadEnv', id),
      ]),
    useStore(secrets.version),
  );
  // Both lists are empty while there is no value, whether the answer is pending or failed. The
  // count and the "Nothing yet" text therefore test `answer?.value` themselves, or they would
  // report an empty thread too early.
  const [{ entries, skipped }, own] = answer?.value ?? [{ entries: [], skipped: [] }, []];
  const isOwn = (name: string) => own.some((entry) => entry.name === name);
  const remove = (name: string) =>
    asked.set({
      title: `Remove ${name} from this thread?`,
      text: 'Its value leaves the vault. What the project has under this name counts again.',
      confirm: 'Remove',
      // `change` raises the version after a failure too, so the rows are asked for again in both
      // cases.
      run: () => void secrets.change(() => api.invoke('project:removeThreadEnvEntry', id, name)),
    });
  const ownMenu = (name: string) => [
    { label: 'Replace…', run: () => setEdited({ name }) },
    { label: 'Remove…', run: () => remove(name) },
  ];
  return (
    <section className="context-secrets" aria-label="Secrets">
      <div className="label">
        <h2>Secrets</h2>
        {answer?.value && <span className="fact">{entries.length}</span>}
        <span className="push" />
        <button type="button" className="quiet small" onClick={() => setEdited({})}>
          <Plus className="i" />
          Add
        </button>
      </div>
      {answer?.failure !== undefined && <FailedAnswer of={answer} />}
      {answer?.value && entries.length + skipped.length === 0 && (
        <p>Nothing yet. What you add here reaches the terminals, actions and agents of this thread alone.</p>
      )}
      {entries.map(({ name, scope, ...place }) => {
        // Shown only for entries of the project. A `.env` at its root appears under the project's
        // name, while `apps/web/.env` appears as that path.
        const path = envFilePath(place);
        const line = (
          <button
            key={name}
            type="button"
            className="item"
            title={scope === 'thread' ? `${name}, of this thread` : `${name}, from ${path}`}
            onClick={
              scope === 'project' ? () => navigation.openSettings('secrets', envSubject(projectId, path)) : undefined
            }
          >
            <Mark name="done" label="Given to programs" />
            <code className="name">{name}</code>
            <span className="fact">{scope === 'thread' ? 'this thread' : path === '.env' ? projectName : path}</span>
          </button>
        );
        // The key is on both the button and the menu because either can be the outermost element
        // of the list.
        return scope === 'thread' ? <Menu key={name} trigger={line} entries={ownMenu(name)} /> : line;
      })}
      {skipped.map(({ name, reason }) => {
        const line = (
          <button
            key={name}
            type="button"
            className="item ended"
            title={reason}
            onClick={isOwn(name) ? undefined : () => navigation.openSettings('secrets')}
          >
            <Mark name="fail" label="Left out" />
            <code className="name">{name}</code>
            <span className="fact">left out</span>
          </button>
        );
        // A name that the thread holds itself can be replaced or removed here even when it is left
        // out. For others the settings open without a subject, since the row knows a name and a
        // reason but no file.
        return isOwn(name) ? <Menu key={name} trigger={line} entries={ownMenu(name)} /> : line;
      })}
      {[...new Set(skipped.map(({ reason }) => reason))].map((reason) => (
        <p key={reason}>{reason}</p>
      ))}
      {edited && (
        <SecretValueDialog
          title={edited.name === undefined ? 'A value for this thread' : `Replace ${edited.name}`}
          about="Programs of this thread get it in place of the project’s. Those that run already keep what they have."
          name={edited.name}
          taken={own.map(({ name }) => name)}
          save={(name, value) => api.invoke('project:setThreadEnvValue', id, name, value)}
          onClose={() => setEdited(undefined)}
        />
      )}
    </section>
  );
}
