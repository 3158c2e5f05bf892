import { CircleAlert } from 'lucide-react';
import { type ReactNode, useEffect } from 'react';
import { Button } from './Button';
import { cx } from './cx';
import { holdFailedRequest, repeatFailedRequests } from './failedRequests';
import { Spinner } from './Spinner';
import styles from './States.module.css';

type State = 'loading' | 'failed' | 'empty';

const roleOf = (state: State) => (state === 'failed' ? 'alert' : 'status');

interface SharedProps {
  state: State;
  className?: string;
  /** Repeats a load that failed. */
  onRetry?: () => unknown;
  retryText?: string;
  isRetrying?: boolean;
}

/** One press repeats all loads that failed. The return of the server does so as well. */
function RetryButton({ onRetry, retryText = 'Try again', isRetrying }: Omit<SharedProps, 'state' | 'className'>) {
  useEffect(() => (onRetry && !isRetrying ? holdFailedRequest(onRetry) : undefined), [onRetry, isRetrying]);
  return (
    onRetry && (
      <Button variant="outline" size="sm" busy={isRetrying} data-hands-over-focus onClick={repeatFailedRequests}>
        {retryText}
      </Button>
    )
  );
}

export interface StatePanelProps extends SharedProps {
  title?: string;
  text?: ReactNode;
  icon?: ReactNode;
  /** "h1" when nothing else stands on the screen. */
  heading?: 'h1' | 'h2' | 'h3';
  /** What to do next. */
  children?: ReactNode;
}

/** Stands in place of what a screen or a panel would show: it is on its way, could not be loaded, or there is none. */
export function StatePanel({
  state,
  title,
  text,
  icon,
  heading: Heading = 'h2',
  className,
  children,
  ...retry
}: StatePanelProps) {
  return (
    <div className={cx(styles.panel, state === 'loading' && styles.loading, className)} role={roleOf(state)}>
      {state === 'loading' && <Spinner size="xl" />}
      {icon}
      {title && <Heading>{title}</Heading>}
      {text && <p>{text}</p>}
      {state === 'loading' && !title && !text && <p>Loading...</p>}
      <RetryButton {...retry} />
      {children}
    </div>
  );
}

/** The same within a list, a menu or a form. Its owner's class aligns it with what stands around it. */
export function StateLine({ state, className, children, ...retry }: SharedProps & { children: ReactNode }) {
  return (
    <div className={cx(styles.line, state === 'loading' && styles.loading, className)} role={roleOf(state)}>
      <span>
        {state === 'loading' && <Spinner size="sm" />}
        {state === 'failed' && <CircleAlert aria-hidden />}
        <span>{children}</span>
      </span>
      <RetryButton {...retry} />
    </div>
  );
}
