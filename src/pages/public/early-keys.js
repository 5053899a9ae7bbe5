// On a busy machine the window shows before the page's code listens and has anything to act on. The last shortcut that
// nobody took is handed on once it does, with what was typed after it; only that one, as whoever sees nothing happen presses
// it twice.
let pressed;
let typed = '';
const keep = (event) => {
  if (event.key.length > 1) return;
  if (event.ctrlKey || event.metaKey) {
    pressed = event;
    typed = '';
  } else if (pressed) {
    typed += event.key;
    event.preventDefault();
  }
};
addEventListener('keydown', keep);
addEventListener(
  'shortcuts-ready',
  ({ detail: take }) => {
    removeEventListener('keydown', keep);
    if (!pressed) return;
    take(pressed);
    // The field that it opens takes the keyboard first.
    if (typed) requestAnimationFrame(() => document.execCommand('insertText', false, typed));
  },
  { once: true },
);
