import { Link } from 'react-router';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { buttonVariants } from '../../kit/Button';
import { EmptyState } from './EmptyState';

/** Stands at the address of a screen that does not exist yet, so that a link or bookmark to it explains itself. */
export function ComingScreen({ title }: { title: string }) {
  usePageMetadata({ title });
  return (
    <EmptyState title={title} text="This part of TalvoMindra is not there yet.">
      <Link to="/dashboard" className={buttonVariants({ variant: 'outline' })}>
        Go to the dashboard
      </Link>
    </EmptyState>
  );
}
