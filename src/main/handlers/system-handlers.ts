/*
 * Gives pages the native pickers, the save dialog, the clipboard's image and a prefilled address
 * for a bug report, each through an IPC channel. The open dialogs share one helper, which drops a
 * repeated request and can start in the folder used last time. A path that was picked, pasted or
 * saved is registered with the privileged validator before the page receives it, so the page can
 * use it as soon as the answer arrives. Cancelling is no error: the answer is then null or an
 * empty list.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { SOURCE_URL } from '../../lib/brand.ts';
import type { AttachmentScope } from '../../lib/ipc/page-api.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { FileFilter, OpenDialogOptions, Shell } from '../../shell/index.ts';
import { dialogParent } from '../editor/dialog-parent.ts';
import { replaceFile } from '../base/replace-file.ts';
import { isPng } from '../workspaces/png-codec.ts';
import type { PrivilegedIpcValidator } from '../ipc/privileged-ipc-validator.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { validateAttachmentStorageScope, validateSaveFileInput } from '../ipc/validation/save-request.ts';

interface SystemHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  shell: Pick<Shell, 'app' | 'clipboard' | 'dialogs' | 'windows'>;
  storage: {
    updateConfig(change: (config: AppConfig) => AppConfig): Promise<AppConfig>;
    getConfig(): Promise<AppConfig>;
  };
  /** What a person chose here, pages may read afterwards. */
  privilegedIpc: Pick<PrivilegedIpcValidator, 'registerUserSelectedFile' | 'registerUserSelectedRoot'>;
  attachmentStorageDirectory(scope: AttachmentScope): Promise<string>;
  /** Copies a file out of a temporary folder; the path of any other stands. */
  retainTemporaryAttachment: (path: string, directory: string) => Promise<string>;
}

const ATTACHMENT_FILTERS: FileFilter[] = [
  { name: 'All Files', extensions: ['*'] },
  { name: 'Images', extensions: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'ico', 'bmp'] },
  {
    name: 'Documents',
    extensions: [
      'pdf',
      'doc',
      'docx',
      'odt',
      'xls',
      'xlsx',
      'ppt',
      'pptx',
      'txt',
      'csv',
      'md',
      'json',
      'xml',
      'yaml',
      'yml',
    ],
  },
  { name: 'Videos', extensions: ['mp4', 'webm', 'mov', 'avi', 'mkv'] },
  { name: 'Audio', extensions: ['mp3', 'wav', 'ogg', 'm4a', 'flac'] },
  { name: 'Archives', extensions: ['zip', 'tar', 'gz', '7z', 'rar'] },
];
const ICON_FILTERS: FileFilter[] = [{ name: 'Images', extensions: ['png', 'ico', 'jpg', 'jpeg', 'svg', 'webp'] }];

const DOUBLE_CLICK_MS = 500;

/**
 * Both names are keys of the configuration, because the same string reads the stored folder and
 * writes it back.
 */
type RememberedFolder = 'lastFolderDialogPath' | 'lastAttachmentDialogPath';

/** Native pickers and save dialogs, and the clipboard. */
export function registerSystemHandlers(context: SystemHandlerContext): void {
  const { ipc, shell, storage, privilegedIpc } = context;

  // The latest request for an open dialog, shared by all channels that use `open`.
  let asked: { title: string; at: number } | undefined;
  // A dropped repeat and a cancelled dialog both come back as an empty list, so callers handle one
  // case. With the same title, a request 120 ms after the first is dropped and one 700 ms after it
  // goes through; a different title is not held back.
  const open = async (options: OpenDialogOptions, remembered?: RememberedFolder): Promise<readonly string[]> => {
    const { title } = options;
    const at = performance.now();
    // Each click of a double-click asks, and a second dialog would stand behind the first.
    if (asked?.title === title && at - asked.at < DOUBLE_CLICK_MS) return [];
    // Set before the first await: a second click can arrive while the configuration is still being
    // read, and must find this.
    asked = { title, at };
    try {
      const defaultPath = remembered && (await storage.getConfig())[remembered];
      const parent = dialogParent(shell.windows);
      return (await shell.dialogs.showOpen({ ...options, ...(defaultPath && { defaultPath }), ...parent })) ?? [];
    } finally {
      // Cleared on failure and on cancelling too, so that someone who closes a dialog quickly can
      // open it again at once.
      asked = undefined;
    }
  };
  // The change is applied to the configuration handed to it, not to one read before the dialog
  // opened, which may have been open for minutes.
  const remember = (name: RememberedFolder, folder: string) =>
    storage.updateConfig((config) => ({ ...config, [name]: folder }));

  ipc.handle('community:getIssueUrl', () => issueAddress(shell.app.version));

  ipc.handle('dialog:pickFolder', async () => {
    const [folder] = await open({ title: 'Select Project Folder', choose: 'folder' }, 'lastFolderDialogPath');
    if (!folder) return null;
    // Registered as a root rather than as a single file. If this fails, the folder is not
    // remembered either.
    await privilegedIpc.registerUserSelectedRoot(folder);
    await remember('lastFolderDialogPath', folder);
    return folder;
  });

  const pickAttachments = async (scope: unknown, multiple: boolean): Promise<string[]> => {
    // Checked before the dialog opens, so a bad scope is refused before anyone has picked a file.
    // Without a scope the picked paths are used as they are.
    const storageScope = scope == null ? undefined : validateAttachmentStorageScope(scope);
    const title = multiple ? 'Attach Files' : 'Attach File';
    const chosen = await open(
      { title, choose: 'file', multiple, filters: ATTACHMENT_FILTERS },
      'lastAttachmentDialogPath',
    );
    if (!chosen[0]) return [];
    await remember('lastAttachmentDialogPath', dirname(chosen[0]));
    const directory = storageScope && (await context.attachmentStorageDirectory(storageScope));
    const kept: string[] = [];
    // One file at a time, in the order chosen. The path registered is the one after a possible
    // copy, since that is what the page gets; a failure rejects the whole call.
    for (const path of chosen) {
      const retained = directory ? await context.retainTemporaryAttachment(path, directory) : path;
      await privilegedIpc.registerUserSelectedFile(retained);
      kept.push(retained);
    }
    return kept;
  };
  ipc.handle('dialog:pickFile', async (_event, scope) => (await pickAttachments(scope, false))[0] ?? null);
  ipc.handle('dialog:pickFiles', (_event, scope) => pickAttachments(scope, true));

  ipc.handle('dialog:pickImage', async () => {
    const [image] = await open({ title: 'Select Project Icon', choose: 'file', filters: ICON_FILTERS });
    if (!image) return null;
    await privilegedIpc.registerUserSelectedFile(image);
    return image;
  });

  ipc.handle('clipboard:saveImage', async (_event, scope) => {
    const storageScope = validateAttachmentStorageScope(scope);
    const image = await shell.clipboard?.readImage();
    // An absent clipboard, an empty one and an image that is not a PNG all end here, before a
    // folder is made.
    if (!image || !isPng(image)) return null;
    const directory = await context.attachmentStorageDirectory(storageScope);
    await mkdir(directory, { recursive: true });
    const path = join(directory, `pasted-${randomUUID()}.png`);
    // With `wx` the write fails rather than replace an existing file, and the mode lets only the
    // owner read and write it.
    await writeFile(path, image, { flag: 'wx', mode: 0o600 });
    await privilegedIpc.registerUserSelectedFile(path);
    return path;
  });

  ipc.handle('dialog:saveFile', async (_event, request) => {
    const { suggestedName, contents, filters } = validateSaveFileInput(request);
    const path = await shell.dialogs.showSave({
      title: 'Save File',
      defaultPath: suggestedName,
      ...(filters && { filters }),
      ...dialogParent(shell.windows),
    });
    if (!path) return null;
    await replaceFile(path, contents);
    // Comes after the write, so a file that could not be written is not registered.
    await privilegedIpc.registerUserSelectedFile(path);
    return path;
  });
}

/** A form for a report, filled in with what helps to look into it. */
export function issueAddress(
  version: string,
  platform: NodeJS.Platform = process.platform,
  architecture: string = process.arch,
): string {
  // Worked out on each platform but used for `darwin` alone. For `win32` and `x64` the platform
  // field says Windows, while the logs field keeps the raw `win32` and `x64`.
  const mac = architecture === 'arm64' ? 'macOS (Apple Silicon)' : 'macOS (Intel)';
  const system = platform === 'darwin' ? mac : platform === 'win32' ? 'Windows' : 'Linux';
  const fields = new URLSearchParams({
    template: 'bug_report.yml',
    version,
    platform: system,
    logs: `OS: ${platform}\nArchitecture: ${architecture}`,
  });
  return `${SOURCE_URL}/issues/new?${fields.toString()}`;
}
