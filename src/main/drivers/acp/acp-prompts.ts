import { CUT_ANSWER } from '../../../lib/conversation/cut-answer.ts';
import { parseDataUrl } from '../../../lib/formats/image-bytes.ts';
import { messageTokens, outputWithThinking } from '../../../lib/conversation/message-tokens.ts';
import type { UsageFigures } from '../../../lib/types/agent-event.ts';
import type { PromptAttachment } from '../../../lib/types/driver.ts';
import type { NormalizedUsage } from '../../../lib/types/usage.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { attachmentBytes, attachmentTarget, isPictureForModels, isRemoteAttachment } from '../attachment-reference.ts';
import { acpArray, acpNumber, type AcpPromptCapabilities, acpRecord, acpString } from './acp-protocol.ts';

export const NO_PROMPT_CAPABILITIES: AcpPromptCapabilities = { image: false, audio: false, embeddedContext: false };

/** Why a turn that the agent ended is a failure all the same. */
export interface AcpTurnOutcome {
  message: string;
  /** The work behind it should be tried again. */
  transient: boolean;
}

/**
 * Every attachment is named in the text; pictures and sound travel along where the agent takes them. `stage` puts embedded
 * content into a file to name, as its letters would fill the agent's context.
 */
export async function acpPromptBlocks(
  text: string,
  attachments: readonly PromptAttachment[],
  capabilities: AcpPromptCapabilities,
  stage: (attachment: PromptAttachment) => Promise<PromptAttachment> = async (attachment) => attachment,
): Promise<UnknownRecord[]> {
  if (attachments.length === 0) return [{ type: 'text', text }];
  const lines = ['Attached:'];
  const media: UnknownRecord[] = [];
  for (const attachment of attachments) {
    const { mime, filename } = attachment;
    const isEmbedded = parseDataUrl(attachment.url) !== undefined;
    lines.push(`${filename || mime}: ${await attachmentTarget(isEmbedded ? await stage(attachment) : attachment)}`);
    const type =
      capabilities.image && isPictureForModels(attachment)
        ? 'image'
        : capabilities.audio && mime.startsWith('audio/')
          ? 'audio'
          : undefined;
    if (type && !isRemoteAttachment(attachment))
      media.push({ type, data: (await attachmentBytes(attachment)).toString('base64'), mimeType: mime });
  }
  return [{ type: 'text', text: `${text}\n\n${lines.join('\n')}` }, ...media];
}

/** The text of one piece of an answer. */
export function textOfChunk(content: unknown): string {
  const block = acpRecord(content);
  switch (block?.['type']) {
    case 'text':
      return acpString(block['text']) ?? '';
    case 'resource':
      return acpString(acpRecord(block['resource'])?.['text']) ?? '';
    case 'resource_link':
      return acpString(block['uri']) ?? '';
    default:
      return '';
  }
}

/** What a tool call reported, as text. */
export function acpToolContentText(content: unknown): string {
  return acpArray(content)
    .flatMap((value): string[] => {
      const entry = acpRecord(value);
      switch (entry?.['type']) {
        case 'content':
          return [acpString(acpRecord(entry['content'])?.['text']) ?? ''];
        case 'diff': {
          const path = acpString(entry['path']);
          return [`${path ? `${path}\n` : ''}${acpString(entry['newText']) ?? ''}`];
        }
        case 'terminal': {
          const id = acpString(entry['terminalId']);
          return id ? [`terminal ${id}`] : [];
        }
        default:
          return [];
      }
    })
    .filter(Boolean)
    .join('\n');
}

/** A part of an answer must never pass for a finished one. */
export function acpTurnOutcomeError(result: unknown, cancelledByApp: boolean): AcpTurnOutcome | undefined {
  switch (acpRecord(result)?.['stopReason']) {
    case 'cancelled':
      return cancelledByApp
        ? undefined
        : { message: 'The agent cancelled the turn before it finished', transient: true };
    case 'refusal':
      return { message: 'The agent refused to continue this request', transient: false };
    case 'max_tokens':
      return { message: CUT_ANSWER, transient: false };
    case 'max_turn_requests':
      return { message: 'The agent reached its request limit for this turn before finishing', transient: false };
    default:
      return undefined;
  }
}

/** What an agent does not report is unknown, not zero. The protocol counts thoughts apart from output. */
export function acpUsage(usage: UnknownRecord): Required<Pick<UsageFigures, 'tokens' | 'normalizedUsage'>> {
  const count = (field: string): number | null => acpNumber(usage[field]) ?? null;
  const reasoning = count('thoughtTokens');
  const normalizedUsage: NormalizedUsage = {
    uncachedInput: count('inputTokens'),
    cachedInput: count('cachedReadTokens'),
    cacheWrite: count('cachedWriteTokens'),
    output: outputWithThinking(count('outputTokens'), reasoning),
    reasoning,
    rawProviderUsage: usage,
    rawTotal: count('totalTokens'),
    totalSemantics: 'provider_defined',
  };
  return { tokens: messageTokens(normalizedUsage, normalizedUsage.rawTotal), normalizedUsage };
}
