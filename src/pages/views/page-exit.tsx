/** Shown while a page has the keyboard, which Tab only leads round in it. */
export const PageExit = () => (
  // The field that takes the keys for the page is named so, too.
  <span className="fact page-exit" aria-hidden="true">
    F6 leaves it
  </span>
);
