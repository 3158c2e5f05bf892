/*
 * Draws a styled drop-down list on top of the Base UI select. The root owns whether the list is
 * open and shares the setter through a context, so that the content can close it on Tab. The
 * chosen value stays with the caller: it comes in as `value`, and a choice goes out through
 * `onValueChange`. The parts can be composed by hand, or `SelectField` builds them from an array
 * of options.
 */
import { Select as Primitive } from '@base-ui/react/select';
import { Check, ChevronDown, ChevronUp } from 'lucide-react';
import { type ComponentProps, createContext, type KeyboardEvent, type ReactNode, type Ref, use, useState } from 'react';
import { cx } from './cx';
import field from './field.module.css';
import popup from './popup.module.css';
import styles from './Select.module.css';
import { mergeClassName, styled } from './styled';

/**
 * `SelectField` uses `value` as the React key as well, so it must be unique within a list.
 */
export interface SelectOption<Value extends string> {
  value: Value;
  label: ReactNode;
  disabled?: boolean;
}

export interface SelectProps<Value extends string> {
  /** Gives `SelectValue` the label of the chosen value while the list is closed. */
  options: readonly SelectOption<Value>[];
  /**
   * Null means that nothing is chosen yet; the trigger then shows its placeholder.
   */
  value: Value | null;
  /**
   * Gets a real value only: the root filters out the null that the package may report.
   */
  onValueChange: (value: Value) => void;
  disabled?: boolean;
  name?: string;
  children: ReactNode;
}

/**
 * Carries the setter alone, not the state. React keeps its identity, so opening or closing the
 * list does not by itself update the readers of the context.
 */
const OpenContext = createContext<(isOpen: boolean) => void>(() => {});

/** One choice out of a list; holds a `SelectTrigger` and a `SelectContent`. */
export function Select<Value extends string>({ options, onValueChange, ...props }: SelectProps<Value>) {
  // Held here rather than left to the package, because `SelectContent` has to close the list from
  // its own key handler.
  const [isOpen, setOpen] = useState(false);
  return (
    <OpenContext value={setOpen}>
      <Primitive.Root
        items={options}
        open={isOpen}
        onOpenChange={setOpen}
        onValueChange={(next) => next !== null && onValueChange(next)}
        {...props}
      />
    </OpenContext>
  );
}

export const SelectValue = styled(Primitive.Value, styles.value);

/**
 * `className` is taken out of the props to be merged; left in the spread, it would replace the
 * field's own classes.
 */
export function SelectTrigger({ className, children, ...props }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger className={mergeClassName(cx(field.field, styles.trigger), className)} {...props}>
      {children}
      <ChevronDown aria-hidden />
    </Primitive.Trigger>
  );
}

const SelectScrollUpButton = styled(Primitive.ScrollUpArrow, cx(styles.scroll, styles.up));
const SelectScrollDownButton = styled(Primitive.ScrollDownArrow, cx(styles.scroll, styles.down));

/** Tab closes the list, so the invisible tab stops that the package puts around trigger and list are hidden. */
export function SelectContent({ children }: { children: ReactNode }) {
  const setOpen = use(OpenContext);
  // Without `preventDefault` the browser would also move the focus on from the list. Closing
  // through the setter chooses nothing, and the focus goes back to the trigger.
  const leaveByTab = (event: KeyboardEvent) => {
    if (event.key !== 'Tab') return;
    event.preventDefault();
    setOpen(false);
  };
  // The portal renders the list elsewhere in the document, so `hidden` does not reach it and
  // covers only what stays in this place.
  return (
    <span hidden>
      <Primitive.Portal>
        <Primitive.Positioner
          className={cx(popup.positioner, styles.positioner)}
          alignItemWithTrigger={false}
          align="start"
          sideOffset={4}
          collisionPadding={8}
        >
          <Primitive.Popup className={cx(popup.popup, styles.content)} onKeyDown={leaveByTab}>
            <SelectScrollUpButton>
              <ChevronUp />
            </SelectScrollUpButton>
            <Primitive.List className={styles.list}>{children}</Primitive.List>
            <SelectScrollDownButton>
              <ChevronDown />
            </SelectScrollDownButton>
          </Primitive.Popup>
        </Primitive.Positioner>
      </Primitive.Portal>
    </span>
  );
}

/**
 * The mark shows on the chosen item only. `value` and `disabled` travel to the package with the
 * other props.
 */
export function SelectItem({ className, children, ...props }: ComponentProps<typeof Primitive.Item>) {
  return (
    <Primitive.Item className={mergeClassName(cx(popup.item, popup.marked), className)} {...props}>
      <Primitive.ItemIndicator className={popup.mark}>
        <Check aria-hidden />
      </Primitive.ItemIndicator>
      <Primitive.ItemText className={styles.value}>{children}</Primitive.ItemText>
    </Primitive.Item>
  );
}

interface SelectFieldProps<Value extends string> extends Omit<SelectProps<Value>, 'children'> {
  placeholder?: string;
  id?: string;
  className?: string;
  'aria-label'?: string;
  'aria-labelledby'?: string;
  ref?: Ref<HTMLButtonElement>;
}

/** A `Select` put together from its options. Name it with a `<label htmlFor>` and `id`, or with `aria-label`. */
export function SelectField<Value extends string>({
  options,
  value,
  onValueChange,
  disabled,
  name,
  placeholder = 'Select...',
  ...trigger
}: SelectFieldProps<Value>) {
  // What is not named in the parameters lands on the trigger: `id`, `className`, `ref` and the
  // labels. A new prop meant for `Select` must therefore be taken out above and passed on here, or
  // it ends up on the button.
  return (
    <Select {...{ options, value, onValueChange, disabled, name }}>
      <SelectTrigger {...trigger}>
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent>
        {options.map((option) => (
          <SelectItem key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}
