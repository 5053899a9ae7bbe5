/*
 * Chooses an option in a page's combobox by working it as a user would: open it, type the query
 * into its filter if it has one, poll the options, click the best match and read the control back.
 * Options are gathered from the page's documents together, because a list may be drawn outside the
 * document that holds the combobox. Each choice carries the document and selector it was found
 * with, so the click lands in the right place. A failed step comes back as a record with selected
 * false and a reason.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, textOf } from '../../../lib/wire-readers.ts';
import { AgentDocument, type AgentTarget } from './agent-document.ts';
import type { AgentPage } from './agent-page.ts';
import { REFERENCE, refSelector } from './page-requests.ts';
import { clickAgentTarget } from './pointer-targeting.ts';
import { typeWithKeys } from './typing.ts';

/**
 * The first read comes before the loop, so at most 11 pauses of 150 ms follow, about 1.65 s of
 * waiting besides the reads.
 */
const COMBOBOX_POLL_ATTEMPTS = 12;
const COMBOBOX_POLL_INTERVAL_MS = 150;
const MAX_OFFERED = 20;

interface ComboboxOption {
  label: string;
  value: string;
  selected?: boolean;
  disabled?: boolean;
}

type Choice = ComboboxOption & AgentTarget;

/** Opens the picker, types into its filter and clicks an option, wherever the list is drawn. Undefined for no combobox. */
export async function chooseCombobox(
  page: AgentPage,
  { document, selector }: AgentTarget,
  query: string,
): Promise<UnknownRecord | undefined> {
  const refusal = (reason: string) => ({ selected: false, reason });
  const before = (await document.run('combobox', { selector, open: true })) ?? {};
  if (before['found'] === false) return refusal('not found');
  if (before['combobox'] !== true) return undefined;
  // A picker that is only a button has no filter.
  const fieldRef = textOf(before, 'fieldRef');
  // An empty query types nothing, so the list stays unfiltered and the pick falls to its selected
  // or first usable option.
  if (query !== '' && fieldRef) {
    const typing = await typeWithKeys(page, { document, selector: refSelector(fieldRef) }, query);
    if (typing['typed'] !== true)
      return refusal(`the picker could not be typed into: ${textOf(typing, 'reason') ?? 'unknown reason'}`);
  }

  let choices = await choicesOn(page);
  // Until its filter has run, a list still shows its old options.
  for (let attempt = 1; attempt < COMBOBOX_POLL_ATTEMPTS && !pickComboboxOption(choices, query); attempt += 1) {
    await pause(COMBOBOX_POLL_INTERVAL_MS);
    choices = await choicesOn(page);
  }
  // Disabled options count here, so a list of nothing else goes on to the "no option matched"
  // answer, which names them.
  if (choices.length === 0)
    return refusal('the picker offered no options: its list was not found in any document of the page');
  const choice = pickComboboxOption(choices, query);
  const options = choices.slice(0, MAX_OFFERED).map(({ label }) => label);
  // With 27 choices, 20 labels are offered and notShown is 7.
  const notShown = choices.length - options.length;
  if (!choice)
    return { ...refusal('no option matched what was asked for'), options, ...(notShown > 0 && { notShown }) };

  const click = await clickAgentTarget(page, choice);
  if (click['clicked'] !== true) return refusal(`the option could not be clicked: ${textOf(click, 'reason')}`);
  const after = (await document.run('combobox', { selector, open: false })) ?? {};
  return {
    selected: true,
    via: 'combobox',
    label: choice.label,
    value: textOf(after, 'value') || choice.value,
    ...choice.document.mention,
    ...(after['expanded'] === true && { stillOpen: true }),
  };
}

async function choicesOn({ view }: AgentPage): Promise<Choice[]> {
  const choicesIn = async (document: AgentDocument): Promise<Choice[]> => {
    // A document that fails to answer counts as one without options; otherwise its rejection would
    // fail the Promise.all and lose the options of the others.
    const read = await document.run('listboxOptions', {}).catch(() => undefined);
    return (listOf(read ?? {}, 'options') ?? [])
      .filter(isRecord)
      .filter((option) => REFERENCE.test(textOf(option, 'ref') ?? ''))
      .map((option) => ({
        document,
        selector: refSelector(textOf(option, 'ref') ?? ''),
        label: textOf(option, 'label') ?? '',
        value: textOf(option, 'value') ?? '',
        selected: option['selected'] === true,
        disabled: option['disabled'] === true,
      }));
  };
  // Promise.all keeps the order of the documents, and that order decides between equally good
  // matches.
  return (await Promise.all(AgentDocument.allOf(view).map(choicesIn))).flat();
}

/** An equal one before one that begins so, before one that holds it; never one that doesn't. */
export function pickComboboxOption<Option extends ComboboxOption>(
  options: readonly Option[],
  query: string,
): Option | undefined {
  const usable = options.filter(({ disabled }) => !disabled);
  const wanted = query.trim().toLowerCase();
  if (wanted === '') return usable.find(({ selected }) => selected) ?? usable[0];
  // Each pass goes through all usable options before a looser one starts: "new" picks "New York"
  // even if "Renewal" is listed first.
  const first = (fits: (text: string) => boolean): Option | undefined =>
    usable.find(({ label, value }) => [label, value].some((text) => fits(text.trim().toLowerCase())));
  return (
    first((text) => text === wanted) ??
    first((text) => text.startsWith(wanted)) ??
    first((text) => text.includes(wanted))
  );
}
