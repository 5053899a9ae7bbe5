import { BROWSER_EXTENSION_ABSENT_CAPABILITIES } from '../../../../lib/extensions/permissions.ts';
import { asynchronous, SuppliedEvent, supply } from './interfaces.ts';
import { declaredPermissions } from './queries.ts';

/**
 * An extension takes for granted what it has declared, and would not even start without it. Events never come, and
 * calls are refused.
 */
export function supplyAbsentNamespaces(): void {
  for (const permission of declaredPermissions()) {
    const [name = ''] = permission.split('.');
    if (!BROWSER_EXTENSION_ABSENT_CAPABILITIES.has(permission) || chrome[name] !== undefined) continue;
    const members = new Map<PropertyKey, unknown>();
    const refuse = asynchronous(() => {
      throw new Error(`chrome.${name} is not available in this browser`);
    });
    const memberOf = (key: PropertyKey): unknown => {
      if (typeof key !== 'string' || key === 'then') return undefined;
      return /^on[A-Z]/.test(key) ? new SuppliedEvent() : refuse;
    };
    supply(chrome, name, new Proxy({}, { get: (_target, key) => members.getOrInsertComputed(key, memberOf) }));
  }
}
