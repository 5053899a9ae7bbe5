import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isUnrestrictedLevel } from '../../lib/permission-level.ts';
import type { BrowserActionReview } from '../../lib/types/browser/browser-agent.ts';
import { isRecord } from '../../lib/validation.ts';
import { approveAppTool } from '../chat/chat-engine/cards/app-tool-approval.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import { JsonStore } from '../storage/json-store.ts';
import type { GatewayExecutors } from '../utilities/utility-orchestration-service/gateway-executors.ts';

const DESTROYS: BrowserActionReview = {
  approved: false,
  risk: 'critical',
  reason: 'Its server says that this tool can delete or overwrite.',
};
const SAYS_NOTHING: BrowserActionReview = {
  approved: false,
  risk: 'high',
  reason: 'Its server does not say that this tool only reads. “Allow always” holds for it in this conversation.',
};

/** Asks before a server's tool may change something. */
export class ServerToolReview {
  readonly #host: ChatEngine;
  /** By thread, the tools that the user allowed for good there. */
  readonly #allowed: JsonStore<Record<string, unknown>>;
  readonly #cards = new KeyedQueue();

  constructor(host: ChatEngine) {
    this.#host = host;
    this.#allowed = new JsonStore(host.storage, {
      path: 'utilities/allowed-server-tools.json',
      parse: (value) => (isRecord(value) ? value : {}),
      empty: () => ({}),
      damaged: 'aside',
    });
  }

  readonly review: GatewayExecutors['serverTool'] = async (
    { utility, operation, input, hints, isTrusted },
    context,
  ) => {
    if (isUnrestrictedLevel(context.permissionLevel) || isTrusted || hints?.readOnlyHint) return;
    const destroys = hints?.destructiveHint === true;
    const { threadId } = context;
    const key = JSON.stringify([utility.id, operation]);
    // Calls that come together would otherwise ask again for what the first answer has allowed.
    await this.#cards.run(threadId + key, async () => {
      if (!destroys && allowedIn(await this.#allowed.read(), threadId).includes(key)) return;
      const tool = `mcp__${utility.name.trim().replace(/[^\p{L}\p{N}]+/gu, '_')}__${operation}`;
      const request = { permission: 'server_tool', patterns: [], metadata: { tool, input } };
      const { always } = await approveAppTool(this.#host, context, request, destroys ? DESTROYS : SAYS_NOTHING);
      if (always) await this.#allowed.update((all) => ({ ...all, [threadId]: [...allowedIn(all, threadId), key] }));
    });
  };

  async forgetThread(threadId: string): Promise<void> {
    await this.#allowed.update(({ [threadId]: gone, ...others }) => (gone === undefined ? undefined : others));
  }
}

function allowedIn(all: Readonly<Record<string, unknown>>, threadId: string): unknown[] {
  const tools = all[threadId];
  return Array.isArray(tools) ? tools : [];
}
