/*
 * Catches what the components below it throw while rendering and puts a message in their place.
 * React first derives the failure state from the error, then calls componentDidCatch, which logs
 * and reports it. Nothing here clears the failure, so the screen stays until the page is loaded
 * anew.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Button } from '../../kit/Button';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import styles from './AppScreens.module.css';
import { reportError } from './startUp/errorReporting';

/**
 * The error is wrapped in an object, so that even a thrown null or undefined counts as a failure.
 */
interface State {
  failure: { error: unknown } | null;
}

/** Shown when a screen throws while rendering: the reason, and a way back. */
export class AppErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { failure: null };

  static getDerivedStateFromError(error: unknown): State {
    return { failure: { error } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    logger.error('AppErrorBoundary caught an error:', { error: String(error), componentStack });
    reportError(error);
  }

  /**
   * Loads the page afresh instead of changing the route, which drops the failure along with all
   * other state in memory.
   */
  private goHome = () => window.location.assign('/');

  override render(): ReactNode {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    return (
      <main className={styles.screen}>
        <h1 className={styles.title}>Something went wrong</h1>
        <p className={styles.text}>
          The application encountered an unexpected error. We've logged the details and are working to fix it.
        </p>
        <pre className={styles.details}>{errorText(failure.error, String(failure.error))}</pre>
        <Button onClick={this.goHome}>Go Back Home</Button>
      </main>
    );
  }
}
