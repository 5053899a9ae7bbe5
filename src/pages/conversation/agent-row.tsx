/*
 * Shows a called agent as one row that unfolds into its steps or a summary. With a child session,
 * its messages are loaded and turned into Markdown lines; without one, prompt, error and output
 * are told instead. The summary also stands in while the steps load or when there are none.
 */
import { memo } from 'react';
import type { AgentMessage, SubagentPart } from '../../lib/types/agent-message.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { MARKS, Row, statusIn, Told, Took } from './tool-row.tsx';
import { lineOf } from './tools.ts';
import { useOpenThread } from './use-open-thread.ts';

/** Another agent that this one called, with what it did. */
export const AgentRow = memo(function AgentRow({
  part,
  folder,
  running,
}: {
  part: SubagentPart;
  folder: string;
  running: boolean;
}) {
  const { activity } = part;
  // An agent in the background may outlive the turn that called it, so its own status counts and
  // running is left out.
  const status = activity.background ? activity.status : statusIn(running, activity.status);
  return (
    <Row
      mark={MARKS[status]}
      verb="Agent"
      note={<b>{activity.description || activity.agent}</b>}
      figure={<Took status={status} time={activity.time} />}
    >
      {() =>
        activity.childSessionId ? (
          <Steps part={part} session={activity.childSessionId} folder={folder} />
        ) : (
          <Told text={summaryOf(part)} />
        )
      }
    </Row>
  );
});

function Steps({ part, session, folder }: { part: SubagentPart; session: string; folder: string }) {
  const { api } = useWorkspace();
  const thread = useOpenThread();
  // Each piece of news of the agent may stand for further steps.
  const answer = useAnswer(
    session,
    async () => (thread ? api.invoke('agent:loadSessionMessages', thread.projectId, thread.id, session) : []),
    part,
  );
  const steps = answer?.value ? stepsOf(answer.value, folder) : '';
  return <Told text={steps || summaryOf(part)} />;
}

function summaryOf({ activity }: SubagentPart): string {
  return [activity.prompt, activity.error, activity.output].filter(Boolean).join('\n\n');
}

function stepsOf(messages: readonly AgentMessage[], folder: string): string {
  return messages
    .flatMap((message) =>
      message.parts.flatMap((part) => {
        // The line breaks around the text set it apart from the list items before and after it.
        if (part.type === 'text') return part.text.trim() ? [`\n${part.text.trim()}\n`] : [];
        if (part.type !== 'tool') return [];
        const { verb, code, note } = lineOf(part, folder);
        // Only the first line of the code is kept, as a list item has to stay on one line.
        return [`- ${verb} ${code ? `\`\` ${code.split('\n', 1)[0]} \`\`` : note}`];
      }),
    )
    .join('\n');
}
