/**
 * A script for a frame's main world that answers the next change in what the page records, or null where it can record
 * nothing. Evaluating it again waits for the change after that.
 */
export const captureObserverScript = (key: string): string => `(${OBSERVE})(${JSON.stringify(key)})`;

/**
 * Runs inside the page, so it is source text and can use nothing of this module but the key. It
 * wraps both ways to ask for a stream and maps the live tracks to their source: microphone and
 * camera from one request give a count of 2 with both flags set. `stop` is wrapped as well,
 * because a track that a script stops fires no `ended` event. `reported` is the state last
 * answered; while nobody waits, `publish` leaves it alone, so `next` notices a change that fell
 * between two evaluations and answers at once instead of waiting.
 */
const OBSERVE = `key => {
  try {
    const devices = navigator.mediaDevices;
    if (!devices) return null;
    if (!globalThis[key]) {
      const tracks = new Map();
      const waiting = new Set();
      const activity = () => {
        const live = [...tracks];
        const isDevice = kind => live.some(([track, source]) => source === 'device' && track.kind === kind);
        return {
          count: live.length,
          microphoneActive: isDevice('audio'),
          cameraActive: isDevice('video'),
          screenActive: live.some(([, source]) => source === 'screen'),
        };
      };
      let reported = JSON.stringify(activity());
      const publish = () => {
        const now = activity();
        if (JSON.stringify(now) === reported || waiting.size === 0) return;
        reported = JSON.stringify(now);
        for (const answer of waiting) answer(now);
        waiting.clear();
      };
      const forget = track => { if (tracks.delete(track)) publish(); };
      const record = (stream, source) => {
        for (const track of stream.getTracks()) {
          if (track.readyState !== 'live') continue;
          tracks.set(track, source);
          const stop = track.stop;
          track.stop = function () { stop.call(this); forget(track); };
          track.addEventListener('ended', () => forget(track));
        }
        publish();
      };
      for (const [name, source] of [['getUserMedia', 'device'], ['getDisplayMedia', 'screen']]) {
        const ask = devices[name];
        if (ask) devices[name] = async function (...args) {
          const stream = await ask.apply(this, args);
          record(stream, source);
          return stream;
        };
      }
      const next = () => {
        const now = activity();
        if (JSON.stringify(now) !== reported) {
          reported = JSON.stringify(now);
          return now;
        }
        return new Promise(resolve => waiting.add(resolve));
      };
      Object.defineProperty(globalThis, key, { value: next, enumerable: false, writable: false, configurable: true });
    }
    return globalThis[key]();
  } catch {
    return null;
  }
}`;
