import { Plus } from 'lucide-react';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { addsRow } from '../../cells/addsRow';
import { type Day, dayKey, today } from '../../engine/layouts/days';
import { useDatabaseSession } from '../../session/session';
import { useToday } from './useToday';
import { BarButton } from './ViewBar';

interface NewOnDayButtonProps {
  /** Without it, the day on which the button is pressed. */
  day?: Day;
  dateProperty: SchemaProperty | null;
  label: string;
  className?: string;
}

/** Adds a row on a day. Created and edited times cannot be set, so there it is offered for today alone. */
export function NewOnDayButton({ day, dateProperty, label, className }: NewOnDayButtonProps) {
  const { actions } = useDatabaseSession();
  const dateId = dateProperty?.property_type === 'date' ? dateProperty.property_id : undefined;
  const now = useToday();
  if (!dateId && !(dateProperty && (day ?? now) === now)) return null;
  const add = () => {
    void actions.addDatabaseRow(dateId ? { [dateId]: { start: dayKey(day ?? today()) } } : {}, { dayOf: dateId });
  };
  return (
    <BarButton className={className} aria-label={label} {...addsRow} onClick={add}>
      <Plus aria-hidden />
      <span>New</span>
    </BarButton>
  );
}
