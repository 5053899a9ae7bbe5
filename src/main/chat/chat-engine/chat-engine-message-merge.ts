import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import { notAvailable } from './not-available.ts';

/** The stored conversation with what its harness reports, by creation time. */
export function mergeAgentMessages(_current: readonly AgentMessage[], _incoming: readonly AgentMessage[]): AgentMessage[] {
  throw notAvailable('Merging a conversation');
}

/** Decides who speaks in each message of a harness and where it shows. */
export function classifyProviderMessages(_messages: readonly AgentMessage[], _suppressTerminalAnswer = false): AgentMessage[] {
  throw notAvailable('Merging a conversation');
}

export function presentableMessages(_messages: readonly AgentMessage[], _includeHiddenUserBoundaries = false): AgentMessage[] {
  throw notAvailable('Showing a conversation');
}

/** Also restores the machine. */
export function restoreMirrorAccount(_merged: readonly AgentMessage[], _mirror: readonly AgentMessage[]): AgentMessage[] {
  throw notAvailable('Merging a conversation');
}

export function restoreMirrorVantle(_merged: readonly AgentMessage[], _mirror: readonly AgentMessage[]): AgentMessage[] {
  throw notAvailable('Merging a conversation');
}

export function restoreMirrorThinkingLevel(_merged: readonly AgentMessage[], _mirror: readonly AgentMessage[]): AgentMessage[] {
  throw notAvailable('Merging a conversation');
}

/** One catalog for each harness and provider. */
export function mergeProviderCatalogs(_catalogs: readonly ProviderCatalog[]): ProviderCatalog[] {
  throw notAvailable('Merging catalogs');
}
