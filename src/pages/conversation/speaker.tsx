import { ORVO_NAME } from '../../lib/assistants/orvo.ts';
import type { MessageAuthor } from '../../lib/types/agent-message.ts';
import { pickColorForSeed } from '../../lib/workspace/project-colors.ts';
import { useWorkspace } from '../state/workspace.ts';
import { LookMark } from '../ui/look-mark.tsx';

/** Who says what follows, as they were then. Their name leads to the conversation they speak from. */
export function Speaker({ author }: { author: MessageAuthor | undefined }) {
  const workspace = useWorkspace();
  if (!author) return <p className="speaker">{ORVO_NAME}</p>;
  const { name, color = pickColorForSeed(name), iconType, customSvg, projectId, threadId } = author;
  return (
    <p className="speaker">
      <LookMark look={{ color, ...(iconType && { iconType }), ...(customSvg && { customSvg }) }} />
      <button
        type="button"
        title="Open their conversation"
        onClick={() => void workspace.openFrom(projectId ?? '', threadId ?? '')}
      >
        {name}
      </button>
    </p>
  );
}
