/*
 * Turns the table of plain settings into controls. SettingsAt takes the rows of one place and
 * SettingField a single one by its key; both end in Field, which reads the value from the config
 * store and picks a control by the row's kind. Ticks, choices and amounts are written at once
 * through settings.change, a text goes through SavedField to settings.save.
 */
import { Fragment, type ReactNode } from 'react';
import { PLAIN_SETTINGS } from '../../lib/settings/plain-settings.ts';
import type { Amount, PlainSetting, SettingPlace } from '../../lib/settings/setting.ts';
import { size } from '../../lib/sizes.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { percent } from '../ui/amounts.ts';
import { count } from '../ui/count.ts';
import { Pick } from '../ui/pick.tsx';
import { Segments } from '../ui/segments.tsx';
import { Tick } from '../ui/tick.tsx';
import { SavedField } from './saved-field.tsx';
import { Setting } from './setting.tsx';

type PlainKey = keyof typeof PLAIN_SETTINGS;
/**
 * The order of the entries in PLAIN_SETTINGS is also the order of the rows on a page.
 */
const ROWS: readonly [string, PlainSetting][] = Object.entries(PLAIN_SETTINGS);

/** The settings of a part of a page. One that is more than its row tells is drawn by the page itself. */
export function SettingsAt({ place, own = {} }: { place: SettingPlace; own?: { [Key in PlainKey]?: ReactNode } }) {
  // Widened so that any row's key can be looked up. Null or undefined in `own` falls back to the
  // plain field; false is kept by `??` and so draws nothing.
  const drawn: Readonly<Record<string, ReactNode>> = own;
  return ROWS.filter(([, row]) => row.at === place).map(([key, row]) => (
    <Fragment key={key}>{drawn[key] ?? <Field id={key} row={row} />}</Fragment>
  ));
}

export function SettingField({ of }: { of: PlainKey }) {
  return <Field id={of} row={PLAIN_SETTINGS[of]} />;
}

function Field({ id, row }: { id: string; row: PlainSetting }) {
  const { settings } = useWorkspace();
  // The key is a plain string here, so the value is unknown until row.read has made it one that
  // the control can take.
  const config: Readonly<Record<string, unknown>> | null = useStore(settings.config);
  if (!config) return null;
  const { name, note } = row;
  const change = (value: string | number | boolean) => settings.change({ [id]: value });
  const shown = { label: name, className: 'pick boxed', onChange: (value: string | number) => void change(value) };
  switch (row.kind) {
    case 'flag':
      return (
        <Tick checked={row.read(config[id])} note={note} onChange={(isOn) => void change(isOn)}>
          {name}
        </Tick>
      );
    case 'choice': {
      const value = row.read(config[id]);
      const about = row.choices.find((choice) => choice.value === value)?.note;
      const choices = row.choices.map((choice) => ({ value: choice.value, label: choice.label }));
      // Pick is for more than three choices, or when the chosen one has its own note. As `about`
      // follows the value, another choice can also change the control.
      const Control = about || choices.length > 3 ? Pick : Segments;
      return (
        <Setting name={name} note={about ?? note}>
          <Control {...shown} choices={choices} value={value} />
        </Setting>
      );
    }
    case 'amount': {
      const value = row.read(config[id]);
      // The current value joins the steps, so one that is no step can still be shown: steps 10 and
      // 20 with 15 stored give 10, 15, 20. The Set drops it when it is a step already. The
      // comparison is needed because a bare sort compares as text and puts 100 before 20.
      const choices = [...new Set([...row.steps, value])]
        .sort((a, b) => a - b)
        .map((step) => ({ value: step, label: row.names?.[step] ?? WRITTEN[row.unit](step) }));
      return (
        <Setting name={name} note={note}>
          <Pick {...shown} choices={choices} value={value} />
        </Setting>
      );
    }
    case 'text':
      return (
        <SavedField
          name={name}
          of={id}
          note={note}
          value={row.read(config[id])}
          placeholder={row.placeholder}
          onSave={(text) => settings.save({ [id]: text.trim() })}
        />
      );
  }
}

const WRITTEN: Record<Amount['unit'], (amount: number) => string> = {
  px: (amount) => `${amount} px`,
  share: percent,
  ms: span,
  bytes: size,
  days: (amount) => count(amount, 'day'),
  count: (amount) => amount.toLocaleString('en'),
};

/**
 * Rounds to whole minutes, but at least one, as only 0 may read as off: 20,000 ms rounds to 0 and
 * becomes 1 minute. Hours are used when they come out even, so 7,200,000 ms is 2 hours and
 * 5,400,000 ms stays 90 minutes.
 */
function span(ms: number): string {
  if (ms === 0) return 'Not at all';
  const minutes = Math.round(ms / 60_000) || 1;
  return minutes % 60 === 0 ? count(minutes / 60, 'hour') : count(minutes, 'minute');
}
