/*
 * Asks the user to permit one action of an agent in a page. It reads the action, the control and
 * the address out of the request's metadata, words them as a title and a list of facts, and leaves
 * the answer itself to PermissionCard. Cards of another kind render nothing.
 */
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import { PermissionCard } from '../../cards/permission-card.tsx';
import type { CardProps } from '../../feature.ts';
import './action-card.css';

/**
 * Keyed by the operation without its “browser.” prefix: “browser.click” finds the entry for click.
 * An operation that is not listed gets the general title further below.
 */
const TITLES: Readonly<Record<string, string>> = {
  click: 'Click this in the page?',
  mouse: 'Press the pointer in the page?',
  type: 'Type this into the page?',
  press: 'Press this key in the page?',
  drag: 'Drag in the page?',
  upload: 'Upload files that you choose?',
  evaluate: 'Run this script in the page?',
  navigate: 'Take the page to this address?',
  run: 'Do these steps in the page?',
};
/**
 * Several kinds share a word, and one that is missing or not listed is called “Control”.
 */
const KINDS: Readonly<Record<string, string>> = {
  a: 'Link',
  link: 'Link',
  button: 'Button',
  input: 'Field',
  textarea: 'Field',
  textbox: 'Field',
  select: 'List',
  dialog: 'Dialog',
};

/** Before an agent does what may harm on a page that the user gave it. An approval covers this one action. */
export function ActionCard({ card, thread, focus }: CardProps) {
  if (card.kind !== 'permission') return null;
  const { metadata } = card.request;
  const operation = textOf(metadata, 'surface')?.replace('browser.', '') ?? '';
  const control = recordOf(metadata, 'control') ?? {};
  // A click on a labelled control is told by that label, so the description is left out. Without a
  // label the description has to say what is clicked.
  const label = textOf(control, 'label');
  // The user picks the files, whatever the agent has named.
  const isTold = operation === 'upload' || (operation === 'click' && label);
  const body = (
    <dl className="facts page-action">
      {label && (
        <>
          <dt>{KINDS[textOf(control, 'kind') ?? ''] ?? 'Control'}</dt>
          <dd>
            <b>{label}</b>
          </dd>
        </>
      )}
      <dt>Page</dt>
      <dd className="cut" title={textOf(metadata, 'pageUrl')}>
        {textOf(metadata, 'pageUrl')?.replace(/^https:\/\//, '')}
      </dd>
      {!isTold && (
        <>
          <dt>Action</dt>
          <dd>
            <code className="argument">{textOf(metadata, 'description')}</code>
          </dd>
        </>
      )}
    </dl>
  );
  const title = TITLES[operation] ?? 'Change this in the page?';
  return <PermissionCard request={card.request} thread={thread} focus={focus} single={{ title, body }} />;
}
