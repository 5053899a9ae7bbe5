import { Component, type ReactNode } from 'react';
import { StateLine } from './state-line.tsx';

/** A fault in one part must not leave an empty window. Nothing is lost: the work lies with the app, not in the page. */
export class FaultGuard extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError(): { failed: boolean } {
    return { failed: true };
  }

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    return (
      <div className="window">
        <div className="app">
          <main className="first alone">
            <StateLine
              mark="fail"
              action={
                <button type="button" className="plain" onClick={() => location.reload()}>
                  Load it again
                </button>
              }
            >
              This window can’t be drawn. Your agents go on with their work.
            </StateLine>
          </main>
        </div>
      </div>
    );
  }
}
