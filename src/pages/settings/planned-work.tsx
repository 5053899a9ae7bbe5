/*
 * Tells when another instance begins the planned work, and lets the person show that instance or
 * take the work over. The role is asked for once and then followed through an event, and nothing
 * is drawn while it is "owner".
 */
import { useEffect, useState } from 'react';
import { APP_NAME } from '../../lib/brand.ts';
import type { BackgroundRole } from '../../lib/types/app-config.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Setting } from './setting.tsx';

/** Who begins planned work. Worth a word only while it is another instance, which may have no window or hang. */
export function PlannedWork() {
  const { api, notices } = useWorkspace();
  // Starting as "owner" keeps the notice from flashing up before the answer is there. If the
  // question fails, the role simply stays as it is.
  const [role, setRole] = useState<BackgroundRole>('owner');
  useEffect(() => {
    void api.invoke('app:getBackgroundRole').then(setRole, () => undefined);
    // The returned function ends the subscription when the component goes away.
    return api.on('app:backgroundRole', setRole);
  }, [api]);
  if (role === 'owner') return null;
  const show = async () => {
    // A refusal comes back as a false value, not as an error, so it is thrown here for
    // `notices.attempt` to deal with.
    if (!(await api.invoke('app:showBackgroundOwner'))) throw new Error('The other instance could not be reached.');
  };
  // Does not set the role itself; the notice goes once the event reports "owner".
  const take = async () => {
    if (!(await api.invoke('app:takeBackgroundRole'))) throw new Error('The other instance goes on with planned work.');
  };
  return (
    <Setting name="Planned work" note={`Another instance of ${APP_NAME} begins what is due.`}>
      <span>
        <button type="button" className="plain" onClick={() => void notices.attempt(show)}>
          Show it
        </button>
        <button type="button" className="plain" onClick={() => void notices.attempt(take)}>
          Begin it here
        </button>
      </span>
    </Setting>
  );
}
