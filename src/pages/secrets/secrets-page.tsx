/*
 * Lists the env files of all open projects, grouped by project, and shows the chosen one beside
 * the list. Files that the app keeps and files merely found in a folder are merged into one array
 * of lines. Whether a line has a `file` decides its mark in the list and which detail is drawn:
 * `EnvFileDetail`, or `FoundFile` with its import. The choice is held as an id and looked up again
 * in each render, so it survives a new reading of the files.
 */
import './secrets.css';
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { envFilePath } from '../../lib/secrets/project-env.ts';
import type { DescribedEnvFile } from '../../lib/types/project-env.ts';
import type { SubjectProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Detail } from '../ui/patterns/frame.tsx';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import { EmptyPage, FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { AddEnvFileDialog } from './add-env-file-dialog.tsx';
import { EnvFileDetail } from './env-file-detail.tsx';
import { envPlaceOf, envSecretsOf, envSubject } from './env-secrets.ts';
import { ImportEnvDialog } from './import-env-dialog.tsx';

/** Opened at a file, as `envSubject` names it. */
export function SecretsPage({ subject }: SubjectProps) {
  const workspace = useWorkspace();
  const secrets = envSecretsOf(workspace);
  const list = useStore(workspace.projects.list) ?? [];
  // The last argument changes with the version of the secrets and with the number of projects, so
  // version 3 with 2 projects gives `3 2`. That ties the answer to both changes in the vault and
  // projects being opened or closed.
  const answer = useAnswer('', () => secrets.all(list), `${useStore(secrets.version)} ${list.length}`);
  // `subject` counts for the first render alone; after that the choice belongs to the page.
  const [chosenId, choose] = useState(subject);
  const [isAdding, setAdding] = useState(false);

  const all = answer?.value ?? [];
  // One flat array, with the kept files of a project before its found ones. `file: undefined` is
  // what marks a path as not imported.
  const lines = all.flatMap(({ project, files, found }) => [
    ...files.map((file) => ({ project, path: envFilePath(file), file })),
    ...found.map((path) => ({ project, path, file: undefined })),
  ]);
  // The project id is part of the id because two projects can both have a file at the same path.
  const idOf = ({ project, path }: (typeof lines)[number]) => envSubject(project.id, path);
  // An id that no longer matches, or none at all, falls back to the first line. `chosen` is
  // therefore undefined only when there are no lines, which is when the empty page shows. `onGone`
  // clears the id only if that file is still the chosen one, so a choice made in the meantime is
  // kept.
  const chosen = lines.find((line) => idOf(line) === chosenId) ?? lines[0];
  return (
    <List
      label="Secrets"
      search
      groups={[...Map.groupBy(lines, ({ project }) => project)].map(([project, own]) => ({
        name: project.name,
        items: own.map((line) => itemOf(idOf(line), line.path, line.file)),
      }))}
      chosen={chosen && idOf(chosen)}
      onChoose={choose}
      actions={
        <button type="button" className="quiet" disabled={all.length === 0} onClick={() => setAdding(true)}>
          <Plus className="i" />
          Add an env file
        </button>
      }
    >
      {!answer && <WorkingLine>Looking for env files</WorkingLine>}
      {answer?.failure !== undefined && <FailedAnswer of={answer} />}
      {answer?.value && !chosen && (
        <EmptyPage
          action={
            all.length > 0 ? (
              <button type="button" className="plain" onClick={() => setAdding(true)}>
                Add an env file
              </button>
            ) : (
              <button type="button" className="plain" onClick={() => void workspace.openFolder()}>
                Open a folder
              </button>
            )
          }
        >
          {all.length > 0
            ? 'The env files of your projects belong here. Programs get the values, which lie in a vault and not in the project.'
            : 'Open a project first: its env files are kept here.'}
        </EmptyPage>
      )}
      {chosen?.file && (
        <EnvFileDetail
          key={idOf(chosen)}
          project={chosen.project}
          file={chosen.file}
          onGone={() => choose((now) => (now === idOf(chosen) ? undefined : now))}
        />
      )}
      {chosen && !chosen.file && (
        <FoundFile key={idOf(chosen)} projectId={chosen.project.id} name={chosen.project.name} path={chosen.path} />
      )}
      {isAdding && (
        <AddEnvFileDialog
          projects={all.map(({ project }) => project)}
          first={chosen?.project.id}
          onAdded={choose}
          onClose={() => setAdding(false)}
        />
      )}
    </List>
  );
}

/**
 * Picks one of three looks: not imported, incomplete, or complete. One missing value is enough for
 * incomplete: with A set and B missing the fact reads `Incomplete`, with both set it is 2. A kept
 * file without entries counts as complete and shows 0.
 */
function itemOf(id: string, name: string, file: DescribedEnvFile | undefined): ListItem {
  if (!file) return { id, name, mark: 'todo', markLabel: 'Not kept by the app', fact: 'Not imported' };
  const also = file.entries.map((entry) => entry.name).join(' ');
  return file.entries.some(({ missing }) => missing)
    ? { id, name, also, mark: 'fail', markLabel: 'A value is missing', fact: 'Incomplete', tone: 'ended' }
    : { id, name, also, mark: 'done', markLabel: 'Kept in the vault', fact: file.entries.length };
}

/**
 * The detail of a file that is not imported yet. The dialog is mounted only while importing, so
 * each opening asks for a new preview. It takes a place rather than a path, hence `envPlaceOf`.
 */
function FoundFile({ projectId, name, path }: { projectId: string; name: string; path: string }) {
  const [isImporting, setImporting] = useState(false);
  return (
    <Detail
      title={path}
      lead={`In the folder of ${name}. Once its values are imported, they lie in the vault, and the file only names them.`}
      actions={
        <button type="button" className="primary" onClick={() => setImporting(true)}>
          Import…
        </button>
      }
    >
      {isImporting && (
        <ImportEnvDialog projectId={projectId} place={envPlaceOf(path)} onClose={() => setImporting(false)} />
      )}
    </Detail>
  );
}
