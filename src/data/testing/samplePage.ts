import type { PageRecord } from '../../shared/records';

/** A listed page for tests: without text unless the fields bring some. */
export function samplePage(id: string, fields: Partial<PageRecord> = {}): PageRecord {
  return {
    id,
    type: 'page',
    parent_id: null,
    database_id: null,
    teamspace_id: null,
    position: 0,
    title: `Page ${id}`,
    metadata: {},
    icon: null,
    cover: null,
    properties: {},
    created_at: '2026-01-01T00:00:00Z',
    updated_at: '2026-01-01T00:00:00Z',
    created_by: 'me',
    last_edited_by: null,
    archived: false,
    in_trash: false,
    ...fields,
  };
}
