import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { WorkingLine } from '../ui/state-line.tsx';
import { harnessFacts } from './harness-facts.ts';

export function HarnessSettings() {
  const { harnesses } = useWorkspace();
  const rows = useStore(harnesses.rows);
  if (!rows) return <WorkingLine>Looking for agents</WorkingLine>;
  return rows.map(row => {
    const facts = harnessFacts(row);
    return (
      <section key={row.id} className="harness" aria-label={row.name}>
        <header>
          <Mark name={facts.mark} label={facts.state} /><h3 className="cut">{row.name}</h3>
          <span className="version">{row.transport === 'acp' ? 'ACP' : facts.version}</span><code className="cut" title={row.resolvedPath}>{facts.path}</code>
          <span className="do">
            <span className="fact">{facts.remark}</span>
            {row.status === 'error' && <button type="button" className="plain" onClick={() => void harnesses.check(row.id)}>Try again</button>}
          </span>
        </header>
      </section>
    );
  });
}
