/*
 * Edits when an assistant runs by itself. Each field has its own local state, and every render
 * builds a draft schedule from them. The next run worked out from that draft decides both whether
 * Save is ready and what the line at the bottom says. Save writes the same draft, so what was
 * announced is what is stored.
 */
import { useState } from 'react';
import { assistantIsScheduled, assistantKnowledgeComplete } from '../../lib/assistants/assistant.ts';
import { canonicalTimes, nextRunAt } from '../../lib/assistants/schedule.ts';
import type { AssistantSchedule } from '../../lib/types/assistant-schedule.ts';
import type { Assistant } from '../../lib/types/assistant.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import type { Choice } from '../ui/segments.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { TimeField } from '../ui/time-field.tsx';
import { TimeLines } from '../ui/time-lines.tsx';
import { inWords } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { assistantsOf } from './assistants.ts';

/**
 * Adds a choice that schedules do not have; it is stored as not scheduled.
 */
type Cadence = AssistantSchedule['cadence'] | 'never';

const CADENCES: readonly Choice<Cadence>[] = [
  { value: 'never', label: 'Only when you ask' },
  { value: 'once', label: 'Once' },
  { value: 'hourly', label: 'Every hour' },
  { value: 'daily', label: 'Every day' },
  { value: 'weekdays', label: 'On weekdays' },
  { value: 'weekly', label: 'On some days' },
];
/** From Monday on, by the numbers that schedules store. */
const DAYS = [
  { value: 1, label: 'Mon' },
  { value: 2, label: 'Tue' },
  { value: 3, label: 'Wed' },
  { value: 4, label: 'Thu' },
  { value: 5, label: 'Fri' },
  { value: 6, label: 'Sat' },
  { value: 0, label: 'Sun' },
];

/** When the assistant runs by itself, on the reader's own clock. */
export function ScheduleDialog({ assistant, onClose }: { assistant: Assistant; onClose: () => void }) {
  const assistants = assistantsOf(useWorkspace());
  const { schedule, scheduleName = '' } = assistant;
  // Starts at 'never' when the assistant is not scheduled, even if a schedule is still stored. Its
  // times and days fill the fields below all the same, and come back when a cadence is chosen.
  const [cadence, setCadence] = useState<Cadence>(
    assistantIsScheduled(assistant) && schedule ? cadenceOf(schedule) : 'never',
  );
  // A schedule for once or for every hour is saved with no times, so an empty list needs the
  // default as much as a missing schedule does.
  const [times, setTimes] = useState<readonly string[]>(schedule?.times.length ? schedule.times : ['08:00']);
  const [days, setDays] = useState<readonly number[]>(schedule?.weekdays ?? [1]);
  // Held as local text, not as a number, because the date and time fields each edit one half of
  // it. The function keeps the default from being worked out on each render.
  const [onceAt, setOnceAt] = useState(() => localTime(schedule?.onceAt ?? tomorrowMorning()));
  // '2026-09-23T08:05' gives '2026-09-23' and '08:05'. Changing one half joins it with the other
  // again.
  const [onceOn = '', onceTime = ''] = onceAt.split('T');
  const [name, setName] = useState(scheduleName);

  const hasTimes = cadence === 'daily' || cadence === 'weekdays' || cadence === 'weekly';
  // Takes in only what belongs to the cadence: times entered for 'daily' stay in the state but are
  // not saved with 'hourly'. The text of onceAt has no zone, so Date reads it as local time.
  const next: AssistantSchedule | null =
    cadence === 'never'
      ? null
      : {
          cadence,
          times: hasTimes ? canonicalTimes(times) : [],
          ...(cadence === 'weekly' && { weekdays: [...days] }),
          ...(cadence === 'once' && { onceAt: new Date(onceAt).getTime() }),
        };
  const now = useNow(60_000);
  // It would run on every day.
  const lacksDays = cadence === 'weekly' && days.length === 0;
  // Undefined means that no run would ever come. A weekly draft without days is stopped before it
  // is asked about, as the stored form would take it for each day of the week.
  const first = lacksDays ? undefined : nextRunAt(next, now);
  const isReady = cadence === 'never' || first !== undefined;
  // Turning the schedule off sends just the flag and leaves the schedule and its name out of the
  // update. A blank name is written as null, which clears the old one.
  const save = () =>
    assistants.update(assistant.id, {
      scheduled: next !== null,
      ...(next && { schedule: next, scheduleName: name.trim() || null }),
    });
  return (
    <FormDialog title={`When ${assistant.name} runs`} confirm="Save" ready={isReady} onSubmit={save} onClose={onClose}>
      <div className="line">
        Runs
        <Pick label="How often" className="pick boxed" choices={CADENCES} value={cadence} onChange={setCadence} />
      </div>
      {cadence === 'once' && (
        <>
          <TextLine
            label="On"
            type="date"
            value={onceOn}
            onChange={(day) => setOnceAt(`${day}T${onceTime}`)}
            min={localTime(now).slice(0, 10)}
          />
          <label className="line">
            At
            <TimeField value={onceTime} onChange={(time) => setOnceAt(`${onceOn}T${time}`)} />
          </label>
        </>
      )}
      {cadence === 'weekly' && (
        <div className="line">
          Days
          <span className="days" role="group" aria-label="Days">
            {DAYS.map(({ value, label }) => (
              <button
                key={value}
                type="button"
                aria-pressed={days.includes(value)}
                onClick={() => setDays(days.includes(value) ? days.filter((day) => day !== value) : [...days, value])}
              >
                {label}
              </button>
            ))}
          </span>
        </div>
      )}
      {hasTimes && <TimeLines label="At" times={times} onChange={setTimes} />}
      {cadence !== 'never' && (
        <TextLine label="Called" placeholder="Morning look" maxLength={120} value={name} onChange={setName} />
      )}
      <p className="fact" role="status">
        {cadence === 'never'
          ? 'It works when you give it a task, or press Run now.'
          : first === undefined
            ? `It would never run: choose ${lacksDays ? 'a day' : 'a time that is still to come'}.`
            : assistant.paused
              ? 'It is paused, and runs by itself again when you resume it.'
              : !assistantKnowledgeComplete(assistant)
                ? 'It runs by itself once it has instructions.'
                : `Its next run is ${inWords(first, now)}.`}
      </p>
      <button
        type="button"
        className="quiet by-talking"
        onClick={() => {
          // Closes without saving: what was entered here is dropped, and the conversation starts
          // from the assistant as stored.
          onClose();
          void assistants.openScheduleSetup(assistant);
        }}
      >
        Agree on it by talking instead
      </button>
    </FormDialog>
  );
}

/** A stored schedule without days runs on every day. */
const cadenceOf = ({ cadence, weekdays = [] }: AssistantSchedule): Cadence =>
  cadence === 'weekly' && weekdays.length === 0 ? 'daily' : cadence;

function tomorrowMorning(): number {
  const now = new Date();
  // Adding to the day may pass the end of the month; Date carries it over, so 31 January gives 1
  // February at 8:00 local time.
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1, 8).getTime();
}

/** Its day and its time of day, as `2026-09-23T08:05`. */
function localTime(time: number): string {
  const date = new Date(time);
  // toISOString writes UTC, so the time is first shifted by the offset. Two hours ahead of UTC the
  // offset is -120 minutes, and 06:05 UTC comes out as 08:05. The cut at 16 characters drops
  // seconds and the zone mark.
  return new Date(time - date.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
}
