/*
 * Draws the path to the open page as a row of buttons with slashes between them. The row scrolls
 * to its end whenever the trail changes, so that the innermost crumb is in view when the trail is
 * too long to fit.
 */
import { Fragment, useLayoutEffect, useRef } from 'react';
import { useBreadcrumbs } from '../pages';
import styles from './EditorBreadcrumbTrail.module.css';

/** The open page's ancestors, outermost first. */
export function EditorBreadcrumbTrail() {
  const trail = useBreadcrumbs();
  const element = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another trail begins at its end
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so the jump is not seen. With an empty trail
    // the ref is null and nothing scrolls.
    element.current?.scrollTo({ left: element.current.scrollWidth });
  }, [trail]);

  if (trail.length === 0) return <div className={styles.trail} />;
  return (
    <nav ref={element} className={styles.trail} aria-label="Page location">
      {trail.map(({ id, title, onClick }, index) => (
        <Fragment key={id}>
          {index > 0 && (
            <span className={styles.separator} aria-hidden>
              /
            </span>
          )}
          <button
            type="button"
            className={styles.crumb}
            aria-label={`Go to ${title}`}
            title={`Go to ${title}`}
            aria-current={index === trail.length - 1 ? 'page' : undefined}
            onClick={() => onClick?.()}
          >
            {title}
          </button>
        </Fragment>
      ))}
    </nav>
  );
}
