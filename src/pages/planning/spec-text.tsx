/*
 * Turns a specification and the issues found in it into the titled parts of a page. partsOfSpec
 * sorts the issues by section and, within the phases, by phase, so that GapLines can draw each
 * group below the text it concerns. PhaseTable and Points lay out the structured content, and the
 * free text goes through Markdown.
 */
import type { EngineeringSpec, SpecPhase, SpecSection, SpecValidationIssue } from '../../lib/types/planning/spec.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import type { DocumentPart } from '../ui/patterns/document.tsx';
import { Mark } from '../ui/mark.tsx';

/**
 * Serves both as the argument of partsOfSpec and as the props of GapLines. Where it is spread into
 * GapLines, the narrowed issues must come after the spread, or the full list would win.
 */
interface Gaps {
  issues: readonly SpecValidationIssue[];
  /** Absent for a version that can only be read. */
  onFill?: (() => void) | undefined;
  onIgnore: (issue: SpecValidationIssue) => void;
}

/** The specification as it is read. What is missing stands where it is missing. */
export function partsOfSpec({ content }: EngineeringSpec, gaps: Gaps): DocumentPart[] {
  const { issues } = gaps;
  const of = (section: SpecSection, isMine: (issue: SpecValidationIssue) => boolean = () => true) =>
    issues.filter((issue) => issue.section === section && isMine(issue));
  // Paths count from 0, though the page numbers phases from 1. The closing bracket belongs to the
  // prefix: without it, phase 1 would also catch the issues of 'content.phases[10]'.
  const inPhase = (index: number) => (issue: SpecValidationIssue) => issue.path.startsWith(`content.phases[${index}]`);
  // The count covers the whole section, but the lines at its end leave out what belongs to a
  // single phase, since that is drawn under the phase itself. With three issues in 'resolution',
  // two of them under 'content.phases[0]', gaps is 3 and one line stands at the end.
  const part = (id: SpecSection, title: string, body: React.ReactNode): DocumentPart => ({
    id,
    title,
    gaps: of(id).length,
    body: (
      <>
        {body}
        <GapLines {...gaps} issues={of(id, ({ path }) => !path.startsWith('content.phases['))} />
      </>
    ),
  });
  const { phases, additionalInfo } = content;
  // The parts appear in this order. The additional notes are built by hand rather than with part:
  // they start closed, carry no gaps, and are left out when empty.
  return [
    part('problem', 'Problem', <Markdown text={content.problem} />),
    part(
      'resolution',
      'Resolution',
      <>
        <Markdown text={content.resolutionSummary} />
        {phases.map((phase, index) => (
          <div key={phase.id || index} className="phase">
            <h4>
              <i>{index + 1}</i>
              {phase.title}
            </h4>
            <Markdown text={phase.objective} />
            <PhaseTable phase={phase} />
            <GapLines {...gaps} issues={issues.filter(inPhase(index))} />
          </div>
        ))}
      </>,
    ),
    part('success_criteria', 'Success criteria', <Points items={content.successCriteria} />),
    part('test_strategy', 'Test strategy', <Markdown text={content.testStrategy} />),
    part('documentation', 'Documentation', <Points items={content.documentationRequirements} />),
    ...(additionalInfo
      ? [{ id: 'additional_info', title: 'Additional notes', closed: true, body: <Markdown text={additionalInfo} /> }]
      : []),
    part('commit_pattern', 'Commit pattern', <Markdown text={content.commitPattern} />),
    part(
      'constraints_risks',
      'Constraints and risks',
      <>
        <h4>Constraints</h4>
        <Points items={content.constraints} />
        <h4>Risks</h4>
        <Points items={content.risks} />
      </>,
    ),
  ];
}

const OPERATIONS = { create: 'Create', edit: 'Edit', delete: 'Delete' } as const;

function PhaseTable({ phase: { fileOperations, checkpoints, commit } }: { phase: SpecPhase }) {
  return (
    <div className="read">
      <table className="phase-table">
        <tbody>
          {fileOperations.map(({ operation, path, reason }, index) => (
            <tr key={index}>
              <th scope="row">{OPERATIONS[operation]}</th>
              <td>
                <code>{path}</code>
              </td>
              <td>{reason}</td>
            </tr>
          ))}
          {checkpoints.map(({ id, description, evidence }, index) => (
            <tr key={id || index}>
              <th scope="row">Checkpoint</th>
              <td colSpan={2}>
                {description}
                {evidence && <span className="fact"> Shown by {evidence}</span>}
              </td>
            </tr>
          ))}
          {commit && (
            <tr>
              <th scope="row">Commit</th>
              <td colSpan={2}>
                <code>{commit}</code>
              </td>
            </tr>
          )}
        </tbody>
      </table>
    </div>
  );
}

function Points({ items }: { items: readonly string[] }) {
  // Further lines of an item are indented by two spaces so that Markdown keeps them in the same
  // bullet: 'a\nb' becomes '- a\n  b'. An empty list yields false, which React draws as nothing.
  return items.length > 0 && <Markdown text={items.map((item) => `- ${item.replaceAll('\n', '\n  ')}`).join('\n')} />;
}

/**
 * Both buttons depend on onFill, so a version that can only be read shows the message alone. Path
 * and code together form the key and must be unique within one list.
 */
function GapLines({ issues, onFill, onIgnore }: Gaps) {
  return issues.map((issue) => (
    <div key={`${issue.path} ${issue.code}`} className="state gap" role="status">
      <Mark name="fail" label="Something is missing" />
      <span className="said">{issue.message}</span>
      {onFill && (
        <>
          <button type="button" className="quiet small" onClick={onFill}>
            Fill it in
          </button>
          <button type="button" className="quiet small" onClick={() => onIgnore(issue)}>
            Ignore
          </button>
        </>
      )}
    </div>
  ));
}
