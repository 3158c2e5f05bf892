/*
 * Renders the part of the menu that exports the database view and merges a CSV file into the
 * database. An export entry hands its format to the session's export action, while the merge entry
 * clicks a hidden file field whose change event passes the chosen file on. The export right and
 * the merge state both come from session stores, so the entries follow them without any props.
 */
import { Download, Upload } from 'lucide-react';
import { useRef } from 'react';
import { useStore } from 'zustand';
import { PopoverItem } from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import { MenuSection } from './MenuSection';

const EXPORTS = [
  ['csv', 'Export CSV'],
  ['markdown', 'Export Markdown'],
  ['pdf', 'Export PDF'],
] as const;

export function TransferSection() {
  const { display, panels, actions } = useDatabaseSession();
  const canExport = useStore(display, (state) => state.access.can_export);
  // Any value but null blocks another merge. The click handler tests it as well as the
  // aria-disabled mark.
  const merge = useStore(panels, (state) => state.csvMerge);
  const fileField = useRef<HTMLInputElement>(null);
  return (
    <MenuSection title="Import and export">
      {EXPORTS.map(([format, label]) => (
        <PopoverItem
          key={format}
          icon={<Download />}
          disabled={!canExport}
          title={canExport ? undefined : 'Export is disabled for this database'}
          onClick={() => void actions.exportDatabaseView(format)}
        >
          {label}
        </PopoverItem>
      ))}
      <PopoverItem
        icon={<Upload />}
        // A disabled button would lose the focus, and Escape would no longer close the menu.
        aria-disabled={merge !== null}
        onClick={() => merge === null && fileField.current?.click()}
      >
        Merge with CSV
      </PopoverItem>
      <input
        ref={fileField}
        hidden
        className="sr-only"
        type="file"
        accept=".csv,text/csv"
        aria-label="Choose CSV file to merge"
        onChange={({ target }) => {
          // The file is taken from the list before the field is cleared, because clearing empties
          // that list.
          void actions.mergeCsvIntoDatabase(target.files?.[0]);
          // The same file can then be chosen again.
          target.value = '';
        }}
      />
    </MenuSection>
  );
}
