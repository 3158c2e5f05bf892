import type { KeyboardEvent, ReactNode, Ref } from 'react';

interface PressableProps {
  ref?: Ref<HTMLDivElement>;
  label: string;
  className?: string;
  title?: string;
  /** A click, Enter or Space; nothing around it sees the event. */
  onPress: () => void;
  onKeyDown?: (event: KeyboardEvent<HTMLElement>) => void;
  'data-opens-value'?: boolean;
  children: ReactNode;
}

/** A button that may hold links, or stand inside of something that is a button itself. */
export function Pressable({ label, onPress, onKeyDown, children, ...props }: PressableProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: see above
    <div
      {...props}
      role="button"
      tabIndex={0}
      aria-label={label}
      onClick={(event) => {
        event.stopPropagation();
        onPress();
      }}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget) return;
        if (event.key !== 'Enter' && event.key !== ' ') return onKeyDown?.(event);
        event.preventDefault();
        event.stopPropagation();
        onPress();
      }}
    >
      {children}
    </div>
  );
}
