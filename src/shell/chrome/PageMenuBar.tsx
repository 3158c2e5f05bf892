import { Button } from '../../kit/Button';
import { useBreadcrumbs } from '../pages/usePages';

/** Where the open page lies. */
export function PageMenuBar() {
  const trail = useBreadcrumbs();
  return (
    <nav aria-label="Page location">
      {trail.map(({ id, title, onClick }, index) => (
        <Button
          key={id}
          variant="ghost"
          size="sm"
          aria-current={index === trail.length - 1 ? 'page' : undefined}
          onClick={() => onClick?.()}
        >
          {title}
        </Button>
      ))}
    </nav>
  );
}
