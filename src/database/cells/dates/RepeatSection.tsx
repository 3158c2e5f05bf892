/*
 * Shows how a date repeats: a menu of presets and, while the effective preset is not "none", a
 * menu and fields for the end and the details of the repeat. The draft comes in from the parent
 * and changes go back as patches, so nothing is kept here. Which menu is open is the parent's
 * state too.
 */
import { Repeat } from 'lucide-react';
import type { DateConfig, Inherit, RecurrenceEnd } from '../../../shared/databaseTypes';
import { RECURRENCE_END_OPTIONS, RECURRENCE_PRESET_OPTIONS, type RecurrencePreset } from '../../../shared/dateChoices';
import { INHERIT_RECURRENCE } from '../../engine/dates/dates';
import { getRecurrenceLabel, getRecurrenceSummary } from '../../engine/dates/recurrence';
import { DateOptionsMenu } from './DateOptionsMenu';
import { type DateDraft, effectivePreset } from './dateDraft';
import { RecurrenceEndFields, RecurrenceFields } from './RecurrenceFields';

/**
 * One value for both menus, so opening one closes the other; null means that both are closed.
 */
export type RepeatMenu = 'repeat' | 'ends' | null;

interface RepeatSectionProps {
  id: string;
  draft: DateDraft;
  config: DateConfig;
  openMenu: RepeatMenu;
  onOpenMenu: (menu: RepeatMenu) => void;
  /**
   * Separate from `onChange`, as another preset may call for other details than the draft holds.
   */
  onPreset: (preset: RecurrencePreset | Inherit) => void;
  onChange: (patch: Partial<DateDraft>) => void;
}

function repeatText({ recurrence, details }: DateDraft, defaultText: string): string {
  // Tested first, because the inherited setting is no preset and has no label of its own.
  if (recurrence === INHERIT_RECURRENCE) return defaultText;
  return recurrence === 'custom' ? 'Custom interval' : getRecurrenceLabel(recurrence, details);
}

function endText({ end_type, end_date, end_count }: RecurrenceEnd): string {
  // An end that lacks its date or count reads "Never", as does a count of 0. A count of 3 reads
  // "After 3 times", and a date with a time is cut to its first 10 characters, the day.
  if (end_type === 'on_date' && end_date) return `Until ${end_date.slice(0, 10)}`;
  return end_type === 'after_count' && end_count ? `After ${end_count} times` : 'Never';
}

export function RepeatSection({ id, draft, config, openMenu, onOpenMenu, onPreset, onChange }: RepeatSectionProps) {
  const { end, details } = draft;
  // An inherited repeat is resolved to the property's own here, so a default that repeats also
  // shows its end and its days.
  const preset = effectivePreset(draft, config);
  const defaultText = `Use default (${getRecurrenceSummary(config)})`;
  return (
    <>
      <DateOptionsMenu
        label="Repeat"
        icon={<Repeat aria-hidden />}
        text={repeatText(draft, defaultText)}
        options={[{ value: INHERIT_RECURRENCE, label: defaultText }, ...RECURRENCE_PRESET_OPTIONS]}
        value={draft.recurrence}
        isOpen={openMenu === 'repeat'}
        onToggle={(isOpen) => onOpenMenu(isOpen ? 'repeat' : null)}
        onSelect={onPreset}
      />
      {preset !== 'none' && (
        <>
          <DateOptionsMenu
            label="Ends"
            text={endText(end)}
            options={RECURRENCE_END_OPTIONS}
            value={end.end_type}
            isOpen={openMenu === 'ends'}
            onToggle={(isOpen) => onOpenMenu(isOpen ? 'ends' : null)}
            onSelect={(end_type) => {
              onOpenMenu(null);
              // The spread keeps the date and the count already in the draft, so switching the
              // kind of end and back does not lose them.
              onChange({ end: { ...end, end_type } });
            }}
          />
          <RecurrenceEndFields id={id} end={end} onChange={(changed) => onChange({ end: changed })} />
          <RecurrenceFields
            id={id}
            preset={preset}
            details={details}
            // With days of its own, a repeat is no longer the property's default.
            onChange={(changed) => onChange({ recurrence: preset, details: changed })}
          />
        </>
      )}
    </>
  );
}
