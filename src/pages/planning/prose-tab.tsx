/*
 * Shows a Brainstorm or a PRD as titled Markdown sections that can be read, annotated and edited.
 * The two exported tabs bind their own API channels, exporter and section check to the shared
 * ProseTab, which follows the versions and switches between reading and writing. Reading, notes
 * and file actions work on the version on show, whereas a save starts from the newest one, so
 * editing is offered only while no older version is shown. The words under edit are a separate
 * copy, taken out by textOf and laid back over the full content by withText.
 */
import { exportBrainstormMarkdown } from '../../lib/planning/brainstorm-markdown.ts';
import { exportPrdMarkdown } from '../../lib/planning/prd-content.ts';
import {
  BRAINSTORM_SECTION_DEFINITIONS,
  type BrainstormDocument,
  type PrototypeArtifact,
} from '../../lib/types/planning/brainstorm.ts';
import type { DocumentAnnotationInput } from '../../lib/types/planning/document.ts';
import { PRD_SECTION_DEFINITIONS, type PrdDocument } from '../../lib/types/planning/prd.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Document, type DocumentPart } from '../ui/patterns/document.tsx';
import { Mark } from '../ui/mark.tsx';
import type { MenuEntry } from '../ui/menu.tsx';
import { decisionOn } from './decisions.ts';
import { notesOf, notingWith } from './document-notes.ts';
import { DocumentActions, DocumentBar } from './document-tab.tsx';
import { EditSheet, EditText, useEditing } from './editing.tsx';
import type { Planned } from './planned.ts';
import { PlanWork } from './plan-work.ts';
import { remarksOn } from './remarks.tsx';
import { stateOf } from './stages.ts';
import { useVersionLines, useVersions } from './use-versions.ts';

interface TabProps<T> {
  thread: Thread;
  planned: Planned;
  document: T;
}

type Prose = BrainstormDocument | PrdDocument;
/**
 * Taken from the annotations of the document type itself, so the section check and the note call
 * of a tab must agree on the ids of that one kind of document.
 */
type SectionOf<T extends Prose> = T['annotations'][number]['section'];
/**
 * The part of the content that can be rewritten. The id and title of a section come along only to
 * key and label its field; withText writes back the markdown alone.
 */
type Text = Pick<Prose['content'], 'title' | 'summary'> & {
  sections: { id: string; title: string; markdown: string }[];
};

/**
 * Narrows a plain string to a section id by looking it up in the definitions, so a part that is no
 * defined section, such as the added "prototypes", is turned down unless it is listed there.
 */
const isBrainstormSection = (part: string): part is SectionOf<BrainstormDocument> =>
  BRAINSTORM_SECTION_DEFINITIONS.some(({ id }) => id === part);
const isPrdSection = (part: string): part is SectionOf<PrdDocument> =>
  PRD_SECTION_DEFINITIONS.some(({ id }) => id === part);

export function BrainstormTab({ thread, planned, document }: TabProps<BrainstormDocument>) {
  const { api } = useWorkspace();
  const work = new PlanWork(useWorkspace(), thread);
  // The const assertion keeps this a tuple of three, which lets it be spread into the typed
  // arguments of each call in front of the version.
  const ids = [thread.projectId, thread.id, document.id] as const;
  // The gate is looked at only when no stage is active, since ?? passes on to it for null or
  // undefined. Either one keeps a new Brainstorm from being begun.
  const isUnderWay = Boolean(planned.lifecycle?.activeStage ?? planned.lifecycle?.humanGate);
  // Judged by the newest document, not by the version on show, because the two remarks in the menu
  // are about that newest draft.
  const isOpen = document.status === 'draft' && stateOf('brainstorm', thread, planned) !== 'running';
  return (
    <ProseTab
      stage="brainstorm"
      thread={thread}
      planned={planned}
      newest={document}
      list={() => api.invoke('brainstorm:listVersions', ...ids)}
      file={exportBrainstormMarkdown}
      isSection={isBrainstormSection}
      addNote={(version, input) => api.invoke('brainstorm:addAnnotation', ...ids, version, input)}
      save={(version, content) => api.invoke('brainstorm:saveDraft', ...ids, version, content)}
      more={[
        { label: 'Remark on the whole…', disabled: !isOpen, run: () => work.remarkOn('brainstorm', document) },
        { label: 'Finalize with a remark…', disabled: !isOpen, run: () => work.finalizeWithRemark(document) },
        {
          label: 'Begin a new Brainstorm…',
          apart: true,
          disabled: document.status === 'draft' || isUnderWay,
          run: () => work.brainstormAnew(),
        },
      ]}
      further={(shown) => [
        ...(shown.content.prototypes
          ? [
              {
                id: 'prototypes',
                title: 'Prototypes',
                closed: true,
                body: <Prototypes prototypes={shown.content.prototypes} work={work} />,
              },
            ]
          : []),
        ...remarksOn(shown),
      ]}
    />
  );
}

export function PrdTab({ thread, planned, document }: TabProps<PrdDocument>) {
  const { api } = useWorkspace();
  // The same three leading arguments as for a Brainstorm: project, thread, document.
  const ids = [thread.projectId, thread.id, document.id] as const;
  return (
    <ProseTab
      stage="prd"
      thread={thread}
      planned={planned}
      newest={document}
      list={() => api.invoke('prd:listVersions', ...ids)}
      file={exportPrdMarkdown}
      isSection={isPrdSection}
      addNote={(version, input) => api.invoke('prd:addAnnotation', ...ids, version, input)}
      save={(version, content) => api.invoke('prd:saveDraft', ...ids, version, content)}
    />
  );
}

/** A document of named sections, each of which is Markdown. */
function ProseTab<T extends Prose>({
  stage,
  thread,
  planned,
  newest,
  list,
  file,
  isSection,
  addNote,
  save,
  further = () => [],
  more = [],
}: {
  stage: 'brainstorm' | 'prd';
  thread: Thread;
  planned: Planned;
  newest: T;
  list: () => Promise<T[]>;
  file: (document: T) => string;
  /**
   * A type guard rather than a plain boolean, so that a part which passes can be handed to addNote
   * as a section of this document type.
   */
  isSection: (part: string) => part is SectionOf<T>;
  addNote: (version: number, input: DocumentAnnotationInput<SectionOf<T>>) => Promise<unknown>;
  save: (version: number, content: T['content']) => Promise<unknown>;
  /**
   * Called with the version on show, so the extra parts change along with it. They follow the
   * sections of the content.
   */
  further?: (document: T) => DocumentPart[];
  more?: readonly MenuEntry[];
}) {
  const workspace = useWorkspace();
  const { api } = workspace;
  const work = new PlanWork(workspace, thread);
  const ids = [thread.projectId, thread.id, newest.id] as const;
  const { all, shown, isOld, show } = useVersions(newest, list);
  // The draft is named by thread and document, without the version. What is saved lies over the
  // newest content and carries the newest version number, whichever version is on show.
  const editing = useEditing<Text>(`${thread.id} ${newest.id}`, textOf(newest), (text) =>
    work.do(() => save(newest.version, withText<T['content']>(newest.content, text))),
  );
  const isWriting = stateOf(stage, thread, planned) === 'running';
  const { content, version, annotations, status } = shown;
  // One exported text serves both for placing the existing notes and for taking new ones, so the
  // two refer to the same wording.
  const markdown = file(shown);
  // All three must hold: the newest version is shown, it is still a draft, and the stage is not
  // running. Editing and noting both hang on this, so neither is offered for an old version or
  // while the agent writes.
  const canChange = !isOld && status === 'draft' && !isWriting;
  // Set while somebody edits. It hides the document actions and puts the editor in, and the bar of
  // the editing takes precedence over the usual one.
  const edited = editing.content;
  return (
    <Document
      actions={
        !edited && (
          <DocumentActions
            onEdit={canChange ? editing.begin : undefined}
            openInEditor={() => api.invoke(`${stage}:openInEditor`, ...ids, version)}
            revealInFiles={() => api.invoke(`${stage}:revealInFiles`, ...ids, version)}
            more={more}
          />
        )
      }
      title={content.title}
      lead={<Markdown text={content.summary} />}
      parts={[
        ...content.sections.map(({ id, title, markdown: text }) => ({
          id,
          title,
          body: text.trim() ? <Markdown text={text} /> : <p className="nothing">None.</p>,
        })),
        ...further(shown),
      ]}
      notes={notesOf(annotations, markdown)}
      noting={
        canChange
          ? notingWith(work, {
              kind: stage,
              document: shown,
              file: markdown,
              isSection,
              // Goes to the version on show, which canChange has already limited to the newest.
              add: (input) => addNote(version, input),
            })
          : undefined
      }
      versions={useVersionLines(all)}
      version={version}
      onVersion={show}
      editor={edited && <ProseEditor content={edited} onChange={editing.change} />}
      bar={
        editing.bar || (
          <DocumentBar
            thread={thread}
            decision={decisionOn(stage, { thread, planned, work })}
            isWriting={isWriting}
            what={`The Sr. Engineer works on ${stage === 'prd' ? 'the PRD' : 'the Brainstorm'}`}
            old={isOld ? { version, newest: newest.version, show } : undefined}
          />
        )
      }
    />
  );
}

/**
 * Each section is copied, so the text under edit shares no section object with the document.
 */
const textOf = ({ content: { title, summary, sections } }: Prose): Text => ({
  title,
  summary,
  sections: sections.map((section) => ({ ...section })),
});

/** The content with other words. */
function withText<C extends Prose['content']>(content: C, { title, summary, sections }: Text): C {
  // Sections are matched by position, not by id, so the text must keep the order and number that
  // textOf gave it. With three sections in the content and only two in the text, the third would
  // end up with empty markdown. Other fields of the content and of each section stay as they were.
  return {
    ...content,
    title,
    summary,
    sections: content.sections.map((section, index) => ({ ...section, markdown: sections[index]?.markdown ?? '' })),
  };
}

/**
 * Holds no state of its own: each keystroke hands up a whole new Text. The section to replace is
 * found by object identity, which works because the handler and the list it maps over come from
 * the same render.
 */
function ProseEditor({ content, onChange }: { content: Text; onChange: (content: Text) => void }) {
  const { title, summary, sections } = content;
  return (
    <EditSheet>
      <EditText label="Title" lines={1} value={title} onChange={(next) => onChange({ ...content, title: next })} />
      <EditText label="In short" value={summary} onChange={(next) => onChange({ ...content, summary: next })} />
      {sections.map((section) => (
        <EditText
          key={section.id}
          part={section.id}
          label={section.title}
          value={section.markdown}
          onChange={(markdown) =>
            onChange({
              ...content,
              sections: sections.map((each) => (each === section ? { ...section, markdown } : each)),
            })
          }
        />
      ))}
    </EditSheet>
  );
}

/**
 * Lists sketches and finished looks alike, and offers to have a sketch finished only as long as no
 * other prototype names it as its parent.
 */
function Prototypes({ prototypes, work }: { prototypes: readonly PrototypeArtifact[]; work: PlanWork }) {
  return prototypes.map((prototype) => {
    const { id, title, fidelity, parentPrototypeId } = prototype;
    const isSketch = fidelity === 'lofi';
    // If p2 has p1 as its parentPrototypeId, this is true for p1, and the button on p1 goes away.
    // It does not ask for the fidelity of the child.
    const hasFinished = prototypes.some((each) => each.parentPrototypeId === id);
    return (
      <div key={id} className="record">
        <Mark name={isSketch ? 'plan' : 'done'} label={isSketch ? 'A sketch' : 'A finished look'} />
        <span className="cut">
          <b>{title}</b>{' '}
          <span className="fact">
            {id}, {isSketch ? 'a sketch' : `a finished look${parentPrototypeId ? ` of ${parentPrototypeId}` : ''}`}
          </span>
        </span>
        {isSketch && !hasFinished && (
          <button
            type="button"
            className="quiet"
            onClick={() => void work.say(`Make a finished look of the prototype ${id}, “${title}”.`)}
          >
            Have it finished
          </button>
        )}
        <button type="button" className="quiet" onClick={() => void work.showPrototype(prototype)}>
          Open
        </button>
      </div>
    );
  });
}
