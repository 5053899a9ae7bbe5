/*
 * Offers the wording of an audit report as fields, with one fieldset for each finding. It holds no
 * state: each edit builds a new content object and passes it up through onChange, and the new
 * value comes back as a prop.
 */
import { type AuditFinding, type AuditReportContent, SEVERITIES } from '../../lib/types/planning/audit-report.ts';
import { Pick } from '../ui/pick.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { EditSheet, EditText } from './editing.tsx';

/** The words of a report and its findings. What was read and run stays as the auditor told it. */
export function AuditEditor({
  content,
  onChange,
}: {
  content: AuditReportContent;
  onChange: (content: AuditReportContent) => void;
}) {
  const { findings } = content;
  // The key is limited to three plain text fields, so the spread can replace one and keep the
  // rest. The part is the section's id in snake case, as the audit's document names it.
  const text = (key: 'executiveSummary' | 'resolutionRecommendation' | 'conclusion', part: string, label: string) => (
    <EditText
      part={part}
      label={label}
      value={content[key]}
      onChange={(next) => onChange({ ...content, [key]: next })}
    />
  );
  // with() and toSpliced() return copies, so the content passed in stays untouched. Findings are
  // keyed by position: when number 2 is removed, the former 3 moves into its fields and is
  // numbered 2.
  return (
    <EditSheet>
      {text('executiveSummary', 'executive_summary', 'In short')}
      {findings.map((finding, index) => (
        <FindingFields
          key={index}
          number={index + 1}
          finding={finding}
          onChange={(next) => onChange({ ...content, findings: findings.with(index, next) })}
          onRemove={() => onChange({ ...content, findings: findings.toSpliced(index, 1) })}
        />
      ))}
      {text('resolutionRecommendation', 'resolution_recommendation', 'What to do')}
      {text('conclusion', 'conclusion', 'Conclusion')}
    </EditSheet>
  );
}

function FindingFields({
  number,
  finding,
  onChange,
  onRemove,
}: {
  number: number;
  finding: AuditFinding;
  onChange: (finding: AuditFinding) => void;
  onRemove: () => void;
}) {
  const { title, severity, description, evidence } = finding;
  // The capture handler on the button runs before onRemove. This matters because the next finding
  // moves up under the pointer once one is removed.
  return (
    <fieldset className="phase-fields">
      <legend>Finding {number}</legend>
      <button type="button" className="quiet small" onClickCapture={dropSecondClick} onClick={onRemove}>
        Remove
      </button>
      <Pick
        label={`Severity of finding ${number}`}
        className="pick boxed"
        value={severity}
        choices={SEVERITIES.map((value) => ({ value, label: value }))}
        onChange={(next) => onChange({ ...finding, severity: next })}
      />
      <EditText label="Title" lines={1} value={title} onChange={(next) => onChange({ ...finding, title: next })} />
      <EditText
        label="What is wrong"
        value={description}
        onChange={(next) => onChange({ ...finding, description: next })}
      />
      <EditText label="Evidence" value={evidence} onChange={(next) => onChange({ ...finding, evidence: next })} />
    </fieldset>
  );
}
