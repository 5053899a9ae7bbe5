/**
 * Provides the script that stands between a page and the browser calls a headless engine handles
 * badly, and the source text that answers it. The script takes the binding off the global object,
 * then wraps the calls. A permission call posts a numbered request and waits for an event with the
 * same number; if granted, the original call runs, and otherwise the page gets a refusal.
 * Unsupported calls are reported and rejected without waiting. The shell evaluates the text from
 * guardAnswer in the page's own world to send that event.
 */
export const GUARD_BINDING = '__shellAsk';
/**
 * Shared by the script and guardAnswer, so both must use the same name and detail. For request 3
 * the detail is [3, true] or [3, false]; only the listener waiting for 3 resolves and removes
 * itself, while the others keep waiting.
 */
const ANSWER_EVENT = '__shellAnswer';

/** Comes from the page's own world, so every field may be anything. */
export interface GuardReport {
  /**
   * The script sends 'permission', which waits for an answer, and 'unsupported', 'copied' and
   * 'print', which do not.
   */
  readonly kind?: unknown;
  /**
   * Goes with 'permission' only. The count starts at 1 in each document and also numbers
   * geolocation watches, so gaps are normal.
   */
  readonly id?: unknown;
  /**
   * The script asks for 'media', 'notifications', 'clipboard-read' or 'geolocation'.
   */
  readonly permission?: unknown;
  /**
   * Filled for 'media' alone: a wish of { video: true } gives ['video']. The other permissions
   * send an empty list.
   */
  readonly mediaTypes?: unknown;
  /**
   * Goes with 'unsupported' and names what was refused, such as 'passkeys' or 'frame-printing'.
   */
  readonly feature?: unknown;
}

/** Lets the waiting call go on. A page gains nothing by forging it: the engine refuses what was not granted. */
export const guardAnswer = (id: number, granted: boolean): string =>
  `void dispatchEvent(new CustomEvent('${ANSWER_EVENT}', { detail: [${id}, ${granted}] }))`;

/**
 * Runs in the page's own world before its code. A headless browser refuses permissions without telling anybody and
 * never answers a request for a screen, a device or a passkey, so these calls come to the shell first.
 */
export const GUARD_SCRIPT = `(() => {
  const binding = globalThis.${GUARD_BINDING};
  delete globalThis.${GUARD_BINDING};
  if (!binding) return;
  const { stringify } = JSON;
  const post = report => binding(stringify(report));
  const refusal = text => new DOMException(text, 'NotAllowedError');
  let last = 0;
  const ask = (permission, mediaTypes = []) => new Promise(resolve => {
    const id = ++last;
    addEventListener('${ANSWER_EVENT}', function hear({ detail }) {
      if (detail[0] !== id) return;
      removeEventListener('${ANSWER_EVENT}', hear);
      resolve(detail[1]);
    });
    post({ kind: 'permission', id, permission, mediaTypes });
  });
  const wrap = (owner, name, around) => {
    if (owner?.[name]) owner[name] = new Proxy(owner[name], {
      apply: (original, self, args) => around(() => Reflect.apply(original, self, args), args),
    });
  };
  const refuse = (feature, text) => { post({ kind: 'unsupported', feature }); return Promise.reject(refusal(text)); };
  const denied = () => Promise.reject(refusal('Permission denied'));

  wrap(globalThis.MediaDevices?.prototype, 'getUserMedia', async (call, [wish]) => {
    const types = ['audio', 'video'].filter(type => wish?.[type]);
    return types.length === 0 || await ask('media', types) ? call() : denied();
  });
  wrap(globalThis.Notification, 'requestPermission', async (call, [callback]) => {
    if (!isSecureContext || await ask('notifications')) return call();
    callback?.('denied');
    return 'denied';
  });
  for (const name of ['read', 'readText'])
    wrap(globalThis.Clipboard?.prototype, name, async call => (await ask('clipboard-read')) ? call() : denied());
  for (const name of ['write', 'writeText'])
    wrap(globalThis.Clipboard?.prototype, name, call => call().then(() => post({ kind: 'copied' })));

  const place = globalThis.Geolocation?.prototype;
  const locate = (call, fail) => !isSecureContext ? call() : ask('geolocation').then(granted => granted
    ? call()
    : fail?.({ code: 1, message: 'User denied Geolocation', PERMISSION_DENIED: 1, POSITION_UNAVAILABLE: 2, TIMEOUT: 3 }));
  const watches = new Map();
  const clearWatch = place?.clearWatch;
  wrap(place, 'getCurrentPosition', (call, [, fail]) => void locate(call, fail));
  wrap(place, 'watchPosition', (call, [, fail]) => {
    const id = ++last;
    watches.set(id, 0);
    locate(() => watches.has(id) && watches.set(id, call()), fail);
    return id;
  });
  wrap(place, 'clearWatch', (call, [id]) => {
    clearWatch.call(navigator.geolocation, watches.get(id) ?? 0);
    watches.delete(id);
  });

  // The engine would open a dialog that nobody sees.
  wrap(globalThis, 'print', () => post(window === top ? { kind: 'print' } : { kind: 'unsupported', feature: 'frame-printing' }));
  wrap(globalThis.MediaDevices?.prototype, 'getDisplayMedia', () => refuse('screen-sharing', 'This browser cannot share a screen.'));
  for (const [type, name] of [['USB', 'requestDevice'], ['HID', 'requestDevice'], ['Bluetooth', 'requestDevice'], ['Serial', 'requestPort']])
    wrap(globalThis[type]?.prototype, name, () => refuse('devices', 'This browser cannot connect to devices.'));
  for (const name of ['get', 'create'])
    wrap(globalThis.CredentialsContainer?.prototype, name, (call, [wish]) =>
      wish?.publicKey && wish.mediation !== 'conditional' ? refuse('passkeys', 'This browser has no passkeys.') : call());
})();`;
