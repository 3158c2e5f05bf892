/*
 * Renders the editor for the automations of one database: a picker of the saved ones, a form, the
 * save and delete buttons and the run history. The draft lives in useAutomations; a field reports
 * a patch, the hook keeps it, and the changed draft comes back down as props. Nothing reaches the
 * service until the save button is pressed. Since buttons here disable or replace themselves while
 * work is pending, the surrounding section takes the focus before such an action starts.
 */
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { Button, type NativeOption, StateLine } from '../../../kit';
import { ConfirmTrashDialog } from '../../../kit/ConfirmTrashDialog';
import type { DatabaseAutomation } from '../../../shared/automationRecords';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import type { ViewRecord } from '../../session/stores/viewStore';
import { FieldRow, Hint, SelectField, TextField } from '../forms/fields';
import { withStoredChoice } from '../forms/valueChoices';
import { ActionCard, ConditionCard, TriggerCard } from './AutomationSteps';
import styles from './automations.module.css';
import { EditedPages, editsMany } from './EditedPages';
import { RunHistory } from './RunHistory';
import { useAutomations } from './useAutomations';

/**
 * A choice changes only the draft. The notice that a saved draft is not running yet needs an id,
 * the status "active" and an execution_enabled that is exactly false; an undefined one shows
 * nothing.
 */
const STATUSES: NativeOption<DatabaseAutomation['status']>[] = [
  { value: 'paused', label: 'Paused' },
  { value: 'active', label: 'Active' },
];
const MATCHES: NativeOption<DatabaseAutomation['trigger_match']>[] = [
  { value: 'any', label: 'Any trigger' },
  { value: 'all', label: 'All triggers' },
];
/**
 * Choosing "view" takes the stored view_id, else the first view, else null; choosing "database"
 * clears it. So with views v1 and v2 and a scope on v2, switching to "database" and back ends on
 * v1, not on v2.
 */
const SCOPES: NativeOption<DatabaseAutomation['scope']['type']>[] = [
  { value: 'database', label: 'Database' },
  { value: 'view', label: 'View' },
];

interface BuilderProps {
  databaseId: string;
  properties: readonly SchemaProperty[];
  /**
   * The view that a scope names may be absent from this list. The select then adds it as "Deleted
   * view", so that it does not seem to be set to another one.
   */
  views: readonly ViewRecord[];
}

interface FormProps extends Pick<BuilderProps, 'properties' | 'views'> {
  draft: DatabaseAutomation;
  /**
   * A patch replaces whole top-level keys and is not merged deeper. Whoever changes a part of the
   * scope, the conditions or a list of steps has to pass that key complete.
   */
  onChange: (patch: Partial<DatabaseAutomation>) => void;
}

/** Edits the first trigger, condition and action; further ones stay as they are. */
function AutomationForm({ draft, properties, views, onChange }: FormProps) {
  // The first entry is split from the rest so that an edit can put the list together again. A
  // patch with the edited entry alone would delete the later ones.
  const [trigger, ...otherTriggers] = draft.triggers;
  // There may be no rule, and the condition card is shown even then, so that one can be added.
  // When the card reports nothing, the first rule is dropped: rules A and B become B, which the
  // card shows next.
  const [rule, ...otherRules] = draft.conditions.rules;
  const [action, ...otherActions] = draft.actions;
  return (
    <>
      <TextField label="Automation name" value={draft.name} onChange={(name) => onChange({ name })} />
      <FieldRow>
        <SelectField
          label="Automation status"
          options={STATUSES}
          value={draft.status}
          onValueChange={(status) => onChange({ status })}
        />
        <SelectField
          label="Trigger match"
          options={MATCHES}
          value={draft.trigger_match}
          onValueChange={(trigger_match) => onChange({ trigger_match })}
        />
        <SelectField
          label="Automation scope"
          options={SCOPES}
          value={draft.scope.type}
          onValueChange={(type) =>
            onChange({
              scope: { type, view_id: type === 'view' ? (draft.scope.view_id ?? views[0]?.id ?? null) : null },
            })
          }
        />
        {draft.scope.type === 'view' && (
          <SelectField
            label="Scoped view"
            options={withStoredChoice(
              views.map(({ id, name }) => ({ value: id, label: name })),
              draft.scope.view_id ?? '',
              'Deleted view',
            )}
            value={draft.scope.view_id ?? ''}
            onValueChange={(view_id) => onChange({ scope: { type: 'view', view_id } })}
          />
        )}
      </FieldRow>
      {trigger && (
        <TriggerCard
          step={trigger}
          properties={properties}
          onChange={(next) => onChange({ triggers: [next, ...otherTriggers] })}
        />
      )}
      <ConditionCard
        step={rule}
        properties={properties}
        onChange={(next) =>
          onChange({ conditions: { ...draft.conditions, rules: next ? [next, ...otherRules] : otherRules } })
        }
      />
      {action && (
        <ActionCard
          step={action}
          properties={properties}
          onChange={(next) => onChange({ actions: [next, ...otherActions] })}
        >
          {editsMany(action, draft.triggers) && <EditedPages {...{ draft, action, properties, views }} />}
        </ActionCard>
      )}
    </>
  );
}

export function DatabaseAutomationBuilder({ databaseId, properties, views }: BuilderProps) {
  // loadError is set only while there is no list at all, so a later refetch that fails leaves the
  // form standing. The rest of the result is gathered in actions, whose functions belong to the
  // draft of this render.
  const { saved, draft, isLoading, isSaving, loadError, ...actions } = useAutomations(databaseId, properties);
  // Points to the section in both returns below. Its tabIndex of -1 lets code focus it without
  // making it a stop for the Tab key.
  const frame = useRef<HTMLElement>(null);
  // Asked only for a draft with an id. One that was never saved is simply replaced by a fresh one,
  // without the dialog.
  const [isAskingToDelete, setAskingToDelete] = useState(false);
  // The pressed button is about to be disabled, which would drop the focus out of the menu.
  const keepingFocus = (action: () => unknown) => () => {
    // This has to come before the action, while the pressed button still holds the focus.
    // preventScroll keeps the menu from jumping to the top of the section.
    frame.current?.focus({ preventScroll: true });
    void action();
  };
  // Both returns have a section at their root, so React keeps the same element when loading ends,
  // and a focus that was moved there by the retry button survives.
  if (loadError || isLoading) {
    return (
      <section ref={frame} tabIndex={-1} className={styles.builder} aria-label="Database automation builder">
        {loadError ? (
          <StateLine state="failed" retryText="Retry loading automations" onRetry={keepingFocus(actions.reload)}>
            Could not load automations: {errorText(loadError, 'Unknown error')}
          </StateLine>
        ) : (
          <StateLine state="loading">Loading automations...</StateLine>
        )}
      </section>
    );
  }
  const startNew = () => {
    // The new draft must be rendered before the next line looks for the field; otherwise the text
    // of the previous draft would be selected.
    flushSync(actions.startNew);
    frame.current?.querySelector('input')?.select();
  };
  // The run history stands outside the fieldset, so it can be refreshed during a save. Its key is
  // the automation id: opening another automation mounts a new history instead of reusing the old
  // one.
  return (
    <section ref={frame} tabIndex={-1} className={styles.builder} aria-label="Database automation builder">
      {/* The answer to a save replaces the draft, so edits made meanwhile would be lost. */}
      <fieldset disabled={isSaving}>
        <header>
          <h4>Automations</h4>
          <Button variant="ghost" size="sm" onClick={startNew}>
            New automation
          </Button>
        </header>
        <Hint>
          Save as Active to run automatically, even when the app is closed. Runs are checked about every 15 seconds.
          Changes made by automations do not trigger other automations.
        </Hint>
        {draft.id && draft.status === 'active' && draft.execution_enabled === false && (
          <p role="status">This saved draft is not running yet. Save as Active to enable execution.</p>
        )}
        {saved.length > 0 && (
          <SelectField
            label="Saved automation"
            options={[
              ...(draft.id ? [] : [{ value: '', label: 'New automation', disabled: true }]),
              ...saved.map(({ id = '', name }) => ({ value: id, label: name })),
            ]}
            value={draft.id ?? ''}
            onValueChange={actions.openSaved}
          />
        )}
        <AutomationForm draft={draft} properties={properties} views={views} onChange={actions.change} />
        <footer>
          <Button size="sm" onClick={keepingFocus(actions.save)}>
            {isSaving ? 'Saving...' : 'Save automation'}
          </Button>
          <Button
            variant="outline"
            size="sm"
            onClick={draft.id ? () => setAskingToDelete(true) : keepingFocus(actions.remove)}
          >
            Delete automation
          </Button>
        </footer>
      </fieldset>
      <ConfirmTrashDialog
        isOpen={isAskingToDelete}
        variant="delete"
        title="Delete automation"
        description={`Delete "${draft.name}"? It no longer runs then. This action cannot be undone.`}
        confirmButtonText="Delete"
        onClose={() => setAskingToDelete(false)}
        onConfirm={() => {
          // The dialog gives the focus back first, so that the deletion can move it on.
          flushSync(() => setAskingToDelete(false));
          // A microtask runs after the current handler and after microtasks queued earlier, so a
          // focus return that the closing dialog queued that way comes first. Run directly, the
          // deletion could move the focus and then have it taken back to the delete button, which
          // is disabled by then.
          queueMicrotask(keepingFocus(actions.remove));
        }}
      />
      {draft.id && <RunHistory key={draft.id} automationId={draft.id} />}
    </section>
  );
}
