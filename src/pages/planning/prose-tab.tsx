import { exportBrainstormMarkdown } from '../../lib/planning/brainstorm-markdown.ts';
import { exportPrdMarkdown } from '../../lib/planning/prd-content.ts';
import {
  BRAINSTORM_SECTION_DEFINITIONS,
  type BrainstormDocument,
  type PrototypeArtifact,
} from '../../lib/types/planning/brainstorm.ts';
import { PRD_SECTION_DEFINITIONS, type PrdDocument } from '../../lib/types/planning/prd.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Markdown } from '../conversation/markdown.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Document, type DocumentPart, type NoteActions } from '../ui/document.tsx';
import { Mark } from '../ui/mark.tsx';
import type { MenuEntry } from '../ui/menu.tsx';
import { decisionOn } from './decisions.ts';
import { notesOf, notingWith } from './document-notes.ts';
import { DocumentActions, DocumentBar } from './document-tab.tsx';
import { EditSheet, EditText, useEditing } from './editing.tsx';
import type { Planned } from './planned.ts';
import { PlanWork } from './plan-work.ts';
import { stateOf } from './stages.ts';
import { useVersionLines, useVersions } from './use-versions.ts';

interface TabProps<T> {
  thread: Thread;
  planned: Planned;
  document: T;
}

type Prose = BrainstormDocument | PrdDocument;
type Content = Pick<Prose['content'], 'title' | 'summary'> & {
  sections: { id: string; title: string; markdown: string }[];
};

export function BrainstormTab({ thread, planned, document }: TabProps<BrainstormDocument>) {
  const { api } = useWorkspace();
  const work = new PlanWork(useWorkspace(), thread);
  const ids = [thread.projectId, thread.id, document.id] as const;
  const isUnderWay = Boolean(planned.lifecycle?.activeStage ?? planned.lifecycle?.humanGate);
  const isSection = (part: string) => BRAINSTORM_SECTION_DEFINITIONS.some(({ id }) => id === part);
  return (
    <ProseTab
      stage="brainstorm"
      thread={thread}
      planned={planned}
      newest={document}
      list={() => api.invoke('brainstorm:listVersions', ...ids)}
      file={exportBrainstormMarkdown}
      noting={({ version }, file) =>
        notingWith(work, file, {
          isSection: (part): part is BrainstormDocument['annotations'][number]['section'] => isSection(part),
          add: (input) => api.invoke('brainstorm:addAnnotation', ...ids, version, input),
          change: (id, body) => api.invoke('brainstorm:updateAnnotation', ...ids, version, id, body),
          resolve: (id) => api.invoke('brainstorm:resolveAnnotation', ...ids, version, id),
        })
      }
      save={({ version, content }, { sections, ...changed }) =>
        api.invoke('brainstorm:saveDraft', ...ids, version, {
          ...content,
          ...changed,
          sections: content.sections.map((section, index) => ({
            ...section,
            markdown: sections[index]?.markdown ?? '',
          })),
        })
      }
      open={({ version }) => api.invoke('brainstorm:openInEditor', ...ids, version)}
      reveal={({ version }) => api.invoke('brainstorm:revealInFiles', ...ids, version)}
      more={[
        {
          label: 'Begin a new Brainstorm…',
          apart: true,
          disabled: document.status === 'draft' || isUnderWay,
          run: () => work.brainstormAnew(),
        },
      ]}
      further={({ content: { prototypes } }) =>
        prototypes
          ? [
              {
                id: 'prototypes',
                title: 'Prototypes',
                closed: true,
                body: <Prototypes prototypes={prototypes} work={work} />,
              },
            ]
          : []
      }
    />
  );
}

export function PrdTab({ thread, planned, document }: TabProps<PrdDocument>) {
  const { api } = useWorkspace();
  const work = new PlanWork(useWorkspace(), thread);
  const ids = [thread.projectId, thread.id, document.id] as const;
  const isSection = (part: string) => PRD_SECTION_DEFINITIONS.some(({ id }) => id === part);
  return (
    <ProseTab
      stage="prd"
      thread={thread}
      planned={planned}
      newest={document}
      list={() => api.invoke('prd:listVersions', ...ids)}
      file={exportPrdMarkdown}
      noting={({ version }, file) =>
        notingWith(work, file, {
          isSection: (part): part is PrdDocument['annotations'][number]['section'] => isSection(part),
          add: (input) => api.invoke('prd:addAnnotation', ...ids, version, input),
          change: (id, body) => api.invoke('prd:updateAnnotation', ...ids, version, id, body),
          resolve: (id) => api.invoke('prd:resolveAnnotation', ...ids, version, id),
        })
      }
      save={({ version, content }, { sections, ...changed }) =>
        api.invoke('prd:saveDraft', ...ids, version, {
          ...changed,
          sections: content.sections.map((section, index) => ({
            ...section,
            markdown: sections[index]?.markdown ?? '',
          })),
        })
      }
      open={({ version }) => api.invoke('prd:openInEditor', ...ids, version)}
      reveal={({ version }) => api.invoke('prd:revealInFiles', ...ids, version)}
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
  noting,
  save,
  open,
  reveal,
  further = () => [],
  more = [],
}: {
  stage: 'brainstorm' | 'prd';
  thread: Thread;
  planned: Planned;
  newest: T;
  list: () => Promise<T[]>;
  file: (document: T) => string;
  noting: (document: T, file: string) => NoteActions;
  save: (document: T, content: Content) => Promise<unknown>;
  open: (document: T) => Promise<string>;
  reveal: (document: T) => Promise<string>;
  further?: (document: T) => DocumentPart[];
  more?: readonly MenuEntry[];
}) {
  const workspace = useWorkspace();
  const work = new PlanWork(workspace, thread);
  const { all, shown, isOld, show } = useVersions(newest, list);
  const editing = useEditing<Content>(newest.id, (content) => work.do(() => save(newest, content)));
  const isWriting = stateOf(stage, thread, planned) === 'running';
  const { content, version, annotations, status } = shown;
  const markdown = file(shown);
  const canChange = !isOld && status === 'draft';
  const edited = editing.content;
  return (
    <Document
      actions={
        !edited && (
          <DocumentActions
            onEdit={canChange && !isWriting ? () => editing.begin(contentOf(shown)) : undefined}
            openInEditor={() => open(shown)}
            revealInFiles={() => reveal(shown)}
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
      noting={canChange ? noting(shown, markdown) : undefined}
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

const contentOf = ({ content: { title, summary, sections } }: Prose): Content => ({
  title,
  summary,
  sections: sections.map((section) => ({ ...section })),
});

function ProseEditor({ content, onChange }: { content: Content; onChange: (content: Content) => void }) {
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

function Prototypes({ prototypes, work }: { prototypes: readonly PrototypeArtifact[]; work: PlanWork }) {
  return prototypes.map((prototype) => {
    const { id, title, fidelity, parentPrototypeId } = prototype;
    const isSketch = fidelity === 'lofi';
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
