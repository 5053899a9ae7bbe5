import { readFileSync } from 'node:fs';
import { designTokenCatalog } from '../../../lib/capability-docs/design-tokens.ts';

/** The build lays a copy of the stylesheet beside the bundle. */
const STYLESHEET = import.meta.url.endsWith('.ts') ? '../../../pages/styles/tokens.css' : 'tokens.css';

export function appDesignTokenCatalog(): string {
  return designTokenCatalog(readFileSync(new URL(STYLESHEET, import.meta.url), 'utf8'));
}
