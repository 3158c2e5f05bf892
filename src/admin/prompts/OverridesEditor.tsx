/*
 * Edits the base prompt and the route-specific overrides, and moves the whole set in and out of a
 * JSON file. The set itself belongs to the parent: edits are reported as a new record, and nothing
 * here sends it to the server. Route names are keys of that record and can be edited too, so a
 * separate list of rows gives each route an identity that survives a rename. A rename therefore
 * has to update the rows and the record together.
 */
import { useState } from 'react';
import { saveAttachment } from '../../core/saveExportFile';
import { Button } from '../../kit/Button';
import { FileButton } from '../../kit/FileButton';
import { Input } from '../../kit/Input';
import { SettingsSection } from '../../kit/SettingsPanel';
import { StateLine } from '../../kit/States';
import { isPlainRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { type PromptOverrides, textOrEmpty } from '../../shared/promptOverrides';
import shared from '../admin.module.css';
import { TextField } from './fields';
import { addRoute, prettyJson, removeKey, renameRoute, routeKeysOf } from './promptEdits';
import styles from './prompts.module.css';
import type { PromptActivity } from './usePromptActivity';

export interface EditorProps {
  overrides: PromptOverrides;
  onChange: (overrides: PromptOverrides) => void;
  activity: PromptActivity;
}

interface RouteEntryProps extends Omit<EditorProps, 'activity'> {
  route: string;
  /**
   * Gets the new name for the row list and the finished set for the parent, because both must
   * change at once.
   */
  onRename: (to: string, renamed: PromptOverrides) => void;
}

function RouteEntry({ route, overrides, onChange, onRename }: RouteEntryProps) {
  // A refused name stays in the field while it has the focus, so that typing can pass through it.
  const [refusedName, setRefusedName] = useState<string | null>(null);
  // Each keystroke is a rename attempt. Suppose this row is "a." and "a.b" exists elsewhere:
  // typing "a.b" is refused and kept as local text, then "a.bc" is accepted and renames "a."
  // directly. Leaving the field on the refused name brings "a." back.
  const rename = (name: string) => {
    const renamed = renameRoute(overrides, route, name);
    // An empty name is refused as well. It is kept as an empty string, which marks the field
    // invalid but does not show the message about a name in use.
    setRefusedName(renamed ? null : name);
    if (renamed) onRename(name, renamed);
  };
  // Overrides need not be strings; other values are shown as indented JSON.
  const value = overrides[route];
  return (
    <div className={styles.route}>
      <div className={styles.line}>
        <Input
          className={styles.code}
          aria-label={`Name of the route ${route}`}
          aria-invalid={refusedName !== null}
          value={refusedName ?? route}
          onChange={(event) => rename(event.target.value)}
          onBlur={() => setRefusedName(null)}
        />
        <Button variant="outline" size="sm" onClick={() => onChange(removeKey(overrides, route))}>
          Remove
        </Button>
      </div>
      {refusedName && (
        <p className={styles.invalid} role="alert">
          This name is already in use.
        </p>
      )}
      <TextField
        aria-label={`Override for ${route}`}
        placeholder={`Override for ${route}`}
        value={typeof value === 'string' ? value : prettyJson(value)}
        onChange={(text) => onChange({ ...overrides, [route]: text })}
      />
    </div>
  );
}

/** The routes' rows in order. A renamed row keeps its place and its focus until the set of routes changes. */
function useRouteRows(overrides: PromptOverrides) {
  const keys = routeKeysOf(overrides);
  const fresh = (generation: number) => ({ generation, routes: keys });
  const [rows, setRows] = useState(() => fresh(0));
  // The rows keep display order while the keys are sorted, so a sorted copy is compared. After
  // renaming "a" to "z" in rows [a, b], the rows are [z, b] and the keys [b, z]: the same set, so
  // the first row keeps its id 0-0 and its input keeps the focus.
  const isCurrent = prettyJson([...rows.routes].sort()) === prettyJson(keys);
  // Setting state during render makes React render again at once with the new rows. It cannot
  // loop, since fresh rows match the keys. The higher generation changes the row ids, so after an
  // add, a removal or an import the rows are mounted anew in sorted order.
  if (!isCurrent) setRows(fresh(rows.generation + 1));
  return {
    rows: rows.routes.map((route, index) => ({ route, id: `${rows.generation}-${index}` })),
    rename: (from: string, to: string) =>
      setRows({ ...rows, routes: rows.routes.map((route) => (route === from ? to : route)) }),
  };
}

export function OverridesEditor({ overrides, onChange, activity }: EditorProps) {
  const { rows, rename } = useRouteRows(overrides);

  // An import replaces the whole edited set, presets and base included, instead of merging into
  // it. A file that cannot be used leaves the current edits as they were.
  const importOverridesFile = async (file: File) => {
    try {
      const imported: unknown = JSON.parse(await file.text());
      if (!isPlainRecord(imported)) return activity.fail('Invalid overrides JSON (must be an object)');
      onChange(imported);
      activity.succeed('Overrides loaded (not saved yet)');
    } catch {
      activity.fail('Failed to parse JSON');
    }
  };

  // The file holds the set as edited, unsaved changes included.
  const exportOverrides = () =>
    saveAttachment(new Blob([prettyJson(overrides)], { type: 'application/json' }), 'overrides.json').catch(
      (error: unknown) => {
        logger.error('Failed to export overrides:', error);
        activity.fail('Failed to export overrides');
      },
    );

  return (
    <div className={styles.stack}>
      <TextField
        label="base"
        rows={6}
        placeholder="Base system prompt override"
        value={textOrEmpty(overrides.base)}
        onChange={(base) => onChange({ ...overrides, base })}
      />
      <div className={shared.row}>
        <FileButton accept="application/json,.json" inputLabel="Overrides file" onFile={importOverridesFile}>
          Import JSON
        </FileButton>
        <Button variant="outline" size="sm" onClick={exportOverrides}>
          Export JSON
        </Button>
      </div>
      <SettingsSection
        title="Route-specific overrides"
        actions={
          <Button variant="outline" size="sm" onClick={() => onChange(addRoute(overrides))}>
            + Add
          </Button>
        }
      >
        {rows.map(({ id, route }) => (
          <RouteEntry
            key={id}
            {...{ route, overrides, onChange }}
            onRename={(to, renamed) => {
              // Both updates happen in one event, so they render together. If the record changed
              // without the row list, the sets would differ and the rows would be rebuilt in the
              // middle of typing, losing the focus.
              rename(route, to);
              onChange(renamed);
            }}
          />
        ))}
        {rows.length === 0 && <StateLine state="empty">No route-specific overrides</StateLine>}
      </SettingsSection>
    </div>
  );
}
