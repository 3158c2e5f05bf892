// @vitest-environment happy-dom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it, vi } from 'vitest';
import { AppErrorBoundary } from './AppErrorBoundary';
import { AppPart, createPart } from './AppPart';

it('a part of the application that cannot be loaded shows why, and a way back', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  const go = vi.spyOn(window.location, 'assign').mockImplementation(() => {});
  // The loading fails in a promise, which an error boundary doesn't see. AppPart keeps the error
  // and throws it while rendering, and that is what gets caught.
  const part = createPart(() => Promise.reject(new Error('The script is damaged.')));
  render(
    <AppErrorBoundary>
      <AppPart part={part} props={{}} />
    </AppErrorBoundary>,
  );
  await screen.findByText('The script is damaged.');
  // The log has String(error), with its 'Error: ' prefix, whereas the screen shows the message
  // alone. The component stack that is logged too is left out of the comparison.
  expect(logged).toHaveBeenCalledWith(
    'AppErrorBoundary caught an error:',
    expect.objectContaining({ error: 'Error: The script is damaged.' }),
  );
  await userEvent.click(screen.getByRole('button', { name: 'Go Back Home' }));
  expect(go).toHaveBeenCalledWith('/');
});
