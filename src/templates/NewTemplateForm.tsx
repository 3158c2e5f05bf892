/*
 * Asks for the name and description of a new template and hands both, trimmed, to its owner. The
 * state runs from editing to creating, and then either the form closes or it becomes failed, with
 * the entries kept for another try.
 */
import { type FormEvent, useState } from 'react';
import { Button, Input } from '../kit';
import { logger } from '../shared/logger';
import styles from './TemplateGallery.module.css';

interface NewTemplateFormProps {
  /**
   * Has to reject when creating fails; a promise that resolves closes the form.
   */
  onCreate: (name: string, description: string) => Promise<void>;
  onClose: () => void;
}

export function NewTemplateForm({ onCreate, onClose }: NewTemplateFormProps) {
  const [name, setName] = useState('');
  const [description, setDescription] = useState('');
  const [state, setState] = useState<'editing' | 'creating' | 'failed'>('editing');
  const isCreating = state === 'creating';

  async function submitNewRowTemplate(event: FormEvent): Promise<void> {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault();
    // A name of spaces alone counts as empty, just as for the disabled button.
    if (!name.trim()) return;
    setState('creating');
    try {
      await onCreate(name.trim(), description.trim());
      onClose();
    } catch (error) {
      logger.error('Failed to create template:', error);
      // Enables the fields again and shows the alert; name and description are left untouched.
      setState('failed');
    }
  }

  const field = (label: string, value: string, onChange: (text: string) => void, autoFocus = false) => (
    <Input
      aria-label={label}
      placeholder={label}
      autoFocus={autoFocus}
      disabled={isCreating}
      value={value}
      onChange={(event) => onChange(event.target.value)}
    />
  );
  return (
    <form className={styles.form} onSubmit={submitNewRowTemplate}>
      {field('Template name', name, setName, true)}
      {field('Template description', description, setDescription)}
      <Button variant="outline" disabled={isCreating} onClick={onClose}>
        Cancel
      </Button>
      <Button type="submit" disabled={isCreating || !name.trim()}>
        {isCreating ? 'Creating...' : 'Create template'}
      </Button>
      {state === 'failed' && (
        <p role="alert">
          Could not create template. Your entries have been kept. Check your connection and try Create template again.
        </p>
      )}
    </form>
  );
}
