import { dispatchRowPropertiesUpdated } from '../../data/live/rowSyncEvents';
import { isPageTrashed } from '../../data/pages/pageFlags';
import { getTitlePropertyId } from '../../database/engine/values/panel';
import { toRichText } from '../../database/engine/values/text';
import type { PageChrome } from '../page/notionPageProps';
import { RowProperties } from '../properties/RowProperties';
import { useRowSchema } from '../properties/useRowSchema';
import { PageCover } from './PageCover';
import { PageHeader } from './PageHeader';
import { SaveStatus } from './SaveStatus';
import { TrashNotice } from './TrashNotice';

interface PageTopProps {
  chrome: PageChrome;
}

/** What stands above the blocks of a page: its cover, its name, and what a database keeps of it. */
export function PageTop({ chrome }: PageTopProps) {
  const { page, rowDatabaseId, changeTitle } = chrome;
  const schema = useRowSchema(rowDatabaseId);
  const onTitleChange = (title: string) => {
    changeTitle(title);
    // Tables that show the row follow its name as it is typed.
    dispatchRowPropertiesUpdated(rowDatabaseId, page.id, { [getTitlePropertyId(schema)]: toRichText(title) });
  };
  return (
    <>
      {isPageTrashed(page) && <TrashNotice page={page} />}
      <SaveStatus />
      <PageCover page={page} />
      <PageHeader chrome={chrome} onTitleChange={onTitleChange} showDescriptionControl={page.type !== 'database'} />
      {rowDatabaseId && <RowProperties chrome={chrome} databaseId={rowDatabaseId} schema={schema} />}
    </>
  );
}
