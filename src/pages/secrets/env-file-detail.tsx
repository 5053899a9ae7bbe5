/*
 * Shows one env file kept for a project: its names, whether each value is still stored, and what a
 * program started in its folder would get. Writing, forgetting and removing are put as a question
 * first and then run through `secrets.change`, which reports a failure and raises the version that
 * the preview depends on. The editor and the dialogs hang on two pieces of state, which `close`
 * clears together. Text typed in the editor lives outside the component, in `secrets.drafts`, so
 * it outlasts both the editor and this page.
 */
import { Ellipsis, Plus } from 'lucide-react';
import { useState } from 'react';
import { envFilePath, missingWords } from '../../lib/secrets/project-env.ts';
import type { DescribedEnvFile, EnvFilePlace } from '../../lib/types/project-env.ts';
import type { Project } from '../../lib/types/project.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Mark } from '../ui/mark.tsx';
import { Menu } from '../ui/menu.tsx';
import { FailedAnswer, StateLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { envSecretsOf, envSubject } from './env-secrets.ts';
import { EnvTextEditor } from './env-text-editor.tsx';
import { ImportEnvDialog } from './import-env-dialog.tsx';
import { SecretValueDialog } from './secret-value-dialog.tsx';

interface Props {
  project: Project;
  file: DescribedEnvFile;
  /**
   * Called once the file is forgotten; a failed deletion leaves the page where it is.
   */
  onGone: () => void;
}

/** The names that one env file declares. Their values are shown only in its editor. */
export function EnvFileDetail({ project: { id: projectId, name: projectName }, file, onGone }: Props) {
  const workspace = useWorkspace();
  const { api, asked, notices } = workspace;
  const secrets = envSecretsOf(workspace);
  // Holds one choice at a time. Choosing the import while the editor is open takes the editor
  // away, but its draft stays in `secrets.drafts` and is offered again under "Go on".
  const [open, setOpen] = useState<'editor' | 'import' | 'value'>();
  // A name here opens the value dialog to replace that name, whatever `open` holds. With `open` at
  // `value` and no name here, the same dialog adds one.
  const [replaced, setReplaced] = useState<string>();
  const { group, fileName, entries } = file;
  // Just the two fields that locate the file; the calls don't need its entries.
  const place: EnvFilePlace = { group, fileName };
  const path = envFilePath(file);
  // Has to equal the id that the editor builds from the same project and place. Otherwise the
  // notice about unsaved text would not appear, and `remove` would leave the draft behind.
  const draft = envSubject(projectId, path);

  // Setting `asked` only puts the question; the file is written from `run`, once the reader
  // confirms.
  const write = () =>
    asked.set({
      title: `Write ${path} into ${projectName}?`,
      text: 'The file will name the values without holding them. Programs that the app starts get them. What stands there now is kept in .tdl/secrets.',
      confirm: 'Write',
      run: () =>
        void secrets
          .change(() => api.invoke('project:writeEnvFile', projectId, place))
          .then((answer) => {
            // No answer means that the failure was already reported, so no message about success
            // may follow.
            if (!answer) return;
            const { changed, backupPath } = answer;
            const copy = backupPath ? ` What stood there is kept in ${backupPath}.` : '';
            // The backup is mentioned only beside a change: with `.env` written and a copy kept,
            // the reader sees ".env is written. What stood there is kept in …", and otherwise
            // ".env is already as it should be."
            const message = changed ? `${path} is written.${copy}` : `${path} is already as it should be.`;
            notices.add({ kind: 'info', message });
          }),
    });
  const remove = () =>
    asked.set({
      title: `Forget ${path}?`,
      text: `Its values leave the vault. ${whatIsLeft(file)}`,
      confirm: 'Forget',
      run: () =>
        void secrets
          .change(() => api.invoke('project:deleteEnvFile', projectId, place))
          .then((files) => {
            // Undefined stands for a failure here, too. The draft and the page then stay, as the
            // file is still kept.
            if (!files) return;
            // The draft holds typed values, and it would come back as unsaved text if a file with
            // the same path were added to this project later.
            secrets.drafts.delete(draft);
            onGone();
          }),
    });
  const removeValue = (name: string) =>
    asked.set({
      title: `Remove ${name}?`,
      text: 'Its value leaves the vault.',
      confirm: 'Remove',
      // Needs no follow-up: the raised version refreshes the preview below, and a failure is
      // reported by `change`.
      run: () => void secrets.change(() => api.invoke('project:removeEnvEntry', projectId, place, name)),
    });
  // Serves the editor and both dialogs. Clearing `open` alone would leave the value dialog
  // standing after a replacement, because `replaced` opens it too.
  const close = () => {
    setOpen(undefined);
    setReplaced(undefined);
  };
  return (
    <Detail
      title={path}
      lead={`Kept for ${projectName}. Programs get these values when they start in ${group ? `${group}, or below it` : 'the project'}.`}
      actions={
        <>
          <button type="button" className="quiet" onClick={() => setOpen('import')}>
            Import from the file…
          </button>
          <Menu
            trigger={<IconButton label={`More for ${path}`} icon={Ellipsis} />}
            entries={[
              { label: 'Write it into the project…', disabled: entries.length === 0, run: write },
              { label: 'Forget…', apart: true, run: remove },
            ]}
          />
        </>
      }
    >
      <DetailHeading title="Values" fact={entries.length}>
        {open !== 'editor' && (
          <>
            <button type="button" className="quiet" onClick={() => setOpen('value')}>
              <Plus className="i" />
              Add a value
            </button>
            <button type="button" className="quiet" onClick={() => setOpen('editor')}>
              Show and edit
            </button>
          </>
        )}
      </DetailHeading>
      {open !== 'editor' && secrets.drafts.has(draft) && (
        <StateLine
          mark="review"
          action={
            <button type="button" className="plain" onClick={() => setOpen('editor')}>
              Go on
            </button>
          }
        >
          What you changed in the text is not saved yet.
        </StateLine>
      )}
      {open === 'editor' ? (
        <EnvTextEditor projectId={projectId} place={place} onClose={close} />
      ) : (
        entries.map(({ name, missing }) => (
          <div key={name} className="setting">
            <Mark name={missing ? 'fail' : 'done'} label={missing ? 'Missing' : 'Kept'} />
            <div>
              <code>{name}</code>
              {missing && <p className="fact">Its value is no longer stored. Set it again.</p>}
            </div>
            <button type="button" className="quiet" aria-label={`Replace ${name}`} onClick={() => setReplaced(name)}>
              Replace
            </button>
            <button type="button" className="quiet" aria-label={`Remove ${name}`} onClick={() => removeValue(name)}>
              Remove
            </button>
          </div>
        ))
      )}
      {entries.length === 0 && open !== 'editor' && (
        <StateLine mark="todo">No value yet. Import the project’s file, or add one.</StateLine>
      )}
      <Launch projectId={projectId} group={group} />
      {open === 'import' && <ImportEnvDialog projectId={projectId} place={place} onClose={close} />}
      {(open === 'value' || replaced !== undefined) && (
        <SecretValueDialog
          title={replaced === undefined ? `Add a value to ${path}` : `Replace ${replaced}`}
          about="Programs that run already keep what they were started with."
          name={replaced}
          taken={entries.map(({ name }) => name)}
          save={(name, value) => api.invoke('project:setEnvValue', projectId, place, name, value)}
          onClose={close}
        />
      )}
    </Detail>
  );
}

/** A name may come from another file that wins. */
function Launch({ projectId, group }: { projectId: string; group: string }) {
  const workspace = useWorkspace();
  // Rises with changes made in this window and whenever the window gains focus, so the preview
  // also follows what another instance of the app did.
  const version = useStore(envSecretsOf(workspace).version);
  // Asks for a start in the file's own folder, without a thread, so a thread's own values play no
  // part. The entries may come from other files, which is why each row names its file.
  const answer = useAnswer(
    `${projectId} ${group}`,
    () => workspace.api.invoke('project:previewLaunchEnv', { projectId, directory: group }),
    version,
  );
  // Without a value both lists are empty, so the heading then reads "gets 0".
  const { entries = [], skipped = [] } = answer?.value ?? {};
  return (
    <>
      <DetailHeading title={`What starts in ${group || 'the project'}`} fact={`gets ${entries.length}`} />
      {answer?.failure !== undefined && <FailedAnswer of={answer} />}
      {entries.map(({ name, ...place }) => (
        <div key={name} className="record">
          <code>{name}</code>
          <span className="push" />
          <span className="fact">{envFilePath(place)}</span>
        </div>
      ))}
      {missingWords(skipped).map((words) => (
        <StateLine key={words} mark="fail">
          Left out: {words}
        </StateLine>
      ))}
    </>
  );
}

/** In the project, once the vault has forgotten the values. */
function whatIsLeft({ importedFrom, writtenTo }: DescribedEnvFile): string {
  // Tested before `writtenTo`, so a file with both marks gets the sentence that also tells where
  // its former content is kept.
  if (importedFrom) return 'The file in the project only names them; what it held before is kept in .tdl/secrets.';
  return writtenTo ? 'The file in the project only names them.' : 'The file in the project stays as it is.';
}
