import { Select as Primitive } from '@base-ui/react/select';
import { Check, ChevronDown } from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import { cx } from './cx';
import field from './field.module.css';
import popup from './popup.module.css';
import styles from './Select.module.css';

export interface SelectOption<Value extends string> {
  value: Value;
  label: ReactNode;
  disabled?: boolean;
}

export interface SelectProps<Value extends string> {
  options: readonly SelectOption<Value>[];
  value: Value | null;
  onValueChange: (value: Value) => void;
  placeholder?: string;
  disabled?: boolean;
  name?: string;
  id?: string;
  className?: string;
  'aria-label'?: string;
  'aria-labelledby'?: string;
  ref?: Ref<HTMLButtonElement>;
}

/** One choice out of a list. Name it with a `<label htmlFor>` and `id`, or with `aria-label`. */
export function Select<Value extends string>({
  options,
  value,
  onValueChange,
  placeholder = 'Select...',
  disabled,
  name,
  className,
  ...trigger
}: SelectProps<Value>) {
  return (
    <Primitive.Root
      items={options}
      value={value}
      onValueChange={(next) => next !== null && onValueChange(next)}
      disabled={disabled}
      name={name}
      modal={false}
    >
      <Primitive.Trigger className={cx(field.field, styles.trigger, className)} {...trigger}>
        <Primitive.Value className={styles.value} placeholder={placeholder} />
        <ChevronDown aria-hidden />
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Positioner
          className={popup.positioner}
          alignItemWithTrigger={false}
          align="start"
          sideOffset={4}
          collisionPadding={8}
        >
          <Primitive.Popup className={cx(popup.popup, popup.list, styles.list)}>
            {options.map((option) => (
              <Primitive.Item
                key={option.value}
                value={option.value}
                disabled={option.disabled}
                className={cx(popup.item, popup.marked)}
              >
                <Primitive.ItemIndicator className={popup.mark}>
                  <Check aria-hidden />
                </Primitive.ItemIndicator>
                <Primitive.ItemText className={styles.value}>{option.label}</Primitive.ItemText>
              </Primitive.Item>
            ))}
          </Primitive.Popup>
        </Primitive.Positioner>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
