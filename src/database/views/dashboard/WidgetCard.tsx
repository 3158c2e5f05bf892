import { ArrowDown, ArrowUp, Ellipsis, Trash2 } from 'lucide-react';
import { memo } from 'react';
import { Popover, PopoverItem, PopoverSeparator, usePopover } from '../../../kit';
import { DASHBOARD_WIDGET_TYPES, type DashboardWidget } from '../../engine/layouts/viewFormats';
import { BarButton, BarSelect } from '../shared/ViewBar';
import styles from './dashboard.module.css';
import { WIDGET_CONTENTS, type WidgetProps } from './widgetContents';
import { defaultWidget, labelOf, WIDGET_SIZES } from './widgets';

export const WIDGET_TYPE_OPTIONS = DASHBOARD_WIDGET_TYPES.map((value) => ({ value, label: labelOf(value) }));
const SIZE_OPTIONS = WIDGET_SIZES.map((value) => ({ value, label: labelOf(value) }));

interface WidgetCardProps extends WidgetProps {
  onChange: (widget: DashboardWidget) => void;
  /** Left out at either end of the list. */
  onMoveUp?: () => void;
  onMoveDown?: () => void;
  onRemove: () => void;
}

/** Memoized: it goes through all rows, and opening the card's menu must not. */
const WidgetContent = memo(function WidgetContent(props: WidgetProps) {
  const Content = WIDGET_CONTENTS[props.widget.type];
  return <Content {...props} />;
});

export function WidgetCard({ onChange, onMoveUp, onMoveDown, onRemove, ...content }: WidgetCardProps) {
  const { widget, properties } = content;
  const { id, type, title, size } = widget;
  const menu = usePopover();
  return (
    <section className={styles.widget} data-size={size} aria-label={`${title} widget`}>
      <header>
        <h4 title={title}>{title}</h4>
        <span className={styles.type}>{labelOf(type)}</span>
        <BarButton title="Widget settings" aria-label={`Settings of ${title} widget`} {...menu.trigger}>
          <Ellipsis aria-hidden />
        </BarButton>
      </header>
      <WidgetContent {...content} />
      {menu.isOpen && (
        <Popover label={`Settings of ${title} widget`} width={220} placement={{ align: 'end' }} {...menu.popover}>
          <div className={styles.setting}>
            Type
            <BarSelect
              aria-label={`Widget type for ${title}`}
              options={WIDGET_TYPE_OPTIONS}
              value={type}
              onValueChange={(next) => next !== type && onChange({ ...widget, ...defaultWidget(next, id, properties) })}
            />
          </div>
          <div className={styles.setting}>
            Size
            <BarSelect
              aria-label={`Widget size for ${title}`}
              options={SIZE_OPTIONS}
              value={size}
              onValueChange={(next) => onChange({ ...widget, size: next })}
            />
          </div>
          <PopoverSeparator />
          {[
            { way: 'up', icon: <ArrowUp />, move: onMoveUp },
            { way: 'down', icon: <ArrowDown />, move: onMoveDown },
          ].map(({ way, icon, move }) => (
            <PopoverItem
              key={way}
              icon={icon}
              aria-label={`Move ${title} widget ${way}`}
              disabled={!move}
              onClick={() => {
                menu.close();
                move?.();
                requestAnimationFrame(() => menu.trigger.ref.current?.focus());
              }}
            >
              Move {way}
            </PopoverItem>
          ))}
          <PopoverItem destructive icon={<Trash2 />} aria-label={`Remove ${title} widget`} onClick={onRemove}>
            Remove
          </PopoverItem>
        </Popover>
      )}
    </section>
  );
}
