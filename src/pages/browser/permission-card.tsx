/*
 * Draws a browser permission request as a card in the document body and sends the reader's
 * decision back under the request's id. The card keeps no open or closed state of its own, so it
 * stays until its parent stops rendering it. A request with an external address shows that address
 * and can be opened or put off; other requests can be blocked as well.
 */
import { useRef } from 'react';
import { createPortal } from 'react-dom';
import {
  EXTERNAL_PROTOCOL_PERMISSION,
  type BrowserPermissionDecision,
  type BrowserPermissionPrompt,
  type BrowserPermissionRequest,
} from '../../lib/types/browser/browser.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useMeant } from '../ui/use-meant.ts';
import { useReturningFocus } from '../ui/use-returning-focus.ts';
import '../views/views.css';
import './browser.css';

/**
 * Each value completes the sentence "… wants to". Media access is not listed, because its wording
 * depends on the devices asked for.
 */
const WISHES: Readonly<Record<string, string>> = {
  geolocation: 'know your location',
  notifications: 'show notifications',
  'clipboard-read': 'read what you have copied',
  [EXTERNAL_PROTOCOL_PERMISSION]: 'open another application',
};

/**
 * Media types `audio` and `video` give "use your microphone and camera"; whatever is not `audio`
 * counts as a camera. A permission without a wish is shown by its raw name, so `midi` becomes "use
 * midi".
 */
function wishOf({ permission, mediaTypes }: BrowserPermissionRequest): string {
  const devices = mediaTypes.map((type) => (type === 'audio' ? 'microphone' : 'camera'));
  return permission === 'media' ? `use your ${devices.join(' and ')}` : (WISHES[permission] ?? `use ${permission}`);
}

/** What a site asks for, over the upper edge of the page. It takes no focus and stops nothing. */
export function PermissionCard({
  prompt: { request, queueSize, projectLabel, anchor },
}: {
  prompt: BrowserPermissionPrompt;
}) {
  const { api, notices } = useWorkspace();
  useReturningFocus();
  const card = useRef<HTMLDivElement>(null);
  useMeant(card);
  // Returns a click handler, so nothing is sent while the card renders.
  const answer = (decision: BrowserPermissionDecision) => () =>
    void notices.attempt(() => api.invoke('browser:answerPermission', request.id, decision));
  const title = `${request.origin.replace(/^https:\/\//, '')} wants to ${wishOf(request)}`;
  // The queue includes this request, so a size of 3 reads "2 more waiting" and a size of 1 adds
  // nothing. With no label either, the string is empty and its paragraph is left out.
  const facts = [projectLabel, queueSize > 1 && `${queueSize - 1} more waiting`].filter(Boolean).join(', ');
  return createPortal(
    <div
      ref={card}
      className="view-card site-asks"
      role="alertdialog"
      aria-label={title}
      style={anchor ? { left: anchor.x, top: anchor.y } : undefined}
    >
      {facts && <p className="fact cut">{facts}</p>}
      <h2>{title}</h2>
      {request.externalUrl && <p className="why">{request.externalUrl}</p>}
      {/* A click leaves the keyboard where it is. */}
      <div className="answers" onMouseDown={(event) => event.preventDefault()}>
        <button type="button" className="plain" onClick={answer('allow')}>
          {request.externalUrl ? 'Open' : 'Allow'}
        </button>
        {!request.externalUrl && (
          <button type="button" className="plain" onClick={answer('block')}>
            Block
          </button>
        )}
        <button type="button" className="quiet" onClick={answer('dismiss')}>
          Not now
        </button>
      </div>
    </div>,
    document.body,
  );
}
