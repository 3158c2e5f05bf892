/*
 * Puts together what stands above a page's blocks and decides by the kind of page which pieces
 * appear. Trashed pages get a notice, templates a bar, and rows of a database their properties,
 * while other pages can show a properties panel. A changed title takes two ways from here: into
 * the page through the chrome, and as an event to the tables that show the row. The heavier
 * property views are loaded on demand.
 */
import { Suspense, use, useEffect } from 'react';
import { BacklinksPanel } from '../../comments/BacklinksPanel';
import { PageActivitySummary } from '../../comments/PageActivitySummary';
import { AppPart, createPart, usePreload } from '../../core/app/AppPart';
import { navigateInApp } from '../../core/links/openLink';
import { dispatchRowPropertiesUpdated } from '../../data/live/rowSyncEvents';
import { getMergedPageMetadata, isPageTrashed } from '../../data/pages/pageFlags';
import { toggleProperties, useShowsProperties } from '../../data/pages/shownProperties';
import { useTrashPlace } from '../../data/pages/trashState';
import { getTitlePropertyId } from '../../database/engine/values/rowPages';
import { toRichText } from '../../database/engine/values/text';
import { lazyComponent } from '../../kit/lazyComponent';
import { buildPagePath } from '../../shared/pagePaths';
import { isTemplatePage } from '../../shared/titles';
import { CoverDisplay } from '../covers/CoverDisplay';
import { PageIconButtons } from '../covers/PageIconButtons';
import { useCoverPicker } from '../covers/useCoverPicker';
import { useEditor } from '../page/EditorContext';
import type { PageChrome } from '../page/notionPageProps';
import { useRowSchema } from '../properties/useRowSchema';
import { PageTemplates } from '../templates/PageTemplates';
import { TemplateBar } from '../templates/TemplateBar';
import { followMentions } from './mentions';
import { PRELOADED, trashNotice } from './noticePart';
import { NotionPageHeader } from './PageHeader';
import { RoutePageHostContext } from './routePageHost';
import { SaveStatus } from './SaveStatus';

/**
 * Loaded when first rendered; the Suspense around it has no fallback, so the space stays empty
 * until then.
 */
const PagePropertiesPanel = lazyComponent(() => import('../properties/PagePropertiesPanel'));
const rowProperties = createPart(async () => (await import('../properties/RowProperties')).RowProperties);

interface PageTopProps {
  chrome: PageChrome;
}

/** What stands above the blocks of a page: its cover, its name, and what a database keeps of it. */
export function PageTop({ chrome }: PageTopProps) {
  const { page, rowDatabaseId, changeTitle } = chrome;
  const schema = useRowSchema(rowDatabaseId);
  // addCover is handed on only while there is no cover; after that the cover's own controls change
  // or remove it.
  const { cover, picker, changeCover, removeCover, addCover } = useCoverPicker(chrome);
  // No host in the context means that the page is not shown by a route, and the save status is
  // then drawn here.
  const isPeek = use(RoutePageHostContext) === null;
  // Rows are left out because their properties come from rowProperties further down; otherwise
  // both could appear.
  const showsPanel = useShowsProperties(page) && page.type !== 'database_row';
  const isTrashed = isPageTrashed(page);
  // The hook gets null for a page that is not in the trash. When it knows no place, the page's own
  // record has to do: trashed_with if that is set, else the page counts as trashed by itself.
  const place = useTrashPlace(isTrashed ? page.id : null) ?? { trashedWith: page.trashed_with ?? page.id };
  const { editor } = useEditor();
  // What followMentions returns serves as the cleanup, so another editor ends the old subscription
  // before a new one starts.
  useEffect(() => followMentions(editor), [editor]);
  usePreload(PRELOADED);
  // Given to the header in place of chrome.changeTitle, so it must call that itself, or the title
  // would reach the tables but not the page.
  const onTitleChange: PageChrome['changeTitle'] = (title) => {
    changeTitle(title);
    // Tables that show the row follow its name as it is typed.
    dispatchRowPropertiesUpdated(rowDatabaseId, page.id, { [getTitlePropertyId(schema)]: toRichText(title) });
  };
  // The description control depends on the type: a row has it only when a description exists, a
  // database never, and other pages leave it to the header, which hides it when the page is locked
  // and the description empty.
  return (
    <>
      {isTrashed && (
        <AppPart part={trashNotice} props={{ pageId: page.id, isDatabase: page.type === 'database', place }} />
      )}
      {isPeek && <SaveStatus />}
      {isTemplatePage(page) && (
        <TemplateBar databaseId={rowDatabaseId} isDefault={getMergedPageMetadata(page).is_default === true} />
      )}
      {cover && (
        <CoverDisplay
          cover={cover}
          isLocked={chrome.isLocked}
          onChangeCover={changeCover}
          onReposition={(placement) => chrome.changeCover({ ...placement })}
          onRemove={removeCover}
        />
      )}
      {picker}
      <PageTemplates chrome={chrome} />
      <NotionPageHeader
        chrome={chrome}
        onTitleChange={onTitleChange}
        showDescriptionControl={page.type === 'database_row' ? chrome.description !== '' : page.type !== 'database'}
        aboveTitle={<PageIconButtons chrome={chrome} onAddCover={cover ? undefined : addCover} />}
      >
        <BacklinksPanel pageId={page.id} variant="pageHeader" onNavigate={(id) => navigateInApp(buildPagePath(id))} />
        <PageActivitySummary pageId={page.id} />
      </NotionPageHeader>
      {showsPanel && (
        <Suspense>
          <PagePropertiesPanel chrome={chrome} onRequestClose={() => toggleProperties(page, false)} />
        </Suspense>
      )}
      {rowDatabaseId && <AppPart part={rowProperties} props={{ chrome, databaseId: rowDatabaseId, schema }} />}
    </>
  );
}
