/*
 * Reports through Pi's status channel under two keys: what the agent is doing, and what a
 * provider's response headers say of rate limits. The first follows agent and compaction events,
 * the second each provider response, and they share no state.
 */
import type { ExtensionAPI, ExtensionContext } from '@earendil-works/pi-coding-agent';
import {
  isRateLimitHeader,
  PI_STATUS_COMPACTING,
  PI_STATUS_EXTENSION_KEY,
  PI_STATUS_IDLE,
  PI_STATUS_WORKING,
  PI_USAGE_EXTENSION_KEY,
} from '../pi-markers.ts';

export function piStatusExtension(pi: ExtensionAPI): void {
  // A late event must not make a run that has ended look alive.
  const report = (ctx: ExtensionContext, text: string) =>
    ctx.ui.setStatus(PI_STATUS_EXTENSION_KEY, ctx.isIdle() ? PI_STATUS_IDLE : text);
  pi.on('agent_start', (_event, ctx) => report(ctx, PI_STATUS_WORKING));
  pi.on('session_before_compact', (_event, ctx) => report(ctx, PI_STATUS_COMPACTING));
  pi.on('session_compact', (_event, ctx) => report(ctx, PI_STATUS_WORKING));
  pi.on('agent_settled', (_event, ctx) => {
    // The text passed here is itself the idle one, so without this check it would be reported even
    // while the context is busy.
    if (ctx.isIdle()) report(ctx, PI_STATUS_IDLE);
  });
  pi.on('session_shutdown', (_event, ctx) => ctx.ui.setStatus(PI_STATUS_EXTENSION_KEY, undefined));
}

/** Passes on what a provider's response says of the account's quota. */
export function piUsageExtension(pi: ExtensionAPI): void {
  pi.on('after_provider_response', (event, { ui, model }) => {
    const headers = Object.entries(event.headers)
      .map(([name, value]) => [name.toLowerCase(), value] as const)
      .filter(([name, value]) => value !== '' && isRateLimitHeader(name));
    // A response that says nothing of limits leaves the last reported usage standing.
    if (headers.length === 0) return;
    const usage = { provider: model?.provider, model: model?.id, headers: Object.fromEntries(headers) };
    ui.setStatus(PI_USAGE_EXTENSION_KEY, JSON.stringify(usage));
  });
}
