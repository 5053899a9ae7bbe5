import type { Core } from '../core/core.ts';
import type { IdeService } from './ide-service.ts';

/** Language servers for the editor in Files. Nothing of it is loaded before a page asks for one. */
export function installLanguage(core: Core): Pick<IdeService, 'hasOpenDocuments'> {
  const service = core.atFirstUse('language servers', ['projectFiles:ide'], async () =>
    (await import('./start-language.ts')).startLanguage(core),
  );
  return {
    get hasOpenDocuments(): boolean {
      return service.loaded?.hasOpenDocuments ?? false;
    },
  };
}
