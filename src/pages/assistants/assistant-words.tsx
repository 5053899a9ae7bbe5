/*
 * Shows a message of an assistant after taking out the parts written for the app. A link to a
 * thread becomes a row below the words, a finished recap is reduced to its rundown, and a block of
 * instructions still being written gives way to a short notice. Which of these applies depends on
 * the text, on streaming, and on the thread and its assistant.
 */
import { assistantKnowledgeComplete } from '../../lib/assistants/assistant.ts';
import { KNOWLEDGE_BLOCK } from '../../lib/assistants/contract.ts';
import { readAssistantRecap } from '../../lib/assistants/recap.ts';
import { assistantResultText } from '../../lib/conversation/assistant-result.ts';
import { isAssistantSetupThread } from '../../lib/workspace/thread-roles.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { useCurrentThread } from '../conversation/use-current-thread.ts';
import type { WordsProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { assistantsOf } from './assistants.ts';
import { THREAD_LINK } from './said-words.ts';
import { ThreadRow } from './thread-row.tsx';

/**
 * Finds the line that opens a fenced knowledge block, with three or more backticks or tildes. The
 * m flag lets it stand on any line, after words meant for the reader.
 */
const PRESENTING = new RegExp(`^(?:\`{3,}|~{3,})${KNOWLEDGE_BLOCK}\\s*$`, 'm');

/** What an assistant says, without what is meant for the app. */
export function AssistantWords({ text: raw, streaming = false }: WordsProps) {
  const assistants = assistantsOf(useWorkspace());
  // The value is not used, but the subscription is needed: get below reads the list without one,
  // and the words would not be drawn again when the list changes.
  useStore(assistants.list);
  const thread = useCurrentThread();
  const assistant = assistants.get(thread?.assistantId);
  const [, linked] = THREAD_LINK.exec(raw) ?? [];
  const text = raw.replace(THREAD_LINK, '');
  const recap = readAssistantRecap(text);
  // A recap that can be read wins over the search, so -1 here also ends the notice that
  // instructions are being written.
  const presentedAt = recap ? -1 : text.search(PRESENTING);
  const isPresenting = streaming && presentedAt >= 0;
  const isResult = assistant && thread && !isAssistantSetupThread(thread) && assistantKnowledgeComplete(assistant);
  // The order counts: the recap first, then the words before an open block, then the result text
  // for an assistant that is set up and a thread that is not its setup. Anything else is shown as
  // it is.
  const words = recap
    ? recap.rundown
    : isPresenting
      ? text.slice(0, presentedAt)
      : isResult
        ? assistantResultText(text, streaming)
        : text;
  return (
    <>
      {words && <Markdown text={words} streaming={streaming && !isPresenting} />}
      {isPresenting && (
        <p className="writes">
          <Mark name="run" />
          Writes its instructions
        </p>
      )}
      {linked && <ThreadRow threadId={linked} verb="See" />}
    </>
  );
}
