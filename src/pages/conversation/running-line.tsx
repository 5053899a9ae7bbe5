import { type ReactNode, useState } from 'react';
import {
  type AgentProviderIssueKind,
  classifyProviderIssue,
  isOversizedRequestError,
  isUsageResetWaitIssue,
  isUnknownModel,
  type ProviderIssue,
  REFUSED_KEY_MESSAGE,
  UNAVAILABLE_MODEL,
} from '../../lib/providers/provider-issue.ts';
import { PI_AGENT_ID } from '../../lib/agents.ts';
import { isReroruvCustomProviderId } from '../../lib/providers/custom-provider-id.ts';
import { CUT_ANSWER } from '../../lib/conversation/cut-answer.ts';
import { resolveThreadBoundScope } from '../../lib/workspace/bound-scope.ts';
import { brokeOff } from '../../lib/workspace/thread-needs.ts';
import { directoryOf } from '../../lib/workspace/former-directories.ts';
import { advisesRepair } from '../../lib/workspace/scope-worktree-health.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import { MOST_TRIES } from '../../lib/workspace/thread-tries.ts';
import { settingsOfTurn } from '../../lib/workspace/turn-model.ts';
import { toolKindOf } from '../../lib/conversation/tool-names.ts';
import type { SessionStatus } from '../../lib/types/session.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRemoteVantleId, runsOnVantle } from '../../lib/vantles/vantle.ts';
import type { WaitingCard } from '../state/cards.ts';
import type { Conversation } from '../state/conversation.ts';
import { nameOf } from '../files/path-names.ts';
import { signsInHere } from '../harnesses/harness-facts.ts';
import { useStageFailed } from '../planning/planned.ts';
import { providerKey } from '../providers/providers.ts';
import { goesOnAt } from '../state/pauses.ts';
import { isReady } from '../state/settings-for-new.ts';
import { useSelected, useStore } from '../state/store.ts';
import { markOfCard } from '../state/waiting.ts';
import { useWorkspace } from '../state/workspace.ts';
import { CommandText } from '../ui/command-text.tsx';
import { Mark, type MarkName } from '../ui/mark.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { useLate } from '../ui/state-line.tsx';
import { Scale } from '../ui/scale.tsx';
import { clock, timesInWords, wait } from '../ui/times.ts';
import { useNow, useWhen } from '../ui/use-now.ts';
import { vantlesOf } from '../vantles/vantles.ts';
import { canSummarise } from './can-summarise.ts';
import { Failure } from './failure.tsx';
import { RunningFigures } from './figures.tsx';
import { SavedReset } from './saved-reset.tsx';
import { firstLine } from './steps/step-row.tsx';
import { stepAtWork } from './steps/step-at-work.ts';
import { lineOf } from './steps/tool-line.ts';
import { endOf, goesOnInWords, standsStill } from './told-below.ts';
import type { Turn } from './turns.ts';

/** Models think for this long without a word, but seldom longer. */
const USUAL_SILENCE_MS = 60_000;
/** Commands that say nothing are common, and most are over by then. */
const USUAL_COMMAND_MS = 10 * 60_000;

/** Failures that another account may not have. */
const OF_AN_ACCOUNT: readonly AgentProviderIssueKind[] = ['authentication', 'billing', 'quota', 'rate_limit'];

/** What happens in the thread right now, what it has cost, and how to stop it. */
export function RunningLine({
  thread,
  conversation,
  turn,
  cards,
}: {
  thread: Thread;
  conversation: Conversation;
  turn: Turn | undefined;
  cards: readonly WaitingCard[];
}) {
  const status = useStore(conversation.status);
  const isSending = useStore(conversation.isSending);
  const shown = useWorkspace().threads.withTurn(thread);
  const busy = isThreadBusyStatus(shown.status);
  const waiting = shown.status === 'awaiting_approval';
  const now = useNow(busy || waiting ? 1_000 : null);
  // A Vantle out of reach takes no answer.
  const note = !waiting || runsOnVantle(settingsOfTurn(thread)) ? status?.note : undefined;

  if (!busy && !waiting && isSending) return <Sending thread={thread} turn={turn} />;
  // The conversation is summarised between two turns.
  if (!busy && !waiting && status?.state === 'working' && note)
    return (
      <Strip mark="run">
        <span className="now cut">{note}</span>
      </Strip>
    );
  if (!busy && !waiting) return <Standstill thread={thread} status={status} conversation={conversation} turn={turn} />;
  const refusal = status?.state === 'waiting' ? status.issue : undefined;
  const began = status?.startedAt ?? thread.statusAt;
  const silentMs = now - Math.max(began, conversation.heardAt);
  const tasks = turn?.items.findLast((item) => item.kind === 'tasks')?.tasks;
  const done = tasks?.filter((task) => task.status === 'completed').length ?? 0;
  return (
    <Strip mark={waiting ? markOfCard(cards[0]) : thread.status === 'planning' ? 'plan' : 'run'}>
      {/* A note, or why an agent waits, is whole sentences, whose end may matter most. */}
      <span className={note || refusal ? 'now reason' : 'now cut'}>
        {waiting ? (
          <Waiting thread={thread} note={note} />
        ) : refusal ? (
          retrying(refusal, now)
        ) : (
          (note ?? status?.activity?.label ?? doing(turn, directoryOf(thread), silentMs))
        )}
      </span>
      {tasks && (
        <>
          <Scale
            value={done / tasks.length}
            ticks={Math.min(tasks.length, 20)}
            label={`${done} of ${tasks.length} tasks done`}
          />
          <span className="fact">
            {done} of {tasks.length}
          </span>
        </>
      )}
      <span className="push" />
      <Try thread={thread} />
      <span className="fact usage">
        <span>{clock(now - began)}</span>
        <RunningFigures
          thread={thread}
          conversation={conversation}
          rate={silentMs < USUAL_SILENCE_MS ? conversation.rateAt(now) : undefined}
        />
      </span>
      <StopButton key={thread.id} thread={thread} />
    </Strip>
  );
}

/** Which one it is, or will be, of those that the app begins by itself. */
function Try({ thread: { lostTurns } }: { thread: Thread }) {
  return (
    Boolean(lostTurns) && (
      <span className="fact">
        Try {(lostTurns ?? 0) + 1} of {MOST_TRIES}
      </span>
    )
  );
}

function StopButton({ thread, lasts = false }: { thread: Thread; lasts?: boolean }) {
  const workspace = useWorkspace();
  const [isStopping, setIsStopping] = useState(false);
  const stop = async () => {
    setIsStopping(true);
    await workspace.stopTurn(thread);
    setIsStopping(lasts);
  };
  return (
    <button type="button" className="quiet" disabled={isStopping} onClick={() => void stop()}>
      {isStopping ? 'Stopping' : 'Stop'}
    </button>
  );
}

function Waiting({ thread, note }: { thread: Thread; note: string | undefined }) {
  const { waiting } = useWorkspace();
  const isAnswered = useSelected(waiting.answered, (threads) => threads.has(thread.id));
  const asks = note ?? 'Waiting for your answer';
  const comes = 'Your answer is on its way';
  return isAnswered ? <Late before={asks}>{note ? `${comes}. ${note}` : comes}</Late> : asks;
}

function Late({ before, children }: { before: string; children: string }) {
  return useLate() ? children : before;
}

/** A machine that is slow to answer, out of reach or not set up yet keeps a message for a while. */
function Sending({ thread, turn }: { thread: Thread; turn: Turn | undefined }) {
  const isLate = useLate();
  const vantles = vantlesOf(useWorkspace());
  const machine = useSelected(vantles.registry, () => vantles.named(thread.settings?.vantleId ?? ''));
  return (
    isLate && (
      <Strip mark="run">
        <span className="now cut">{machine?.kind === 'ssh' ? `Connecting to ${machine.name}` : 'Sending'}</span>
        <span className="push" />
        {/* A stopped message still waits for the machine to answer. The next one can be stopped, too. */}
        <StopButton key={turn?.id} thread={thread} lasts />
      </Strip>
    )
  );
}

/** A turn that failed or waits for better times says so, with the next step. */
function Standstill({
  thread,
  status,
  conversation,
  turn,
}: {
  thread: Thread;
  status: SessionStatus | null;
  conversation: Conversation;
  turn: Turn | undefined;
}) {
  const workspace = useWorkspace();
  const { api, catalogs, composer, notices, harnesses, terminals, navigation, pauses, scopes, settings } = workspace;
  const refusal = useStore(conversation.failure);
  const issue = status?.issue;
  const again = useSelected(settings.config, (config) => goesOnAt(thread, issue, config)) ?? 0;
  const paused = thread.status === 'working-paused';
  const now = useNow(paused ? 60_000 : null);
  const when = useWhen();
  const rows = useStore(harnesses.rows) ?? [];
  // Who is signed in on another machine isn't known here.
  const signIns = isRemoteVantleId(thread.settings?.vantleId) ? [] : rows;
  const hasAgents = useSelected(catalogs.list, (list) =>
    list.some((each) => each.harnessId !== thread.settings?.harnessId && isReady(each, signIns)),
  );
  const hasModels = useSelected(catalogs.list, (list) =>
    list.some((each) => each.harnessId === thread.settings?.harnessId && each.models.length > 0),
  );
  const hasProviders = useSelected(catalogs.list, (list) =>
    list.some((each) => each.harnessId === thread.settings?.harnessId && each.id !== thread.settings.providerId),
  );
  useStore(harnesses.accounts.list);
  const broken = brokeOff(thread);
  if (useStageFailed(thread)) return null;
  if (!standsStill(thread, status?.state)) return null;
  const end = endOf(turn);
  // What went wrong earlier stands in the answer, and need not be said twice.
  const told = turn?.items.findLast((item) => item.kind === 'error')?.text;
  const reason =
    (issue?.message === told && !end ? undefined : issue?.message) ??
    end?.text ??
    (told ? undefined : (refusal ?? thread.lastError)) ??
    (paused ? 'The turn is paused.' : broken ? 'The turn broke off.' : 'The turn failed.');
  const { harnessId, accountId, vantleId, providerId } = thread.settings ?? {};
  const kind = issue?.kind ?? classifyProviderIssue(told ?? reason);
  const isSignedOut = kind === 'authentication';
  const isKeyRefused = [told, reason].includes(REFUSED_KEY_MESSAGE);
  const lacksModel = [told, reason].some((words) => words?.startsWith(UNAVAILABLE_MODEL));
  const isModelUnknown = [told, issue?.rawError ?? reason].some((words) => words && isUnknownModel(words));
  /** Nothing but money brings it back, or another key. */
  const isSpent = !paused && (kind === 'billing' || (kind === 'quota' && issue?.retryable === false));
  const isAdded = isReroruvCustomProviderId(providerId ?? '');
  /** Another agent was chosen since, which may lack nothing. */
  const isOfOther = issue !== undefined && issue.harnessId !== harnessId;
  const takesKey =
    !isOfOther &&
    (isKeyRefused || (isSignedOut && isAdded) || (isSpent && harnessId !== undefined && signsInHere(harnessId)));
  const hasAccounts = harnessId !== undefined && harnesses.accounts.of(harnessId, providerId, accountId).length > 1;
  const brokenScope = [told, reason].some((words) => words && advisesRepair(words))
    ? resolveThreadBoundScope(thread)
    : null;
  /** The same again would be refused as well. */
  const isTooLong = !isOfOther && isOversizedRequestError(reason) && canSummarise(thread, workspace);
  /** The pick below the message that may help. */
  const other = brokenScope
    ? undefined
    : isModelUnknown || (lacksModel && hasModels)
      ? 'Model'
      : hasAccounts && OF_AN_ACCOUNT.includes(kind)
        ? 'Account'
        : hasAgents && !broken
          ? 'Agent'
          : hasProviders && OF_AN_ACCOUNT.includes(kind)
            ? 'Model'
            : undefined;
  const chooseOther = (label: string) => {
    const pick = composer.current?.picker(label);
    pick?.focus();
    pick?.click();
  };
  const signIn = async (id: string) => {
    const taken = thread.settings && harnesses.accounts.takenBy(thread.settings, thread)?.id;
    const account = accountId ?? (signsInHere(id) ? taken : undefined);
    const wanted = { ...(account && { accountId: account }), ...(signsInHere(id) && providerId && { providerId }) };
    // Its provider is gone, and the next one will be all there is.
    await harnesses.signIn(id, terminals.run.bind(terminals), wanted, lacksModel && !hasProviders ? thread : undefined);
  };
  /** It lies with the provider's address, or with the agent. */
  const changeKey = () =>
    void notices.attempt(async () => {
      const hasGoneOn = navigation.watch();
      const added = await api.invoke('baseUrlProviders:list');
      if (hasGoneOn()) return;
      const own = added.find((each) => each.id === providerId && each.harnessId === harnessId);
      if (own) navigation.openSettings('providers', providerKey(own));
      else if (harnessId && signsInHere(harnessId)) await signIn(harnessId);
      else navigation.openSettings('harnesses');
    });
  const dismiss = () =>
    void notices.attempt(async () => {
      await api.invoke('agent:dismissSessionError', thread.projectId, thread.id);
      conversation.status.set(null);
      if (paused) await pauses.read(thread);
    });
  const retry = () =>
    void notices.attempt(async () => {
      // Why there is no summary stands in the conversation. Claude Code needs none: it begins anew with what was said.
      if (isTooLong) await api.invoke('agent:compactSession', thread.projectId, thread.id).catch(() => undefined);
      if (!brokenScope || (await scopes.repair(brokenScope))) await conversation.retry();
    });
  return (
    <Strip mark={paused ? 'pause' : broken ? 'stop' : 'fail'}>
      <span className="now reason">
        <Failure
          text={reason}
          raw={reason === issue?.message ? issue.rawError : undefined}
          then={goesOnInWords(thread, issue, again, now)}
        />
      </span>
      {end && end.times > 1 && reason === end.text && (
        <span className="fact">{timesInWords(end.times, when(end.time))}</span>
      )}
      <span className="push" />
      {paused && <Try thread={thread} />}
      {(status?.state === 'error' || (paused && again > 0)) && (
        <button type="button" className="quiet" onClick={dismiss}>
          {paused ? 'Keep it paused' : 'Dismiss'}
        </button>
      )}
      {takesKey && (
        <button type="button" className="plain" onClick={changeKey}>
          Change the key
        </button>
      )}
      {(isSignedOut || lacksModel) && !takesKey && !isOfOther && harnessId && !isRemoteVantleId(vantleId) && (
        <button type="button" className="plain" onClick={() => void signIn(harnessId)}>
          {signsInHere(harnessId) ? 'Connect the provider' : 'Sign in'}
        </button>
      )}
      {isSignedOut && !takesKey && !hasAgents && harnessId && !signsInHere(harnessId) && (
        <button
          type="button"
          className="quiet"
          onClick={() => harnesses.connecting.set({ harnessId: PI_AGENT_ID, thread })}
        >
          I have only a key…
        </button>
      )}
      {paused && issue && isUsageResetWaitIssue(issue) && <SavedReset thread={thread} />}
      {other && (
        <button type="button" className="quiet" onClick={() => chooseOther(other)}>
          Another {other.toLowerCase()}…
        </button>
      )}
      <button type="button" className="plain" onClick={retry}>
        {brokenScope
          ? 'Repair and try again'
          : isTooLong
            ? 'Make room and try again'
            : broken || [told, reason].includes(CUT_ANSWER)
              ? 'Continue'
              : 'Try again'}
      </button>
    </Strip>
  );
}

function Strip({ mark, children }: { mark: MarkName; children: ReactNode }) {
  return (
    <div className="strip" role="status" aria-live="off" onClickCapture={dropSecondClick}>
      <div className="col">
        <Mark name={mark} />
        {children}
      </div>
    </div>
  );
}

/** The agent's provider refused it for now. */
function retrying({ message, retryAt = 0 }: ProviderIssue, now: number): string {
  const reason = message.replace(/[.\s]+$/, '');
  return retryAt > now ? `${reason}. Next try in ${wait(retryAt - now)}` : `${reason}. Trying again`;
}

function doing(turn: Turn | undefined, folder: string, silentMs: number): ReactNode {
  // The turn is not read yet, or the reader is at earlier messages: nothing can be told of it.
  if (!turn) return 'At work';
  const step = stepAtWork(turn.items);
  if (step?.kind === 'agent') return 'Waiting for another agent';
  if (!step) {
    if (silentMs < USUAL_SILENCE_MS) return turn.items.at(-1)?.kind === 'text' ? 'Writing' : 'Thinking';
    return `No word from the agent for ${wait(silentMs)}`;
  }
  const { part } = step;
  const line = lineOf(part, folder);
  // Before the command, whose end may find no room.
  const silence = silentMs < USUAL_COMMAND_MS ? '' : `No word for ${wait(silentMs)}. `;
  return line.code ? (
    <>
      {silence}
      {line.doing}{' '}
      <code>{toolKindOf(part.tool) === 'run' ? <CommandText text={firstLine(line.code)} /> : nameOf(line.code)}</code>
    </>
  ) : (
    `${silence}${line.doing} ${line.note}`
  );
}
