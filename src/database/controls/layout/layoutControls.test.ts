// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { property } from '../../engine/testing';
import { layoutControls } from './layoutControls';

/**
 * The board case stores the id 'deleted', which is in neither of these properties, to stand for a
 * property that no longer exists.
 */
const schema = [property('status', 'status'), property('amount', 'number')];

// The columns are layout, label, stored format, value shown, value chosen and expected patch.
it.each([
  ['board', 'Group by', { group_by_property: 'deleted' }, '', '', { group_by_property: null }],
  ['calendar', 'Agenda days', {}, '14', '30', { agenda_days: 30 }],
  [
    'chart',
    'X-axis',
    { group_by_property: 'status' },
    'status',
    '',
    { x_axis_property: null, group_by_property: null },
  ],
  ['chart', 'Y-axis', {}, '', 'amount', { y_axis_property: 'amount', y_axis_aggregation: 'sum' }],
  [
    'chart',
    'Y-axis',
    { y_axis_property: 'amount' },
    'amount',
    '',
    { y_axis_property: null, y_axis_aggregation: 'count' },
  ],
  [
    'form',
    'Form access',
    { is_form_closed: true },
    'closed',
    'workspace',
    { form_access: 'workspace', is_form_closed: false },
  ],
] as const)(
  '%s, %s: over %o it shows "%s", and choosing "%s" writes its keys',
  (layout, label, format, shown, chosen, patch) => {
    // Labels identify a control within its layout, so renaming one breaks its case here.
    const control = layoutControls(layout, format, schema).find((candidate) => candidate.label === label);
    // A control that is absent or of another kind makes the left side false, which fails against
    // the expected pair. The check also narrows the type so that `patch` accepts a string.
    expect(control?.kind === 'select' && [control.value, control.patch(chosen)]).toEqual([shown, patch]);
  },
);
