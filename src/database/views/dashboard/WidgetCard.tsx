/*
 * Draws one dashboard widget as a card: a header with its title, type, size and move buttons, and
 * below it the content that fits its type. The card keeps no state of its own. Each edit hands a
 * complete new widget to `onChange`, and moving or removing is left to the owner's callbacks.
 */
import { ArrowDown, ArrowUp, Trash2 } from 'lucide-react';
import { memo } from 'react';
import { DASHBOARD_WIDGET_TYPES, type DashboardWidget } from '../../engine/layouts/viewFormats';
import { BarButton, BarSelect } from '../shared/ViewBar';
import styles from './dashboard.module.css';
import { WIDGET_CONTENTS, type WidgetProps } from './widgetContents';
import { defaultWidget, labelOf, WIDGET_SIZES } from './widgets';

export const WIDGET_TYPE_OPTIONS = DASHBOARD_WIDGET_TYPES.map((value) => ({ value, label: labelOf(value) }));
const SIZE_OPTIONS = WIDGET_SIZES.map((value) => ({ value, label: labelOf(value) }));

interface WidgetCardProps extends WidgetProps {
  /**
   * Gets the whole widget, not a patch. After a change of type, the defaults of the new type are
   * laid over the old widget, so title and size start afresh while the id stays. Picking the
   * current type again is ignored, which keeps a custom title from being reset.
   */
  onChange: (widget: DashboardWidget) => void;
  /** Left out at either end of the list. The button stays focusable, since a move may end there. */
  onMoveUp?: () => void;
  onMoveDown?: () => void;
  onRemove: () => void;
}

/** Memoized: it goes through all rows, and opening the filter panel must not. */
const WidgetContent = memo(function WidgetContent(props: WidgetProps) {
  // Another type means another component, so React mounts the content anew.
  const Content = WIDGET_CONTENTS[props.widget.type];
  return <Content {...props} />;
});

/**
 * The callbacks are split off here because the owner creates them on each render. `content`
 * carries just the widget, rows and properties, so the memoized content can skip renders in which
 * those three are unchanged.
 */
export function WidgetCard({ onChange, onMoveUp, onMoveDown, onRemove, ...content }: WidgetCardProps) {
  const { widget, properties } = content;
  const { id, type, title, size } = widget;
  return (
    <section className={styles.widget} data-size={size} aria-label={`${title} widget`} tabIndex={-1}>
      <header>
        <h4 title={title}>{title}</h4>
        <span className={styles.type}>{labelOf(type)}</span>
        <div className={styles.controls}>
          <BarSelect
            aria-label={`Widget type for ${title}`}
            options={WIDGET_TYPE_OPTIONS}
            value={type}
            onValueChange={(next) => next !== type && onChange({ ...widget, ...defaultWidget(next, id, properties) })}
          />
          <BarSelect
            aria-label={`Widget size for ${title}`}
            options={SIZE_OPTIONS}
            value={size}
            onValueChange={(next) => onChange({ ...widget, size: next })}
          />
          <div className={styles.buttons}>
            <BarButton
              title="Move up"
              aria-label={`Move ${title} widget up`}
              aria-disabled={!onMoveUp}
              onClick={onMoveUp}
            >
              <ArrowUp aria-hidden />
            </BarButton>
            <BarButton
              title="Move down"
              aria-label={`Move ${title} widget down`}
              aria-disabled={!onMoveDown}
              onClick={onMoveDown}
            >
              <ArrowDown aria-hidden />
            </BarButton>
            <BarButton title="Remove" aria-label={`Remove ${title} widget`} onClick={onRemove}>
              <Trash2 aria-hidden />
            </BarButton>
          </div>
        </div>
      </header>
      <WidgetContent {...content} />
    </section>
  );
}
