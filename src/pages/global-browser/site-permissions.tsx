/*
 * Shows a dialog in which each permission of one site can be set to ask, allow or block. The
 * states arrive with the site and are copied into the component; a choice goes to the api first
 * and into that copy once the call has succeeded.
 */
import { Dialog } from '@base-ui/react/dialog';
import { useState } from 'react';
import type { BrowserSitePermissions } from '../../lib/types/browser/browser-chrome.ts';
import type { SitePermissionState } from '../../lib/types/browser/browser.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Segments, type Choice } from '../ui/segments.tsx';

/**
 * An id without an entry here is shown as it stands.
 */
const NAMES: Readonly<Record<string, string>> = {
  camera: 'Camera',
  microphone: 'Microphone',
  geolocation: 'Location',
  notifications: 'Notifications',
  'clipboard-read': 'Clipboard',
};
const STATES: Choice<SitePermissionState>[] = [
  { value: 'ask', label: 'Ask' },
  { value: 'allow', label: 'Allow' },
  { value: 'block', label: 'Block' },
];

export function SitePermissions({ site, onClose }: { site: BrowserSitePermissions; onClose: () => void }) {
  const { api, notices } = useWorkspace();
  // Taken at mount only: a later change of the prop doesn't reach an open dialog.
  const [states, setStates] = useState(site.states);
  const decide = (id: string, state: SitePermissionState): void =>
    void notices.attempt(async () => {
      // Awaited first, so after a failed call the control still shows the earlier state.
      await api.invoke('browser:setSitePermission', site.projectId, site.boxId, site.origin, id, state);
      // Merging into `before` keeps a decision on another permission that finished meanwhile.
      setStates((before) => ({ ...before, [id]: state }));
    });
  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Portal>
        <Dialog.Backdrop className="backdrop" />
        <Dialog.Popup className="dialog form-dialog">
          <Dialog.Title>Site permissions</Dialog.Title>
          <Dialog.Description className="why">For {site.host}. A change reloads its tabs.</Dialog.Description>
          {Object.entries(states).map(([id, state]) => (
            <div key={id} className="line">
              {NAMES[id] ?? id}
              <Segments label={NAMES[id] ?? id} choices={STATES} value={state} onChange={(next) => decide(id, next)} />
            </div>
          ))}
          <div className="answers">
            <Dialog.Close className="primary">Done</Dialog.Close>
          </div>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
