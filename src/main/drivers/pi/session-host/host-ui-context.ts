import type { ExtensionUIContext, ExtensionUIDialogOptions, Theme } from '@earendil-works/pi-coding-agent';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import type { PiDialogAnswer } from '../pi-client.ts';

/** Only passed on: a card has a deadline of its own. */
const DIALOG_TIMEOUT_MS = 300_000;

export interface HostUiOutlets {
  /** Opens a dialog; the signal ends it with a cancellation. */
  ask(request: UnknownRecord, signal?: AbortSignal): Promise<PiDialogAnswer>;
  /** For what is never answered. */
  tell(request: UnknownRecord): void;
}

const nothing = (): undefined => undefined;

/** Every way to colour a text answers the text. */
const HEADLESS_THEME = new Proxy(
  {},
  {
    get:
      () =>
      (...values: unknown[]) =>
        values.at(-1),
  },
) as Theme;

/** What a hosted session's extensions take for the screen: their dialogs go to the app, the rest goes nowhere. */
export function createHostUiContext(host: HostUiOutlets): ExtensionUIContext {
  const ask = (request: UnknownRecord, { signal, timeout = DIALOG_TIMEOUT_MS }: ExtensionUIDialogOptions = {}) =>
    host.ask({ ...request, timeout }, signal);
  const valueOf = (answer: PiDialogAnswer) => ('value' in answer ? answer.value : undefined);
  return {
    select: (title, options, call) => ask({ method: 'select', title, options }, call).then(valueOf),
    confirm: (title, message, call) =>
      ask({ method: 'confirm', title, message }, call).then((answer) => 'confirmed' in answer && answer.confirmed),
    input: (title, placeholder, call) => ask({ method: 'input', title, placeholder }, call).then(valueOf),
    editor: (title, prefill) => host.ask({ method: 'editor', title, prefill }).then(valueOf),
    notify: (message, notifyType) => host.tell({ method: 'notify', message, notifyType }),
    setStatus: (statusKey, statusText) => host.tell({ method: 'setStatus', statusKey, statusText }),
    custom: () => Promise.reject(new Error('A hosted session cannot show a custom component')),
    setTheme: () => ({ success: false, error: 'A hosted session has no theme to switch' }),
    theme: HEADLESS_THEME,
    getAllThemes: () => [],
    getTheme: nothing,
    getToolsExpanded: () => false,
    setToolsExpanded: nothing,
    getEditorText: () => '',
    onTerminalInput: () => nothing,
    setWorkingMessage: nothing,
    setWorkingVisible: nothing,
    setWorkingIndicator: nothing,
    setHiddenThinkingLabel: nothing,
    setWidget: nothing,
    setFooter: nothing,
    setHeader: nothing,
    setTitle: nothing,
    pasteToEditor: nothing,
    setEditorText: nothing,
    addAutocompleteProvider: nothing,
    setEditorComponent: nothing,
    getEditorComponent: nothing,
  };
}
