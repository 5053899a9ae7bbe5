import type { AppWindow, Windows } from '../../shell/index.ts';

/** The window a dialog belongs to, brought to the front: the focused one, else the first, else none. */
export function dialogParent(windows: Pick<Windows, 'all' | 'focused'>): { parent?: AppWindow } {
  const parent = windows.focused() ?? windows.all()[0];
  if (!parent) return {};
  if (!parent.isFocused()) parent.focus();
  return { parent };
}
