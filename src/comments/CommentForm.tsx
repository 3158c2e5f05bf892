import { type FormEvent, useEffect, useRef } from 'react';
import { Button, Textarea } from '../kit';
import styles from './CommentThread.module.css';
import { useDraft } from './useDraft';

interface CommentFormProps {
  /** The key under which the draft is kept. */
  draftKey: string;
  initialText?: string;
  label: string;
  placeholder?: string;
  submitLabel: string;
  isSaving: boolean;
  /** Returns whether the text was saved; otherwise it stays in the form. */
  onSubmit: (text: string) => Promise<boolean>;
  /** A form that can be closed takes the focus when it opens. */
  onClose?: () => void;
}

export function CommentForm({
  draftKey,
  initialText = '',
  label,
  placeholder,
  submitLabel,
  isSaving,
  onSubmit,
  onClose,
}: CommentFormProps) {
  const { text, write, drop } = useDraft(draftKey, initialText);
  const field = useRef<HTMLTextAreaElement>(null);
  const takesFocus = onClose !== undefined;
  useEffect(() => {
    if (!takesFocus || !field.current) return;
    field.current.focus();
    field.current.setSelectionRange(field.current.value.length, field.current.value.length);
  }, [takesFocus]);

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // The pressed button is disabled meanwhile, and the next comment may follow at once.
    field.current?.focus();
    if (text.trim() === '' || !(await onSubmit(text.trim()))) return;
    drop(text);
    onClose?.();
  };

  return (
    <form className={styles.form} onSubmit={submit}>
      <Textarea
        ref={field}
        className={styles.field}
        rows={2}
        value={text}
        onChange={(event) => write(event.target.value)}
        placeholder={placeholder}
        aria-label={label}
        // Where the form stays, the next comment may begin. A disabled field would lose the focus.
        readOnly={isSaving && onClose !== undefined}
      />
      <div className={styles.formButtons}>
        {onClose && (
          <Button
            variant="ghost"
            size="sm"
            disabled={isSaving}
            onClick={() => {
              drop();
              onClose();
            }}
          >
            Cancel
          </Button>
        )}
        <Button type="submit" size="sm" disabled={isSaving || text.trim() === ''}>
          {submitLabel}
        </Button>
      </div>
    </form>
  );
}
