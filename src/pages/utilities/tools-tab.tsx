/*
 * Lists the tools for one agent at a time, split by whether the app or the harness supplies them,
 * with the details of the chosen tool. One request brings the harnesses, tools and notices
 * together; picking another agent filters that answer and asks nothing new. Raising the refresh
 * count is what asks again. Until an answer is there the lists are empty, and the choices below
 * fall through to undefined.
 */
import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { APP_NAME } from '../../lib/brand.ts';
import type { ToolCatalogEntry } from '../../lib/types/tools/capability.ts';
import { isRecord } from '../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../lib/wire-readers.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { List } from '../ui/patterns/list.tsx';
import { Pick } from '../ui/pick.tsx';
import { FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';

/**
 * The source belongs to the id because both sources may have a tool of the same name: 'application
 * read' and 'harness read' stay apart. The harness is not part of it, as ids are compared only
 * among the tools of one harness.
 */
const idOf = ({ source, name }: ToolCatalogEntry): string => `${source} ${name}`;

/** Every tool that a model may be sent, for the project and the model of the thread that was open last. */
export function ToolsTab() {
  const workspace = useWorkspace();
  // Read once on mounting, so the question stays about the same thread for as long as the tab is
  // open.
  const [thread] = useState(() => workspace.currentThread());
  const { harnessId, providerId, modelId } = thread?.settings ?? {};
  const [refreshes, setRefreshes] = useState(0);
  // Starts at the thread's own harness. From then on it concerns the display; the request keeps
  // using `harnessId`.
  const [wantedHarness, setHarness] = useState(harnessId);
  const [wanted, choose] = useState<string>();
  // The last argument is false for the first request and true after each press of 'Refresh', when
  // the count is above 0.
  const answer = useAnswer(String(refreshes), () =>
    workspace.api.invoke('capabilities:listTools', thread?.projectId, harnessId, providerId, modelId, refreshes > 0),
  );
  const { harnesses = [], tools = [], notices = [] } = answer?.value ?? {};
  // Falls back to the first harness if the wanted one is not in the answer, and to undefined if
  // there is none, which also hides the filter and the note.
  const harness = harnesses.find(({ id }) => id === wantedHarness) ?? harnesses[0];
  const own = tools.filter((tool) => tool.harnessId === harness?.id);
  // The wanted id is kept when the agent changes, so a tool with the same source and name stays
  // chosen; otherwise the first tool is.
  const chosen = own.find((tool) => idOf(tool) === wanted) ?? own[0];
  // The count shown is that of the chosen harness and this source, not of the whole answer.
  const group = (name: string, source: ToolCatalogEntry['source']) => {
    const items = own
      .filter((tool) => tool.source === source)
      .map((tool) => ({ id: idOf(tool), name: tool.name, also: tool.description }));
    return { name, fact: items.length, items };
  };
  return (
    <List
      label="Tools"
      search
      groups={[group(`From ${APP_NAME}`, 'application'), group(`From ${harness?.name}`, 'harness')]}
      chosen={chosen && idOf(chosen)}
      onChoose={choose}
      filter={
        harness && (
          <Pick
            label="Agent"
            value={harness.id}
            onChange={setHarness}
            choices={harnesses.map(({ id, name, toolCount }) => ({ value: id, label: name, fact: String(toolCount) }))}
          />
        )
      }
      end={
        harness && harness.status !== 'available' && <p className="dim tools-note">{notices[0] ?? harness.detail}</p>
      }
      actions={
        <button type="button" className="quiet" disabled={!answer} onClick={() => setRefreshes(refreshes + 1)}>
          <RefreshCw className="i" />
          Refresh
        </button>
      }
    >
      {!answer && <WorkingLine>Asking the agents for their tools</WorkingLine>}
      {answer?.failure !== undefined && <FailedAnswer of={answer} />}
      {chosen && <ToolDetail tool={chosen} />}
    </List>
  );
}

/**
 * The schema comes from outside and may have any shape, so its parts are read through checking
 * helpers. A field of type 'string' that is listed in `required` reads 'string, required'. If a
 * field's schema is a bare `true`, it has no type or description to show.
 */
function ToolDetail({ tool: { name, description, sentWhen, inputSchema } }: { tool: ToolCatalogEntry }) {
  // A tool without `properties` gives an empty list here, and the heading then says 'None'.
  const fields = Object.entries(recordOf(inputSchema, 'properties') ?? {});
  const required = listOf(inputSchema, 'required') ?? [];
  return (
    <Detail title={name} lead={sentWhen}>
      <div className="inspected-tool">
        <DetailHeading title="What the model is told" />
        <p>{description}</p>
        <DetailHeading title="Its input" fact={fields.length === 0 ? 'None' : undefined} />
        {fields.map(([field, schema]) => (
          <div key={field} className="setting">
            <div>
              <code>{field}</code>
              <p className="fact">{isRecord(schema) && textOf(schema, 'description')}</p>
            </div>
            <span className="fact">
              {[isRecord(schema) && textOf(schema, 'type'), required.includes(field) && 'required']
                .filter(Boolean)
                .join(', ')}
            </span>
          </div>
        ))}
        <DetailHeading title="Its schema" />
        <pre>{JSON.stringify(inputSchema, null, 2)}</pre>
      </div>
    </Detail>
  );
}
