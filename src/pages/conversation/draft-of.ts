/*
 * Rebuilds a draft from the ask of a turn: referencesIn finds what the message names, the quote
 * becomes the answered message, and files with a local path are attached again.
 */
import { pathOfFileUrl } from '../../lib/file-url.ts';
import type { FilePart } from '../../lib/types/agent-message.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Answered, Draft } from '../state/drafts.ts';
import { wordsOfComments } from '../state/element-comments.ts';
import { referencesIn } from '../state/prompt-references.ts';
import type { Ask } from './turns.ts';

/** The message as it was before it was sent. */
export function draftOf({ message, text, files, quote }: Ask, thread: Thread): Draft {
  const named = referencesIn(message, text, thread);
  const answers: Answered | undefined = quote && {
    messageId: quote.repliedMessageId,
    speakerName: quote.speakerName,
    excerpt: quote.excerpt,
    projectId: quote.projectId,
    threadId: quote.threadId,
    title: quote.title,
  };
  // Text that is no more than the words made from the comments comes back empty, as in a draft
  // that held comments alone.
  return {
    text: text === wordsOfComments(named.comments) ? '' : text,
    files: files.flatMap(draftFileOf),
    ...named,
    ...(answers && { answers }),
  };
}

/** Only a file of this machine can be attached again. */
function draftFileOf({ url, mime, filename }: FilePart): Draft['files'][number][] {
  // Without a filename, `/tmp/a b.png` is named `a b.png`, after its last slash.
  const path = pathOfFileUrl(url);
  return path === undefined ? [] : [{ path, mime, name: filename ?? path.split('/').at(-1) ?? path }];
}
