/*
 * Lets the reader see and edit the values of one env file as text. `EnvTextEditor` fetches the
 * values and shows a waiting or failed state until it has them; `Editor` then works on a draft
 * that is stored on each edit. The text is parsed on every render to find faulty lines, names that
 * would go and values left empty. Saving sends the text along with the times at which its values
 * were stored, and if some changed elsewhere, the draft takes over the newer times and waits for a
 * second save.
 */
import { useState } from 'react';
import { errorText } from '../../lib/error-text.ts';
import { envAssignment, envFilePath, parseProjectEnvFile } from '../../lib/secrets/project-env.ts';
import { validateProcessEnvironmentVariable } from '../../lib/secrets/secret-names.ts';
import type { EnvFilePlace, EnvValues } from '../../lib/types/project-env.ts';
import { useWorkspace } from '../state/workspace.ts';
import { dropSecondClick } from '../ui/second-click.ts';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { envSecretsOf, envSubject, type EnvDraft } from './env-secrets.ts';

interface Props {
  projectId: string;
  place: EnvFilePlace;
  onClose: () => void;
}

/** The one place where values are shown. */
export function EnvTextEditor({ projectId, place, onClose }: Props) {
  const { api } = useWorkspace();
  // No version is passed here, unlike in the lists, so a change elsewhere or a window focus is no
  // cause to fetch the values again under a text being typed.
  const answer = useAnswer('', () => api.invoke('project:readEnvValues', projectId, place));
  if (!answer) return <WorkingLine>Opening the vault</WorkingLine>;
  if (answer.value === undefined)
    return (
      <StateLine
        mark="fail"
        action={
          <button type="button" className="quiet" onClick={onClose}>
            Close
          </button>
        }
      >
        {answer.failure}
      </StateLine>
    );
  return <Editor projectId={projectId} place={place} onClose={onClose} values={answer.value.entries} />;
}

function Editor({ projectId, place, onClose, values }: Props & { values: EnvValues['entries'] }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const secrets = envSecretsOf(workspace);
  const id = envSubject(projectId, envFilePath(place));
  // A draft left from before wins over the values just read. It brings its own older `from` along,
  // so changes made since it was begun can still be noticed on saving.
  const [{ text, from }, setDraft] = useState(() => secrets.drafts.get(id) ?? draftOf(values));
  // Both steps are needed: the map keeps the text when the component goes, and the state redraws
  // it.
  const change = (next: EnvDraft) => {
    secrets.drafts.set(id, next);
    setDraft(next);
  };
  // Ends the draft, after a completed save as well as on Cancel. Leaving the page in another way
  // keeps it.
  const close = () => {
    secrets.drafts.delete(id);
    onClose();
  };
  const [outrun, setOutrun] = useState<readonly string[]>([]);
  /** The text goes with its editor once it is saved: more of it would be lost. */
  const [isSaving, setSaving] = useState(false);
  const lines = parseProjectEnvFile(text);
  // Saved, such a line would count as gone.
  const faults = lines.flatMap((each) => {
    // Faulty is what the parser rejects, and also a well-formed assignment whose name is refused
    // for a process. Other kinds of line give `false` and drop out.
    const reason = each.kind === 'invalid' ? each.reason : each.kind === 'assignment' && refusalOf(each.name);
    return reason ? [{ line: each.line, reason }] : [];
  });
  // If a name stands twice, the later line wins: `A=1` followed by `A=2` counts as `2`.
  const typed = new Map(lines.flatMap((line) => (line.kind === 'assignment' ? [[line.name, line.value]] : [])));
  // With `A` stored as `x` and `B` as `y`, the text `A=` puts `B` in `removed` and `A` in
  // `emptied`. A null value has nothing to keep, so its name is not listed as emptied.
  const removed = values.filter(({ name }) => !typed.has(name)).map(({ name }) => name);
  const emptied = values.flatMap(({ name, value }) => (value !== null && typed.get(name) === '' ? name : []));

  const save = async () => {
    // Names whose text still equals the value read on opening, so that the call can tell edited
    // values from those that merely stand in the text.
    const unchanged = values.filter(({ name, value }) => typed.get(name) === value).map(({ name }) => name);
    setSaving(true);
    const outcome = await secrets.change(() =>
      api.invoke('project:applyEnvText', projectId, place, text, unchanged, from),
    );
    setSaving(false);
    // The failure was already reported; text and draft stay for another try.
    if (!outcome) return;
    const changed = Object.keys(outcome.outrun);
    // If `A` was read with time 5 and now has 9, `outrun` is `{ A: 9 }`. The draft's `from.A`
    // becomes 9, and the next save is measured against that newer time. Returning here keeps the
    // editor open.
    if (changed.length > 0) {
      // Whoever saves again has read that.
      change({ text, from: { ...from, ...outcome.outrun } });
      setOutrun(changed);
      return;
    }
    // The rest is saved at this point. The skipped lines go into a notice because the editor
    // closes right after, and its text with it.
    if (outcome.skipped.length > 0)
      notices.add({
        kind: 'info',
        message: 'Not every line could be kept.',
        details: outcome.skipped.map(({ line, reason }) => `Line ${line}: ${reason}`).join('\n'),
      });
    close();
  };
  return (
    <div className="env-editor">
      <textarea
        className="field"
        aria-label="Values"
        autoFocus
        readOnly={isSaving}
        autoComplete="off"
        spellCheck={false}
        wrap="off"
        rows={Math.min(Math.max(text.split('\n').length, 6), 24)}
        placeholder="NAME=value"
        value={text}
        onChange={(event) => change({ text: event.target.value, from })}
      />
      {faults.map(({ line, reason }) => (
        <StateLine key={line} mark="fail">
          Line {line}: {reason}.
        </StateLine>
      ))}
      {faults.length === 0 && removed.length > 0 && (
        <StateLine mark="review">Saving removes {removed.join(', ')}.</StateLine>
      )}
      {emptied.length > 0 && (
        <StateLine mark="review">
          A line without a value keeps the one that is stored: {emptied.join(', ')}. To take it away, remove the line.
        </StateLine>
      )}
      {lines.some(({ kind }) => kind === 'comment') && (
        <StateLine mark="review">The vault keeps no comments: what stands behind a # goes when you save.</StateLine>
      )}
      {outrun.length > 0 && (
        <StateLine mark="review">
          Nothing is saved yet: {outrun.join(', ')} changed elsewhere since you opened this text. Save again to put
          yours in place.
        </StateLine>
      )}
      <div className="answers" onClickCapture={dropSecondClick}>
        <button type="button" className="primary" disabled={faults.length > 0 || isSaving} onClick={() => void save()}>
          Save
        </button>
        <button type="button" className="quiet" onClick={close}>
          Cancel
        </button>
      </div>
    </div>
  );
}

/**
 * Turns the validator's exception into words for a fault line; undefined means that the name is
 * accepted.
 */
function refusalOf(name: string): string | undefined {
  try {
    validateProcessEnvironmentVariable(name);
    return undefined;
  } catch (error) {
    return errorText(error);
  }
}

/**
 * A null value, or one for which `envAssignment` gives nothing, becomes a bare `NAME=`. Each name
 * also carries its time of storage into `from`, which saving needs to notice changes made
 * elsewhere.
 */
function draftOf(values: EnvValues['entries']): EnvDraft {
  return {
    // A line without a value keeps what is stored.
    text: values.map(({ name, value }) => `${(value !== null && envAssignment(name, value)) || `${name}=`}\n`).join(''),
    from: Object.fromEntries(values.map(({ name, updatedAt }) => [name, updatedAt])),
  };
}
