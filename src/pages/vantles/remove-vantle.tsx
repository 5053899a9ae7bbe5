import { useEffect, useState } from 'react';
import type { PresentedVantleEntry } from '../../lib/types/vantle.ts';
import { VANTLE_ACCOUNTS_FOLDER, VANTLE_MIRRORED_GIT_IDENTITY } from '../../lib/vantles/layout.ts';
import { assistantsOf } from '../assistants/assistants.ts';
import { unsavedPathsOn } from '../files/unsaved-texts.ts';
import { agentName } from '../harnesses/harness-facts.ts';
import { someOf } from '../scopes/scope-facts.ts';
import { UnsavedFiles } from '../scopes/unsaved-files.tsx';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { vantlesOf } from './vantles.ts';

/** Takes a machine from the list, after a look at what it leaves behind. */
export function RemoveVantle({ vantle, onClose }: { vantle: PresentedVantleEntry; onClose: () => void }) {
  const workspace = useWorkspace();
  const { api, folders, harnesses, keptTexts } = workspace;
  const vantles = vantlesOf(workspace);
  const { id, name } = vantle;
  const assistants = (useStore(assistantsOf(workspace).list)?.value ?? []).filter(
    ({ execution }) => execution?.vantleId === id,
  );
  const rows = useStore(harnesses.rows);
  const projects = (useStore(workspace.projects.list) ?? []).filter(({ vantleId }) => vantleId === id);
  useEffect(() => {
    if (!harnesses.rows.get()) void harnesses.load();
  }, [harnesses]);
  const probe = useSelected(vantles.peeks, (peeks) => peeks.get(id)?.probe);
  const isChecking = useSelected(vantles.checking, (checking) => checking.has(id));
  const [keeps, setKeeps] = useState(false);
  const [, setSaves] = useState(0);
  // Nobody has to wait for a machine that is known to be gone.
  const copied = useAnswer(probe ? id : '', async () => (probe ? api.invoke('vantle:copiedAccounts', id) : null));
  const { harnessIds, hasGitKey } = copied?.value ?? {};
  const signIns = [
    ...(harnessIds ?? []).map((harnessId) =>
      harnessId === null ? 'an account that this computer does not have' : agentName(rows, harnessId),
    ),
    ...(hasGitKey ? ['GitHub'] : []),
  ];
  const deletes = signIns.length > 0 && !keeps;
  /** Of each project, the window holds only the latest threads. */
  const threadsThere = async () =>
    (await api.invoke('thread:listAll')).filter(({ settings }) => settings?.vantleId === id);
  /** Those of projects here, whose work may be nowhere else. */
  const guests = useAnswer(id, async () =>
    (await threadsThere()).filter(
      ({ projectId, settings, archived }) =>
        settings?.vantlePath && !archived && !projects.some((project) => project.id === projectId),
    ),
  );
  const titles = guests?.value?.map(({ title }) => title) ?? [];
  const save = async () => {
    await folders.saveOf(await threadsThere());
    setSaves((count) => count + 1);
  };
  const remove = async () => {
    await api.invoke('vantle:remove', id, deletes);
    keptTexts.forgetOf(id);
    await vantles.load();
  };
  return (
    <FormDialog
      harmful
      title={`Remove ${name}?`}
      confirm="Remove"
      ready={guests !== null && copied !== null && (probe !== undefined || !isChecking)}
      onClose={onClose}
      onSubmit={remove}
    >
      <p className="why">Its keys are deleted here. Work that goes on there is not stopped.</p>
      {projects.length > 0 && (
        <p className="why">
          {someOf(projects.map((project) => project.name))} {projects.length === 1 ? 'lies' : 'lie'} on no other
          machine. To go on, add this one again and open the folder there.
        </p>
      )}
      {assistants.length > 0 && (
        <p className="why">
          {someOf(assistants.map((assistant) => assistant.name))} {assistants.length === 1 ? 'works' : 'work'} there,
          and can’t until you choose another machine.
        </p>
      )}
      {titles.length > 0 && (
        <p className="why">
          What {titles.length === 1 ? 'this thread has' : 'these threads have'} not pushed lies on {name} alone:{' '}
          {someOf(titles)}. Move {titles.length === 1 ? 'it' : 'them'} to this computer first to bring the work here.
        </p>
      )}
      <UnsavedFiles files={unsavedPathsOn(keptTexts, id)}>
        {probe && (
          <button type="button" className="quiet" onClick={() => void save()}>
            Save first
          </button>
        )}
      </UnsavedFiles>
      {signIns.length > 0 && (
        <Tick
          checked={deletes}
          onChange={(checked) => setKeeps(!checked)}
          note={`Of ${new Intl.ListFormat('en').format(signIns)}.`}
        >
          Delete the sign-ins that were copied there
        </Tick>
      )}
      {copied && !copied.value && !isChecking && (
        <p className="why">
          {name} does not answer. Sign-ins that were copied there stay: those of agents in{' '}
          <code>~/{VANTLE_ACCOUNTS_FOLDER}</code>, and a key for GitHub in <code>~/{VANTLE_MIRRORED_GIT_IDENTITY}</code>
          .
        </p>
      )}
    </FormDialog>
  );
}
