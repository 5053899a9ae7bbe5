/** Marks the panel in which a page offers its own parameters. */
export const CONTROLS_PANEL = 'data-tdl-tweaks-panel';
/** For paper and pictures, on which nobody can use them. */
export const REMOVE_CONTROLS = `document.querySelector('[${CONTROLS_PANEL}]')?.remove();`;
