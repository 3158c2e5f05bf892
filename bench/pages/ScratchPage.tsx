import { useState } from 'react';
import { AutosaveQueue } from '../../src/data/autosave/autosaveQueue';
import { type DocumentServices, PageDocument } from '../../src/data/pages/pageDocument';
import type { PageRecord } from '../../src/shared/records';
import '../../src/editor/editor.css';
import { NotionPage } from '../../src/editor/page/NotionPage';
import { useSaveState } from '../../src/editor/page/useSaveState';
import { makeBlocks } from './longText';
import { samplePage } from './samplePage';

declare global {
  interface Window {
    /** What the page's queue has sent, newest last. */
    savedPages: Array<Record<string, unknown>>;
  }
}
// Set when the module loads, before a queue can push to it.
window.savedPages = [];

const services: DocumentServices = {
  openQueue: ({ pageId }) =>
    new AutosaveQueue(pageId, {
      save: async (patch) => window.savedPages.push(patch),
    }),
  trash: {
    // Reports success without moving anything, as there is no trash behind this page.
    moveToTrash: async () => true,
    restoreFromTrash: async () => {},
    moveBelow: async () => {},
    nameReaders: async () => '',
  },
  // Follows nothing and returns an unsubscribe function that does nothing.
  follow: () => () => {},
};

function makePage(count: number): PageRecord {
  // A count of 0 shows the sample page; any positive count gives that many generated blocks.
  const blocks = count > 0 ? makeBlocks(count) : samplePage;
  return {
    id: 'page',
    type: 'page',
    title: 'Field notes',
    content: JSON.stringify(blocks),
    metadata: {},
    properties: {},
    icon: null,
    cover: null,
    position: 0,
    parent_id: null,
    database_id: null,
    teamspace_id: null,
    created_at: '2026-01-01T00:00:00Z',
    updated_at: '2026-01-01T00:00:00Z',
    created_by: null,
    last_edited_by: null,
    archived: null,
    in_trash: null,
  };
}

function SaveStatus() {
  const { pendingCount, isSaving, lastError } = useSaveState();
  // An error hides the other states, and saving comes before pending: with 3 changes waiting
  // during a save, it reads "Saving...".
  const text = lastError ?? (isSaving ? 'Saving...' : pendingCount > 0 ? 'Editing' : 'Saved');
  return <span style={{ color: 'var(--text-muted)', fontSize: 12 }}>{text}</span>;
}

/** The page editor with a queue that saves into the window, for looking at and for measuring. */
export function ScratchPage({ blocks }: { blocks: number }) {
  // Built on the first render only, so a later change of blocks has no effect on the open
  // document.
  const [document] = useState(() => new PageDocument(makePage(blocks), 'me', services));
  return (
    <NotionPage
      document={document}
      userId="me"
      showNotification={({ message }) => console.info(message)}
      slots={{
        renderTop: ({ title }) => (
          <header style={{ width: 'min(100% - 40px, 720px)', margin: '48px auto 16px' }}>
            <h1 style={{ fontSize: 38 }}>{title}</h1>
            <SaveStatus />
          </header>
        ),
      }}
    />
  );
}
