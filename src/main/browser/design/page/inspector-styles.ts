/** In a closed shadow root, where the page's own styles have no say. */
export const INSPECTOR_STYLES = `
  :host {
    all: initial !important;
    position: fixed !important;
    inset: 0 !important;
    z-index: 2147483647 !important;
    pointer-events: none !important;
    font: 500 12px/16px system-ui, sans-serif !important;
  }
  :host([data-picking]) {
    pointer-events: auto !important;
    cursor: crosshair !important;
  }
  .box {
    position: fixed;
    box-sizing: border-box;
    outline: 2px solid var(--ink, #121516);
    box-shadow: 0 0 0 3px var(--on-ink, #fff);
    pointer-events: none;
  }
  .box[hidden] {
    display: none;
  }
  .label {
    position: absolute;
    left: -2px;
    bottom: calc(100% + 2px);
    max-width: 320px;
    overflow: hidden;
    text-overflow: ellipsis;
    white-space: nowrap;
    padding: 1px 6px;
    color: var(--on-ink, #fff);
    background: var(--ink, #121516);
  }
  .label[data-inside] {
    bottom: auto;
    top: 0;
  }
  button {
    all: unset;
    position: fixed;
    box-sizing: border-box;
    min-width: 20px;
    height: 20px;
    padding: 0 4px;
    border-radius: 10px;
    translate: -50% -50%;
    text-align: center;
    font: 600 12px/20px system-ui, sans-serif;
    color: var(--on-ink, #fff);
    background: var(--ink, #121516);
    box-shadow: 0 0 0 2px var(--on-ink, #fff);
    cursor: pointer;
    pointer-events: auto;
  }
  button:focus-visible {
    outline: 2px solid var(--ink, #121516);
    outline-offset: 3px;
  }
`;
