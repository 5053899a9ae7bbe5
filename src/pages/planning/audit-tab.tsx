/*
 * Shows an audit report as a document with its findings, checks, notes and versions, and offers
 * the steps that follow from it. The state of the audit, worked out from the thread and its plans,
 * decides whether the report can be edited or noted and which actions are open. While the report
 * is being edited, the editor and its bar replace the actions and the decision bar. partsOf splits
 * a report into sections, and the small components below it draw the structured ones.
 */
import { exportAuditReportMarkdown } from '../../lib/planning/audit-markdown.ts';
import {
  AUDIT_SECTIONS,
  type AuditedFile,
  type AuditFinding,
  type AuditReport,
  type AuditReportContent,
  type AuditSection,
  type AuditVerification,
} from '../../lib/types/planning/audit-report.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { Document, type DocumentPart } from '../ui/patterns/document.tsx';
import { Mark } from '../ui/mark.tsx';
import { AuditEditor } from './audit-editor.tsx';
import { decisionOn } from './decisions.ts';
import { notesOf, notingWith } from './document-notes.ts';
import { DocumentActions, DocumentBar } from './document-tab.tsx';
import { useEditing } from './editing.tsx';
import type { Planned } from './planned.ts';
import { PlanWork } from './plan-work.ts';
import { auditStateOf, isWriting } from './stages.ts';
import { useModelName, useVersions } from './use-versions.ts';

/**
 * Tells whether the id of a document part is a section that a note can belong to. The ids in
 * partsOf are typed as AuditSection and so pass.
 */
const isSection = (part: string): part is AuditSection => AUDIT_SECTIONS.some((section) => section === part);

/** What another agent found when it went over the work. */
export function AuditTab({ thread, planned, report }: { thread: Thread; planned: Planned; report: AuditReport }) {
  const workspace = useWorkspace();
  const { api } = workspace;
  const work = new PlanWork(workspace, thread);
  // Leaves out the version, which the calls add from the one on view.
  const ids = [thread.projectId, thread.id, report.id] as const;
  // The version hook is given a status, which a report does not carry under that name. The outcome
  // is copied into it both for the newest report and for the listed ones, so that they have the
  // same shape.
  const { all, shown, isOld, show } = useVersions({ ...report, status: report.outcome }, async () =>
    (await api.invoke('audit:listVersions', ...ids)).map((each) => ({ ...each, status: each.outcome })),
  );
  const nameOf = useModelName();
  // Made from the version on view, because its notes are matched against this text and new ones
  // are placed in it.
  const file = exportAuditReportMarkdown(shown);
  const state = auditStateOf(thread, planned);
  // Opens both editing and noting. It is false for an older version, whatever the state of the
  // audit.
  const isReviewed = !isOld && state === 'review';
  // The key joins thread and report, so edits of one report are kept apart from those of another.
  // Editing starts from the newest content, which is also what is on view when it can begin.
  const editing = useEditing<AuditReportContent>(`${thread.id} ${report.id}`, report.content, (content) =>
    work.do(() => api.invoke('audit:save', report, content)),
  );
  // Nothing is held here until editing begins, so its presence is what switches the page between
  // reading and editing.
  const edited = editing.content;
  return (
    <Document
      actions={
        !edited && (
          <DocumentActions
            onEdit={isReviewed ? editing.begin : undefined}
            openInEditor={() => api.invoke('audit:openInEditor', ...ids, shown.version)}
            revealInFiles={() => api.invoke('audit:revealInFiles', ...ids, shown.version)}
            more={[
              {
                label: 'Audit again',
                apart: true,
                disabled: state === 'running',
                // The two ways to audit again are closed while an audit runs, so that a second one
                // is not started beside it.
                run: () => void work.audit(),
              },
              ...(thread.independentAudit
                ? [
                    {
                      label: 'Audit afresh, by another auditor',
                      disabled: state === 'running',
                      // Offered only for threads on which independentAudit is set. For others the
                      // entry is left out, not merely disabled.
                      run: () => void work.auditAfresh(),
                    },
                  ]
                : []),
              {
                label: 'Set this report aside',
                disabled:
                  isWriting(thread) || (thread.auditState !== 'report_ready' && thread.auditState !== 'reworking'),
                // Needs a report that is ready or being reworked, and a thread that is not
                // writing.
                run: () => void work.returnToOffer(report),
              },
              {
                label: 'Take the acceptance back',
                disabled: state !== 'done' || thread.auditState !== undefined,
                // Needs a finished audit with no auditState left on the thread. Setting the report
                // aside needs such a state, so these two entries are never open together.
                run: () => void work.retractAudit(),
              },
            ]}
          />
        )
      }
      title={shown.outcome === 'passed' ? 'The audit passed' : 'The audit asks for more work'}
      lead={
        shown.evidenceValidation === 'partial' && (
          <>
            The auditor’s own record does not show all that it says it ran.
            <ul>
              {shown.evidenceIssues.map((issue) => (
                <li key={issue}>{issue}</li>
              ))}
            </ul>
          </>
        )
      }
      parts={partsOf(shown)}
      notes={notesOf(shown.annotations, file)}
      noting={
        isReviewed
          ? notingWith(work, {
              kind: 'audit',
              document: shown,
              file,
              isSection,
              // Sent with the version on view, so that the note stays with the text it was written
              // on.
              add: (input) => api.invoke('audit:addAnnotation', ...ids, shown.version, input),
            })
          : undefined
      }
      versions={all.map(({ version, outcome, createdAt, provenance }) => ({
        version,
        mark: outcome === 'passed' ? 'done' : 'fail',
        markLabel: outcome === 'passed' ? 'Passed' : 'Asks for more work',
        time: createdAt,
        under: `${outcome === 'passed' ? 'Passed' : 'More work'}, by ${nameOf(provenance)}`,
      }))}
      version={shown.version}
      onVersion={show}
      editor={edited && <AuditEditor content={edited} onChange={editing.change} />}
      bar={
        editing.bar || (
          <DocumentBar
            thread={thread}
            decision={decisionOn('audit', { thread, planned, work })}
            isWriting={state === 'running'}
            what={
              thread.auditState === 'reworking'
                ? 'What the audit found is being mended'
                : 'The auditor goes over the work'
            }
            old={isOld ? { version: shown.version, newest: report.version, show } : undefined}
          />
        )
      }
    />
  );
}

/**
 * Builds the sections in reading order. What was run and what was read are optional in a report,
 * and isThere says whether it has them. The other sections leave isThere out and count as there.
 */
function partsOf({ content, annotations }: AuditReport): DocumentPart[] {
  const { executiveSummary, findings, auditedFiles, verification, resolutionRecommendation, conclusion } = content;
  // Looks for a note on the section, whether or not the report has text for it.
  const isNoted = (section: AuditSection) => annotations.some((note) => note.section === section);
  const parts: (DocumentPart & { id: AuditSection; isThere?: boolean })[] = [
    { id: 'executive_summary', title: 'In short', body: <Markdown text={executiveSummary} /> },
    {
      id: 'findings',
      title: 'Findings',
      body: findings.length ? findings.map((finding) => <Finding key={finding.id} finding={finding} />) : <Nothing />,
    },
    { id: 'resolution_recommendation', title: 'What to do', body: <Markdown text={resolutionRecommendation} /> },
    {
      id: 'verification',
      title: 'What was run',
      isThere: verification !== undefined,
      body: verification && <Verification verification={verification} />,
    },
    {
      id: 'audited_files',
      title: 'What was read',
      isThere: auditedFiles !== undefined,
      body: auditedFiles && <Files files={auditedFiles} />,
    },
    { id: 'conclusion', title: 'Conclusion', body: <Markdown text={conclusion} /> },
  ];
  // A missing section is kept when a note belongs to it, so that the note still has a place. A
  // report without verification but with one note on "verification" keeps "What was run" with an
  // empty body.
  return parts.filter(({ id, isThere = true }) => isThere || isNoted(id));
}

const Nothing = () => <p className="nothing">Nothing was found.</p>;

function Finding({ finding: { title, severity, description, evidence } }: { finding: AuditFinding }) {
  return (
    <div className="finding" data-severity={severity}>
      <h4>
        <Mark name={severity === 'info' ? 'todo' : 'fail'} label={severity} />
        {title}
        <span className="fact" aria-hidden>
          {severity}
        </span>
      </h4>
      <Markdown text={description} />
      {evidence.trim() && (
        <details className="evidence">
          <summary>Evidence</summary>
          <Markdown text={evidence} />
        </details>
      )}
    </div>
  );
}

/**
 * A check's status picks its mark here and its word in the next table. A new status needs an entry
 * in both, since they are read without a fallback.
 */
const CHECKS = { passed: 'done', failed: 'fail', not_applicable: 'stop' } as const;
const CHECK_WORDS = { passed: 'Passed', failed: 'Failed', not_applicable: 'Did not run' } as const;

/**
 * Lists scope, checks, utilities and limitations in that order and leaves out what is empty. Each
 * check is a fold headed by its command, or by its kind where it has none. Inside, the
 * justification comes before the evidence, and a sentence stands in when both are missing.
 * Underscores in a utility's status become spaces.
 */
function Verification({ verification }: { verification: AuditVerification }) {
  const { checks, limitations, scope, utilities } = verification;
  return (
    <>
      {scope.trim() && <Markdown text={scope} />}
      {checks.map(({ id, kind, command, status, evidence, justification }) => (
        <details key={id} className="evidence check">
          <summary>
            <Mark name={CHECKS[status]} label={CHECK_WORDS[status]} />
            {command ? <code className="cut">{command}</code> : <span className="cut">{kind}</span>}
            <span className="fact">{CHECK_WORDS[status].toLowerCase()}</span>
          </summary>
          <Markdown text={[justification, evidence].filter(Boolean).join('\n\n') || 'Nothing more is told.'} />
        </details>
      ))}
      {utilities.length > 0 && (
        <Markdown text={utilities.map(({ name, status }) => `- ${name}: ${status.replaceAll('_', ' ')}`).join('\n')} />
      )}
      {limitations.length > 0 && (
        <Markdown text={`Not covered\n\n${limitations.map((each) => `- ${each}`).join('\n')}`} />
      )}
    </>
  );
}

/**
 * Rows are keyed by path, so a path is expected once in the list.
 */
function Files({ files }: { files: readonly AuditedFile[] }) {
  return (
    <div className="read">
      <table className="phase-table files-read">
        <tbody>
          {files.map(({ path, reason }) => (
            <tr key={path}>
              <td>
                <code>{path}</code>
              </td>
              <td>{reason}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
