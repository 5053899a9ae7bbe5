/*
 * Offers the models of all agents as one pick, with a second pick for the thinking level where the
 * chosen model has any. The catalogs come from `useCatalogs`, which has them loaded if the store
 * is still empty. Each offer is known to the pick by a key built from agent, provider and model
 * id; `choose` looks that key up again and hands the caller a full selection. The component keeps
 * no choice of its own, so the caller must pass the new `value` back in.
 */
import { useEffect } from 'react';
import type { AgentModelSelection } from '../../lib/types/app-config.ts';
import type { CatalogModel } from '../../lib/types/provider-catalog.ts';
import { INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { agentName } from '../harnesses/harness-facts.ts';
import { findModel, selectModel, type Catalogs } from '../state/catalogs.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Pick } from '../ui/pick.tsx';

const NOBODY = '';

/** What the agents of this machine offer; they are asked when nobody has asked them yet. */
export function useCatalogs(): Catalogs {
  const { catalogs, projects } = useWorkspace();
  const known = useStore(projects.list);
  // Undefined until the projects are known, which holds back the loading. With an empty project
  // list the inbox id is used, so models can be loaded without any project.
  const project = known && (known[0]?.id ?? INBOX_PROJECT_ID);
  useEffect(() => {
    // Reads the store directly instead of depending on it: an answer that is still empty does not
    // set off another load by itself.
    if (project && !catalogs.list.get().length) void catalogs.load(project);
  }, [catalogs, project]);
  return useStore(catalogs.list);
}

/** A model of any agent on this machine, or none of them. */
export function ModelChoice({
  label,
  none,
  value,
  onChange,
  suits = () => true,
  thinking = true,
}: {
  label: string;
  /** What holds when nothing is chosen. */
  none: string;
  value: AgentModelSelection | undefined;
  onChange: (value: AgentModelSelection | undefined) => void;
  suits?: (model: CatalogModel) => boolean;
  /** False where no thinking level is kept. */
  thinking?: boolean;
}) {
  const list = useCatalogs();
  const rows = useStore(useWorkspace().harnesses.rows);
  const nameOf = (id: string) => agentName(rows, id);
  // Flattens catalogs and their models into one list. A model offered by two providers appears
  // twice, under different keys.
  const offers = list.flatMap((catalog) =>
    catalog.models
      .filter(suits)
      .map((model) => ({ key: keyOf(catalog.harnessId, catalog.id, model.id), catalog, model })),
  );
  const current = value ? keyOf(value.harnessId, value.providerId, value.modelId) : NOBODY;
  // Looked up in the whole list, not in the filtered offers, so the levels of a saved model show
  // even if `suits` rejects it. Without levels there is no thinking pick.
  const levels = (value && findModel(list, value)?.thinkingPresets) ?? [];

  const choose = (key: string) => {
    const offer = offers.find((each) => each.key === key);
    // The entry for no model has no offer, and so ends here as undefined. So does the extra entry
    // for a saved model that is not offered now.
    if (!offer) return onChange(undefined);
    const { catalog, model } = offer;
    // The former value goes in as well, so that `selectModel` can take its thinking level into
    // account. Only the ids and the resulting level go out; a change of level alone keeps all the
    // other fields of the value.
    const { thinkingLevel } = selectModel(catalog, model, value ?? {});
    onChange({
      harnessId: catalog.harnessId,
      providerId: catalog.id,
      modelId: model.id,
      ...(thinkingLevel && { thinkingLevel }),
    });
  };
  return (
    <span className="do">
      {thinking && value && levels.length > 0 && (
        <Pick
          label={`${label}: thinking`}
          className="pick boxed"
          value={value.thinkingLevel ?? ''}
          choices={levels.map((level) => ({ value: level.id, label: level.label }))}
          onChange={(thinkingLevel) => onChange({ ...value, thinkingLevel })}
        />
      )}
      <Pick
        label={label}
        className="pick boxed"
        value={current}
        onChange={choose}
        choices={[
          { value: NOBODY, label: none },
          ...offers.map(({ key, catalog, model }) => ({
            value: key,
            label: model.name,
            note: nameOf(catalog.harnessId),
          })),
          ...(value && !offers.some((each) => each.key === current)
            ? [{ value: current, label: value.modelId, note: `${nameOf(value.harnessId)}, not offered now` }]
            : []),
        ]}
      />
    </span>
  );
}

/**
 * JSON keeps the parts apart whatever characters they contain: "a/b" with "c" and "a" with "b/c"
 * would be the same if joined by a slash. Both callers must pass the ids in the same order, or the
 * current value would match no offer.
 */
const keyOf = (...ids: string[]): string => JSON.stringify(ids);
