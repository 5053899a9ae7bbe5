/*
 * Registers the IPC channels for engineering specifications: drafts, versions, review, approval,
 * annotations, context references, and Markdown import and export. Ids and input from the page are
 * checked first, then the spec engine stores the change. Context is the delicate part, because
 * memories come from the app's own store while files are captured from disk, and pages may only
 * refer to memories already kept in the version. Export and opening work from the specification as
 * the page sends it.
 */
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { exportEngineeringSpecMarkdown, importEngineeringSpecMarkdown } from '../../../lib/planning/spec-markdown.ts';
import { validateEngineeringSpec } from '../../../lib/planning/spec-validation.ts';
import {
  type EngineeringSpec,
  SPEC_DECISION_ACTIONS,
  type SpecAuthor,
  type SpecContextReference,
} from '../../../lib/types/planning/spec.ts';
import { requireString, validateEntityId } from '../../../lib/validation.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { Core } from '../../core/core.ts';
import { dialogParent } from '../../editor/dialog-parent.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import { threadIds } from '../../ipc/validation/fields.ts';
import type { SpecContextService } from '../specs/spec-context-service.ts';
import type { SpecEngine } from '../specs/spec-engine.ts';
import {
  awaitDecision,
  type DocumentChannels,
  fileHandlers,
  versionHandlers,
  type VersionRef,
  writeMarkdownFile,
} from './document-channels.ts';
import { oneOf } from './document-input.ts';
import {
  validateAnnotationInput,
  validateContext,
  validateEngineeringSpecInput,
  validateProvenance,
  validateSpecContent,
  validateSpecValidationIssue,
} from './spec-input.ts';

interface SpecChannels
  extends
    DocumentChannels,
    Pick<Core, 'waitForThreadReady' | 'projectFilesService' | 'privilegedIpc' | 'projectManager'> {
  shell: Pick<Core['shell'], 'dialogs' | 'windows'>;
  specs: SpecEngine;
  threadManager: Pick<ThreadManager, 'dismissSpecReview' | 'getThread' | 'setStatus'>;
  contextFiles: Pick<SpecContextService, 'capture' | 'promptAttachments'>;
  /** What is remembered for the thread and its model now. */
  memories: (projectId: string, threadId: string) => Promise<SpecContextReference[]>;
  /** The user is content with the document, so its stage is done. */
  approved: (projectId: string, threadId: string) => void;
}

/**
 * Used for import, which accepts both endings; export offers `md` alone.
 */
const MARKDOWN_FILTER = { name: 'Markdown', extensions: ['md', 'markdown'] };
/**
 * Memories are not among the types a page can capture. The union type is derived from this list,
 * so a type added here also needs a title below.
 */
const CAPTURED_TYPES = ['project_file', 'project_rule', 'attachment'] as const;
type CapturedType = (typeof CAPTURED_TYPES)[number];
const CAPTURE_TITLES: Record<CapturedType, string> = {
  attachment: 'Attach Context File',
  project_rule: 'Select Project Rule',
  project_file: 'Select Project File',
};

export function registerSpecificationHandlers(channels: SpecChannels): void {
  const { ipc, specs, contextFiles, memories, approved, openInEditor, threadManager, waitForThreadReady } = channels;
  const {
    documentRef,
    versionRef: ref,
    findVersion,
    ...versions
  } = versionHandlers(specs, 'Specification', 'Annotation body');

  ipc.handle('spec:getActive', async (_event, ...thread) => {
    const { projectId, threadId } = await waitForThreadReady(...thread);
    return specs.getActive(projectId, threadId);
  });
  ipc.handle('spec:listVersions', versions.listVersions);
  // Content and author are checked before memories are fetched, so a refused draft costs no
  // snapshot.
  ipc.handle('spec:createDraft', async (_event, project, thread, given, author) => {
    const ids = threadIds(project, thread);
    const [content, provenance] = [validateSpecContent(given), validateProvenance(author)];
    return specs.createDraft(...ids, content, provenance, await memories(...ids));
  });
  ipc.handle('spec:createVersion', async (_event, project, thread, id, given, author) => {
    const [projectId, threadId, specId] = documentRef(project, thread, id);
    const [content, provenance] = [validateSpecContent(given), validateProvenance(author)];
    const remembered = await memories(projectId, threadId);
    // Carries over the latest version's files but replaces its memories with today's. From `a.ts`
    // and memory `m1`, with `m2` remembered now, the new version gets `a.ts` and `m2`. It is read
    // after the last wait, so nothing can change between this read and the call to
    // `createVersion`.
    const kept = specs.getLatest(projectId, threadId, specId)?.context.filter(({ type }) => type !== 'memory') ?? [];
    return specs.createVersion(projectId, threadId, specId, content, provenance, [...kept, ...remembered]);
  });
  ipc.handle('spec:saveDraft', (_event, project, thread, id, version, content) =>
    specs.saveDraft(...ref(project, thread, id, version), validateSpecContent(content), Date.now()),
  );
  ipc.handle('spec:setReview', (_event, ...address) => specs.setReview(...ref(...address)));
  ipc.handle('spec:approve', async (_event, ...address) => {
    // If this fails, neither the thread's decision status nor the lifecycle gate is changed.
    const spec = await specs.approve(...ref(...address));
    await awaitDecision(threadManager, spec);
    approved(spec.projectId, spec.threadId);
    return spec;
  });
  ipc.handle('thread:dismissSpecReview', async (_event, ...address) => {
    const [projectId, threadId, id, version] = ref(...address);
    const state = specs.getWorkflowState(projectId, threadId);
    // Both id and version must match, so a page still showing version 1 cannot dismiss version 2.
    // A thread without workflow state is refused as well.
    if (state?.activeSpecId !== id || state.activeSpecVersion !== version)
      throw new Error('Only the active specification can be dismissed');
    return threadManager.dismissSpecReview(projectId, threadId, id, version);
  });
  ipc.handle('spec:validate', (_event, ...address) => validateEngineeringSpec(findVersion(...ref(...address))));

  ipc.handle('spec:addAnnotation', (_event, project, thread, id, version, input) =>
    specs.addAnnotation(...ref(project, thread, id, version), validateAnnotationInput(input)),
  );
  ipc.handle('spec:updateAnnotation', versions.updateAnnotation);
  ipc.handle('spec:resolveAnnotation', versions.resolveAnnotation);
  ipc.handle('spec:addDecisionComment', (_event, project, thread, id, version, requested, body) => {
    const refusal = 'Specification decision action must be review or implement';
    // The action is checked before the address, so a wrong action is reported first when both are
    // bad.
    const action = oneOf(requested, SPEC_DECISION_ACTIONS, refusal);
    const address = ref(project, thread, id, version);
    return specs.addDecisionComment(...address, action, requireString(body, 'Specification decision comment'));
  });
  ipc.handle('spec:dismissValidationIssue', (_event, project, thread, id, version, issue) =>
    specs.dismissValidationIssue(...ref(project, thread, id, version), validateSpecValidationIssue(issue)),
  );

  ipc.handle('spec:setContext', (_event, project, thread, id, version, references) => {
    const address = ref(project, thread, id, version);
    // The stored context is needed because the page's memory references are exchanged for the
    // stored ones.
    const { context } = findVersion(...address);
    return specs.setContext(...address, withMemories(validateContext(references), context));
  });
  ipc.handle('spec:captureContext', (_event, project, thread, id, version, type, path) =>
    captureContext(channels, ref(project, thread, id, version), type, path),
  );
  ipc.handle('spec:getContextAttachments', (_event, ...address) => {
    // The project id is taken from the stored version, as is the context.
    const { projectId, context } = findVersion(...ref(...address));
    return contextFiles.promptAttachments(projectId, context);
  });

  ipc.handle('spec:importMarkdown', async (_event, project, thread, id) => {
    const ids = threadIds(project, thread);
    // Without an id the import becomes a new draft; with one it becomes a further version of that
    // specification. A malformed id is refused before the dialog opens.
    const specId = id === undefined || id === null ? undefined : validateEntityId(id, 'Specification ID');
    const { dialogs, windows } = channels.shell;
    const chosen = await dialogs.showOpen({
      title: 'Import Engineering Specification',
      choose: 'file',
      filters: [MARKDOWN_FILTER],
      ...dialogParent(windows),
    });
    const path = chosen?.[0];
    // The user closed the dialog. Null lets the page tell this from a failure, which throws.
    if (path === undefined) return null;
    const { content } = importEngineeringSpecMarkdown(await readFile(path, 'utf8'));
    // Only the file's name is recorded, not the folder it came from.
    const provenance: SpecAuthor = { source: 'markdown_import', actor: 'user', importedFilename: basename(path) };
    // Unlike the channels above, an import passes no memories or other context to the engine.
    return specId === undefined
      ? specs.createDraft(...ids, content, provenance)
      : specs.createVersion(...ids, specId, content, provenance);
  });
  ipc.handle('spec:exportMarkdown', async (_event, shown) => {
    // The page sends the whole specification, so unsaved edits are exported too. It is validated
    // in full because it does not come from the store.
    const spec = validateEngineeringSpecInput(shown);
    const { dialogs, windows } = channels.shell;
    // Specification `s` in version 2 is offered as `s-v2.md`.
    const path = await dialogs.showSave({
      title: 'Export Engineering Specification',
      defaultPath: `${spec.id}-v${spec.version}.md`,
      filters: [{ name: 'Markdown', extensions: ['md'] }],
      ...dialogParent(windows),
    });
    if (!path) return null;
    await replaceFile(path, exportEngineeringSpecMarkdown(spec));
    return path;
  });

  /** As the page shows it, whether or not it was saved. */
  const file = fileHandlers(openInEditor, async (shown) => {
    const spec = validateEngineeringSpecInput(shown);
    const address: VersionRef = [spec.projectId, spec.threadId, spec.id, spec.version];
    // Its result is unused; the call is there to refuse a version that is not stored, even though
    // the text written comes from the page.
    findVersion(...address);
    return writeMarkdownFile(await specs.markdownPath(...address), exportEngineeringSpecMarkdown(spec));
  });
  ipc.handle('spec:openInEditor', file.openInEditor);
  ipc.handle('spec:revealInFiles', file.revealInFiles);
}

/** Gives memories back the texts that pages cannot set. */
function withMemories(
  references: readonly SpecContextReference[],
  stored: readonly SpecContextReference[],
): SpecContextReference[] {
  // Number and order follow the page's list, so leaving a memory out removes it. Files stay as the
  // page gave them, while a memory is replaced whole by its stored counterpart, label and all.
  return references.map((reference) => {
    if (reference.type !== 'memory') return reference;
    const memory = stored.find(({ id, type }) => id === reference.id && type === 'memory');
    if (!memory) throw new Error(`Memory context not found: ${reference.id}`);
    return memory;
  });
}

/** Null when the user picks no file. */
async function captureContext(
  { shell, specs, contextFiles, projectManager, projectFilesService, privilegedIpc }: SpecChannels,
  address: VersionRef,
  requested: unknown,
  path: unknown,
): Promise<EngineeringSpec | null> {
  const type = oneOf(requested, CAPTURED_TYPES, 'Invalid specification context type');
  const [projectId] = address;
  // Checked before the dialog, so the user is not asked to pick a file for a version that does not
  // exist.
  if (!specs.getVersion(...address)) throw new Error('Specification version not found');
  const project = await projectManager.getProject(projectId);
  if (!project) throw new Error(`Project not found: ${projectId}`);

  const select = async (): Promise<string | undefined> => {
    // Project files and rules start in the project's folder. Attachments may come from elsewhere
    // and get no starting folder.
    const inProject = type !== 'attachment' && project.path ? { defaultPath: project.path } : {};
    const options = {
      title: CAPTURE_TITLES[type],
      choose: 'file',
      ...inProject,
      ...dialogParent(shell.windows),
    } as const;
    return (await shell.dialogs.showOpen(options))?.[0];
  };
  // A path named by the page is resolved according to its type: attachments through the scoped
  // paths of the privileged IPC, the others through the project's files.
  const resolve = (named: string): Promise<string> =>
    type === 'attachment'
      ? privilegedIpc.resolveScopedPath(named)
      : projectFilesService.resolveForExternalEditor(projectId, named);
  // A file chosen in the dialog is used as it is; only a path sent by the page goes through
  // `resolve`.
  const file =
    path === undefined || path === null ? await select() : await resolve(requireString(path, 'Selected context path'));
  if (file === undefined) return null;

  const reference = await contextFiles.capture(projectId, file, type);
  // The dialog may have been open for long.
  const current = specs.getVersion(...address);
  // The version is read again after the waits, so references added in the meantime are kept and a
  // version removed meanwhile is noticed.
  if (!current) throw new Error('Specification version not found');
  // The same file counts as known only under the same type: `a.ts` as a project file and `a.ts` as
  // a rule are two entries. A reference without a path is never taken as known.
  const isKnown = current.context.some(
    (known) => reference.path !== undefined && known.type === reference.type && known.path === reference.path,
  );
  // A known file leaves the version unchanged and returns it, so capturing twice adds no
  // duplicate.
  return isKnown ? current : specs.setContext(...address, [...current.context, reference]);
}
