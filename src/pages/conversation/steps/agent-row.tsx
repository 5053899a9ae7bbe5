/*
 * Shows a call to another agent as one foldable row and, inside it, what that agent did. AgentRow
 * settles the status and picks the body: the messages of the child session where there is one,
 * otherwise its prompt, error and output as text. Steps gets those messages and offers the buttons
 * that fit the state. Step turns message parts into rows and comes back to AgentRow for an agent
 * called in turn, so the nesting follows the calls.
 */
import { memo } from 'react';
import type { AgentMessage, SubagentPart } from '../../../lib/types/agent-message.ts';
import { useSelected } from '../../state/store.ts';
import { useWorkspace } from '../../state/workspace.ts';
import { MARKS, statusIn, StepRow, Told, Took } from './step-row.tsx';
import { ThoughtRow } from './thought-row.tsx';
import { ToolRow } from './tool-row.tsx';
import { useAgentMessages } from './use-agent-messages.ts';
import { useCurrentThread } from '../use-current-thread.ts';

interface AgentRowProps {
  part: SubagentPart;
  folder: string;
  running: boolean;
}

/** Another agent that this one called, with what it did. */
export const AgentRow = memo(function AgentRow({ part, folder, running }: AgentRowProps) {
  const { activity } = part;
  // A call without `background` follows its caller: a status still open becomes `running` while
  // the caller runs and `aborted` once it doesn't. A background agent keeps its own status, so it
  // can show as running when the `running` prop is false.
  const status = activity.background ? activity.status : statusIn(running, activity.status);
  return (
    <StepRow
      mark={MARKS[status]}
      verb="Agent"
      note={<b>{activity.description || activity.agent}</b>}
      figure={<Took status={status} time={activity.time} />}
    >
      {() =>
        activity.childSessionId ? (
          <Steps part={part} session={activity.childSessionId} folder={folder} running={status === 'running'} />
        ) : (
          <Told text={summaryOf(part)} />
        )
      }
    </StepRow>
  );
});

function Steps({ part, session, folder, running }: AgentRowProps & { session: string }) {
  const { api, notices, threads, navigation } = useWorkspace();
  const thread = useCurrentThread();
  const messages = useAgentMessages(thread, session, running);
  const { description, agent, error, status } = part.activity;
  // An agent with a thread of its own is read there.
  const own = useSelected(threads.all, (all) => all.values().find(({ sessionId }) => sessionId === session));
  const stop = async () => {
    if (thread) await api.invoke('agent:abortChildSession', thread.projectId, thread.id, session);
  };
  // A draft assignment is retried through the thread alone; any other agent is started again by
  // its session id. Without a current thread nothing is sent.
  const retry = async () => {
    if (thread && part.activity.assignmentDraft)
      await api.invoke('agent:retryAssignmentDraft', thread.projectId, thread.id);
    else if (thread) await api.invoke('agent:retryChildSession', thread.projectId, thread.id, session);
  };
  return (
    <div className="agent-steps" role="group" aria-label={`What the agent does: ${description || agent}`}>
      {messages.length > 0 ? (
        messages.map((message) => <Step key={message.id} message={message} folder={folder} running={running} />)
      ) : (
        <Told text={summaryOf(part)} />
      )}
      {error && messages.some((message) => message.error) && <Told text={error} />}
      <div className="agent-doings">
        {running && (
          <button type="button" className="plain" onClick={() => void notices.attempt(stop)}>
            Stop this agent
          </button>
        )}
        {!running && (status === 'error' || status === 'aborted') && (
          <button type="button" className="plain" onClick={() => void notices.attempt(retry)}>
            Try again
          </button>
        )}
        {own && own.id !== thread?.id && (
          <button type="button" className="quiet" onClick={() => navigation.openThread(own.id)}>
            Open its thread
          </button>
        )}
      </div>
    </div>
  );
}

function Step({ message, folder, running }: { message: AgentMessage; folder: string; running: boolean }) {
  return message.parts.map((part) => {
    switch (part.type) {
      case 'text':
        // Text of nothing but white space gives an empty string here, which React draws as
        // nothing, so no empty block appears.
        return part.text.trim() && <Told key={part.id} text={part.text} />;
      case 'reasoning':
        // A thought inside another agent's steps is drawn as finished even while that agent still
        // runs.
        return <ThoughtRow key={part.id} part={part} running={false} />;
      case 'tool':
        return <ToolRow key={part.id} part={part} folder={folder} running={running} />;
      case 'subagent':
        return <AgentRow key={part.id} part={part} folder={folder} running={running} />;
      default:
        return null;
    }
  });
}

/**
 * Missing and empty parts drop out, and the blank line between the rest makes them separate
 * Markdown paragraphs. With none left the result is empty, and Told puts its own sentence there.
 */
function summaryOf({ activity }: SubagentPart): string {
  return [activity.prompt, activity.error, activity.output].filter(Boolean).join('\n\n');
}
