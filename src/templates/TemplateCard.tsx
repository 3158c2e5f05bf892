/*
 * Draws one template as a card with a preview, texts, labels and a button to use it. The preview
 * shows the cover once its address is there, and until then, or without a cover, a gradient chosen
 * by the title. Buttons from the owner go in as children.
 */
import type { ReactNode } from 'react';
import { PageIcon } from '../comments/PageIcon';
import { useSignedUrl } from '../data/blocks/useMediaAddress';
import { Button, cx } from '../kit';
import { templateGradient, templateIcon } from './showcase';
import styles from './TemplateCard.module.css';
import type { TemplateCardData } from './templateCards';

interface TemplateCardProps {
  card: TemplateCardData;
  onUse: () => void;
  /** Further buttons, before "Use". */
  children?: ReactNode;
}

/**
 * Laid over the cover picture to darken it, more at the start than at the end.
 */
const OVERLAY = 'linear-gradient(160deg, rgb(0 0 0 / 25%), rgb(0 0 0 / 10%))';

/**
 * Repeated texts are dropped, since each one is also its React key. Callers cut the list first, so
 * a, a, b cut to two shows only a.
 */
function Labels({ texts, className }: { texts: string[]; className: string | undefined }) {
  if (texts.length === 0) return null;
  return (
    <ul className={className}>
      {[...new Set(texts)].map((text) => (
        <li key={text}>{text}</li>
      ))}
    </ul>
  );
}

export function TemplateCard({ card, onUse, children }: TemplateCardProps) {
  const Icon = templateIcon(card.title);
  const cover = useSignedUrl(card.cover);
  // JSON.stringify puts the address in quotes and escapes quotes inside it, so brackets or spaces
  // do not end the CSS url early.
  const backgroundImage = cover ? `${OVERLAY}, url(${JSON.stringify(cover)})` : templateGradient(card.title);
  return (
    <article className={styles.card} aria-label={card.title}>
      <div className={cx(styles.preview, cover && styles.pictured)} style={{ backgroundImage }} aria-hidden>
        <Icon size={32} />
        <span />
        <span />
        <span />
      </div>
      <h3>
        <PageIcon size="list" icon={card.icon} fallback="📄" />
        {card.title}
      </h3>
      <p>{card.description}</p>
      <Labels texts={card.starterNotes.slice(0, 2)} className={styles.chips} />
      <Labels texts={card.tags.slice(0, 3)} className={styles.tags} />
      <footer>
        <span className={styles.type}>{card.type.replaceAll('_', ' ')}</span>
        {children}
        <Button size="sm" aria-label={`Use ${card.title} template`} onClick={onUse}>
          Use
        </Button>
      </footer>
      <Labels texts={card.highlights.slice(0, 2)} className={styles.highlights} />
    </article>
  );
}
