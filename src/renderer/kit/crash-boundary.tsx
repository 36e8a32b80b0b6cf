import './crash-boundary.css';
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { translator } from '#renderer/foundation';

interface CrashBoundaryProps {
  /** What the part shows. Once it shows something else, it is drawn again. */
  subject?: string | undefined;
  children: ReactNode;
}

interface CrashState {
  subject?: string | undefined;
  error: unknown;
  crashed: boolean;
}

/** Shows what went wrong in place of a part of the page that can't be drawn any more. */
export class CrashBoundary extends Component<CrashBoundaryProps, CrashState> {
  override state: CrashState = { error: undefined, crashed: false };

  static getDerivedStateFromProps({ subject }: CrashBoundaryProps, state: CrashState) {
    return subject === state.subject ? null : { subject, error: undefined, crashed: false };
  }

  static getDerivedStateFromError(error: unknown) {
    return { error, crashed: true };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('UI crash', error, componentStack);
  }

  override render() {
    const { error, crashed } = this.state;
    if (!crashed) return this.props.children;
    return (
      <div className="crash-panel" role="alert">
        <h2>{translator.t('app.uiCrashed')}</h2>
        <pre>{error instanceof Error ? error.message : String(error)}</pre>
      </div>
    );
  }
}
