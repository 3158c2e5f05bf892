// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { NotificationProvider } from '../../core/notices/NotificationProvider';
import { SettingsProvider } from '../../core/settings/SettingsProvider';
import { QuickTaskDialog } from './QuickTaskDialog';

/**
 * The cleanup unmounts the dialog before it, if there is one. Unmounting closes its form, and that
 * is what leaves a sentence for the next opening.
 */
async function open(initialText?: string): Promise<HTMLTextAreaElement> {
  cleanup();
  render(
    <NotificationProvider>
      <SettingsProvider>
        <QuickTaskDialog askedAt={Date.now()} initialText={initialText} onClose={() => {}} onTaskCreated={() => {}} />
      </SettingsProvider>
    </NotificationProvider>,
  );
  return screen.getByLabelText('Task description');
}

it('selects a sentence that was left, and lets one from a link be completed', async () => {
  // Gives the text before the selection and the selected text. A sentence that was left is wholly
  // selected, from 0 to 12, while Buy milk has its cursor at 8 with nothing selected.
  const selected = ({ value, selectionStart, selectionEnd }: HTMLTextAreaElement) => [
    value.slice(0, selectionStart),
    value.slice(selectionStart, selectionEnd),
  ];
  fireEvent.change(await open(), { target: { value: 'Feed the cat' } });
  expect(selected(await open())).toEqual(['', 'Feed the cat']);
  expect(selected(await open('Buy milk'))).toEqual(['Buy milk', '']);
  cleanup();
});
