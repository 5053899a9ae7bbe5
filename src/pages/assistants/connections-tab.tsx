/*
 * Joins the connections stored on an assistant with the utilities in the workspace's library by
 * utilityId, and shows one row for each connection. The tab owns all edits to the list: a row
 * calls back to relink or remove, and the tab builds a whole new array and hands it to
 * assistants.change. What a row offers depends on whether its utility was found, whether that
 * utility is enabled and whether the library has answered yet. Settings and the setup conversation
 * are opened from here, but run elsewhere.
 */
import { Plus } from 'lucide-react';
import type { Assistant, AssistantConnection } from '../../lib/types/assistant.ts';
import type { Utility } from '../../lib/types/utility.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { DetailHeading, Frame } from '../ui/patterns/frame.tsx';
import { Mark } from '../ui/mark.tsx';
import { Menu } from '../ui/menu.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { FailedAnswer, StateLine } from '../ui/state-line.tsx';
import { utilitiesOf } from '../utilities/utilities.ts';
import { assistantsOf } from './assistants.ts';
import { MoreMenu } from './more-menu.tsx';

/** The services that the assistant needs, each linked to one of the installed utilities. */
export function ConnectionsTab({ assistant }: { assistant: Assistant }) {
  const workspace = useWorkspace();
  const assistants = assistantsOf(workspace);
  const library = useStore(utilitiesOf(workspace).list);
  // Until the library has answered this is an empty list, which looks just like having nothing
  // installed; isRead is passed to the rows to tell the two apart. Utilities owned by the app are
  // left out, so they are neither offered nor matched to a connection.
  const installed = (library?.value ?? []).filter(({ appOwned }) => !appOwned);
  const { id, name, connections } = assistant;
  // Replaces the complete list, so each caller has to pass the connections that stay as well as
  // the one that changed. The new array is built from the connections of this render and never
  // mutates them.
  const save = (next: AssistantConnection[]) => void assistants.change(id, { connections: next });
  // What can still be linked. With a, b and c installed and one connection to b, this holds a and
  // c, so neither menu offers a utility that is already linked.
  const free = installed.filter((utility) => !connections.some(({ utilityId }) => utilityId === utility.id));
  return (
    <Frame actions={<MoreMenu assistant={assistant} />}>
      <div className="scroll">
        <div className="detail assistant">
          <DetailHeading title="Connections">
            <Menu
              entries={[
                ...free.map((utility, key) => ({
                  key,
                  label: utility.name,
                  run: () => save([...connections, linkTo(utility)]),
                })),
                {
                  label: 'Add a utility…',
                  apart: free.length > 0,
                  run: () => workspace.navigation.openSettings('utilities', 'Add a utility'),
                },
              ]}
              trigger={
                <button type="button" className="quiet">
                  <Plus className="i" />
                  Connect
                </button>
              }
            />
          </DetailHeading>
          {library?.failure !== undefined && <FailedAnswer of={library} />}
          {!connections.length && (
            <StateLine mark="todo">
              {name} needs no service of its own. It can still use what every agent has.
            </StateLine>
          )}
          {connections.map((connection, index) => (
            <Connection
              key={`${connection.utilityId} ${index}`}
              assistant={assistant}
              connection={connection}
              utility={installed.find((utility) => utility.id === connection.utilityId)}
              isRead={library?.value !== undefined}
              free={free}
              onLink={(utility) => save(connections.with(index, { ...linkTo(utility), label: connection.label }))}
              onRemove={() => save(connections.toSpliced(index, 1))}
            />
          ))}
        </div>
      </div>
    </Frame>
  );
}

/**
 * A found utility is either on ("Set up") or off ("Switched off"), and both get the Show button.
 * Without one, a library that was read means "Not connected" and brings the ways to connect; a
 * library that wasn't read means "Not known yet", shows the bare utilityId and offers nothing but
 * Remove.
 */
function Connection({
  assistant,
  connection: { label, setup, utilityId },
  utility,
  isRead,
  free,
  onLink,
  onRemove,
}: {
  assistant: Assistant;
  connection: AssistantConnection;
  /**
   * Undefined when no installed utility has the connection's id, and also while the library hasn't
   * answered.
   */
  utility: Utility | undefined;
  /**
   * Keeps a row from claiming that a service is missing while the library is still loading.
   */
  isRead: boolean;
  /**
   * The same list for all rows; when it is empty, the menu of installed ones is left out.
   */
  free: readonly Utility[];
  /**
   * Puts the chosen utility at the same index and keeps the label that the connection had. Its
   * setup text isn't carried over, since the new link is made by linkTo.
   */
  onLink: (utility: Utility) => void;
  onRemove: () => void;
}) {
  const workspace = useWorkspace();
  const { drafts, navigation } = workspace;
  const assistants = assistantsOf(workspace);
  // Being installed isn't enough: a utility that is switched off gets the failed mark.
  const isLinked = utility !== undefined && utility.enabled;
  /** Its own conversation can install what is missing; the reader sends the words. */
  const setUp = async () => {
    const thread = await assistants.openSetup(assistant);
    // The words are only put into the thread's draft, and only if a thread came back. A connection
    // labelled Mail without a setup text gives "Connect Mail."
    if (thread) drafts.add(thread, setup ?? `Connect ${label}.`);
  };
  return (
    <div className="setting" title={label}>
      <Mark
        name={isLinked ? 'done' : isRead ? 'fail' : 'todo'}
        label={isLinked ? 'Set up' : utility ? 'Switched off' : isRead ? 'Not connected' : 'Not known yet'}
      />
      <div>
        <b>{label}</b>
        <p className="fact">
          {utility
            ? utility.enabled
              ? `Through ${utility.name}`
              : `${utility.name} is switched off`
            : isRead
              ? 'Not connected yet. A run tries to set it up by itself'
              : utilityId}
        </p>
      </div>
      {/* The next one takes its place once it is removed. */}
      <span className="do" onClickCapture={dropSecondClick}>
        <button type="button" className="quiet" aria-label={`Remove ${label}`} onClick={onRemove}>
          Remove
        </button>
        {utility ? (
          <button type="button" className="plain" onClick={() => navigation.openSettings('utilities', utility.id)}>
            Show
          </button>
        ) : (
          isRead && (
            <>
              {free.length > 0 && (
                <Menu
                  entries={free.map((each, key) => ({ key, label: each.name, run: () => onLink(each) }))}
                  trigger={
                    <button type="button" className="quiet">
                      Use an installed one
                    </button>
                  }
                />
              )}
              <button type="button" className="plain" onClick={() => void setUp()}>
                Set it up
              </button>
            </>
          )
        )}
      </span>
    </div>
  );
}

/**
 * The label starts as the utility's name. Relinking spreads this result first and then writes the
 * old label over it, so the order there matters.
 */
const linkTo = ({ id, name, kind }: Utility): AssistantConnection => ({ utilityId: id, label: name, kind });
