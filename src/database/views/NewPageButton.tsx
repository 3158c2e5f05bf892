/*
 * Renders a split button for new rows: the main part adds a row directly, and the arrow opens a
 * menu with an empty page, the templates and their management. Opening the menu requests the
 * templates, and the list inside follows the template store as its status changes. Data comes from
 * the session's stores and changes go out through its actions, so the component keeps no state of
 * its own.
 */
import { Check, ChevronDown, File, FileText, Plus, RotateCw, Settings2 } from 'lucide-react';
import { useStore } from 'zustand';
import {
  cx,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../kit';
import { asRecord, nonEmptyText } from '../../shared/json';
import { addsRow } from '../cells/addsRow';
import { extractTextFromRichText } from '../engine/values/text';
import { defaultTemplateIdOf } from '../session/databaseBlock';
import { useDatabaseSession } from '../session/session';
import { isAwaitingView } from '../session/stores/viewStore';
import styles from './NewPageButton.module.css';

/** A menu may hold nothing but entries, so its notes are disabled ones. */
function MenuNote({ children }: { children: string }) {
  // The note takes the role of a disabled entry and stays out of the tab order. The polite live
  // region lets a screen reader announce a change from loading to an empty list.
  return (
    <div className={styles.note} role="menuitem" tabIndex={-1} aria-disabled aria-live="polite">
      {children}
    </div>
  );
}

/**
 * Shows one of three things by status: a failure with a retry, a note, or the templates.
 */
function TemplateItems() {
  const { templates: store, host, actions } = useDatabaseSession();
  const { templates, status } = useStore(store);
  const defaultId = useStore(host, defaultTemplateIdOf);
  // Failure is tested first, so it shows even if the store still holds templates. The retry entry
  // keeps the menu open, so that the outcome appears in the same place.
  if (status === 'failed') {
    return (
      <>
        <MenuNote>Could not load templates. Check your connection and try again.</MenuNote>
        <DropdownMenuItem icon={<RotateCw />} closeOnClick={false} onClick={() => void actions.loadRowTemplates()}>
          Retry loading templates
        </DropdownMenuItem>
      </>
    );
  }
  // An empty list means "No templates yet" only once loading has finished; before that it reads as
  // loading. Templates held under another status are not listed either.
  if (status !== 'loaded' || templates.length === 0) {
    return <MenuNote>{status === 'loaded' ? 'No templates yet' : 'Loading templates...'}</MenuNote>;
  }
  return templates.map(({ id, properties }) => {
    // A template whose title or name yields no text is labelled "Untitled", which also goes into
    // its spoken description.
    const label = extractTextFromRichText(properties.title || properties.name) || 'Untitled';
    const metadata = asRecord(properties.metadata);
    const description = nonEmptyText(metadata.description);
    // The default mark has two sources, the id chosen in the host block and the template's own
    // metadata, so more than one entry can carry it.
    return (
      <DropdownMenuItem
        key={id}
        icon={<FileText />}
        aria-description={`Use ${label} template`}
        onClick={() => void actions.applyRowTemplate(id)}
      >
        <span className={styles.template}>
          <span>{label}</span>
          {description && <small>{description}</small>}
        </span>
        {(id === defaultId || metadata.is_default === true) && (
          <span className={styles.default}>
            <Check size={12} aria-hidden /> Default
          </span>
        )}
      </DropdownMenuItem>
    );
  });
}

interface NewPageButtonProps {
  buttonText?: string;
  /**
   * Changes only looks and placement: class names, an icon of 14 or 16 pixels, and the side on
   * which the menu lines up.
   */
  variant?: 'toolbar' | 'table-row';
}

/** Adds a row and puts the cursor into its name; its menu offers the database's templates. */
export function NewPageButton({ buttonText = 'New', variant = 'toolbar' }: NewPageButtonProps) {
  const { actions, edit, templates, views, schema } = useDatabaseSession();
  // The name of a row that is added before there is a view with its properties would have no place to be typed in.
  const hasProperties = useStore(schema, (state) => state.properties.length > 0);
  // Either reason disables both the main button and the arrow, so the menu's ways to add a row are
  // closed off as well.
  const isWaiting = useStore(views, isAwaitingView) || !hasProperties;
  const isInToolbar = variant === 'toolbar';
  // Props spread from addsRow come before disabled and onClick, so the button's own values win.
  // Templates are requested on each opening, not on closing. The focus check is a function that
  // reads the stores when the menu closes; values taken during render could predate the row or
  // gallery that the chosen entry has just opened.
  return (
    <div
      className={cx('notion-db-toolbar-new-control', `is-${variant}`, isInToolbar ? styles.inToolbar : styles.inTable)}
    >
      <button
        type="button"
        className={styles.main}
        aria-label="New page"
        {...addsRow}
        disabled={isWaiting}
        onClick={() => void actions.addDatabaseRow()}
      >
        <Plus size={isInToolbar ? 14 : 16} aria-hidden />
        {buttonText}
      </button>
      <DropdownMenu onOpenChange={(isOpen) => isOpen && void actions.loadRowTemplates()}>
        <DropdownMenuTrigger
          className={styles.arrow}
          title="Open new page menu"
          aria-label="Open new page menu"
          disabled={isWaiting}
        >
          <ChevronDown size={14} aria-hidden />
        </DropdownMenuTrigger>
        <DropdownMenuContent
          aria-label="New page menu"
          align={isInToolbar ? 'end' : 'start'}
          className={styles.menu}
          // A new row's name keeps the cursor, and the gallery its focus.
          finalFocus={() => edit.getState().cell === null && !templates.getState().isGalleryOpen}
        >
          <DropdownMenuItem
            icon={<File />}
            aria-label="Create empty page"
            onClick={() => void actions.addDatabaseRow({}, { isEmpty: true })}
          >
            Empty page
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuLabel>Templates</DropdownMenuLabel>
          <TemplateItems />
          <DropdownMenuSeparator />
          <DropdownMenuItem
            icon={<Settings2 />}
            aria-description="Manage database templates"
            onClick={() => actions.showTemplateGallery(true)}
          >
            Manage templates
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}
