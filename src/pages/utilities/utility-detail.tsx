/*
 * Shows one utility's page, where it can be renamed, switched, limited in use, set up and deleted.
 * The outer component draws what the kinds have in common and hands the middle to a switch on the
 * utility's kind, which narrows its type so that each section reads a config of the right shape.
 * Nothing is kept in local state here: values come in with the utility prop, and edits go out
 * through the workspace's utilities as change for common fields or configure for the kind's own.
 * Utilities that the app owns lose the fields for use, name and description, and the menu with its
 * delete entry.
 */
import { Ellipsis } from 'lucide-react';
import { canToggleUtilityEnabled } from '../../lib/utilities/app-utility-ids.ts';
import { skillBody } from '../../lib/skills/skill-frontmatter.ts';
import type { Utility } from '../../lib/types/utility.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { SavedField } from '../settings/saved-field.tsx';
import { ModelChoice } from '../settings/model-choice.tsx';
import { Setting } from '../settings/setting.tsx';
import { TextSetting } from '../settings/text-setting.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { Folded } from '../ui/folded.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { Tick } from '../ui/tick.tsx';
import { Credentials } from './credentials.tsx';
import { ServerSections } from './server-sections.tsx';
import { utilitiesOf } from './utilities.ts';
import { UtilityUse } from './utility-use.tsx';
import { aboutUtility } from './utility-words.ts';
import { WebSections } from './web-sections.tsx';

/**
 * Two separate tests decide what may be done: canToggleUtilityEnabled governs the switch alone,
 * while appOwned hides the use section, the name and description fields and the menu. An app-owned
 * utility can therefore still have a switch.
 */
export function UtilityDetail({ utility }: { utility: Utility }) {
  const workspace = useWorkspace();
  const { notices, asked } = workspace;
  const utilities = utilitiesOf(workspace);
  const { id, name, description, enabled, appOwned } = utility;
  // Choosing the menu entry removes nothing by itself. It only puts a question into the
  // workspace's asked store, and the removal waits in the question's run callback.
  const askToDelete = () =>
    asked.set({
      title: `Delete ${name}?`,
      text: 'Its credentials and its sign-in go with it, and agents that are using it lose it at once.',
      confirm: 'Delete',
      // The id was taken from the utility this render was given, so the question keeps its target
      // even if the page shows another utility by the time run is called.
      run: () => void notices.attempt(() => utilities.remove(id)),
    });
  // This is only the menu's trigger. It is built on each render but reaches the page only for a
  // utility that is not appOwned.
  const more = <IconButton label={`More for ${name}`} icon={Ellipsis} />;
  return (
    <Detail
      title={name}
      lead={aboutUtility(utility)}
      actions={
        <>
          {canToggleUtilityEnabled(utility) && (
            <span className="utility-switch">
              <Tick
                checked={enabled}
                onChange={(on) => void notices.attempt(() => utilities.change(id, { enabled: on }))}
              >
                Switched on
              </Tick>
            </span>
          )}
          {!appOwned && <Menu trigger={more} entries={[{ label: 'Delete…', run: askToDelete }]} />}
        </>
      }
    >
      <div className="utility">
        {!appOwned && <UtilityUse utility={utility} />}
        <KindSections utility={utility} />
        {!appOwned && (
          <>
            <DetailHeading title="How agents find it" />
            <SavedField name="Name" of={id} value={name} onSave={(text) => utilities.change(id, { name: text })} />
            <SavedField
              name="Description"
              of={id}
              kind="lines"
              note="Agents search its words. Say what it is good for."
              value={description}
              onSave={(text) => utilities.change(id, { description: text })}
            />
          </>
        )}
      </div>
    </Detail>
  );
}

/**
 * There is no default case, so a kind added to Utility without a case here would get no section of
 * its own.
 */
function KindSections({ utility }: { utility: Utility }) {
  const utilities = utilitiesOf(useWorkspace());
  switch (utility.kind) {
    case 'mcp':
      return <ServerSections utility={utility} />;
    case 'skill':
      return <SkillSections utility={utility} />;
    case 'web_search':
    case 'web_fetch':
      return <WebSections utility={utility} />;
    case 'image_descriptor':
      return <VisionModel utility={utility} />;
    case 'computer_use':
    case 'provider':
      // Both kinds share this form because each may carry an endpoint in its config. One that is
      // not set shows as an empty field.
      return (
        <>
          <DetailHeading title="Connection" />
          <SavedField
            name="Address"
            of={utility.id}
            value={utility.config.endpoint ?? ''}
            onSave={(endpoint) => utilities.configure(utility, { endpoint })}
          />
          <Credentials utility={utility} />
        </>
      );
  }
}

/**
 * An app-owned skill is for reading only: its text goes through skillBody and is drawn as Markdown
 * inside a fold. Any other skill is edited as the raw instructions, so whatever skillBody leaves
 * out stays editable there. Credentials appear only when the skill already has at least one.
 */
function SkillSections({ utility }: { utility: Extract<Utility, { kind: 'skill' }> }) {
  const workspace = useWorkspace();
  const { instructions } = utility.config;
  // Unlike the void handlers elsewhere on this page, this one returns the result of
  // notices.succeeds, so that TextSetting can see how the save went.
  const save = (text: string) =>
    workspace.notices.succeeds(() => utilitiesOf(workspace).configure(utility, { instructions: text }));
  return (
    <>
      {utility.appOwned ? (
        <Folded title="What an agent reads when it takes this up">
          <div className="read instructions">
            <Markdown text={skillBody(instructions)} />
          </div>
        </Folded>
      ) : (
        <>
          <DetailHeading title="Instructions" fact="What an agent reads when it takes this up" />
          <TextSetting
            label="Instructions"
            of={utility.id}
            value={instructions}
            shipped={instructions}
            rows={16}
            onSave={save}
          />
        </>
      )}
      {utility.credentials.length > 0 && <Credentials utility={utility} />}
    </>
  );
}

/**
 * The choice counts as made only when providerId and modelId are both non-empty; otherwise the
 * picker gets undefined. Clearing it calls onChange with nothing, the default parameter turns that
 * into three empty strings, and on the next render those read as no choice again. A model is left
 * out only if its attachment is exactly false, so one that doesn't say stays on offer.
 */
function VisionModel({ utility }: { utility: Extract<Utility, { kind: 'image_descriptor' }> }) {
  const workspace = useWorkspace();
  const { config } = utility;
  return (
    <>
      <DetailHeading title="Vision model" />
      <Setting name="Describes with" note="When an agent asks about a picture. A thread’s own choice comes first.">
        <ModelChoice
          label="Describes with"
          none="As in Models and profiles"
          thinking={false}
          suits={(model) => model.attachment !== false}
          value={config.providerId && config.modelId ? config : undefined}
          onChange={({ harnessId, providerId, modelId } = { harnessId: '', providerId: '', modelId: '' }) =>
            void workspace.notices.attempt(() =>
              utilitiesOf(workspace).configure(utility, { harnessId, providerId, modelId }),
            )
          }
        />
      </Setting>
    </>
  );
}
