// @vitest-environment happy-dom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { PlaceCellEditor } from './PlaceCellEditor';

afterEach(cleanup);

const open = () => userEvent.click(screen.getByRole('button', { name: /^Edit Place: / }));
const saveIt = () => userEvent.click(screen.getByRole('button', { name: 'Save place' }));

it('keeps the dialog and every entry until the place is stored', async () => {
  // The first save is refused and the second confirmed, so one dialog goes through both outcomes.
  const onSave = vi.fn().mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  render(<PlaceCellEditor value="Main Street 1" onSave={onSave} />);
  await open();
  expect(screen.getByLabelText('Address')).toHaveProperty('value', 'Main Street 1');
  await userEvent.type(screen.getByLabelText('Place name'), 'Bakery');
  await userEvent.type(screen.getByLabelText('Latitude'), '38.7');
  await userEvent.type(screen.getByLabelText('Longitude'), '-9.1');
  await saveIt();
  expect(screen.getByRole('alert').textContent).toMatch(/^Could not save this place/);
  expect(screen.getByLabelText('Place name')).toHaveProperty('value', 'Bakery');
  await saveIt();
  expect(screen.queryByRole('dialog')).toBeNull();
  // The coordinates were typed as text and arrive as numbers, and the plain address has become a
  // full record with an empty `map_url`.
  const place = {
    type: 'place',
    name: 'Bakery',
    address: 'Main Street 1',
    latitude: 38.7,
    longitude: -9.1,
    map_url: '',
  };
  expect(onSave).toHaveBeenLastCalledWith(place);
});

// The new address arrives while the dialog is open, so the draft still has none. Only the name
// differs from the state at opening; sending the whole draft would wipe out `Main Street 2`.
it('leaves what another window has changed meanwhile', async () => {
  const onSave = vi.fn(async () => true);
  const { rerender } = render(<PlaceCellEditor value={{ type: 'place', name: 'Bakery' }} onSave={onSave} />);
  await open();
  await userEvent.type(screen.getByLabelText('Place name'), ' Rossi');
  rerender(<PlaceCellEditor value={{ type: 'place', name: 'Bakery', address: 'Main Street 2' }} onSave={onSave} />);
  await saveIt();
  expect(onSave).toHaveBeenCalledWith(expect.objectContaining({ name: 'Bakery Rossi', address: 'Main Street 2' }));
});

// The draft holds the whole place, including fields without an input. The coordinates 1 and 2
// therefore do not count as changed, and the stored ones are passed on with the new name.
it('leaves coordinates alone that the property does not show', async () => {
  const onSave = vi.fn(async () => true);
  const stored = { type: 'place', name: 'Old', latitude: 1, longitude: 2 };
  render(<PlaceCellEditor value={stored} config={{ include_coordinates: false }} onSave={onSave} />);
  await open();
  expect(screen.queryByLabelText('Latitude')).toBeNull();
  await userEvent.type(screen.getByLabelText('Place name'), 'er');
  await saveIt();
  expect(onSave).toHaveBeenCalledWith(expect.objectContaining({ name: 'Older', latitude: 1, longitude: 2 }));
});
