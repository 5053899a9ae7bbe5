/*
 * Lets a person choose the sounds for agents and try a desktop notification. The ticks write
 * through settings.change, and the result of a test is kept in the component. useRefusal follows
 * the permission of the system, and what it returns goes before the result of the test.
 */
import { useEffect, useState } from 'react';
import { APP_NAME } from '../../lib/brand.ts';
import type { NotificationPermission, NotificationTestResult } from '../../lib/types/notification.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { Tick } from '../ui/tick.tsx';
import { Setting } from '../settings/setting.tsx';

/** Systems that have a page of their own for the notices of apps. */
const WITH_SYSTEM_PAGE = ['darwin', 'win32'];

/**
 * Keyed by the reason of a denied permission. A reason without a sentence here would make
 * useRefusal return undefined, and the page would look as if nothing were refused.
 */
const REFUSALS = {
  'macos-denied': `macOS blocks them. Allow them for ${APP_NAME} in the settings of the system.`,
  'signing-identity-mismatch': `macOS refuses them for this build, whatever is set. Update ${APP_NAME}.`,
};

export function NotificationSettings() {
  const { api, settings, notices } = useWorkspace();
  const sound = useSelected(settings.config, (config) => config?.inAppNotificationSound);
  const [tested, setTested] = useState<NotificationTestResult | null>(null);
  const refusal = useRefusal();
  // Until the config is there, nothing is drawn. The hooks stand above this return because React
  // needs them in the same order on each render.
  if (!sound) return null;
  // A test that came back as 'shown' still gives way to a refusal learned later, so the mark turns
  // to 'fail'.
  const outcome = refusal ? { status: 'failed', message: refusal } : tested;
  // The patch is laid over the sound settings handed to the callback, not those of this render, so
  // change({ success: false }) leaves issue as it stands there.
  const change = (patch: Partial<typeof sound>) =>
    void settings.change((now) => ({ inAppNotificationSound: { ...now.inAppNotificationSound, ...patch } }));
  const test = () =>
    void notices.attempt(async () => {
      const result = await api.invoke('notification:test');
      setTested(result);
      notices.say(refusal ?? result.message, 'notification test');
    });

  return (
    <div className="sheet-of-settings">
      <h2>Sounds</h2>
      <Tick checked={sound.success} onChange={(success) => change({ success })}>
        When an agent is done
      </Tick>
      <Tick checked={sound.issue} onChange={(issue) => change({ issue })}>
        When an agent needs you or fails
      </Tick>

      <h2>Outside the window</h2>
      <Setting
        name="Desktop notifications"
        note={
          outcome ? (
            <>
              <Mark name={outcome.status === 'shown' ? 'done' : 'fail'} /> {outcome.message}
            </>
          ) : (
            'Shown while this window is not in front.'
          )
        }
      >
        <span className="do">
          {WITH_SYSTEM_PAGE.includes(api.windowInfo.platform) && (
            <button
              type="button"
              className="quiet"
              onClick={() => void notices.attempt(() => api.invoke('notification:openSettings'))}
            >
              Settings of the system
            </button>
          )}
          <button type="button" className="plain" onClick={test}>
            Try it
          </button>
        </span>
      </Setting>
    </div>
  );
}

/** Why the system lets no notification through. It is asked again when the person comes back, perhaps from its settings. */
function useRefusal(): string | undefined {
  const { api } = useWorkspace();
  const [permission, setPermission] = useState<NotificationPermission>();
  useEffect(() => {
    let news = 0;
    const ask = () => {
      // Remembers how many changes had been told when the question went out. If before is 0 and a
      // change arrives first, news is 1 and the late answer is dropped.
      const before = news;
      api.invoke('notification:getPermissionStatus').then(
        // What was told meanwhile is newer.
        (answer) => before === news && setPermission(answer),
        () => undefined,
      );
    };
    const stop = api.on('notification:permissionChanged', (changed) => {
      news += 1;
      setPermission(changed);
    });
    addEventListener('focus', ask);
    // Focus may not come for a long time, so the first question is asked at once.
    ask();
    return () => {
      stop();
      removeEventListener('focus', ask);
    };
  }, [api]);
  // Undefined until the first answer, and on other platforms even when the status is 'denied'.
  return permission?.platform === 'darwin' && permission.status === 'denied' ? REFUSALS[permission.reason] : undefined;
}
