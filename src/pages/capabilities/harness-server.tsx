/*
 * Shows one MCP server from a harness's configuration file and writes edits back to that file.
 * `save` is the way for all edits: it reads the entry again, lays the changed fields over it,
 * writes the whole and then raises `version`, so that the view reads what the file now holds.
 * Edits run through a queue under the file's path, and `ServerTools` is given that queue's
 * `settled` for the same path. A transport of another kind is held back in `unsavedTransport`
 * until a save succeeds.
 */
import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type { McpCapabilitySource, McpServerContent } from '../../lib/types/tools/capability.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { headerLines, parseHeaderLines } from '../settings/header-lines.ts';
import { SavedField } from '../settings/saved-field.tsx';
import { Setting } from '../settings/setting.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { Segments } from '../ui/segments.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { ServerTools } from '../utilities/server-tools.tsx';
import { parseTarget, parseVariableLines, targetText, TRANSPORTS, variableLines } from '../utilities/utility-words.ts';

interface Props {
  source: McpCapabilitySource;
  /** Whose it is, and in which project. */
  owner: string;
  /**
   * Called after a successful save or deletion, for the list that holds this server.
   */
  onChanged: () => void;
}

/** A server in a harness's own configuration file, edited there. */
export function HarnessServer({ source, owner, onChanged }: Props) {
  const { api, asked, notices } = useWorkspace();
  const { serverName, configPath, format } = source;
  // Made in a state initializer, so that one queue lasts as long as the component; a new one on
  // each render would know nothing of the edits before it.
  const [changes] = useState(() => new KeyedQueue());
  const [version, setVersion] = useState(0);
  // Set only between choosing another kind of transport and the next successful save; it takes
  // precedence over the file's value.
  const [unsavedTransport, setUnsavedTransport] = useState<McpServerContent['transport']>();
  // The file holds its keys in the clear, and an agent may capture the window.
  const [isRevealed, setRevealed] = useState(false);
  const answer = useAnswer('', () => api.invoke('capabilities:readMcp', source), version);
  const server = answer?.value;
  const transport = unsavedTransport ?? server?.transport ?? 'stdio';
  const isLocal = transport === 'stdio';
  // For this format the variables and headers are not offered for editing.
  const isToml = format === 'codex-toml';
  // Used when a channel answers with nothing instead of throwing, so that `notices.attempt` or the
  // field learns of the failure.
  const refusal = new Error(`${configPath} could not be changed. It is as it was.`);

  const save = (fields: Partial<McpServerContent>) =>
    changes.run(configPath, async () => {
      // Read inside the queued job, not taken from `server`: that is from the last render, and
      // writing it back would undo a field that was saved in the meantime.
      const current = await api.invoke('capabilities:readMcp', source);
      if (!current) throw refusal;
      // The name and path say where the entry lies and are no part of its content; `source`
      // already carries them.
      const { name: _name, configPath: _path, ...content } = current;
      if (!(await api.invoke('capabilities:updateMcp', source, withoutAbsent({ ...content, ...fields }))))
        throw refusal;
      // Reached only when the write has succeeded; after a refusal the chosen transport stays on
      // the screen.
      setUnsavedTransport(undefined);
      setVersion((before) => before + 1);
      onChanged();
    });
  const switchTo = (next: typeof transport) => {
    // Only `stdio` is reached by a command, the others by an address. From `stdio` to `sse` the
    // old target is of no use, so the choice just waits, and the field below asks for an address.
    // Between two transports with an address, the target still fits and the change is saved at
    // once. Going back to the file's own kind also saves, which clears the waiting choice.
    const isAlike = (next === 'stdio') === (server?.transport === 'stdio');
    if (isAlike) void notices.attempt(() => save({ transport: next }));
    else setUnsavedTransport(next);
  };
  const remove = () =>
    asked.set({
      title: `Delete ${serverName}?`,
      text: `Its entry goes from ${configPath}. The rest of the file stays.`,
      confirm: 'Delete',
      // Runs once the person has confirmed; `onChanged` is skipped if the entry could not be
      // deleted.
      run: () =>
        void notices.attempt(async () => {
          if (!(await api.invoke('capabilities:deleteMcp', source))) throw refusal;
          onChanged();
        }),
    });
  const more = <IconButton label={`More for ${serverName}`} icon={Ellipsis} />;
  return (
    <Detail
      title={serverName}
      lead={
        <>
          MCP server of {owner}. Kept in <code>{configPath}</code>
        </>
      }
      actions={
        <>
          {server && format !== 'claude' && (
            <span className="utility-switch">
              <Tick checked={server.enabled} onChange={(enabled) => void notices.attempt(() => save({ enabled }))}>
                Switched on
              </Tick>
            </span>
          )}
          <Menu trigger={more} entries={[{ label: 'Delete…', run: remove }]} />
        </>
      }
    >
      {answer && !server && <StateLine mark="fail">{answer.failure ?? 'It is no longer in that file.'}</StateLine>}
      {server && (
        <div className="capability">
          <DetailHeading title="Connection">
            {!isRevealed && (
              <button type="button" className="quiet" onClick={() => setRevealed(true)}>
                Show and edit
              </button>
            )}
          </DetailHeading>
          {isRevealed ? (
            <>
              <Setting name="Reached by">
                <Segments
                  label="Reached by"
                  choices={TRANSPORTS.filter(
                    ({ value }) => value !== 'sse' || format === 'claude' || format === 'cline',
                  )}
                  value={transport}
                  onChange={switchTo}
                />
              </Setting>
              <SavedField
                key={String(isLocal)}
                name={isLocal ? 'Command' : 'Address'}
                value={targetText({ ...server, transport })}
                onSave={async (text) => save(parseTarget(transport, text))}
              />
              {!isToml && !unsavedTransport && <Values server={server} onSave={save} />}
            </>
          ) : (
            <Setting
              name={isLocal ? 'Command' : 'Address'}
              note={isLocal ? server.command : (URL.parse(server.url ?? '')?.origin ?? 'Not shown')}
            />
          )}
          <ServerTools
            target={{ kind: 'native', source }}
            version={String(version)}
            before={() => changes.settled(configPath)}
          />
        </div>
      )}
    </Detail>
  );
}

/**
 * Goes by the transport in the file, not by one that is merely chosen, which is why it is hidden
 * while `unsavedTransport` is set. The two fields have different keys, so that React replaces one
 * with the other and no typed variables end up among the headers.
 */
function Values({
  server: { transport, environment, headers },
  onSave,
}: {
  server: McpServerContent;
  /**
   * Gets just the field that was edited; `save` adds the rest from the file.
   */
  onSave: (fields: Partial<McpServerContent>) => Promise<void>;
}) {
  return transport === 'stdio' ? (
    <SavedField
      key="variables"
      name="Variables"
      kind="lines"
      placeholder="NAME=value"
      value={variableLines(environment)}
      onSave={async (text) => onSave({ environment: parseVariableLines(text) })}
    />
  ) : (
    <SavedField
      key="headers"
      name="Headers"
      kind="lines"
      placeholder="Name: value"
      value={headerLines(headers)}
      onSave={async (text) => onSave({ headers: parseHeaderLines(text) })}
    />
  );
}
