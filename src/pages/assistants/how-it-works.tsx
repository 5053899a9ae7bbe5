/*
 * Sums up an assistant's settings in rows, where schedule, model and reports each open a dialog
 * and the machine is changed in place. One piece of state says which dialog is open, so there is
 * at most one at a time. Orvo gets neither a schedule nor a reports row. Each row has a wording
 * for a setting that is absent, so an assistant without any still reads as a full description.
 */
import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { assistantIsOrvo, assistantIsScheduled } from '../../lib/assistants/assistant.ts';
import { assistantDeliveryChannelLabel, assistantPriorityLabel } from '../../lib/assistants/reporting.ts';
import { describeSchedule, scheduleIsActive } from '../../lib/assistants/schedule.ts';
import type { Assistant } from '../../lib/types/assistant.ts';
import { useCatalogs } from '../settings/model-choice.tsx';
import { Setting } from '../settings/setting.tsx';
import { findModel } from '../state/catalogs.ts';
import { useWorkspace } from '../state/workspace.ts';
import { DetailHeading } from '../ui/patterns/frame.tsx';
import { RunsOn } from '../vantles/runs-on.tsx';
import { assistantsOf } from './assistants.ts';
import { ModelsDialog } from './models-dialog.tsx';
import { ReportsDialog } from './reports-dialog.tsx';
import { ScheduleDialog } from './schedule-dialog.tsx';

/**
 * The keys are the values that the open state can take, and each dialog is given the same two
 * props, assistant and onClose. A dialog that needs more can't be rendered through this table.
 */
const DIALOGS = { schedule: ScheduleDialog, models: ModelsDialog, reports: ReportsDialog };

/** When it runs, with which models, on which machine, and where what it finds goes. */
export function HowItWorks({ assistant }: { assistant: Assistant }) {
  const assistants = assistantsOf(useWorkspace());
  const [open, setOpen] = useState<keyof typeof DIALOGS | null>(null);
  const list = useCatalogs();
  // In the reports row a delivery target takes the place beside the channel, and the priority
  // shows only without one. Without a delivery the channel reads as in-app.
  const { agents, delivery, execution, priority, schedule, scheduleName } = assistant;
  // The primary model comes first, then the fallbacks in their order; a model that the catalogs
  // don't know appears by its id. Models A, B and C read as "A" with "then B, then C" beside it.
  // Without a primary the first fallback leads.
  const models = [agents?.primary, ...(agents?.fallbacks ?? [])].flatMap((model) =>
    model ? [findModel(list, model)?.name ?? model.modelId] : [],
  );
  // Both have to hold. An assistant whose schedule isn't active reads "Only when you ask", and the
  // schedule's name is hidden along with it.
  const isOnClock = assistantIsScheduled(assistant) && scheduleIsActive(schedule);
  const Dialog = open && DIALOGS[open];
  return (
    <>
      <DetailHeading title="How it works" />
      {!assistantIsOrvo(assistant) && (
        <Setting name="Schedule">
          <Opens label="Schedule" onOpen={() => setOpen('schedule')} aside={isOnClock ? scheduleName : undefined}>
            {isOnClock ? describeSchedule(schedule) : 'Only when you ask'}
          </Opens>
        </Setting>
      )}
      <Setting name="Model">
        <Opens
          label="Model"
          onOpen={() => setOpen('models')}
          aside={models.length > 1 ? `then ${models.slice(1).join(', then ')}` : undefined}
        >
          {models[0] ?? 'The one that you use'}
        </Opens>
      </Setting>
      <Setting name="Runs on">
        <RunsOn execution={execution} onChange={(next) => void assistants.change(assistant.id, { execution: next })} />
      </Setting>
      {!assistantIsOrvo(assistant) && (
        <Setting name="Reports">
          <Opens
            label="Reports"
            onOpen={() => setOpen('reports')}
            aside={delivery?.target ?? (priority && assistantPriorityLabel(priority))}
          >
            {assistantDeliveryChannelLabel(delivery?.channel ?? 'in-app')}
          </Opens>
        </Setting>
      )}
      {Dialog && <Dialog assistant={assistant} onClose={() => setOpen(null)} />}
    </>
  );
}

function Opens({
  label,
  aside,
  onOpen,
  children,
}: {
  /**
   * Not visible on the button; it opens the spoken name, as in "Model: A then B, then C".
   */
  label: string;
  aside: string | undefined;
  onOpen: () => void;
  /**
   * Has to be plain text, since it is joined into the aria-label as well as shown.
   */
  children: string;
}) {
  return (
    <button
      type="button"
      className="pick"
      aria-haspopup="dialog"
      aria-label={`${label}: ${[children, aside].filter(Boolean).join(' ')}`}
      onClick={onOpen}
    >
      <b className="cut">{children}</b> {aside && <span className="cut">{aside}</span>}
      <ChevronDown className="i" />
    </button>
  );
}
