// @vitest-environment happy-dom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it, vi } from 'vitest';
import { samplePage } from '../../data/testing/samplePage';
import { PageExportDialog } from './PageExportDialog';

// Both ways out, the footer's button and the one in the dialog's corner, must be open before the
// export and shut during it.
it('offers no way to close while it exports', async () => {
  // This promise never settles, so the dialog stays in its exporting state until the test ends.
  const never = () => new Promise<void>(() => {});
  render(<PageExportDialog isOpen onClose={vi.fn()} page={samplePage('a')} subpageCount={0} onConfirmExport={never} />);
  const areDisabled = () =>
    ['Cancel', 'Close'].map((name) => screen.getByRole<HTMLButtonElement>('button', { name }).disabled);
  expect(areDisabled()).toEqual([false, false]);
  await userEvent.click(screen.getByRole('button', { name: 'Export Markdown' }));
  expect(areDisabled()).toEqual([true, true]);
});
