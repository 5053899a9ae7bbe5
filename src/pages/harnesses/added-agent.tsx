/*
 * Two dialogs for agents: a form that adds or changes one, and a list of its ways to sign in. The
 * form's draft lives in `useUnsavedForm`, except for arguments that seem to hold a key, which stay
 * in component state. Submitting splits the arguments, saves, and reloads the harnesses before the
 * draft is settled. The sign-in dialog asks for the agent's status, offers the methods it gets,
 * and closes itself after a successful sign-in.
 */
import { Dialog } from '@base-ui/react/dialog';
import { useState } from 'react';
import { joinArguments, splitArguments } from '../../lib/commands/argument-list.ts';
import { holdsKnownKey } from '../../lib/secrets/redaction.ts';
import type { AcpAgentStatus, AcpAuthMethod } from '../../lib/types/providers/acp-agent.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { useIsShown } from '../ui/use-is-shown.ts';
import { useUnsavedForm } from '../ui/use-unsaved.ts';

/** Adds an agent, or changes one. */
export function AddedAgentDialog({ agent, onClose }: { agent?: AcpAgentStatus; onClose: () => void }) {
  const { harnesses } = useWorkspace();
  const { knownAgents } = useStore(harnesses.added.settings);
  // Arguments are edited as one line of text: joined here, split again on submit. Without an agent
  // the fields start empty.
  const saved = {
    name: agent?.name ?? '',
    command: agent?.command ?? '',
    updateCommand: agent?.updateCommand ?? '',
    args: joinArguments(agent?.args ?? []),
  };
  const { form, change, drop, settle } = useUnsavedForm(`agent ${agent?.id ?? 'new'}`, saved);
  const { name, command, updateCommand } = form;
  // Those with a key in them are written down nowhere.
  const [guarded, setGuarded] = useState<string>();
  // While `guarded` is set it hides the arguments in the form, so the field shows what was typed
  // and not what the draft holds.
  const args = guarded ?? form.args;
  const setArgs = (next: string) => {
    // A text with a key goes to `guarded`, and the draft gets the saved arguments instead. Typing
    // "--api-key" still lands in the draft; with " abc" after it the text moves to `guarded`, and
    // deleting that moves it back.
    setGuarded(holdsKey(next) ? next : undefined);
    change({ args: holdsKey(next) ? saved.args : next });
  };

  // Overwrites the four fields with those of the known agent. `guarded` has to be cleared as well,
  // or it would go on hiding the new arguments.
  const startFrom = (chosen: string) => {
    const known = knownAgents.find((each) => each.name === chosen);
    if (!known) return;
    setGuarded(undefined);
    change({
      name: known.name,
      command: known.command,
      updateCommand: known.updateCommand ?? '',
      args: joinArguments(known.args),
    });
  };
  const submit = async () => {
    // The id is sent only when an existing agent is changed; spreading undefined adds nothing. An
    // update command that is blank after trimming becomes null.
    await harnesses.added.save({
      ...(agent && { id: agent.id }),
      name: name.trim(),
      command: command.trim(),
      args: splitArguments(args),
      updateCommand: updateCommand.trim() || null,
    });
    // Part of the promise that `settle` waits for, so a failed save or reload leaves the draft
    // unsettled.
    await harnesses.reload();
  };

  return (
    <FormDialog
      title={agent ? `Change ${agent.name}` : 'Add an ACP agent'}
      confirm={agent ? 'Save' : 'Add'}
      ready={Boolean(name.trim() && command.trim())}
      onSubmit={() => submit().then(settle)}
      onCancel={drop}
      onClose={onClose}
    >
      {!agent && <p className="why">Any program that speaks the Agent Client Protocol can work in your threads.</p>}
      {!agent && knownAgents.length > 0 && (
        <div className="line">
          Start from
          <Pick
            label="Start from"
            className="pick boxed"
            value=""
            onChange={startFrom}
            choices={knownAgents.map((known) => ({ value: known.name, label: known.name }))}
          />
        </div>
      )}
      <TextLine label="Name" autoFocus maxLength={80} value={name} onChange={(next) => change({ name: next })} />
      <TextLine label="Command" className="field code" value={command} onChange={(next) => change({ command: next })} />
      <TextLine label="Arguments" className="field code" value={args} onChange={setArgs} />
      {holdsKey(args) && (
        <p className="why">
          Arguments are kept as plain text. Leave the key out, and sign in to the agent once it is added.
        </p>
      )}
      <TextLine
        label="Update with"
        className="field code"
        value={updateCommand}
        onChange={(next) => change({ updateCommand: next })}
      />
    </FormDialog>
  );
}

function holdsKey(args: string): boolean {
  // Besides known keys, a telling word counts once a value follows it. "--token=abc" and "--token
  // abc" match; "--token" alone and "--token --verbose" don't, because the next character after
  // the gap must not be a dash.
  return holdsKnownKey(args) || /(?:key|token|secret|password)[ =]+[^\s-]/i.test(args);
}

/** The agent tells its ways to sign in, and does it itself. */
export function AgentSignIn({ agent, onClose }: { agent: AcpAgentStatus; onClose: () => void }) {
  const { harnesses } = useWorkspace();
  // The id of the method in progress. While it is set, the buttons of all methods are disabled,
  // and the one with this id says so in its label.
  const [trying, setTrying] = useState<string | null>(null);
  const isShown = useIsShown();
  const answer = useAnswer(agent.id, () => harnesses.added.authStatus(agent.id));
  // Until the answer has a value, `state` is undefined and `methods` empty, so neither the hint
  // about a missing sign-in nor the one about being signed in appears.
  const { methods = [], state, detail } = answer?.value ?? {};
  const signIn = async (method: AcpAuthMethod) => {
    setTrying(method.id);
    const done = await harnesses.added.signIn(agent.id, method.id);
    // Reset whether or not the sign-in succeeded, so that another method can be tried if the
    // dialog stays open.
    setTrying(null);
    // It may take minutes, and the agent's own form be open by then.
    if (done && isShown.current) onClose();
  };
  return (
    <Dialog.Root
      open
      onOpenChange={(open) => {
        // `open` is fixed, so the dialog goes away only when the parent stops rendering it in
        // answer to this call.
        if (!open) onClose();
      }}
    >
      <Dialog.Portal>
        <Dialog.Backdrop className="backdrop" />
        <Dialog.Popup className="dialog form-dialog">
          <Dialog.Title>Sign in to {agent.name}</Dialog.Title>
          {!answer && <WorkingLine>Asking the agent</WorkingLine>}
          {answer?.failure && <FailedAnswer of={answer} />}
          {state && methods.length === 0 && (
            <p className="why">
              {state === 'authenticated'
                ? 'This agent needs no sign-in here.'
                : (detail ?? 'The agent did not answer.')}
            </p>
          )}
          {state === 'authenticated' && methods.length > 0 && (
            <p className="why">You are signed in. Sign in again to change the account.</p>
          )}
          {methods.map((method) => (
            <div key={method.id} className="line">
              <span>
                <b>{method.name}</b>
                {method.description && (
                  <>
                    <br />
                    {method.description}
                  </>
                )}
              </span>
              <button
                type="button"
                className="plain"
                aria-label={`Sign in: ${method.name}`}
                disabled={trying !== null}
                onClick={() => void signIn(method)}
              >
                {trying === method.id ? 'Signing in' : 'Sign in'}
              </button>
            </div>
          ))}
          <div className="answers">
            <Dialog.Close className="quiet">Close</Dialog.Close>
          </div>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
