/*
 * Shows templates in a dialog, narrowed by a search text and a category, and reports the one that
 * is used. Given a database it works on that database's row templates instead and adds a form to
 * create them and actions to set the default, edit and delete. Loading and all changes go through
 * useTemplateCards, while search, category, the open form and the template to delete are state of
 * the gallery. The dialog is open for as long as it is rendered, so closing means that the owner
 * stops rendering it after onClose.
 */
import { Briefcase, FileText, GraduationCap, Heart, Plus, Zap } from 'lucide-react';
import { useRef, useState } from 'react';
import {
  Button,
  ConfirmTrashDialog,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
  Input,
  StatePanel,
} from '../kit';
import { wayBackFromTyping } from '../kit/hand/typedAhead';
import { NewTemplateForm } from './NewTemplateForm';
import { TemplateCard } from './TemplateCard';
import styles from './TemplateGallery.module.css';
import { filterTemplateCards, type TemplateCardData } from './templateCards';
import { type RunningAction, useTemplateCards } from './useTemplateCards';

export interface TemplateGalleryProps {
  onClose: () => void;
  /** "Use" was pressed. The gallery stays open until its owner removes it. */
  onSelect: (templateId: string) => void;
  /** Shows and manages the row templates of this database. */
  databaseId?: string;
  onDefaultTemplateChange?: (templateId: string | null) => void;
  /**
   * Without it the row templates have no "Edit" button.
   */
  onEditTemplate?: (templateId: string) => void;
}

/**
 * The names are both the button texts and the values given to the filter, so renaming one here
 * changes what is filtered for. "All" is also the initial choice.
 */
const CATEGORIES = [
  ['All', FileText],
  ['Productivity', Zap],
  ['Students', GraduationCap],
  ['Finance', Briefcase],
  ['Content', FileText],
  ['Business', Briefcase],
  ['Health', Heart],
] as const;

function Categories({ chosen, onChoose }: { chosen: string; onChoose: (category: string) => void }) {
  return (
    <nav className={styles.categories} aria-label="Categories">
      <h3>CATEGORIES</h3>
      {CATEGORIES.map(([name, Icon]) => (
        <button key={name} type="button" aria-pressed={name === chosen} onClick={() => onChoose(name)}>
          <Icon size={16} aria-hidden /> {name}
        </button>
      ))}
      <p>Create your own templates for the rows of a database</p>
    </nav>
  );
}

interface RowTemplateActionsProps {
  card: TemplateCardData;
  /**
   * The action under way on whichever card. It locks the buttons of all cards, not just those of
   * its own.
   */
  running: RunningAction | null;
  onSetDefault: () => void;
  onDelete: () => void;
  onEdit?: () => void;
}

function RowTemplateActions({ card, running, onSetDefault, onDelete, onEdit }: RowTemplateActionsProps) {
  // Set only on the card that the action belongs to, so "Deleting..." appears there and the other
  // cards keep their usual texts.
  const own = running?.templateId === card.id ? running.kind : null;
  // The visible text is the same on every card; the description names the template for screen
  // readers.
  const action = (text: string, label: string, onClick: () => void) => (
    <Button variant="ghost" size="sm" aria-description={label} disabled={running !== null} onClick={onClick}>
      {text}
    </Button>
  );
  return (
    <>
      {card.isDefault ? (
        <span role="note" className={styles.default} aria-label={`${card.title} is the default template`}>
          Default
        </span>
      ) : (
        action(own === 'default' ? 'Setting...' : 'Set default', `Set ${card.title} as default template`, onSetDefault)
      )}
      {action(own === 'delete' ? 'Deleting...' : 'Delete', `Delete ${card.title} template`, onDelete)}
      {onEdit && action('Edit', `Edit ${card.title} template`, onEdit)}
    </>
  );
}

export function TemplateGallery(props: TemplateGalleryProps) {
  const { onClose, onSelect, databaseId, onEditTemplate } = props;
  const templates = useTemplateCards(databaseId, props.onDefaultTemplateChange);
  const searchField = useRef<HTMLInputElement>(null);
  /** What is made of a template takes the focus. */
  const isUsed = useRef(false);
  // Passed without calling it, so React runs it for the first render only, before the dialog has
  // moved the focus to the search field.
  const [wayBack] = useState(wayBackFromTyping);
  const [search, setSearch] = useState('');
  const [category, setCategory] = useState('All');
  const [isFormOpen, setFormOpen] = useState(false);
  // Holds the whole card, since the dialog shows its title and remove takes the card. Null keeps
  // the dialog closed.
  const [toDelete, setToDelete] = useState<TemplateCardData | null>(null);
  // Worked out anew at each render, so it follows the search, the category and every change to the
  // cards.
  const shown = filterTemplateCards(templates.cards, search, category);

  const use = (templateId: string) => {
    // Set before onSelect, because the owner may remove the gallery in answer to that call, and
    // finalFocus reads this flag when the dialog closes.
    isUsed.current = true;
    onSelect(templateId);
  };

  // The order of the cases matters: loading and failure come before the check for an empty result,
  // so "No templates found" appears only when the templates were read and none matches.
  const list = templates.isLoading ? (
    <StatePanel state="loading" text="Loading templates..." />
  ) : templates.hasFailed ? (
    <StatePanel
      state="failed"
      text="Could not load templates. Check your connection and try again."
      retryText="Retry loading templates"
      onRetry={templates.reload}
    />
  ) : shown.length === 0 ? (
    <StatePanel state="empty" heading="h3" title="No templates found" text="Try a different search term or category" />
  ) : (
    <div className={styles.grid}>
      {shown.map((card) => (
        <TemplateCard key={card.id} card={card} onUse={() => use(card.id)}>
          {databaseId && (
            <RowTemplateActions
              card={card}
              running={templates.running}
              onSetDefault={() => templates.setDefault(card)}
              onDelete={() => setToDelete(card)}
              onEdit={onEditTemplate && (() => onEditTemplate(card.id))}
            />
          )}
        </TemplateCard>
      ))}
    </div>
  );

  // When a template was used, finalFocus gives false without calling wayBack. Otherwise wayBack
  // gets its turn, and finalFocus gives true only if there is none or it returns nothing truthy.
  // The form is rendered only while open, so closing it discards its entries. The delete
  // confirmation closes itself after remove has resolved and shows its loading state until the
  // action has ended.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        size="xl"
        isolated
        className={styles.gallery}
        closeLabel="Close template gallery"
        initialFocus={searchField}
        finalFocus={() => !isUsed.current && !wayBack?.()}
      >
        <DialogHeader>
          <DialogTitle>{databaseId ? 'Row Templates' : 'Template Gallery'}</DialogTitle>
          <DialogDescription>
            {databaseId
              ? 'Choose or set the default template for new rows'
              : 'Choose a template to get started quickly'}
          </DialogDescription>
        </DialogHeader>
        <div className={styles.columns}>
          <Categories chosen={category} onChoose={setCategory} />
          <div className={styles.main}>
            <div className={styles.tools}>
              <Input
                ref={searchField}
                type="search"
                aria-label="Search templates"
                placeholder="Search templates..."
                value={search}
                onChange={(event) => setSearch(event.target.value)}
              />
              {databaseId && (
                <Button variant="outline" onClick={() => setFormOpen(true)}>
                  <Plus aria-hidden /> New template
                </Button>
              )}
            </div>
            {isFormOpen && <NewTemplateForm onCreate={templates.create} onClose={() => setFormOpen(false)} />}
            {list}
          </div>
        </div>
        <ConfirmTrashDialog
          isOpen={toDelete !== null}
          variant="delete"
          title="Delete Template"
          itemName={toDelete?.title ?? 'this template'}
          description="Delete this template? This action cannot be undone."
          confirmButtonText="Delete"
          isLoading={templates.running?.kind === 'delete'}
          onClose={() => setToDelete(null)}
          onConfirm={() => toDelete && templates.remove(toDelete).then(() => setToDelete(null))}
        />
      </DialogContent>
    </Dialog>
  );
}
