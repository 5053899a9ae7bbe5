// On a busy machine the window shows before the page's code listens and has anything to act on, and before there is a field to
// type in. The last shortcut that nobody took is handed on once it does, with what was typed after it; only that one, as
// whoever sees nothing happen presses it twice. Words without a shortcut are for the first field that gets the keyboard, as
// the message of last time's thread.
const FIELD_COMES_MS = 5_000;
let pressed;
let typed = '';
let isReady = false;
const insert = () => typed && document.execCommand('insertText', false, typed);
const end = () => {
  removeEventListener('keydown', keep);
  removeEventListener('focusin', handOn);
};
const keep = (event) => {
  const { key } = event;
  if (!pressed && document.activeElement !== document.body) return;
  if (key === 'Backspace') typed = typed.slice(0, -1);
  if (key.length > 1) return;
  if (event.ctrlKey || event.metaKey) {
    if (!isReady) [pressed, typed] = [event, ''];
  } else if (!event.altKey) {
    typed += key;
    event.preventDefault();
  }
};
const handOn = ({ target }) => {
  if (pressed || !target.matches('input, textarea')) return;
  end();
  // The field may still be on its way into the page.
  queueMicrotask(insert);
};
addEventListener('keydown', keep);
addEventListener('focusin', handOn);
addEventListener(
  'shortcuts-ready',
  ({ detail: take }) => {
    isReady = true;
    if (!pressed) return setTimeout(end, FIELD_COMES_MS);
    end();
    take(pressed);
    // The field that it opens takes the keyboard first.
    requestAnimationFrame(insert);
  },
  { once: true },
);
