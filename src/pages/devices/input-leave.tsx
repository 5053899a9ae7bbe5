/*
 * Explains how to grant the input permission and offers the buttons for it, then asks for the
 * permission's state again after each request.
 */
import { useState } from 'react';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';

/** On a Mac the system must let the app press and type in the Simulator. */
export function InputLeave() {
  const { api, notices } = useWorkspace();
  const [version, setVersion] = useState(0);
  const permission = useAnswer('permission', () => api.invoke('display:inputPermission'), version)?.value;
  // Nothing is drawn while the answer is awaited, or once the permission is granted.
  if (!permission || permission.granted) return null;
  // Takes the channel first and returns the click handler, so both buttons share one path.
  const ask = (channel: 'display:requestInputPermission' | 'display:openInputSettings') => () =>
    void notices.attempt(async () => {
      await api.invoke(channel);
      // Reached only if the call succeeded; a failed one leaves the shown state as it is.
      setVersion((now) => now + 1);
    });
  return (
    <>
      <span className="cut fact">{permission.steps.join(' ')}</span>
      <span className="push" />
      {permission.canPrompt && (
        <button type="button" className="quiet" onClick={ask('display:requestInputPermission')}>
          Allow it
        </button>
      )}
      <button type="button" className="quiet" onClick={ask('display:openInputSettings')}>
        {`Open ${permission.settingsName ?? 'the settings'}`}
      </button>
    </>
  );
}
