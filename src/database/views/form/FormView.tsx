/*
 * Shows a form for the visible, writable properties of a view and adds a row when it is submitted.
 * `entered` holds only what differs from the first values of a new row; the fields show those
 * values with `entered` laid over them, and each change of it goes to the drafts. `phase` leads
 * from editing through submitting to saved or failed, and decides about disabled fields, messages
 * and focus. A reason not to submit replaces the form with a notice, and missing first values with
 * a loading or error line.
 */
import { Lock } from 'lucide-react';
import { type FormEvent, useEffect, useRef, useState } from 'react';
import { Button, StateLine } from '../../../kit';
import { errorText } from '../../../shared/errorText';
import { useUserNames } from '../../cells/values/UserDisplay';
import { getVisiblePropertyIds } from '../../engine/layouts/visibility';
import { getFormSubmitState, getWritableProperties } from '../../engine/values/formValues';
import { useDatabaseSession } from '../../session/session';
import type { DatabaseViewProps } from '../registry';
import { FormField } from './FormField';
import styles from './form.module.css';
import { getFormDrafts, keepFormDraft } from './formDrafts';
import { firstEntries, submittedValues, withEntry } from './formEntries';
import { useFirstValues } from './useFirstValues';

/**
 * Indexed with the reason from `getFormSubmitState`, so each reason it can give needs an entry
 * here.
 */
const NOTICES = {
  closed: { heading: 'This form is closed', text: 'Submissions are not being accepted for this database view.' },
  workspace_required: {
    heading: 'Workspace access required',
    text: 'Sign in with workspace access to submit this form.',
  },
};

const FAILURE =
  'Could not save this page. Your entries have been kept. Check your connection and workspace access, then try Submit again.';

/** A form that adds one row with each submission. It begins with what any new row gets, so that nothing is stored unseen. */
export function FormView({ view, properties }: DatabaseViewProps) {
  const { actions } = useDatabaseSession();
  // Passed as an initializer, so the map is fetched once, when the form mounts. Fetching it on
  // each render could put these entries into the map of another account after a change.
  const [drafts] = useState(getFormDrafts);
  const [entered, setEntered] = useState(() => drafts.get(view.id) ?? {});
  useEffect(() => keepFormDraft(drafts, view.id, entered), [drafts, view.id, entered]);
  const [phase, setPhase] = useState<'editing' | 'submitting' | 'saved' | 'failed'>('editing');
  const { reason } = getFormSubmitState(view.format);
  // The order comes from the visible ids, not from the schema. An id without a property adds
  // nothing, since `flatMap` flattens the empty array away.
  const visible = getVisiblePropertyIds(properties, view).flatMap(
    (id) => properties.find(({ property_id }) => property_id === id) ?? [],
  );
  const fields = getWritableProperties(visible);
  const { first, error, isFetching, refetch } = useFirstValues();
  useUserNames();
  const begun = first ? firstEntries(fields, first) : {};
  const values = { ...begun, ...entered };

  const submit = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    // Comes after `preventDefault`, so that an ignored submission does not reload the page either.
    if (phase === 'submitting' || !first) return;
    setPhase('submitting');
    const row = await actions.addDatabaseRow(submittedValues(fields, first, entered), {
      isQuiet: true,
      askedIds: fields.map(({ property_id }) => property_id),
    });
    // Entries are dropped only on success, and a failure leaves them for another try. The draft is
    // removed directly as well, because the effect above no longer runs once the form is
    // unmounted.
    if (row) {
      setEntered({});
      // The form may have been left meanwhile.
      keepFormDraft(drafts, view.id, {});
    }
    setPhase(row ? 'saved' : 'failed');
  };

  const form = useRef<HTMLFormElement>(null);
  // Disabling the fields took the focus away.
  useEffect(() => {
    // In these two phases the fieldset is enabled again, and only then can its controls take the
    // focus.
    if (phase !== 'saved' && phase !== 'failed') return;
    form.current?.querySelector<HTMLElement>(phase === 'saved' ? 'input' : '[type="submit"]')?.focus();
  }, [phase]);

  return (
    <div className={styles.frame}>
      <div className={styles.sheet}>
        <h3>New page</h3>
        {reason ? (
          <div className={styles.locked} role="status">
            <Lock size={20} aria-hidden />
            <h4>{NOTICES[reason].heading}</h4>
            <p>{NOTICES[reason].text}</p>
          </div>
        ) : !first ? (
          <StateLine state={error ? 'failed' : 'loading'} isRetrying={isFetching} onRetry={error ? refetch : undefined}>
            {error ? errorText(error, 'Could not load the template of new pages.') : 'Loading...'}
          </StateLine>
        ) : (
          <form ref={form} aria-label="New page" onSubmit={(event) => void submit(event)}>
            <fieldset className={styles.fields} disabled={phase === 'submitting'}>
              {fields.map((property) => (
                <FormField
                  key={property.property_id}
                  property={property}
                  value={values[property.property_id]}
                  onChange={(value) => {
                    setEntered((before) => withEntry(before, begun, property.property_id, value));
                    // The first change after a save takes its message away. A failure message
                    // stays until the next submission or Clear.
                    if (phase === 'saved') setPhase('editing');
                  }}
                />
              ))}
              <div className={styles.actions}>
                <Button type="submit">Submit</Button>
                <Button
                  variant="ghost"
                  onClick={() => {
                    // The fields return to the first values of a new row, not to blanks.
                    setEntered({});
                    setPhase('editing');
                  }}
                >
                  Clear
                </Button>
                <p className={styles.saved} role="status">
                  {phase === 'saved' && 'Page saved. You can submit another entry.'}
                </p>
                {phase === 'failed' && (
                  <p className={styles.failed} role="alert">
                    {FAILURE}
                  </p>
                )}
              </div>
            </fieldset>
          </form>
        )}
      </div>
    </div>
  );
}
