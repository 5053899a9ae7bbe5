import { relative } from 'node:path';
import type {
  PermissionAnswer,
  PermissionPolicyOptions,
  PolicyRequest,
  RefusedCommand,
} from '../../../../lib/types/permission.ts';
import type { TurnCheckpoint } from '../../../../lib/types/checkpoint.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { redact } from '../../../../lib/secrets/redaction.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { wouldComeBack } from '../../../checkpoints/held-files.ts';
import { lostWithoutUndo } from '../../../checkpoints/not-kept.ts';
import { addressesGivenBy } from '../../../drivers/permissions/git-repository.ts';
import { fileAt } from '../../../database/checkpoint-summary.ts';
import { StorageCheckpointBlobStore } from '../../../git/checkpoint-blob-store.ts';
import { JsonStore, type JsonStoreStorage } from '../../../storage/json-store.ts';
import type { ChatEngine } from '../chat-engine.ts';

const MAX_REFUSED = 32;

/** What the commands of a thread are judged by beside their words. Whoever judges a whole turn holds it: it changes in place. */
export interface PermissionPast {
  refused: RefusedCommand[];
  /** Those that the agent has given the project's repository, by the names of the remotes. */
  addresses: Map<string, string>;
  /** What commands of the last turn have moved into the project from where no undo reaches. */
  brought: Set<string>;
  turnId?: string;
}

/** What was said before, and what Undo has of the project. It knows nothing of what is changed after the turn's end. */
export async function permissionHistory(
  host: ChatEngine,
  { projectId, threadId, projectPath }: SessionRecord,
  mayOutliveTurn: boolean,
): Promise<Pick<PermissionPolicyOptions, 'refused' | 'addresses' | 'brought' | 'turnBegan' | 'isLostWithoutUndo'>> {
  const turn = await runningTurn(host, projectId, threadId, mayOutliveTurn).catch(() => null);
  const past = await pastOf(host, threadId);
  // The next turn begins with a copy of it.
  if (turn && past.turnId !== turn.id) {
    past.brought.clear();
    past.turnId = turn.id;
  }
  const { refused, addresses, brought } = past;
  return {
    refused,
    addresses,
    brought,
    ...(turn && {
      turnBegan: turn.before.createdAt,
      isLostWithoutUndo: (path, isReplaced) =>
        (mayOutliveTurn && foundThere(turn, relative(projectPath, path))) ||
        lostWithoutUndo(turn.before, relative(projectPath, path)).some((lost) => {
          const file = fileAt(turn.before, lost.path);
          return !file || !wouldComeBack(new StorageCheckpointBlobStore(projectId), file, projectPath, isReplaced);
        }),
    }),
  };
}

/** With the large files that it found, or with every file. */
async function runningTurn(
  { checkpointManager }: ChatEngine,
  projectId: string,
  threadId: string,
  isWhole: boolean,
): Promise<TurnCheckpoint | null> {
  if (isWhole) return checkpointManager.getActive(projectId, threadId);
  const turn = await checkpointManager.getActive(projectId, threadId, []);
  const large = turn?.before.unkept?.flatMap(({ path, reason }) => (reason === 'large' ? path : [])) ?? [];
  return large.length > 0 ? checkpointManager.getActive(projectId, threadId, large) : turn;
}

/** Whether the turn found this file, or any in this folder. */
const foundThere = ({ before }: TurnCheckpoint, path: string): boolean =>
  fileAt(before, path) !== undefined || Object.keys(before.files).some((each) => each.startsWith(`${path}/`));

/** A push to such an address asks, whichever command makes it. */
export async function noteAddresses(
  host: ChatEngine,
  threadId: string,
  { commands = [] }: PolicyRequest,
): Promise<void> {
  const given = commands.flatMap(addressesGivenBy);
  if (given.length === 0) return;
  const past = await pastOf(host, threadId);
  for (const [name, address] of given) past.addresses.set(name, address);
  await keep(host, threadId, past);
}

/** A later yes to the same takes a no back. */
export async function noteAnswer(
  host: ChatEngine,
  threadId: string,
  { commands = [] }: PolicyRequest,
  answer: PermissionAnswer,
  by: RefusedCommand['by'],
): Promise<void> {
  const past = await pastOf(host, threadId);
  const others = past.refused.filter(({ command }) => !commands.includes(command));
  const refused = answer === 'reject' ? commands.map((command) => ({ command, by })) : [];
  if (refused.length === 0 && others.length === past.refused.length) return;
  past.refused.splice(0, Infinity, ...[...others, ...refused].slice(-MAX_REFUSED));
  await keep(host, threadId, past);
}

export async function forgetPermissionPast(storage: JsonStoreStorage, threadId: string): Promise<void> {
  await storeOf(storage).update(({ [threadId]: gone, ...others }) => (gone === undefined ? undefined : others));
}

async function pastOf({ state, storage }: ChatEngine, threadId: string): Promise<PermissionPast> {
  const stored = state.permissionPasts.has(threadId) ? {} : await storeOf(storage).read();
  const past = state.permissionPasts.get(threadId) ?? pastIn(stored[threadId]);
  state.permissionPasts.set(threadId, past);
  return past;
}

/** What can't be stored holds until the app ends. */
async function keep({ storage, log }: ChatEngine, threadId: string, past: PermissionPast): Promise<void> {
  const refused = past.refused.map(({ command, by }) => ({ command: redact(command), by }));
  const addresses = Object.fromEntries(Array.from(past.addresses, ([name, address]) => [name, redact(address)]));
  await storeOf(storage)
    .update((all) => ({ ...all, [threadId]: { refused, addresses } }))
    .catch((error: unknown) => log.error('What was refused could not be stored:', error));
}

function storeOf(storage: JsonStoreStorage): JsonStore<Record<string, unknown>> {
  return new JsonStore(storage, {
    path: 'permission-history.json',
    parse: (value) => (isRecord(value) ? value : {}),
    empty: () => ({}),
    damaged: 'aside',
  });
}

function pastIn(stored: unknown): PermissionPast {
  const { refused, addresses } = isRecord(stored) ? (stored as Partial<Record<string, object>>) : {};
  return {
    refused: Array.isArray(refused) ? (refused as RefusedCommand[]) : [],
    addresses: new Map(Object.entries(addresses ?? {}) as [string, string][]),
    brought: new Set(),
  };
}
