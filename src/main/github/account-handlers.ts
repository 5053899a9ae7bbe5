/*
 * Connects the channels for GitHub sign-in and picture loading to the services that do the work.
 * Arguments arrive from a page as unknown values, so each goes through a validator first, and a
 * value that fails it never reaches the service.
 */
import { validateBoundedString, validateEntityId } from '../../lib/validation.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { validateGitHubAvatarRequests, validateRemoteImageUrls } from '../ipc/validation/github-picture.ts';
import type { ImageInlining } from './image-inlining.ts';
import type { GitHubAuthService } from './sign-in/github-auth-service.ts';

type Ipc = Pick<TrustedIpcMain, 'handle'>;

export function registerGithubAuthHandlers(ipc: Ipc, auth: GitHubAuthService): void {
  ipc.handle('github:authStatus', () => auth.status());
  ipc.handle('github:startDeviceFlow', () => auth.startDeviceFlow());
  ipc.handle('github:poll', (_event, deviceCode) =>
    auth.pollAccessToken(validateBoundedString(deviceCode, 'Device code', 1, 256)),
  );
  ipc.handle('github:switchAccount', (_event, id) => auth.switchAccount(validateEntityId(id, 'GitHub account ID')));
  // The status is read after the logout has settled, so the page gets what holds afterwards. If
  // the logout fails, the call rejects and no status is read.
  ipc.handle('github:logout', async () => {
    await auth.logout();
    return auth.status();
  });
}

export function registerPictureHandlers(ipc: Ipc, pictures: ImageInlining): void {
  ipc.handle('github:resolveAvatars', (_event, accounts) =>
    pictures.resolveAvatars(validateGitHubAvatarRequests(accounts)),
  );
  ipc.handle('github:resolveImages', (_event, urls) => pictures.resolveImages(validateRemoteImageUrls(urls)));
}
