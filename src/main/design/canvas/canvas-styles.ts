/** Greys alone: colour belongs to the screens. */
export const CANVAS_STYLES = `:root {
  color-scheme: light dark;
  font:
    400 13px/20px system-ui,
    sans-serif;
  color: light-dark(#24292b, #eceeee);
  background: light-dark(#f1f2f3, #101314);
}
body {
  margin: 0;
}
main[data-tdl-canvas] {
  display: grid;
  grid-template-columns: repeat(var(--columns), max-content);
  gap: 96px 72px;
  width: max-content;
  padding: 72px 72px 160px;
}
html {
  cursor: grab;
}
html.moving {
  cursor: grabbing;
  user-select: none;
}
main[data-tdl-canvas-empty] {
  display: grid;
  place-content: center;
  min-height: 100vh;
}
section {
  width: var(--width);
}
section > header {
  padding-bottom: 16px;
}
/* They can be read however small the screens are. */
h2,
header p {
  margin: 0;
  font-size: max(24px, calc(13px / var(--zoom, 1)));
  line-height: 1.4;
}
h2 {
  font-weight: 600;
}
h2 a {
  color: inherit;
  text-decoration: none;
}
h2 a:is(:hover, :focus-visible) {
  text-decoration: underline;
}
header p,
.tdl-canvas-note {
  color: light-dark(#555e61, #b0b8ba);
}
.screen {
  background: #fff;
  outline: 1px solid light-dark(#d5d9da, #2a2f32);
}
.screen iframe {
  display: block;
  width: 100%;
  border: 0;
  pointer-events: none;
}
.screen.used {
  outline: 4px solid currentColor;
}
.screen.used iframe {
  pointer-events: auto;
}
.screen.arriving iframe {
  visibility: hidden;
}
section[data-tdl-sketch] {
  box-sizing: border-box;
  min-height: 480px;
  padding: 48px;
  border: 3px dashed light-dark(#8b9497, #747f84);
}
.tdl-canvas-note {
  margin: 0;
  font-size: 24px;
  line-height: 36px;
  white-space: pre-wrap;
}
nav {
  position: fixed;
  right: 16px;
  bottom: 16px;
  display: flex;
  align-items: center;
  gap: 4px;
  padding: 4px;
  border-radius: 8px;
  background: light-dark(#fff, #1d2123);
  box-shadow: 0 0 0 1px light-dark(#c5cacc, #3a4145);
}
nav output {
  min-width: 48px;
  text-align: center;
  font-variant-numeric: tabular-nums;
}
nav button {
  min-width: 28px;
  height: 28px;
  padding: 0 8px;
  border: 0;
  border-radius: 4px;
  font: inherit;
  color: inherit;
  background: none;
}
nav button:hover {
  background: light-dark(#e6e9ea, #272c2f);
}
`;
