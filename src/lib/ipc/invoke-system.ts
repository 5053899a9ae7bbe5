import type { DraftMove } from '../types/draft-move.ts';
import type { DetectedEditor } from '../types/editor.ts';
import type { ProjectTextFile } from '../types/project-file.ts';
import type { SaveCopyRequest, SaveFileRequest } from '../types/save-request.ts';
import type { ScreenshotResult, ShortcutRegistration } from '../types/screenshot.ts';
import type { TerminalStart, TerminalVariables } from '../types/terminal.ts';
import { channel } from './channel.ts';
import type { AttachmentScope } from './page-api.ts';

export const invokeSystemContract = {
  'attachment:adoptDraft': channel<(threadId: string) => DraftMove[]>(),
  'attachment:retainRemote': channel<(scope: AttachmentScope, source: string) => string>(),
  'attachment:saveText': channel<(scope: unknown, text: string, existingPath?: string) => string>(),
  'clipboard:saveImage': channel<(scope: unknown) => string | null>(),
  'community:getIssueUrl': channel<() => string>(),
  'diagnostics:export': channel<() => string | null>(),
  'dialog:pickCloneDestination': channel<() => string | null>(),
  'dialog:pickFolder': channel<() => string | null>(),
  'dialog:pickFile': channel<(scope?: unknown) => string | null>(),
  'dialog:pickFiles': channel<(scope?: unknown) => string[]>(),
  'dialog:pickImage': channel<() => string | null>(),
  'dialog:saveFile': channel<(request: SaveFileRequest) => string | null>(),
  'dialog:saveCopy': channel<(request: SaveCopyRequest) => string | null>(),
  'download:nameLocalBlob': channel<(blobUrl: string, fileName: string | null) => void>(),
  'editors:detect': channel<() => DetectedEditor[]>(),
  'editors:getPreferred': channel<() => string | null>(),
  'editors:setPreferred': channel<(editorId: string) => void>(),
  'file:read': channel<(path: string) => Uint8Array | null>(),
  'file:readText': channel<(path: string) => ProjectTextFile | null>(),
  'file:readAsDataUrl': channel<(path: string) => string | null>(),
  'file:readDocumentPreview': channel<(path: string) => string | null>(),
  /** The reason, for a file of which there is neither text nor a preview; null when it is not on this machine. */
  'file:whyNotShown': channel<(path: string) => string | null>(),
  'file:writeText': channel<(path: string, content: string, revision: string) => ProjectTextFile>(),
  /** The user's shell in the project, in one of its scopes, or in a folder below. A terminal that lives under the id is answered instead. */
  'pty:create':
    channel<
      (
        id: string,
        projectId: string,
        threadId: string,
        cols: number,
        rows: number,
        scopeBucketId?: string,
        directory?: string,
      ) => TerminalStart
    >(),
  /** A command that the app prepared for a terminal: an install, an update, a sign-in, a clone. Its output waits for `pty:ack`. */
  'pty:createCommand':
    channel<
      (
        id: string,
        command: string,
        args: string[],
        cols: number,
        rows: number,
        idleTimeoutMs?: number,
        environment?: TerminalVariables,
      ) => TerminalStart
    >(),
  'pty:createAction':
    channel<
      (
        id: string,
        projectId: string,
        threadId: string,
        script: string,
        variables: TerminalVariables,
        cols: number,
        rows: number,
        scopeBucketId?: string,
      ) => TerminalStart
    >(),
  'pty:createVantle': channel<(id: string, vantleId: string, cols: number, rows: number) => TerminalStart>(),
  /** The commands that would end with the terminal, also those that were typed into its shell. */
  'pty:running': channel<(id: string) => string[]>(),
  /** Answers when the terminal's processes are gone. */
  'pty:destroy': channel<(id: string) => void>(),
  'screenshot:capture': channel<() => ScreenshotResult>(),
  /** Works while any program has the focus. Null releases it. */
  'screenshot:setShortcut': channel<(accelerator: string | null) => ShortcutRegistration>(),
  /** Copies a screenshot to a thread's attachments; null for a file that is none. */
  'screenshot:retain': channel<(scope: AttachmentScope, path: string) => string | null>(),
  'shell:revealPath': channel<(path: string) => boolean>(),
  'shell:revealExternalPath': channel<(path: string) => boolean>(),
};
