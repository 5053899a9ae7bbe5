// On a busy machine the window shows before the page's code listens and has anything to act on. The last shortcut that
// nobody took is handed on once it does; only that one, as whoever sees nothing happen presses it twice.
let pressed;
const keep = (event) => {
  if ((event.ctrlKey || event.metaKey) && event.key.length === 1) pressed = event;
};
addEventListener('keydown', keep);
addEventListener(
  'shortcuts-ready',
  ({ detail: take }) => {
    removeEventListener('keydown', keep);
    if (pressed) take(pressed);
  },
  { once: true },
);
