/**
 * Two functions for scripts that run inside a design's page: `escapeId` and `elementPath`. A comment and the trigger of a
 * screen's state name an element by the same path.
 */
export const ELEMENT_PATH_SOURCE = `
  function escapeId(id) {
    return globalThis.CSS && CSS.escape ? CSS.escape(id) : id;
  }
  function elementPath(element) {
    const steps = [];
    for (let at = element; at && steps.length < 8; at = at.parentElement) {
      let step = at.tagName.toLowerCase();
      const id = at.getAttribute('id');
      if (id) {
        const named = '#' + escapeId(id);
        try {
          if (element.ownerDocument.querySelectorAll(named).length === 1) {
            steps.unshift(step + named);
            return steps.join(' > ');
          }
        } catch {}
        step += named;
      }
      const classes = (at.getAttribute('class') || '').split(/\\s+/).filter(Boolean).slice(0, 2);
      for (const name of classes) step += '.' + escapeId(name);
      const alike = at.parentElement ? Array.from(at.parentElement.children).filter(other => other.tagName === at.tagName) : [];
      if (alike.length > 1) step += ':nth-of-type(' + (alike.indexOf(at) + 1) + ')';
      steps.unshift(step);
    }
    return steps.join(' > ');
  }
`;
