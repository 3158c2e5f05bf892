import { type ClipboardEvent, type MouseEvent, type RefObject, use, useLayoutEffect, useRef } from 'react';
import { openLink } from '../../core/links/openLink';
import { escapeHtml } from '../../shared/escape';
import { BlockEditingContext } from './editing';
import { rewriteField } from './fieldCaret';
import { type FieldLinks, findFieldLinks, updateFieldLinks } from './fieldLinks';
import { useFieldKeys } from './useFieldKeys';

interface MarkupFieldProps {
  ref?: RefObject<HTMLDivElement | null>;
  /** Filtered markup: the field shows it as it is. */
  markup: string;
  onChange: (markup: string) => void;
  label: string;
  placeholder: string;
  readOnly: boolean;
  className?: string;
  /** Hears when somebody begins to write in the field, and when they leave it. */
  onWriting?: (isWriting: boolean) => void;
  /** Sees every paste first; true consumes it. */
  onPaste?: (event: ClipboardEvent) => boolean;
}

/** A field whose text is stored as its markup. */
export function MarkupField({
  ref,
  markup,
  onChange,
  label,
  placeholder,
  readOnly,
  className,
  onWriting,
  onPaste,
}: MarkupFieldProps) {
  const own = useRef<HTMLDivElement>(null);
  const field = ref ?? own;
  const shown = useRef<string | null>(null);
  const links = useRef<FieldLinks>(new Map());
  const handleFieldKey = useFieldKeys();
  const controller = use(BlockEditingContext);

  const seenRevision = useRef(controller?.historyRevision);

  // Writing the markup back while someone types would move the caret.
  useLayoutEffect(() => {
    if (!field.current || shown.current === markup) return;
    shown.current = markup;
    const element = field.current;
    const isOwnStep = seenRevision.current !== controller?.historyRevision;
    seenRevision.current = controller?.historyRevision;
    const write = () => {
      element.innerHTML = markup;
    };
    rewriteField(element, write, isOwnStep);
    links.current = findFieldLinks(element);
  }, [markup, field, controller]);

  const onInput = () => {
    const element = field.current;
    if (!element) return;
    // A browser leaves a line break behind in a field that was emptied.
    if (element.textContent === '' && !element.querySelector('li, hr')) element.innerHTML = '';
    updateFieldLinks(element, links.current);
    links.current = findFieldLinks(element);
    shown.current = element.innerHTML;
    onChange(element.innerHTML);
  };

  const paste = (event: ClipboardEvent) => {
    event.preventDefault();
    if (onPaste?.(event)) return;
    const text = event.clipboardData.getData('text/plain').replace(/\r\n?/g, '\n');
    let end = text.length;
    while (text[end - 1] === '\n') end -= 1;
    // As text, each line would be a change of its own, and a long text would take minutes.
    document.execCommand('insertHTML', false, escapeHtml(text.slice(0, end)));
    // As markup, the last line break would not be drawn, and the next words would join the line above.
    for (; end < text.length; end += 1) document.execCommand('insertLineBreak');
  };

  // A browser follows no link inside a field.
  const onClick = (event: MouseEvent) => {
    const href = event.target instanceof Element && event.target.closest('a')?.getAttribute('href');
    if (href && document.getSelection()?.isCollapsed) void openLink(href, { event });
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: holds formatted text
    <div
      ref={field}
      className={className}
      role="textbox"
      aria-multiline
      aria-label={label}
      aria-readonly={readOnly}
      tabIndex={0}
      data-placeholder={placeholder}
      contentEditable={!readOnly}
      suppressContentEditableWarning
      onFocus={() => {
        controller?.breakHistoryGroup();
        controller?.selectionChanged(null, false);
        onWriting?.(!readOnly);
      }}
      // Another window takes the focus for a while only.
      onBlur={({ currentTarget }) => onWriting?.(document.activeElement === currentTarget)}
      onClick={onClick}
      onInput={onInput}
      onPaste={paste}
      onKeyDown={handleFieldKey}
    />
  );
}
