/*
 * Shows the page of an assistant that has no instructions yet, with a button that opens its setup
 * conversation. The text from useCheckpoint decides the rest: when there is one, the button offers
 * to go on and the text is rendered below it as Markdown. Either way the button makes the same
 * call to openSetup.
 */
import { useEffect, useState } from 'react';
import type { Assistant } from '../../lib/types/assistant.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { DetailHeading, Frame } from '../ui/patterns/frame.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { assistantsOf } from './assistants.ts';
import { MoreMenu } from './more-menu.tsx';

/** An assistant that does not know yet what to do. */
export function SetupTab({ assistant }: { assistant: Assistant }) {
  const workspace = useWorkspace();
  const agreed = useCheckpoint(assistant.id);
  const { name, description } = assistant;
  return (
    <Frame actions={<MoreMenu assistant={assistant} />}>
      <div className="scroll">
        <div className="detail assistant">
          <div className="read">
            {description && <p>{description}</p>}
            <p>
              {name} has no instructions yet. Tell it in a conversation what it should do, and it writes them itself.
            </p>
          </div>
          <div className="answers">
            <button type="button" className="primary" onClick={() => void assistantsOf(workspace).openSetup(assistant)}>
              {agreed ? 'Go on with the setup' : 'Set it up'}
            </button>
          </div>
          {agreed && (
            <>
              <DetailHeading title="Agreed so far" />
              <Markdown text={agreed} />
            </>
          )}
        </div>
      </div>
    </Frame>
  );
}

/** What the interview has agreed so far. */
function useCheckpoint(assistantId: string): string | undefined {
  const { api } = useWorkspace();
  const [changes, setChanges] = useState(0);
  useEffect(
    () =>
      api.on('assistant:checkpointChanged', (id) => {
        // Only the id is read from the event, so the text has to be asked for again. A count that
        // goes up gives useAnswer a new value for each change, and events of other assistants
        // leave it alone.
        if (id === assistantId) setChanges((count) => count + 1);
      }),
    [api, assistantId],
  );
  // No answer yet and an answer of null both come out as undefined, so SetupTab needs a single
  // test.
  return useAnswer(assistantId, () => api.invoke('assistant:readCheckpoint', assistantId), changes)?.value ?? undefined;
}
