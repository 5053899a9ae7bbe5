import { permissionPatterns } from '../../../lib/conversation/agent-questions.ts';
import { PermissionRequestGoneError } from '../../../lib/driver-errors.ts';
import type { PermissionRequest } from '../../../lib/types/agent-event.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { deletesByPatch, patchPaths } from '../../checkpoints/patch-paths.ts';
import { acpArray, acpRecord, acpString, acpToolInput } from './acp-protocol.ts';

const OPTION_KINDS = ['allow_once', 'allow_always', 'reject_once', 'reject_always'] as const;
type OptionKind = (typeof OPTION_KINDS)[number];

export interface AcpPermissionOption {
  optionId: string;
  kind: OptionKind;
  name: string;
}

export type AcpPermissionAnswer = { outcome: { outcome: 'selected'; optionId: string } | { outcome: 'cancelled' } };

export const ACP_PERMISSION_CANCELLED: AcpPermissionAnswer = { outcome: { outcome: 'cancelled' } };

/** What a reply means in the agent's terms, the best match first. */
const REPLY_KINDS: Readonly<Record<PermissionAnswer, readonly OptionKind[]>> = {
  once: ['allow_once', 'allow_always'],
  reject: ['reject_once', 'reject_always'],
};
const CATEGORIES: Readonly<Record<string, string>> = {
  execute: 'bash',
  edit: 'write',
  delete: 'delete',
  move: 'write',
  read: 'read',
  search: 'read',
  fetch: 'network',
  switch_mode: 'mode',
};
const PATCH_TOOL = 'apply_patch';
/** At the start of a title only: a command that mentions the web is still a command. */
const WEB_TOOL_TITLE =
  /^\W*(?:web[\s_-]?(?:search|fetch)|google[\s_-]?(?:web[\s_-]?)?search|search(?:ing)?\s+the\s+web|fetch(?:ing)?\s+(?:url|https?:\/\/))/i;

/** The shared name of what a tool call would do. */
export function acpPermissionCategory(kind: string | undefined, title: string | undefined): string {
  if (title !== undefined && WEB_TOOL_TITLE.test(title)) return 'network';
  const known = kind !== undefined && Object.hasOwn(CATEGORIES, kind) ? CATEGORIES[kind] : undefined;
  return known ?? /^[A-Za-z0-9_-]+/.exec(title?.trim() ?? '')?.[0].toLowerCase() ?? 'tool';
}

export function acpPermissionOptions(params: UnknownRecord): AcpPermissionOption[] {
  return acpArray(params['options']).flatMap((value) => {
    const option = acpRecord(value);
    const optionId = acpString(option?.['optionId']);
    const kind = OPTION_KINDS.find((each) => each === option?.['kind']);
    return optionId !== undefined && kind ? [{ optionId, kind, name: acpString(option?.['name']) ?? kind }] : [];
  });
}

/** The agent's request as the user's card shows it and the policy judges it. */
export function acpPermissionRequest(
  params: UnknownRecord,
  requestId: string,
  sessionId: string,
  options: readonly AcpPermissionOption[],
): PermissionRequest {
  const call = acpRecord(params['toolCall']) ?? {};
  const input = acpToolInput(call['rawInput']) ?? {};
  const title = acpString(call['title']);
  const kind = acpString(call['kind']);
  const category = acpPermissionCategory(kind, title);
  const named = permissionPatterns(input);
  // Some agents name the file only beside the input, or within a patch.
  const beside = acpArray(call['locations']).map((place) => acpRecord(place)?.['path']);
  const edits = acpArray(call['content'])
    .map(acpRecord)
    .filter((entry) => entry?.['type'] === 'diff')
    .map((entry) => ({ oldText: acpString(entry?.['oldText']) ?? '', newText: acpString(entry?.['newText']) ?? '' }));
  const patch = category === PATCH_TOOL ? (acpString(input['input']) ?? '') : '';
  return {
    id: requestId,
    sessionId,
    permission: deletesByPatch(patch) ? 'delete' : category,
    patterns: named.length > 0 ? named : permissionPatterns({ paths: [...beside, ...patchPaths(patch)] }),
    metadata: {
      input: { ...(edits.length > 0 && { edits }), ...input },
      ...(title !== undefined && { title }),
      ...(kind !== undefined && { kind }),
      ...(options.length > 0 && { options: options.map((option) => option.kind) }),
    },
  };
}

/** Every request gets an answer, and a rejection never one that allows. */
export function acpReplyOptionId(options: readonly AcpPermissionOption[], reply: PermissionAnswer): string {
  for (const kind of REPLY_KINDS[reply]) {
    const match = options.find((option) => option.kind === kind);
    if (match) return match.optionId;
  }
  return reply === 'reject' ? 'reject_once' : (options[0]?.optionId ?? 'allow_once');
}

interface PendingPermission {
  sessionId: string;
  options: readonly AcpPermissionOption[];
  settle: ((answer: AcpPermissionAnswer) => void)[];
}

/** What agents wait for the user to allow. */
export class AcpPermissionRegistry {
  readonly #driverName: string;
  readonly #pending = new Map<string, PendingPermission>();
  #sequence = 0;

  constructor(driverName: string) {
    this.#driverName = driverName;
  }

  /** `sessionId` is the app's session that the agent's one serves. */
  open(
    params: UnknownRecord,
    sessionId: string,
  ): { requestId: string; request: PermissionRequest; decision: Promise<AcpPermissionAnswer> } {
    this.#sequence += 1;
    const callId = acpString(acpRecord(params['toolCall'])?.['toolCallId']) || String(this.#sequence);
    const requestId = this.#idFor(`acp-${idPart(acpString(params['sessionId']) ?? '')}-${idPart(callId)}`, sessionId);
    const options = acpPermissionOptions(params);
    const decision = new Promise<AcpPermissionAnswer>((resolve) => {
      // Asked again about the same call, the agent gets one answer for both.
      const settle = [...(this.#pending.get(requestId)?.settle ?? []), resolve];
      this.#pending.set(requestId, { sessionId, options, settle });
    });
    return { requestId, request: acpPermissionRequest(params, requestId, sessionId, options), decision };
  }

  reply(requestId: string, reply: PermissionAnswer): AcpPermissionAnswer {
    const pending = this.#pending.get(requestId);
    if (!pending) throw new PermissionRequestGoneError('', requestId, this.#driverName);
    const answer: AcpPermissionAnswer = {
      outcome: { outcome: 'selected', optionId: acpReplyOptionId(pending.options, reply) },
    };
    this.#settle(requestId, pending, answer);
    return answer;
  }

  /** Answers the requests of one session, or all, as cancelled; tells which they were. */
  cancelAll(sessionId?: string): string[] {
    const cancelled = [...this.#pending].filter(
      ([, pending]) => sessionId === undefined || pending.sessionId === sessionId,
    );
    for (const [requestId, pending] of cancelled) this.#settle(requestId, pending, ACP_PERMISSION_CANCELLED);
    return cancelled.map(([requestId]) => requestId);
  }

  /** The app's session that waits for the answer. */
  sessionOf(requestId: string): string | undefined {
    return this.#pending.get(requestId)?.sessionId;
  }

  #settle(requestId: string, { settle }: PendingPermission, answer: AcpPermissionAnswer): void {
    this.#pending.delete(requestId);
    for (const resolve of settle) resolve(answer);
  }

  /** Agents of different folders may number their sessions and calls alike. */
  #idFor(id: string, sessionId: string): string {
    let free = id;
    for (let number = 2; (this.#pending.get(free)?.sessionId ?? sessionId) !== sessionId; number++)
      free = `${id}-${number}`;
    return free;
  }
}

function idPart(text: string): string {
  return text.replace(/[^A-Za-z0-9._-]+/g, '-').slice(0, 120);
}
