// Runs before anything is painted, so that nobody who likes it dark sees a light page first.
// The stored choice, when there is one, follows as soon as the settings are there.
try {
  if (matchMedia('(prefers-color-scheme: dark)').matches) document.documentElement.classList.add('dark');
} catch {
  // The light page is the default.
}
