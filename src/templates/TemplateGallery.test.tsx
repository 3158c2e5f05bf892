// @vitest-environment happy-dom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { type TemplateRecord, TemplateService } from '../data/templates/TemplateService';
import { TemplateGallery } from './TemplateGallery';
import { filterTemplateCards, toTemplateCard } from './templateCards';

/**
 * The id equals the title, so calls that pass an id can be checked by name.
 */
const template = (title: string, metadata = {}): TemplateRecord => ({
  id: title,
  type: 'database_row',
  properties: { title: [{ text: { content: title } }], metadata },
});

afterEach(() => {
  // Unmounts the gallery and puts the spied service methods back, so neither reaches the next
  // test.
  cleanup();
  vi.restoreAllMocks();
});

// Each row gives the search, the category and the expected titles. The search ignores case and
// finds tags, but not starter_data: "steps" belongs to Bug and still finds nothing.
it.each([
  ['', 'All', ['Bug', 'Essay', 'Weekly Planner']],
  ['URGENT', 'All', ['Bug']],
  ['steps', 'All', []],
  ['', 'Students', ['Essay']],
  ['', 'Productivity', ['Weekly Planner']],
])('finds "%s" under %s', (search, category, titles) => {
  const cards = [
    template('Bug', { tags: ['urgent'], starter_data: ['steps'] }),
    template('Essay', { category: 'students' }),
    template('Weekly Planner', { category: 'Health' }),
  ].map(toTemplateCard);
  expect(filterTemplateCards(cards, search, category).map(({ title }) => title)).toEqual(titles);
});

it('manages row templates, and keeps what was entered when the server fails', async () => {
  // The first read fails, which brings up the retry button; the second finds Bug as the default.
  vi.spyOn(TemplateService, 'getTemplates')
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValue([template('Bug', { is_default: true })]);
  const create = vi
    .spyOn(TemplateService, 'createDatabaseTemplate')
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValue(template('Task'));
  vi.spyOn(TemplateService, 'setDefaultTemplate').mockResolvedValue({});
  vi.spyOn(TemplateService, 'deleteTemplate').mockResolvedValue(true);
  const onDefault = vi.fn();
  render(
    <QueryClientProvider client={new QueryClient()}>
      <TemplateGallery databaseId="db" onClose={() => {}} onSelect={() => {}} onDefaultTemplateChange={onDefault} />
    </QueryClientProvider>,
  );
  // Cards repeat the same button names, so the description tells them apart. Without one the name
  // alone must match a single button, because findByRole fails on several.
  const find = (name: string, description?: string) =>
    screen.findByRole('button', {
      name,
      description: (_, button) => !description || button.getAttribute('aria-description') === description,
    });
  const press = async (name: string, description?: string) => userEvent.click(await find(name, description));

  await press('Retry loading templates');
  await screen.findByLabelText('Bug is the default template');
  await press('New template');
  // The spaces check the trimming, and Enter submits the form without its button.
  await userEvent.type(screen.getByLabelText('Template name'), ' Task {Enter}');
  await screen.findByText(/Your entries have been kept/);
  // Nothing is typed again, so this passes only if the failed try kept the name.
  await press('Create template');
  expect(create).toHaveBeenLastCalledWith('db', expect.objectContaining({ name: 'Task', description: '' }));

  await press('Set default', 'Set Task as default template');
  // Bug offers the button again only once it has stopped being the default.
  await find('Set default', 'Set Bug as default template');
  // The first press opens the confirmation, the second confirms it.
  await press('Delete', 'Delete Task template');
  await press('Delete');
  await waitFor(() => expect(screen.queryByRole('article', { name: 'Task' })).toBeNull());
  // Deleting the default template is reported as null.
  expect(onDefault.mock.calls).toEqual([['Task'], [null]]);
});
