import type { SchemaProperty } from '../../../shared/databaseTypes';
import { numberFieldText, readNumberField } from '../../cells/values/numberFields';
import { kindOf } from '../../engine/values/propertyTypes';
import { Alert, SelectField, TextField } from './fields';
import { valueChoices } from './valueChoices';

interface ValueFieldProps {
  label: string;
  property: SchemaProperty | undefined;
  value: string;
  onChange: (value: string) => void;
}

/** Offers the options of a property that has some; any other value is typed. */
export function ValueField({ property, onChange, ...field }: ValueFieldProps) {
  const choices = valueChoices(property, field.value);
  if (!choices && property && kindOf(property.property_type) === 'number') {
    // Every device reads the setting, and a token stays one.
    const toStored = (typed: string) => String(readNumberField(typed, property) ?? typed);
    return (
      <TextField
        {...field}
        value={numberFieldText(field.value, property)}
        onChange={(typed) => onChange(toStored(typed))}
      />
    );
  }
  if (!choices) return <TextField {...field} onChange={onChange} />;
  const { problem, ...select } = choices;
  return <SelectField {...field} {...select} aria-invalid={problem !== undefined} onValueChange={onChange} />;
}

/** Stands below the fields: beside another one it would be a narrow column. */
export function ValueProblem({ property, value }: Pick<ValueFieldProps, 'property' | 'value'>) {
  const problem = valueChoices(property, value)?.problem;
  return problem && <Alert>{problem}</Alert>;
}
