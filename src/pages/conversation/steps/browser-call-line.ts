/*
 * Words one browser operation as verbs and a note. browserCallLine finds the verbs, parses the
 * output once and gives the answer to noteOf, which draws on it or on the call's arguments,
 * depending on the operation. An answer saying that the action didn't happen changes the verbs and
 * adds the reason. An unknown operation gives undefined, while output that can't be read only
 * costs detail.
 */
import { cutText } from '../../../lib/text-bounds.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { count } from '../../ui/count.ts';
import type { AppToolLine } from './app-tool-line.ts';

const READ = ['Read', 'Read', 'Reading'] as const;
const VERBS: Readonly<Record<string, AppToolLine['verbs']>> = {
  open: ['Opened', 'Open', 'Opening'],
  navigate: ['Opened', 'Open', 'Opening'],
  reload: ['Reloaded', 'Reload', 'Reloading'],
  snapshot: READ,
  query: READ,
  console: READ,
  screenshot: ['Looked', 'Look', 'Looking'],
  click: ['Clicked', 'Click', 'Clicking'],
  mouse: ['Pointed', 'Point', 'Pointing'],
  drag: ['Dragged', 'Drag', 'Dragging'],
  type: ['Filled', 'Fill', 'Filling'],
  press: ['Pressed', 'Press', 'Pressing'],
  select: ['Chose', 'Choose', 'Choosing'],
  check: ['Set', 'Set', 'Setting'],
  scroll: ['Scrolled', 'Scroll', 'Scrolling'],
  upload: ['Uploaded', 'Upload', 'Uploading'],
  evaluate: ['Ran', 'Run', 'Running'],
  viewport: ['Resized', 'Resize', 'Resizing'],
  wait: ['Waited', 'Wait', 'Waiting'],
  run: ['Did', 'Do', 'Doing'],
};
/**
 * Only an explicit `false` in one of these fields means that nothing happened. A missing field
 * says nothing, so a call without an answer yet keeps its usual wording.
 */
const OUTCOMES = ['clicked', 'typed', 'applied', 'selected', 'checked', 'scrolled', 'uploaded'];

/** How an operation in the browser reads. Only its answer knows the name of an element that a reference stands for. */
export function browserCallLine(operation: string, input: UnknownRecord, output = ''): AppToolLine | undefined {
  // The own-property check keeps an operation called `constructor`, say, from finding an inherited
  // member in place of verbs.
  const verbs = Object.hasOwn(VERBS, operation) ? VERBS[operation] : undefined;
  if (!verbs) return undefined;
  const answer = answerIn(output);
  const note = noteOf(operation, input, answer);
  if (!OUTCOMES.some((field) => answer[field] === false)) return { verbs, note };
  const reason = textOf(answer, 'reason') ?? (answer['cancelled'] ? 'you chose no file' : 'nothing was done');
  // The past form would claim success, so the plain form takes its place: a click on `Save`
  // answered with `clicked: false` and no reason reads `Click` with `Save: nothing was done`.
  return { verbs: [verbs[1], verbs[1], verbs[2]], note: `${note}: ${reason}` };
}

function noteOf(operation: string, input: UnknownRecord, answer: UnknownRecord): string {
  // An empty label also falls back to the selector, which is known before any answer comes.
  const element = textOf(answer, 'label') || textOf(input, 'selector');
  switch (operation) {
    case 'open':
    case 'navigate':
      return (textOf(input, 'url') ?? 'a page').replace(/^https?:\/\//, '');
    case 'snapshot':
      return textOf(recordOf(answer, 'snapshot') ?? {}, 'title') || 'the page';
    case 'query':
      return textOf(input, 'text', 'selector', 'role', 'tag') ?? 'an element of the page';
    case 'console':
      return 'the page’s console';
    case 'screenshot':
      return 'at the page';
    case 'press':
      return `${textOf(input, 'key') ?? 'a key'} in the page`;
    case 'select':
      return textOf(input, 'label', 'value') ?? listOf(input, 'values')?.join(', ') ?? 'an option';
    case 'upload':
      return listOf(answer, 'files')?.join(', ') ?? 'files';
    case 'evaluate':
      return `${cutText(textOf(input, 'expression') ?? '', 80, '…')} in the page`;
    case 'wait':
      return `for ${textOf(input, 'text', 'selector', 'urlIncludes') ?? 'the page'}`;
    case 'run': {
      const steps = count(listOf(input, 'steps')?.length ?? 0, 'step');
      // The steps are counted from the arguments, so the number stands before the answer does; the
      // answer only adds whether some failed.
      return `${steps} in the page${recordOf(answer, 'result')?.['failed'] ? '; not all worked' : ''}`;
    }
    case 'click':
    case 'type':
    case 'check':
      return element ?? 'an element of the page';
    case 'mouse':
    case 'drag':
      return 'in the page';
    default:
      // Reloading, scrolling and resizing end up here.
      return 'the page';
  }
}

/**
 * Empty output makes the parser throw and, like JSON that is no record, ends as an empty record,
 * so callers can read fields without checking first.
 */
function answerIn(output: string): UnknownRecord {
  try {
    const answer: unknown = JSON.parse(output);
    return isRecord(answer) ? answer : {};
  } catch {
    return {};
  }
}
