/*
 * Shows what an import would do to one env file and carries it out once confirmed. Opening the
 * dialog asks `project:importEnv` for a preview with `false` as its last argument. The names,
 * warnings and rewritten text shown come from that answer. Confirming sends the same project, path
 * and place with `true`, through `secrets.change`, and then reports the result as a notice.
 */
import { envFilePath } from '../../lib/secrets/project-env.ts';
import type { EnvFilePlace } from '../../lib/types/project-env.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { envSecretsOf } from './env-secrets.ts';

/** What the project's file becomes when the app takes over its values. */
export function ImportEnvDialog({
  projectId,
  place,
  onClose,
}: {
  projectId: string;
  place: EnvFilePlace;
  onClose: () => void;
}) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const secrets = envSecretsOf(workspace);
  const path = envFilePath(place);
  // The path is the key of the answer, and the final `false` asks for the preview alone. The
  // dialog holds no copy of it in state of its own.
  const answer = useAnswer(
    path,
    async () => (await api.invoke('project:importEnv', projectId, path, place, false)).preview,
  );
  // While the file is being read, or when reading failed, there is no value. The defaults then
  // leave the lists empty, which makes `unique` 0 and keeps the Import button from being ready.
  const {
    names = [],
    replaced = [],
    contested = [],
    isInGit,
    isShared,
    skipped = [],
    rewritten = '',
  } = answer?.value ?? {};
  // A file can name the same variable twice, so names are counted once each: A, B, A gives 2. The
  // button, the sentences and the notice all use this number, not the length of `names`.
  const unique = new Set(names).size;

  // Returns `false` when `secrets.change` yields no outcome, so no notice claims an import that
  // did not happen.
  const submit = async () => {
    const outcome = await secrets.change(() => api.invoke('project:importEnv', projectId, path, place, true));
    if (!outcome) return false;
    const { backupPath } = outcome;
    // Without a backup path this sentence stays empty, and the notice ends after the vault.
    const copy = backupPath ? ` What stood in the file is kept in ${backupPath}, which git leaves out.` : '';
    notices.add({
      kind: 'info',
      message: `${count(unique, 'value')} of ${path} ${unique === 1 ? 'lies' : 'lie'} in the vault now.${copy}`,
    });
    return true;
  };
  return (
    <FormDialog title={`Import ${path}`} confirm="Import" ready={unique > 0} onSubmit={submit} onClose={onClose}>
      {!answer && <WorkingLine>Reading the file</WorkingLine>}
      {answer?.failure !== undefined && <FailedAnswer of={answer} />}
      {answer?.value && (
        <>
          <p>
            {unique > 0
              ? `${count(unique, 'value')} ${unique === 1 ? 'goes' : 'go'} into the vault, from where all that starts here gets ${unique === 1 ? 'it' : 'them'}, and the file becomes this:`
              : 'No line of the file has a value to take over.'}
          </p>
          {unique > 0 && <pre className="env-preview">{rewritten}</pre>}
          {replaced.length > 0 && (
            <StateLine mark="review">Replaces what is kept for {[...new Set(replaced)].join(', ')}.</StateLine>
          )}
          {unique > 0 && isInGit && (
            <StateLine mark="review">
              Git has this file: once it is committed, colleagues and servers get the names without the values.
            </StateLine>
          )}
          {unique > 0 && isShared && (
            <StateLine mark="review">
              Others on this machine use this file, too: they will neither get the values nor be able to read the file.
            </StateLine>
          )}
          {[...Map.groupBy(contested, ({ from }) => from)].map(([from, both]) => (
            <StateLine key={from} mark="review">
              Other env files have {both.map(({ name }) => name).join(', ')}, too. Agents and terminals{' '}
              {from === path ? 'will get' : 'go on getting'} what {from} says.
            </StateLine>
          ))}
          {skipped.map(({ line, reason }) => (
            <p key={line} className="fact env-skipped">
              Line {line} stays as it is. {reason}.
            </p>
          ))}
        </>
      )}
    </FormDialog>
  );
}
