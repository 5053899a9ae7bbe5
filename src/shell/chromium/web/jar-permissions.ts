/*
 * Keeps the browser's permission settings in step with the session's policy by sending
 * `Browser.setPermission`. Grants are made before an origin's document runs and again when the
 * policy accepts a request. Both kinds are remembered, so `refresh` can withdraw what the policy
 * no longer allows and then grant anew for each origin seen so far.
 */
import type { MediaType, PermissionPolicy, PermissionRequest, SitePermission } from '../../web/web.ts';
import type { DevToolsSession } from '../devtools-connection.ts';

/** By the engine's name. */
const PERMISSIONS: readonly (readonly [string, SitePermission, MediaType?])[] = [
  ['microphone', 'media', 'audio'],
  ['camera', 'media', 'video'],
  ['geolocation', 'geolocation'],
  ['notifications', 'notifications'],
  ['clipboard-read', 'clipboard-read'],
];

/** A headless browser refuses whatever was not granted beforehand, so what the policy allows is granted here. */
export class JarPermissions {
  readonly #root: DevToolsSession;
  readonly #policy: () => PermissionPolicy | undefined;
  /**
   * The key joins name, top origin and embedded origin, so a repeated grant replaces its entry.
   */
  readonly #granted = new Map<string, { name: string; origin: string; embeddedOrigin: string }>();
  readonly #origins = new Set<string>();

  constructor(root: DevToolsSession, policy: () => PermissionPolicy | undefined) {
    this.#root = root;
    this.#policy = policy;
  }

  /** Before a document of this origin runs. */
  async prepare(origin: string): Promise<void> {
    if (this.#origins.has(origin)) return;
    this.#origins.add(origin);
    await this.#grantAllowed(origin);
  }

  async refresh(): Promise<void> {
    const policy = this.#policy();
    for (const [key, { name, origin, embeddedOrigin }] of this.#granted) {
      const [, permission, mediaType] = PERMISSIONS.find(([each]) => each === name) ?? [];
      // The policy is asked about the embedded origin, the one that uses the permission, and not
      // about the page around it. A grant made by `decide` also stays only if `check` agrees.
      if (permission && policy?.check(embeddedOrigin, permission, mediaType)) continue;
      this.#granted.delete(key);
      await this.#root.send('Browser.setPermission', {
        permission: { name },
        setting: 'prompt',
        origin,
        embeddedOrigin,
      });
    }
    for (const origin of this.#origins) await this.#grantAllowed(origin);
  }

  async decide(request: PermissionRequest): Promise<boolean> {
    // Without a policy the answer is undefined, which counts as a refusal.
    if (!(await this.#policy()?.request(request))) return false;
    // The engine keeps a setting per pair of top page and embedded origin, so a frame's request is
    // granted only within the page that shows it.
    const top = URL.parse(request.view.navigation.url)?.origin ?? request.origin;
    for (const [name, permission, mediaType] of PERMISSIONS) {
      // A media request for audio alone grants 'microphone' and skips 'camera'. Entries without a
      // media type match on the permission alone.
      if (permission === request.permission && (!mediaType || request.mediaTypes.includes(mediaType)))
        await this.#grant(name, top, request.origin);
    }
    return true;
  }

  async #grantAllowed(origin: string): Promise<void> {
    for (const [name, permission, mediaType] of PERMISSIONS) {
      if (this.#policy()?.check(origin, permission, mediaType)) await this.#grant(name, origin, origin);
    }
  }

  async #grant(name: string, origin: string, embeddedOrigin: string): Promise<void> {
    this.#granted.set(`${name} ${origin} ${embeddedOrigin}`, { name, origin, embeddedOrigin });
    await this.#root.send('Browser.setPermission', {
      permission: { name },
      setting: 'granted',
      origin,
      embeddedOrigin,
    });
  }
}
