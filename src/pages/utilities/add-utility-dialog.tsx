/*
 * The dialog that adds a utility by hand: an MCP server, a skill or a web service, with the fields
 * that its kind needs. What is typed lives in two places, a form that is kept as unsaved work and
 * a local state for keys, and both are merged into one `form` that the checks, the test and the
 * adding read. An outcome is bound to the exact form that it was told of, so any edit to that form
 * hides it.
 */
import { useState } from 'react';
import type { UtilityScope } from '../../lib/types/utility.ts';
import { sentenceOf } from '../state/notices.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import type { MarkName } from '../ui/mark.tsx';
import { Pick } from '../ui/pick.tsx';
import { Segments } from '../ui/segments.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { TextBlock, TextLine } from '../ui/text-line.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { testServer } from './server-tools.tsx';
import { credentialFor, utilitiesOf } from './utilities.ts';
import {
  ADDED_KINDS,
  DEFAULT_VARIABLE,
  defaultDescription,
  defaultName,
  EMPTY_FORM,
  hasAddress,
  isComplete,
  isWeb,
  kindAndConfig,
  secretsOf,
  serverConfig,
  type UtilityForm,
} from './utility-form.ts';
import { ScopePick } from './utility-use.tsx';
import { KIND_NAMES, TRANSPORTS, webProvidersFor } from './utility-words.ts';

interface Props {
  projectId: string | undefined;
  onAdded: (utilityId: string) => void;
  onClose: () => void;
}

/**
 * The fields that are typed as text. The three left out are chosen from lists and change the form
 * directly.
 */
type TextField = Exclude<keyof UtilityForm, 'kind' | 'transport' | 'provider'>;

export function AddUtilityDialog({ projectId, onAdded, onClose }: Props) {
  const workspace = useWorkspace();
  // The project's id is part of the name, so each project has its own unfinished form. The scope
  // is kept with it and starts at the project if there is one.
  const unsaved = useUnsavedForm<typeof EMPTY_FORM & { scope: UtilityScope }>(`new utility ${projectId ?? ''}`, {
    ...EMPTY_FORM,
    scope: projectId ? { level: 'project', projectId } : { level: 'global' },
  });
  const { scope, ...kept } = unsaved.form;
  // Keys stand in these, and are written down nowhere but in the vault.
  const [guarded, setGuarded] = useState({ secret: '', variables: '', headers: '' });
  // The guarded values are spread last, so they win over the empty ones that come with the form.
  const form: UtilityForm = { ...kept, ...guarded };
  // The keys are in this text too, so that a changed key also outdates an outcome. The scope is
  // not, as a test does not depend on it.
  const written = JSON.stringify(form);
  // Shown only while the form is still the one that it speaks of.
  const [outcome, setOutcome] = useState<{ of: string; mark: MarkName; sentence: string }>();
  // `written` is the text from the render in which a test or an adding began. If the form is
  // edited before the answer comes, the outcome is stored under the old text and stays hidden,
  // unless the edit is undone.
  const tell = (mark: MarkName, sentence: string) => setOutcome({ of: written, mark, sentence });
  const told = outcome?.of === written ? outcome : undefined;
  const field = (key: TextField) => ({
    value: form[key],
    // Sends the secret, the variables and the headers to the local state and everything else to
    // the kept form. A new field that may hold a key must be added to `guarded`, or it is kept
    // with the rest.
    onChange: (value: string) =>
      key in guarded ? setGuarded((now) => ({ ...now, [key]: value })) : unsaved.change({ [key]: value }),
  });
  const { kind } = form;
  // A blank name falls back to the default one. That may be empty as well, which is why the dialog
  // also checks the name before it is ready.
  const name = form.name.trim() || defaultName(form);
  // A key typed under another kind stays in the state when the kind becomes a skill, so the kind
  // is checked too.
  const hasSecret = kind !== 'skill' && form.secret !== '';

  // Tells by its result whether the adding went through. A failure is shown in the form and turned
  // into false instead of being thrown.
  async function add(isShown: Shown): Promise<boolean> {
    try {
      const added = await utilitiesOf(workspace).add(
        { ...kindAndConfig(form), name, description: form.description.trim() || defaultDescription(form), scope },
        secretsOf(form).map(credentialFor),
      );
      // Read after the wait, as the dialog may have been closed meanwhile. The utility is then
      // added all the same, but the caller is not told to go to it.
      if (added && isShown.current) onAdded(added.id);
      return true;
    } catch (error) {
      tell('fail', sentenceOf(error));
      return false;
    }
  }

  // Tries the server with the form as it stands, keys included, so nothing has to be added first.
  // The running mark disables the button until an outcome replaces it or the form is edited. A
  // server that wants a sign-in counts as reached, not as failed, since that sign-in takes place
  // after the adding.
  async function test(): Promise<void> {
    tell('run', 'Connecting and asking for its tools');
    const credentials = secretsOf(form).map(({ variable, value }) => ({ environmentVariable: variable, value }));
    const result = await testServer(workspace.api, { kind: 'draft', config: serverConfig(form), credentials });
    if (result.ok) tell('done', `It answers, and has ${count(result.tools.length, 'tool')}.`);
    else if (result.needsAuthorization) tell('todo', 'It answers, and wants a sign-in. Add it, then authorize it.');
    else tell('fail', result.error);
  }

  // A change of kind also resets the provider, because the choice of services depends on the kind
  // and the old one may not be among them. The result of `add` goes to `unsaved.settle`, while
  // cancelling drops the unfinished form.
  return (
    <FormDialog
      title="Add a utility"
      confirm="Add it"
      ready={name !== '' && isComplete(form)}
      onSubmit={(isShown) => add(isShown).then(unsaved.settle)}
      onCancel={unsaved.drop}
      onClose={onClose}
    >
      <div className="utility-form">
        <div className="line">
          <Segments
            label="Kind"
            choices={ADDED_KINDS.map((value) => ({ value, label: KIND_NAMES[value] }))}
            value={kind}
            onChange={(next) => unsaved.change({ kind: next, provider: 'exa' })}
          />
        </div>
        <TextLine label="Name" {...field('name')} autoFocus maxLength={120} placeholder={defaultName(form)} />
        <TextLine
          label="Description"
          {...field('description')}
          maxLength={2000}
          placeholder={defaultDescription(form) || 'What agents find it by'}
        />
        {kind === 'mcp' && (
          <div className="line">
            Reached by
            <Segments
              label="Reached by"
              choices={TRANSPORTS}
              value={form.transport}
              onChange={(transport) => unsaved.change({ transport })}
            />
          </div>
        )}
        {isWeb(form) && (
          <div className="line">
            Service
            <Pick
              label="Service"
              choices={webProvidersFor(kind)}
              value={form.provider}
              onChange={(provider) => unsaved.change({ provider })}
            />
          </div>
        )}
        {kind === 'mcp' && !hasAddress(form) && (
          <>
            <TextLine label="Command" {...field('command')} placeholder="npx -y some-mcp-server" />
            <TextBlock label="Variables" spellCheck={false} {...field('variables')} rows={2} placeholder="NAME=value" />
          </>
        )}
        {hasAddress(form) && (
          <>
            <TextLine
              label="Address"
              {...field('address')}
              placeholder={kind === 'mcp' ? 'https://example.com/mcp' : 'https://'}
            />
            <TextBlock label="Headers" spellCheck={false} {...field('headers')} rows={2} placeholder="Name: value" />
          </>
        )}
        {kind === 'skill' ? (
          <textarea
            className="field"
            spellCheck={false}
            aria-label="Instructions"
            rows={10}
            placeholder="Its instructions, in Markdown"
            value={form.instructions}
            onChange={({ target }) => unsaved.change({ instructions: target.value })}
          />
        ) : (
          <TextLine
            label="Key or token"
            {...field('secret')}
            type="password"
            autoComplete="off"
            placeholder="Kept in the vault"
          />
        )}
        {hasSecret && (kind === 'mcp' || hasAddress(form)) && (
          <TextLine label="Its variable" {...field('variable')} placeholder={DEFAULT_VARIABLE} />
        )}
        <div className="line">
          Offered in
          <ScopePick value={scope} onChange={(next) => unsaved.change({ scope: next })} />
        </div>
        {kind === 'mcp' && (
          <div className="line">
            Before it is added
            <button
              type="button"
              className="plain"
              disabled={!isComplete(form) || told?.mark === 'run'}
              onClick={() => void test().catch((error: unknown) => tell('fail', sentenceOf(error)))}
            >
              Test it
            </button>
          </div>
        )}
        {told && <StateLine mark={told.mark}>{told.sentence}</StateLine>}
      </div>
    </FormDialog>
  );
}
