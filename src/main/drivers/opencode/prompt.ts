import { isAbsolute, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PromptAttachment, TurnSendOptions } from '../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { attachmentReference, baseType, isPictureForModels } from '../attachment-reference.ts';
import { materializeAttachment } from '../attachment-staging.ts';
import {
  formatSvgAsText,
  formatTextAsText,
  isTextAttachment,
  isTextBeyondPrompt,
  MAX_TEXT_IN_PROMPT,
  readSvgAttachmentText,
  readTextAttachment,
} from '../attachment-text.ts';
import { documentAsText } from '../document-text.ts';
import { resolveFastModelId } from '../prompt-text.ts';

export type PromptPart = { type: 'text'; text: string } | ({ type: 'file' } & PromptAttachment);

const PDF = 'application/pdf';

/**
 * One part for each attachment. OpenCode opens every address as a file on disk and can't draw an SVG, so what has text travels as
 * text. It hands pictures and PDFs on to the model, and some generations `others`. A file of any other kind fails this request and
 * all that follow in the session, or is left out without a word, so the model is told where it lies.
 */
export async function attachmentParts(
  attachments: readonly PromptAttachment[],
  projectPath: string,
  others?: RegExp,
): Promise<PromptPart[]> {
  const isHandedOn = (file: PromptAttachment): boolean =>
    isPictureForModels(file) || baseType(file.mime) === PDF || others?.test(file.mime) === true;
  const parts: PromptPart[] = [];
  let room = MAX_TEXT_IN_PROMPT;
  for (const given of attachments) {
    const { mime, url, filename } = await materializeAttachment(given, join(projectPath, '.tdl/tmp/staged'));
    const file = { mime, url: isAbsolute(url) ? pathToFileURL(url).href : url, ...(filename && { filename }) };
    const text = (await isTextBeyondPrompt(file)) ? undefined : await inlined(file);
    if (text === undefined && isHandedOn(file)) {
      parts.push({ type: 'file', ...file });
    } else if (text === undefined || (text.length > room && isTextAttachment(file))) {
      parts.push({ type: 'text', text: await attachmentReference(file) });
    } else {
      room -= text.length;
      parts.push({ type: 'text', text });
    }
  }
  return parts;
}

/**
 * A form for the answer is asked for in words: the second generation knows no other way, and the first can no longer
 * list the messages of a session in which its `format` was used.
 */
export function systemPromptOf({ systemPrompt, structuredOutput }: TurnSendOptions): string {
  const form =
    structuredOutput &&
    `Your final answer is one JSON value and nothing else, without a code fence. It follows this schema:\n${JSON.stringify(structuredOutput.schema)}`;
  return [systemPrompt, form].filter(Boolean).join('\n\n');
}

/** The name that a message begins with, when it begins like a slash command. It may be a skill's. */
export function calledName(text: string): string | undefined {
  return /^\/([\w.:-]+)(?:\s|$)/.exec(text)?.[1];
}

/** Undefined leaves the choice to OpenCode. */
export function modelOf(settings: ThreadSettings): { providerID: string; modelID: string } | undefined {
  const modelID = resolveFastModelId(settings.modelId, settings.inferenceMode);
  return settings.providerId && modelID ? { providerID: settings.providerId, modelID } : undefined;
}

async function inlined(attachment: PromptAttachment): Promise<string | undefined> {
  const markup = await readSvgAttachmentText(attachment);
  if (markup !== undefined) return formatSvgAsText(attachment, markup);
  const text = await readTextAttachment(attachment);
  if (text !== undefined) return formatTextAsText(attachment, text);
  const words = await documentAsText(attachment);
  // Pictures and what is beyond a limit stand in the file alone.
  return words && `${words}\n\n${await attachmentReference(attachment)}`;
}
