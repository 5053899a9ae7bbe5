/*
 * Draws the page on which a thread's specification is read, edited, remarked on and decided on,
 * with a side pane that tells what it was written from. useVersions picks the version shown, and
 * the text, gaps, notes and pane follow that one, while an edit starts from the spec handed in.
 * Edits, imports, ignored gaps and changed references go through work.do. Whether the version
 * shown can be changed is worked out once, as isOpen, and passed down.
 */
import { exportEngineeringSpecMarkdown } from '../../lib/planning/spec-markdown.ts';
import { validateEngineeringSpec } from '../../lib/planning/spec-validation.ts';
import {
  SPEC_SECTIONS,
  type EngineeringSpec,
  type EngineeringSpecContent,
  type SpecContextReference,
  type SpecSection,
} from '../../lib/types/planning/spec.ts';
import type { PrdDocument } from '../../lib/types/planning/prd.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Document } from '../ui/patterns/document.tsx';
import { ContextMenu, Menu } from '../ui/menu.tsx';
import { decisionOn } from './decisions.ts';
import { notesOf, notingWith } from './document-notes.ts';
import { DocumentActions, DocumentBar } from './document-tab.tsx';
import { useEditing } from './editing.tsx';
import type { Planned } from './planned.ts';
import { PlanWork } from './plan-work.ts';
import { remarksOn } from './remarks.tsx';
import { SpecEditor, tidySpec } from './spec-editor.tsx';
import { partsOfSpec } from './spec-text.tsx';
import { stateOf } from './stages.ts';
import { useVersionLines, useVersions } from './use-versions.ts';

const isSection = (part: string): part is SpecSection => SPEC_SECTIONS.some((section) => section === part);

export function SpecTab({ thread, planned, spec }: { thread: Thread; planned: Planned; spec: EngineeringSpec }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const work = new PlanWork(workspace, thread);
  // Calls spread these in front of their own arguments, so the order matters. The const assertion
  // keeps a tuple of three; a plain array would have no known length to check a call against.
  const ids = [thread.projectId, thread.id, spec.id] as const;
  const { all, shown, isOld, show } = useVersions(spec, () => api.invoke('spec:listVersions', ...ids));
  const { version, status, annotations } = shown;
  // This does not need a busy agent: while spec is the active stage and an unapproved version
  // exists, stateOf answers 'running' even if the thread rests, unless the run has failed. Once
  // spec is no longer active but waits at its gate, only a thread that is planning or executing
  // counts as writing.
  const isWriting = stateOf('spec', thread, planned) === 'running';
  // Editing, filling gaps, noting, remarking and changing references all hang on this, so an
  // approved or older version can only be read. Export stays available regardless, and import asks
  // only that the specification is not being written.
  const isOpen = !isOld && status !== 'approved' && !isWriting;
  const editing = useEditing<EngineeringSpecContent>(`${thread.id} ${spec.id}`, spec.content, (next) =>
    work.do(async () => {
      const tidy = tidySpec(next);
      // What is in review stays as it was read, and its next version begins.
      if (spec.status === 'draft') return api.invoke('spec:saveDraft', ...ids, spec.version, tidy);
      return api.invoke('spec:createVersion', ...ids, tidy, { source: 'manual', actor: 'user' });
    }),
  );
  // Made from the version shown and given to both notesOf and notingWith, so that existing notes
  // and new ones refer to the same text.
  const file = exportEngineeringSpecMarkdown(shown);
  const edited = editing.content;
  return (
    <Document
      actions={
        !edited && (
          <DocumentActions
            onEdit={isOpen ? editing.begin : undefined}
            openInEditor={() => api.invoke('spec:openInEditor', shown)}
            revealInFiles={() => api.invoke('spec:revealInFiles', shown)}
            more={[
              { label: 'Remark on the whole…', disabled: !isOpen, run: () => work.remarkOn('spec', spec) },
              {
                label: 'Export to a file…',
                apart: true,
                run: () =>
                  void notices.attempt(async () => {
                    const path = await api.invoke('spec:exportMarkdown', shown);
                    if (path) notices.add({ kind: 'info', message: `The specification is written to ${path}` });
                  }),
              },
              {
                label: 'Go on without it…',
                disabled: !isOpen || planned.assignment !== null,
                run: () => work.tasksWithoutSpec(spec),
              },
              {
                label: 'Import a version from a file…',
                disabled: isWriting,
                run: () => void work.do((...of) => api.invoke('spec:importMarkdown', ...of, spec.id)),
              },
            ]}
          />
        )
      }
      title={thread.title}
      parts={[
        ...partsOfSpec(shown, {
          issues: status === 'approved' || isOld ? [] : validateEngineeringSpec(shown).issues,
          onFill: isOpen ? editing.begin : undefined,
          // Passed for each version, but reached only from a button that GapLines draws when
          // onFill is given, so an old or approved version does not send it.
          onIgnore: (issue) => void work.do(() => api.invoke('spec:dismissValidationIssue', ...ids, version, issue)),
        }),
        ...remarksOn(shown),
      ]}
      notes={notesOf(annotations, file)}
      noting={
        isOpen
          ? notingWith(work, {
              kind: 'spec',
              document: shown,
              file,
              isSection,
              add: (input) => api.invoke('spec:addAnnotation', ...ids, version, input),
            })
          : undefined
      }
      versions={useVersionLines(all)}
      version={version}
      onVersion={show}
      pane={<WrittenFrom spec={shown} planned={planned} work={work} isOpen={isOpen} />}
      editor={edited && <SpecEditor content={edited} onChange={editing.change} />}
      bar={
        editing.bar || (
          <DocumentBar
            thread={thread}
            decision={decisionOn('spec', { thread, planned, work })}
            isWriting={isWriting}
            what="The Sr. Engineer works on the specification"
            old={isOld ? { version, newest: spec.version, show } : undefined}
          />
        )
      }
    />
  );
}

const CONTEXT_NAMES = { project_file: 'File', project_rule: 'Rule', attachment: 'Attached', memory: 'Memory' } as const;

/** What a version was made from, where nothing else was named for it. */
function sourceOf({ provenance }: EngineeringSpec, prd: PrdDocument | null): string {
  // The first match wins: an import names its file even if it has a parent version, and a manual
  // version does not mention the PRD or the Brainstorm.
  const { source, importedFilename, parentVersion, brainstormId, createdAt } = provenance;
  if (source === 'markdown_import') return `The file ${importedFilename}.`;
  if (source === 'manual') return parentVersion ? `Version ${parentVersion}, with your changes.` : 'Your own words.';
  // A PRD counts only if it was final by the time this version was created. With a brainstormId
  // and createdAt at 200, a PRD finalized at 100 gives 'The PRD and the Brainstorm.', while one
  // finalized at 300 gives 'The Brainstorm.'. A PRD that is missing or not final has no
  // finalizedAt and is passed over.
  const hasPrd = prd?.finalizedAt !== undefined && prd.finalizedAt <= createdAt;
  if (hasPrd) return brainstormId ? 'The PRD and the Brainstorm.' : 'The PRD.';
  if (brainstormId) return 'The Brainstorm.';
  return parentVersion ? `Version ${parentVersion} and the conversation.` : 'The conversation alone.';
}

/** Files, rules and memories that whoever writes the specification reads first. */
function WrittenFrom({
  spec,
  planned: { prd },
  work,
  isOpen,
}: {
  spec: EngineeringSpec;
  planned: Planned;
  work: PlanWork;
  isOpen: boolean;
}) {
  const { api } = useWorkspace();
  const { id, version, context } = spec;
  const add = (type: Exclude<SpecContextReference['type'], 'memory'>) =>
    void work.do((...ids) => api.invoke('spec:captureContext', ...ids, id, version, type));
  // The call takes the whole list that is to remain, not the entry to drop. Entries are compared
  // by identity, so gone must be one of the objects in context; an equal copy would remove
  // nothing.
  const remove = (gone: SpecContextReference) =>
    void work.do((...ids) =>
      api.invoke(
        'spec:setContext',
        ...ids,
        id,
        version,
        context.filter((each) => each !== gone),
      ),
    );
  // An open version keeps the heading even without references, because the Add menu sits there,
  // and sourceOf fills the empty list. A closed version without references draws nothing at all.
  if (!context.length && !isOpen) return null;
  return (
    <>
      <div className="label">
        <h2>Written from</h2>
        <span className="push" />
        {isOpen && (
          <Menu
            entries={[
              { label: 'A file of the project…', run: () => add('project_file') },
              { label: 'A rule of the project…', run: () => add('project_rule') },
              { label: 'Another file…', run: () => add('attachment') },
            ]}
            trigger={
              <button type="button" className="quiet small">
                Add
              </button>
            }
          />
        )}
      </div>
      {!context.length && <p className="none">{sourceOf(spec, prd)}</p>}
      {context.map((reference) => {
        const { type, label, path, content } = reference;
        // Reversing puts the file name first: 'src/ui/menu.tsx' gives the name 'menu.tsx' and the
        // folders 'ui' and 'src', which are turned back into 'src/ui' when drawn. Without a path
        // the label is split instead, and without a slash there are no folders.
        const [name = label, ...folders] = (path ?? label).split('/').toReversed();
        return (
          <ContextMenu
            key={reference.id}
            entries={isOpen ? [{ label: 'Take it out', run: () => remove(reference) }] : []}
          >
            <button type="button" className="item still" tabIndex={-1} title={content ?? path ?? label}>
              <span className="m" />
              <span className="name">
                {type === 'attachment' || type === 'memory' ? label : name}
                {folders.length > 0 && type !== 'attachment' && (
                  <span className="dir">{folders.toReversed().join('/')}</span>
                )}
              </span>
              <span className="fact">{CONTEXT_NAMES[type]}</span>
            </button>
          </ContextMenu>
        );
      })}
    </>
  );
}
