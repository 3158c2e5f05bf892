// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SyncedBlockService } from '../../data/blocks/SyncedBlockService';
import { SyncedBlock } from './SyncedBlock';

// Vitest lifts this above the imports, so the service loads with an empty client in place of the
// real one.
vi.mock('../../core/backend/BackendClient', () => ({ BackendClient: {} }));

/**
 * Holds the callback of the latest subscription, so a test can play the part of a changed link.
 */
let announce: (changed: true) => void;

beforeEach(() => {
  // No link is the default here; the test of a copy overrides it.
  vi.spyOn(SyncedBlockService, 'getSyncInfo').mockResolvedValue(null);
  vi.spyOn(SyncedBlockService, 'subscribeToSyncChanges').mockImplementation((_id, onChange) => {
    announce = onChange;
    return () => {};
  });
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * The color is there to show that unlinking keeps the other properties.
 */
const block = (synced_from: string | null) => ({
  id: 'block',
  type: 'synced_block',
  properties: { synced_from, color: 'red' },
  children: [{ text: 'Shared words' }],
});

it('counts the copies of an original, again when its link changes', async () => {
  const copies = vi.spyOn(SyncedBlockService, 'getSyncedInstances').mockResolvedValue([{}]);
  render(<SyncedBlock data={block(null)} onChange={() => {}} onCopy={() => {}} />);
  await screen.findByText('Original block (1 copy)');
  // The first count is already on the page, so the new number can come only from the load that the
  // announcement starts.
  copies.mockResolvedValue([{}, {}]);
  await act(async () => announce(true));
  expect(screen.getByText(/^Original block/).textContent).toBe('Original block (2 copies)');
});

// Goes through three tries: the person declines, the service fails, and then both go well.
it('makes a copy a paragraph only once the person agreed and the link is gone', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Without a link the block would count as an original, and the menu would have no item to unlink
  // it.
  vi.spyOn(SyncedBlockService, 'getSyncInfo').mockResolvedValue({
    ...{ id: 'link', source_block_id: 'source', instance_block_id: 'block' },
    ...{ instance_page_id: 'page', is_original: false, created_by: 'anna' },
  });
  vi.stubGlobal('confirm', vi.fn().mockReturnValueOnce(false).mockReturnValue(true));
  const unlink = vi.spyOn(SyncedBlockService, 'unlinkInstance');
  unlink.mockRejectedValueOnce(new Error('Offline')).mockResolvedValue(true);
  const onChange = vi.fn();
  render(<SyncedBlock data={block('source')} onChange={onChange} onCopy={() => {}} />);
  const choose = async () => {
    await userEvent.click(screen.getByRole('button', { name: 'Sync options' }));
    await userEvent.click(await screen.findByRole('menuitem', { name: 'Unlink from original' }));
  };

  await choose();
  // Declining must stop everything before the service is called.
  expect(unlink).not.toHaveBeenCalled();
  await choose();
  expect((await screen.findByRole('alert')).textContent).toBe('Failed to unlink block');
  expect(onChange).not.toHaveBeenCalled();
  await choose();
  // Comparing all calls also proves there was exactly one. The type has changed, synced_from is
  // gone, and the id, the words and the color are kept.
  expect(onChange.mock.calls).toEqual([[{ ...block(null), type: 'paragraph', properties: { color: 'red' } }]]);
});
