/*
 * Turns the images attached to a prompt into a block of text. Image attachments are picked out,
 * numbered and handed to the descriptor run with the caller's context, and the results come back
 * as a heading, a JSON list and a closing line.
 */
import type { PromptAttachment } from '../../../../lib/types/driver.ts';
import type {
  DescriptorImage,
  DescriptorResult,
} from '../../../utilities/utility-orchestration-service/image-descriptor.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { executeImageDescriptor } from './image-descriptor-runs.ts';

export interface ImageContext {
  projectId: string;
  threadId: string;
  projectPath: string;
  sessionId: string;
}

/**
 * describesImages searches for this exact text, so after a rewording it no longer recognises
 * blocks built with the old one.
 */
const HEADING = 'Image evidence generated before dispatch by the configured vision model:';
const CLOSING = 'Use this evidence in your answer.';
const FURTHER_LOOK =
  'For a further look at an image, search the app gateway for the image-descriptor utility by its kind `image_descriptor`, activate it and invoke its describe operation.';
const MAX_LABEL_LENGTH = 200;

/** Words in place of pictures, for a model that cannot see them. */
export async function describePromptAttachments(
  host: ChatEngine,
  attachments: readonly PromptAttachment[],
  context: ImageContext,
): Promise<string> {
  // Numbering follows the filter: of a PDF, a PNG and a JPEG, the PNG becomes attached-image-1 and
  // the JPEG attached-image-2.
  const images = attachments
    .filter(({ mime }) => mime.startsWith('image/'))
    .map((attachment, index): DescriptorImage => ({
      id: `attached-image-${index + 1}`,
      source: attachment.url,
      attachment,
    }));
  if (images.length === 0) return '';
  const evidence = formatAttachedImageDescriptions(await executeImageDescriptor(host, { images, ...context }));
  return host.units.utilities ? `${evidence} ${FURTHER_LOOK}` : evidence;
}

/** What an agent is told has the pictures in words already. */
export const describesImages = (told: string): boolean => told.includes(HEADING);

/**
 * A result with an error stays in the list under its id, so the reader can tell which image failed
 * and why.
 */
export function formatAttachedImageDescriptions(results: readonly DescriptorResult[]): string {
  if (results.length === 0) return '';
  const evidence = results.map(({ id, source, description, error }) => ({
    id,
    source: sourceLabel(source),
    description,
    ...(error && { error }),
  }));
  return [HEADING, JSON.stringify(evidence, null, 2), CLOSING].join('\n\n');
}

/** An embedded picture would fill the prompt with its bytes. */
function sourceLabel(source: string): string {
  return source.startsWith('data:') ? 'embedded image' : source.slice(0, MAX_LABEL_LENGTH);
}
