/*
 * Shows a value without any way to edit it. A choice becomes one pill per option; without options,
 * an author is looked up by id and other values appear as the given text. The tooltip puts the
 * property's name before the value.
 */
import { SquareCheck } from 'lucide-react';
import { cx } from '../../../kit';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { UserDisplay } from '../../cells';
import { OptionPill } from '../../cells/options/OptionPill';
import { isChoice, kindOf } from '../../engine/values/propertyTypes';
import { getPropertyValue } from '../../engine/values/values';
import styles from './cards.module.css';
import { tooltipOf } from './rowText';

interface ValueBadgeProps {
  row: DatabaseRow;
  property: SchemaProperty;
  text: string;
}

/** A value that is only shown: options in their colors, anything else as its text. */
export function ValueBadge({ row, property, text }: ValueBadgeProps) {
  const { property_type: type, property_name: name } = property;
  const isAuthor = kindOf(type) === 'author';
  // One option and a list of them take the same path: `[a]` stays `[a]`, and `[[a, b]]` flattens
  // to `[a, b]`. An empty value, `[null]`, is filtered down to nothing, so the text is shown
  // instead.
  const options = isChoice(type) ? [getPropertyValue(row, property)].flat().filter(isRecord) : [];
  return (
    <span className={cx(styles.badge, `notion-db-badge-${type}`)} title={`${name}: ${tooltipOf(row, property, text)}`}>
      {options.map((option) => (
        <OptionPill key={String(option.id ?? option.name)} name={String(option.name ?? '')} color={option.color} />
      ))}
      {kindOf(type) === 'checkbox' && text === name && <SquareCheck size={14} aria-hidden />}
      {options.length === 0 && (
        <span className={styles.badgeText}>
          {isAuthor ? <UserDisplay userId={String(getPropertyValue(row, property))} /> : text}
        </span>
      )}
    </span>
  );
}
