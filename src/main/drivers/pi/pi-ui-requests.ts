/*
 * Keeps the dialogs that wait for the user and carries the answers back to Pi. A request is sorted
 * by the marker in its text into a permission gate, a set of questions or an ordinary dialog,
 * stored in #pending, and announced by an event. A reply looks the entry up by its request id,
 * puts the answer in the form that the kind and method call for, and sends it through the client
 * that asked. Sending removes the entry, so a dialog is answered at most once.
 */
import { normalizeAgentQuestions } from '../../../lib/conversation/agent-questions.ts';
import { PermissionRequestGoneError, QuestionRequestGoneError } from '../../../lib/driver-errors.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { PermissionRequest, QuestionRequest, ToolReference } from '../../../lib/types/agent-event.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { PiClient, PiDialogAnswer } from './pi-client.ts';
import { GATE_ALLOW, GATE_DENY, PERMISSION_MARKER, QUESTION_MARKER } from './pi-markers.ts';
import { emptyQueue } from './pi-session-stop.ts';
import { PI_NAME, type PiUnitHost } from './pi-units.ts';

const MAX_REVIEW_LENGTH = 12_100;
const MAX_MATCHED_PATTERNS = 16;

/**
 * A gate asks for a permission, an envelope carries questions behind a marker, and a dialog is an
 * ordinary request of an extension. The client is kept so that the answer goes to the one that
 * asked.
 */
type PendingDialog = {
  sessionId: string;
  /** The worker that asks through its parent. */
  childSessionId?: string;
  dialogId: string | number;
  method: unknown;
  client: PiClient;
} & ({ kind: 'gate'; tool: ToolReference | undefined } | { kind: 'envelope' | 'dialog'; request: QuestionRequest });

/** Shows the dialogs of Pi's extensions as cards, and answers them as Pi expects it. */
export class PiUiRequestBoard {
  readonly #host: PiUnitHost;
  readonly #pending = new Map<string, PendingDialog>();

  constructor(host: PiUnitHost) {
    this.#host = host;
  }

  handleUiRequest(record: UnknownRecord, sessionId: string, client: PiClient): void {
    const { id: dialogId, method } = record;
    // Checked by type and not by truth, because 0 is a usable id.
    if (typeof dialogId !== 'string' && typeof dialogId !== 'number') return;
    // Characters outside letters, digits, underscore, dot and hyphen become hyphens: session 'a/b'
    // with dialog 7 gives 'pi-ui-a-b-7'.
    const requestId = `pi-ui-${sessionId}-${dialogId}`.replace(/[^\w.-]/g, '-');
    // A repeated request is passed over, so no second card appears while the first one waits.
    if (this.#pending.has(requestId)) return;
    const dialog = { sessionId, dialogId, method, client };
    const [title, message] = [textOf(record, 'title'), textOf(record, 'message')];

    // The payload sits in the title of an input and in the message of a confirm; other methods
    // cannot be gates.
    const gate = payloadOf(method === 'input' ? title : method === 'confirm' ? message : undefined, PERMISSION_MARKER);
    const name = textOf(gate, 'permission');
    if (name) {
      const childSessionId = textOf(gate, 'childSessionId');
      // The title of a confirm is free for a person to read and can stand in as the reason; that
      // of an input is the payload itself.
      const details = gateDetails(gate, method === 'confirm' ? title : undefined);
      // While it is asked for, the conversation doesn't show the call as one that runs.
      const tool = this.#callOf(sessionId, textOf(gate, 'callId'));
      // Stored before the event goes out, so that a reply given at once finds its entry.
      this.#pending.set(requestId, { ...dialog, kind: 'gate', childSessionId, tool });
      const permission = { id: requestId, sessionId, permission: name, ...details, ...(tool && { tool }) };
      return this.#host.emitEvent({ type: 'permission.asked', sessionId, permission });
    }

    const envelope = payloadOf(title, QUESTION_MARKER);
    // A list of questions, even an empty one, makes this an envelope; otherwise the record itself
    // is read as one ordinary question.
    const asked = listOf(envelope, 'questions');
    const questions = asked
      ? normalizeAgentQuestions({ questions: asked })
      : normalizeAgentQuestions(ordinaryQuestion(record)).map((question) => ({ ...question, isForProgram: true }));
    const tool = this.#callOf(sessionId, textOf(envelope, 'callId'));
    const request = withoutAbsent({ sessionId, requestId, questions, tool });
    this.#pending.set(requestId, { ...dialog, kind: asked ? 'envelope' : 'dialog', request });
    this.#host.emitEvent({ type: 'question.asked', ...request });
  }

  async replyPermission(requestId: string, reply: PermissionAnswer, message = '', sessionId = ''): Promise<void> {
    const gate = this.#pending.get(requestId);
    // Covers an unknown id, a gate that was already answered and an id that belongs to a question.
    if (gate?.kind !== 'gate') throw new PermissionRequestGoneError(sessionId, requestId, PI_NAME);
    if (reply === 'reject') this.#markRefused(gate.sessionId, gate.tool);
    // A message counts only with a rejection; one that is blank is the same as none.
    const instead = reply === 'reject' ? message.trim() : '';
    // A bare rejection empties the queue before Pi hears of it. One with an instruction leaves the
    // queue alone, because the turn is meant to go on.
    if (reply === 'reject' && !instead) await emptyQueue(this.#host, gate.client);
    // An input takes the instruction as its value: rejecting with 'use a copy' sends those words,
    // rejecting with blanks sends GATE_DENY, and every other reply sends GATE_ALLOW.
    if (gate.method === 'input') {
      // An instruction that happens to be the word for yes is still a rejection.
      const refusal = instead === GATE_ALLOW ? `${instead}.` : instead || GATE_DENY;
      return this.#answer(requestId, { value: reply === 'reject' ? refusal : GATE_ALLOW });
    }
    // Queued before the blocked call goes on.
    if (instead) await gate.client.steer({ message: alternativePrompt(message) });
    // A confirm has no room for words, so the instruction went ahead as a steer. If the dialog was
    // cancelled during the waits above, #answer finds no entry and sends nothing.
    this.#answer(requestId, reply === 'reject' ? { cancelled: true } : { confirmed: true });
  }

  replyToQuestion(sessionId: string, requestId: string, answers: readonly string[][]): void {
    const { kind, method } = this.#requireQuestion(sessionId, requestId);
    // An ordinary dialog takes one value, so only the first answer to the first question counts,
    // and a missing one becomes empty text.
    const first = answers[0]?.[0] ?? '';
    // An envelope gets all answers as JSON, such as [["a"],["b","c"]], one inner list for each
    // question. For a confirm, 'Yes' or 'ok' confirms, while 'No', 'yes please' and empty text do
    // not.
    if (kind === 'envelope') this.#answer(requestId, { value: JSON.stringify(answers) });
    else if (method === 'confirm') this.#answer(requestId, { confirmed: /^(?:true|yes|y|allow|ok)$/i.test(first) });
    else this.#answer(requestId, { value: first });
  }

  rejectQuestion(sessionId: string, requestId: string): void {
    // Called for its check alone, which throws before anything is sent.
    this.#requireQuestion(sessionId, requestId);
    this.#answer(requestId, { cancelled: true });
  }

  /** Of the session or one of its workers: Pi goes on as if they were dismissed, and their cards close. */
  cancelPendingDialogs(sessionId: string, childSessionId?: string): void {
    // #answer deletes the entry that is being visited, which a Map allows during iteration.
    for (const [requestId, dialog] of this.#pending) {
      // Without a child id every dialog of the session goes, those of its workers included.
      if (dialog.sessionId !== sessionId || (childSessionId && dialog.childSessionId !== childSessionId)) continue;
      this.#answer(requestId, { cancelled: true });
      // #answer emits no event itself, so the closing of the card is told here.
      this.#host.emitEvent(
        dialog.kind === 'gate'
          ? { type: 'permission.replied', sessionId, requestId, reply: 'reject' }
          : { type: 'question.resolved', sessionId, requestId, resolution: 'dismissed' },
      );
    }
  }

  hasPendingUiRequest(sessionId: string): boolean {
    return this.#pending.values().some((dialog) => dialog.sessionId === sessionId);
  }

  pendingQuestions(): QuestionRequest[] {
    // Gates carry no question request and are left out.
    return [...this.#pending.values()].flatMap((dialog) => (dialog.kind === 'gate' ? [] : [dialog.request]));
  }

  #requireQuestion(sessionId: string, requestId: string): PendingDialog {
    const dialog = this.#pending.get(requestId);
    // An id that is unknown, belongs to another session or names a gate gets the same error.
    if (dialog?.sessionId !== sessionId || dialog.kind === 'gate')
      throw new QuestionRequestGoneError(sessionId, requestId, PI_NAME);
    return dialog;
  }

  #answer(requestId: string, answer: PiDialogAnswer): void {
    // Read before the entry is deleted, since the answer needs its client and dialog id.
    const dialog = this.#pending.get(requestId);
    this.#pending.delete(requestId);
    dialog?.client.respondToExtensionUiRequest(dialog.dialogId, answer);
  }

  /** Pi tells of such a call as of one that was cut off. */
  #markRefused(sessionId: string, tool: ToolReference | undefined): void {
    const messages = this.#host.cachedSession(sessionId)?.messages ?? [];
    // Both the message and the call must match; without a tool reference no part is found and
    // nothing is published.
    const part = messages
      .findLast(({ id }) => id === tool?.messageID)
      ?.parts.find((each) => each.type === 'tool' && each.callID === tool?.callID);
    if (part?.type !== 'tool') return;
    // Copied and not changed in place, with the other metadata kept beside the new mark.
    const state = { ...part.state, metadata: { ...part.state.metadata, refused: true } };
    this.#host.publish(messages, { type: 'message.part.updated', sessionId, part: { ...part, state } });
  }

  #callOf(sessionId: string, callID: string | undefined): ToolReference | undefined {
    // Searched from the newest message back, so a call id that occurs twice points to the later
    // one.
    const caller = this.#host
      .cachedSession(sessionId)
      ?.messages.findLast(({ parts }) => parts.some((part) => part.type === 'tool' && part.callID === callID));
    return caller && callID ? { messageID: caller.id, callID } : undefined;
  }
}

/** Empty unless the text is the marker with an object behind it; the dialog is then an ordinary one. */
function payloadOf(text: string | undefined, marker: string): UnknownRecord {
  const payload = text?.startsWith(marker) ? parseJson(text.slice(marker.length)) : undefined;
  return isRecord(payload) ? payload : {};
}

function gateDetails(gate: UnknownRecord, title: string | undefined): Pick<PermissionRequest, 'patterns' | 'metadata'> {
  const texts = (field: string) => listOf(gate, field)?.filter((each) => typeof each === 'string') ?? [];
  // Text that is missing or blank becomes undefined and not '', which lets the reason below fall
  // back to the title.
  const bounded = (field: string, length: number) => cutText(textOf(gate, field)?.trim() ?? '', length) || undefined;
  // An overlong pattern is dropped whole and not cut, and this happens before the limit on their
  // number: of 20 patterns with 3 too long, 17 remain and 16 are shown.
  const matched = texts('matchedPatterns').filter((pattern) => pattern !== '' && pattern.length <= 256);
  return {
    patterns: texts('patterns'),
    metadata: withoutAbsent({
      tool: textOf(gate, 'tool'),
      command: textOf(gate, 'command'),
      input: recordOf(gate, 'input'),
      arguments: bounded('review', MAX_REVIEW_LENGTH),
      surface: textOf(gate, 'surface'),
      matchedPatterns: matched.length > 0 ? matched.slice(0, MAX_MATCHED_PATTERNS) : undefined,
      justification: bounded('justification', 1_200),
      reason: bounded('reason', 600) ?? title,
    }),
  };
}

function ordinaryQuestion(record: UnknownRecord): UnknownRecord {
  const [title, message] = [textOf(record, 'title'), textOf(record, 'message')];
  // A confirm offers just Yes and No without free text, and replyToQuestion later turns the chosen
  // word into true or false. Other methods bring their own options and allow free text.
  const isConfirmation = record['method'] === 'confirm';
  return {
    prompt: title || message || 'Pi needs your input.',
    header: title,
    description: message,
    options: isConfirmation ? ['Yes', 'No'] : listOf(record, 'options'),
    custom: !isConfirmation,
  };
}

/**
 * Used for confirm gates only; an input gate receives the bare instruction as its answer.
 */
function alternativePrompt(instruction: string): string {
  return [
    'The user rejected the requested action. Do not retry it unchanged.',
    'Continue this turn by following the user-provided alternative:',
    instruction,
  ].join('\n\n');
}
