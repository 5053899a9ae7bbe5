/*
 * Asks whether to stop what an install waits for, as long as the shared `asks` store is true. The
 * app is asked for the blockers, and asked again when the waiting list or the status changes or
 * files were saved. With none left the question turns into a plain offer to install. Either answer
 * closes it, and so does `Updates` when the updater is neither waiting nor done downloading.
 */
import { useMemo, useState } from 'react';
import type { Work } from '../../lib/types/work.ts';
import { agentsByProject, otherWork } from '../../lib/workspace/work-words.ts';
import { someOf } from '../scopes/scope-facts.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Confirm } from '../ui/confirm.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { updatesOf } from './updates.ts';
import './updates.css';

export function InstallQuestion() {
  const asks = useStore(updatesOf(useWorkspace()).asks);
  // The blockers are asked for inside `Question`, so nothing is asked while it is not shown.
  return asks && <Question />;
}

/** What the install waits for, as it is now, and whether to stop that. */
function Question() {
  const workspace = useWorkspace();
  const updates = updatesOf(workspace);
  const waiting = useStore(updates.waiting);
  const status = useStore(updates.status);
  const [saves, setSaves] = useState(0);
  // The array stays the same one until one of the three changes, so a mere re-render does not look
  // like a change. `saves` is counted for this alone.
  const change = useMemo(() => [waiting, status, saves], [waiting, status, saves]);
  const answer = useAnswer('blockers', () => workspace.api.invoke('updater:blockers'), change);
  if (!answer) return null;
  const { value: blockers, failure } = answer;
  // False as well when the blockers could not be had: the failure is then shown, and confirming
  // still means `force`.
  const isFree = blockers?.work.length === 0;
  const save = (): void => void workspace.folders.saveAll().then(() => setSaves((count) => count + 1));
  return (
    <Confirm
      // What begins meanwhile makes another question of it, under the hand of who answers this one.
      key={String(isFree)}
      isUnasked
      title={blockers ? `Install ${blockers.version} now?` : 'Install the update now?'}
      confirm={isFree ? 'Install' : 'Stop it and install'}
      cancel={isFree ? 'Later' : 'Wait'}
      onAnswer={(confirmed) => {
        // Set first, so the question is gone before the install begins. Declining does nothing
        // beyond this.
        updates.asks.set(false);
        if (confirmed) void (isFree ? updates.install() : updates.force());
      }}
    >
      {isFree
        ? 'Nothing is in the way any more.'
        : blockers?.asked
          ? 'The app restarts by itself as soon as this has ended:'
          : 'This is still in the way:'}
      {blockers ? <InTheWay work={blockers.work} save={save} /> : <p>{failure}</p>}
    </Confirm>
  );
}

/**
 * Agents come first, grouped by project, then the phrases for other work, then answers and files
 * that are not saved. Only files can be saved from here; the blockers are asked for again
 * afterwards, which shortens the list.
 */
function InTheWay({ work, save }: { work: readonly Work[]; save: () => void }) {
  const answers = work.filter(({ kind }) => kind === 'answer').length;
  const files = work.filter(({ kind }) => kind === 'file').map(({ name }) => name);
  return (
    <ul className="in-the-way">
      {agentsByProject(work).map(([project, agents]) => (
        <li key={project}>
          <b>{project}</b>: {agents.map(({ name }) => name || 'New thread').join(', ')}
        </li>
      ))}
      {otherWork(work).map((phrase) => (
        <li key={phrase}>{phrase}</li>
      ))}
      {answers > 0 && <li>{count(answers, 'answer is', 'answers are')} not saved yet</li>}
      {files.length > 0 && (
        <li>
          {someOf(files)} {files.length === 1 ? 'is' : 'are'} not saved{' '}
          <button type="button" className="quiet" onClick={save}>
            Save
          </button>
        </li>
      )}
    </ul>
  );
}
