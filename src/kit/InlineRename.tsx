import { type ComponentProps, useLayoutEffect, useRef, useState } from 'react';

interface InlineRenameProps extends Omit<ComponentProps<'input'>, 'value' | 'defaultValue' | 'onChange' | 'ref'> {
  name: string;
  /** Gets the trimmed new name. Not called for an empty name or the old one. */
  onRename: (name: string) => void;
  /** An empty name was given. */
  onEmpty?: () => void;
  /** The field is done, saved or not. */
  onFinish: () => void;
}

/** A name being changed where it stands. Enter and leaving the field save it, Escape does not; each only once. */
export function InlineRename({ name, onRename, onEmpty, onFinish, ...input }: InlineRenameProps) {
  const [text, setText] = useState(name);
  const field = useRef<HTMLInputElement>(null);
  const isSettled = useRef(false);
  useLayoutEffect(() => {
    isSettled.current = false;
    field.current?.focus({ preventScroll: true });
    field.current?.select();
  }, []);

  const settle = (isSaved: boolean) => {
    if (isSettled.current) return;
    isSettled.current = true;
    const next = text.trim();
    if (isSaved && next && next !== name) onRename(next);
    if (isSaved && !next) onEmpty?.();
    onFinish();
  };

  return (
    <input
      {...input}
      ref={field}
      type="text"
      value={text}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => settle(true)}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.key !== 'Enter' && event.key !== 'Escape') return;
        event.preventDefault();
        settle(event.key === 'Enter');
      }}
    />
  );
}
