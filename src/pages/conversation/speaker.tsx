import { ORVO_NAME } from '../../lib/assistants/orvo.ts';
import type { AgentMessage, MessageAuthor } from '../../lib/types/agent-message.ts';
import { pickColorForSeed } from '../../lib/workspace/project-colors.ts';
import { useWorkspace } from '../state/workspace.ts';
import { LookMark } from '../ui/look-mark.tsx';

const QUOTE_LENGTH = 500;

/** Who says what follows, as they were then. Their name leads to the conversation they speak from, and so does a reply. */
export function Speaker({ message, author }: { message: AgentMessage; author: MessageAuthor | undefined }) {
  const workspace = useWorkspace();
  if (!author) return <p className="speaker">{ORVO_NAME}</p>;
  const { name, color = pickColorForSeed(name), iconType, customSvg, projectId = '', threadId = '' } = author;
  const reply = () => {
    const { drafts, threads, composer } = workspace;
    const thread = workspace.currentThread();
    if (!thread) return;
    const text = message.parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join(' ');
    drafts.change(thread, {
      ...drafts.of(thread).get(),
      replaces: undefined,
      answers: {
        messageId: message.id,
        speakerName: name,
        excerpt: text.replace(/\s*@thread:\S+\s*$/, '').slice(0, QUOTE_LENGTH),
        projectId,
        threadId,
        title: threads.get(threadId)?.title ?? name,
      },
    });
    composer.current?.focus();
  };
  return (
    <p className="speaker">
      <LookMark look={{ color, ...(iconType && { iconType }), ...(customSvg && { customSvg }) }} />
      <button
        type="button"
        className="who"
        title="Open their conversation"
        onClick={() => void workspace.openFrom(projectId, threadId)}
      >
        {name}
      </button>
      <span className="push" />
      <button type="button" className="quiet small" aria-label={`Reply to ${name}`} onClick={reply}>
        Reply
      </button>
    </p>
  );
}
