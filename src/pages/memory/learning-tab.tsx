/*
 * Shows the two switches for remembering and the state of Verdane, the outside service that may
 * decide what is worth keeping. The switches are drawn from the settings store and write back to
 * it, so they hold no state of their own. The state of Verdane comes from one first question and
 * from events after it. stateOf turns it into a mark and a sentence, and keyNote tells which key
 * is in use.
 */
import { useEffect, useState } from 'react';
import { keychainHelp } from '../../lib/secrets/keychain-help.ts';
import type { MemorySettings } from '../../lib/types/app-config.ts';
import type { VerdaneStatus } from '../../lib/types/verdane.ts';
import { SavedField } from '../settings/saved-field.tsx';
import { Setting } from '../settings/setting.tsx';
import { sentenceOf } from '../state/notices.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Frame } from '../ui/patterns/frame.tsx';
import type { MarkName } from '../ui/mark.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { Tick } from '../ui/tick.tsx';

/** Whether agents remember at all, and who finds what is worth remembering. */
export function LearningTab() {
  const { settings } = useWorkspace();
  const memory = useStore(settings.config)?.memory;
  // Until the configuration is there nothing is drawn, so no switch shows a guessed position.
  if (!memory) return null;
  // The patch goes onto the settings handed in as now, not onto those last drawn, so two quick
  // ticks do not undo each other.
  const change = (patch: Partial<MemorySettings>) =>
    void settings.change((now) => ({ memory: { ...now.memory, ...patch } }));
  return (
    <Frame>
      <div className="scroll">
        <div className="sheet-of-settings memory-learning">
          <h2>Where agents remember</h2>
          <Tick
            checked={memory.enabled}
            onChange={(enabled) => change({ enabled })}
            note="Agents and assistants are told what is remembered, and what you say for good is offered to you."
          >
            Remember in projects
          </Tick>
          <Tick
            checked={memory.chatEnabled}
            onChange={(chatEnabled) => change({ chatEnabled })}
            note="The same in chats outside projects."
          >
            Remember in chats
          </Tick>
          <h2>Verdane</h2>
          <Verdane />
        </div>
      </div>
    </Frame>
  );
}

function Verdane() {
  const { api, asked, notices } = useWorkspace();
  const [status, setStatus] = useState<VerdaneStatus | null>(null);
  const [failure, setFailure] = useState<string>();
  const [isChecking, setChecking] = useState(false);
  useEffect(() => {
    // Listens before it asks, so that a status sent while the question is under way is not missed.
    const stop = api.on('verdane:status', setStatus);
    api.invoke('verdane:getStatus').then(setStatus, (error: unknown) => setFailure(sentenceOf(error)));
    return stop;
  }, [api]);
  // The failure counts only while there is no status. One that comes by event later takes its
  // place.
  if (!status) return failure ? <StateLine mark="fail">{failure}</StateLine> : null;

  // A running check goes before the stored status, which may be about to change.
  const { mark, sentence } = isChecking ? { mark: 'run' as const, sentence: 'Asking Verdane' } : stateOf(status);
  const check = () => {
    setChecking(true);
    // The button is freed whether the check succeeds or fails. Its answer is not used here: what
    // is shown changes through verdane:status.
    void notices.attempt(() => api.invoke('verdane:check')).finally(() => setChecking(false));
  };
  const removeKey = () =>
    asked.set({
      title: 'Remove the Verdane key?',
      text: 'It leaves the vault. A small model of your agents decides then.',
      confirm: 'Remove',
      // Unlike saving a key, this sets no status itself. The field for a new key appears once
      // verdane:status names another source.
      run: () => void notices.attempt(() => api.invoke('verdane:clearKey')),
    });
  // A key kept on the device can only be removed here, so a new one takes a removal first. With a
  // key from elsewhere the field stays open, since one given here goes first.
  return (
    <>
      <p className="about-verdane">
        An outside service that decides which of your sentences is worth remembering. It gets your message, the one
        before it and the answer. Without it, or when it fails, a small model of your agent decides.
      </p>
      <StateLine
        mark={mark}
        action={
          status.hasAddress &&
          status.hasKey && (
            <button type="button" className="plain" disabled={isChecking} onClick={check}>
              Test it
            </button>
          )
        }
      >
        {sentence}
      </StateLine>
      {status.keySource === 'device' ? (
        <Setting name="API key" note="Kept in the vault. It is never shown again.">
          <button type="button" className="quiet" onClick={removeKey}>
            Remove
          </button>
        </Setting>
      ) : (
        <SavedField
          name="API key"
          note={keyNote(status, api.windowInfo.platform)}
          kind="secret"
          value=""
          placeholder="Kept in the vault"
          onSave={async (key) => setStatus(await api.invoke('verdane:setKey', key))}
        />
      )}
    </>
  );
}

const FALLBACK = 'A small model of your agent decides meanwhile.';

/**
 * Goes from what is missing to what went wrong: the address, the key, then the last request. With
 * both present, 'rate-limited' and the detail 'Too many requests' give the mark 'pause' and
 * 'Verdane wants a pause. Too many requests. A small model of your agent decides meanwhile.'
 */
function stateOf({ hasAddress, hasKey, availability, lastFailure, model }: VerdaneStatus): {
  mark: MarkName;
  sentence: string;
} {
  if (!hasAddress)
    return { mark: 'stop', sentence: 'This build names no address for Verdane, so nothing is sent to it.' };
  if (!hasKey) return { mark: 'todo', sentence: 'Not used: it needs a key.' };
  // Brings its own leading space, so that no gap is left in the sentence when there was no
  // failure.
  const why = lastFailure ? ` ${ended(lastFailure.detail)}` : '';
  switch (availability) {
    case 'rejected':
      return { mark: 'fail', sentence: `Verdane refused the last request.${why} ${FALLBACK}` };
    case 'rate-limited':
      return { mark: 'pause', sentence: `Verdane wants a pause.${why} ${FALLBACK}` };
    case 'unavailable':
      return { mark: 'fail', sentence: `Verdane does not answer.${why} ${FALLBACK}` };
    // Being ready is not enough for the mark 'done': a failure that is still noted goes first.
    case 'ready':
      return lastFailure
        ? { mark: 'fail', sentence: `Verdane’s last answer was of no use.${why} ${FALLBACK}` }
        : { mark: 'done', sentence: `Verdane decides${model ? `, with ${model}` : ''}.` };
    // Takes in whatever availability is not named above. Without a failure it means that nothing
    // was asked yet.
    default:
      return lastFailure
        ? { mark: 'fail', sentence: `Verdane’s answer was of no use.${why} ${FALLBACK}` }
        : { mark: 'todo', sentence: 'Verdane has a key and was not asked yet.' };
  }
}

/**
 * Adds a full stop only where the text has no end of its own: 'Timed out' becomes 'Timed out.',
 * while 'Timed out!' stays.
 */
const ended = (text: string): string => (/[.!?]$/.test(text) ? text : `${text}.`);

/**
 * Called only when no key lies on the device. A key from a variable or a utility is named first,
 * even where the keychain is missing, because that key works without it.
 */
function keyNote({ keySource, keySourceDetail, secureStorageAvailable }: VerdaneStatus, platform: string): string {
  if (keySource === 'environment')
    return `The key of the variable ${keySourceDetail} is used. One given here goes first.`;
  if (keySource === 'utility') return `The key of the utility ${keySourceDetail} is used. One given here goes first.`;
  return secureStorageAvailable
    ? 'It is kept when you leave the field.'
    : `No key can be kept here: this device’s keychain is missing or locked. ${keychainHelp(platform)}`;
}
