// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ignoreStraySecondPresses } from '../../../kit/hand/secondPress';
import { normalizeDateConfig } from '../../engine/dates/dates';
import { onDeviceIn, ZONES } from '../../engine/testing';
import { DatabaseDateEditor, type DatabaseDateEditorProps } from './DatabaseDateEditor';
import { draftOf, readTypedDate, toDateValue, wallDayOf, withClockTime, withDay, withRecurrence } from './dateDraft';

/**
 * The day as the instant of its midnight in UTC, which is the form that `wallDayOf` returns and
 * `withDay` takes, whatever the zone of the device.
 */
const day = (text: string) => Date.parse(`${text}T00:00:00Z`);

describe.each(ZONES)('days on a device in %s', (zone) => {
  // Dates built from parts, such as `new Date(2026, 7, 20)`, read the zone of the device, so they
  // have to be made inside this call.
  const inZone = <Result,>(work: () => Result) => onDeviceIn(zone, work);
  // Three kinds of property: days without times, times in the device's zone, and times in UTC.
  const local = normalizeDateConfig({});
  const timed = normalizeDateConfig({ include_time: true });
  const utc = normalizeDateConfig({ include_time: true, timezone: 'UTC' });

  it('gives back the day that was picked, typed or stored as a bare day', () => {
    inZone(() => {
      // Clocks change on this day in much of Europe, so a day counted in fixed steps of local time
      // could slip.
      const picked = withDay(null, day('2026-03-29'), local);
      expect(wallDayOf(picked, 'local')).toBe(day('2026-03-29'));
      expect(toDateValue({ ...draftOf('', local), start: picked }, '', local)).toMatchObject({ start: '2026-03-29' });
      expect(readTypedDate('2026-03-29', local)).toEqual(picked);
      expect(draftOf('2026-03-29', local).start).toEqual(picked);
    });
  });

  it('stores the day alone where a property has no times, and leaves a date that is no midnight here as it is', () => {
    inZone(() => {
      // Sends a stored value through the editor's way of writing with only the reminder changed.
      // It is passed as the previous value too, since the end of a range is taken from there.
      const remind = (value: object, config = local) =>
        toDateValue({ ...draftOf(value, config), reminder: 'at_time' }, value, config);
      // Months count from 0 here, so 7 is August.
      const midnight = new Date(2026, 7, 20).toISOString();
      const noon = new Date(2026, 7, 20, 12).toISOString();
      expect(remind({ start: midnight, end: midnight })).toMatchObject({ start: '2026-08-20', end: '2026-08-20' });
      // Noon is not the start of a day, so cutting it to the day would lose a time that the
      // property merely does not show.
      expect(remind({ start: noon, end: noon })).toMatchObject({ start: noon, end: noon });
      // With times on, the bare day is written as the instant of its midnight, and the end stays
      // an instant.
      expect(remind({ start: '2026-08-20', end: midnight }, timed)).toMatchObject({ start: midnight, end: midnight });
    });
  });

  it('keeps the time of day on another day, also across a change of clocks', () => {
    inZone(() => {
      // 9:30 PM becomes (9 % 12) + 12 = 21 hours and 30 minutes after the day's midnight.
      const evening = withClockTime(
        withDay(null, day('2026-03-01'), timed),
        { hour: 9, minute: 30, period: 'PM' },
        'local',
      );
      expect(evening).toEqual(new Date(2026, 2, 1, 21, 30));
      // July may have another offset from UTC than March, so the two instants need not be a whole
      // number of days apart. The clock has to read 21:30 on both.
      const moved = new Date(2026, 6, 1, 21, 30);
      expect(withDay(evening, day('2026-07-01'), timed)).toEqual(moved);
      // The property may only not show its times.
      const hidden = { ...draftOf('', local), start: withDay(evening, day('2026-07-01'), local) };
      expect(toDateValue(hidden, '', local)).toMatchObject({ start: moved.toISOString() });
    });
  });

  it('works on days and hours of UTC where the property says so', () => {
    inZone(() => {
      // East of UTC this moment can already fall on 7 May, so a day read from the device's clock
      // would differ from the expected one.
      const late = new Date('2026-05-06T23:30:00Z');
      expect(wallDayOf(late, 'UTC')).toBe(day('2026-05-06'));
      expect(withDay(late, day('2026-05-09'), utc).toISOString()).toBe('2026-05-09T23:30:00.000Z');
    });
  });

  it('offers the weekday that was picked for a weekly repeat', () => {
    inZone(() => {
      const wednesday = { ...draftOf('', local), start: withDay(null, day('2026-05-06'), local) };
      // 6 May 2026 is a Wednesday, which is 3 when Sunday is 0.
      expect(withRecurrence(wednesday, 'weekly_on_days', '', local).details.days_of_week).toEqual([3]);
    });
  });
});

describe('what is typed', () => {
  // With the day first, "5/6/2026" is 5 June. "12/24/2026" can still only be 24 December, as there
  // is no 24th month.
  const config = normalizeDateConfig({ include_time: true, date_format: 'day_month_year' });
  const christmasEve = new Date(2026, 11, 24);
  // Each row has the text, its date while somebody is typing, and its date once they are done. The
  // third is left out where both are the same. "2026-05-06T14" lacks its minutes, so it counts
  // only when done, as 14:00.
  it.each<[string, Date | null, Date?]>([
    ['2026-05', null],
    ['2026-5-6', null, new Date(2026, 4, 6)],
    ['2026-05-06 14:05', new Date(2026, 4, 6, 14, 5)],
    ['2026-05-06T14', null, new Date(2026, 4, 6, 14)],
    ['December 24, 2026', null, christmasEve],
    ['12/24/2026', null, christmasEve],
    ['24.12.2026', null, christmasEve],
    ['5/6/2026', null, new Date(2026, 5, 5)],
    ['2027-02-30', null],
    ['2027-13-01', null],
    ['2027-02-28 24:30', null],
    ['2027-02-01 - 2027-02-05', null],
    ['20-05-06', null],
    ['tomorrow', null],
  ])('%s', (text, date, whenDone) => {
    expect(readTypedDate(text, config)).toEqual(date);
    expect(readTypedDate(text, config, true)).toEqual(whenDone ?? date);
  });
});

const onChange = vi.fn();
/**
 * Plays the parent that stores the value: each change is recorded and fed back as the next prop.
 * `value` is just the starting point, and the spread comes first so that it cannot replace the
 * state.
 */
function Host(props: Partial<DatabaseDateEditorProps>) {
  const [value, setValue] = useState<unknown>(props.value ?? '');
  return (
    <DatabaseDateEditor
      {...props}
      value={value}
      onChange={(next) => {
        onChange(next);
        setValue(next);
      }}
    />
  );
}

describe('the editor', () => {
  // The value written last, or undefined when nothing was written since the mock was reset.
  const last = () => onChange.mock.lastCall?.[0];
  // Each at another place, as the second press of a double click does not count.
  let clientX = 0;
  const press = (name: string | RegExp) => {
    clientX += 20;
    return userEvent.pointer({
      keys: '[MouseLeft]',
      target: screen.getByRole('button', { name }),
      coords: { clientX, clientY: 0 },
    });
  };

  // Without the reset, `last` could return a value from the test before.
  beforeEach(() => onChange.mockReset());
  afterEach(cleanup);

  it('takes a date key by key, and in other words when it is finished', async () => {
    render(<Host value="2026-03-15" />);
    await press('2026-03-15');
    const field = screen.getByRole('textbox', { name: 'Date' });
    expect(document.activeElement).toBe(field);
    // No select-all is needed: the keys replace the old text. "2027-01-3" is not yet a full day,
    // so the date waits for the next digit.
    await userEvent.keyboard('2027-01-3');
    expect(field).toHaveProperty('value', '2027-01-3');
    await userEvent.keyboard('0');
    expect(last().start).toBe('2027-01-30');
    expect(screen.getByText('January 2027')).toBeTruthy();
    // A date in words is not read while it is typed. Tab finishes it, and the field then shows it
    // in the usual form.
    await userEvent.keyboard('{Control>}a{/Control}May 6, 2027{Tab}');
    expect(last().start).toBe('2027-05-06');
    expect(field).toHaveProperty('value', '2027-05-06');
  });

  it('keeps a text that is no date with a message, and the date as it was', async () => {
    const onKeyDown = vi.fn();
    render(<Host value="2026-03-15" onKeyDown={onKeyDown} />);
    await press('2026-03-15');
    const field = screen.getByRole('textbox', { name: 'Date' });
    // Passes through a valid day, 20 February, which is written at once, and ends on 30 February,
    // which does not exist.
    await userEvent.keyboard('2027-02-20{Backspace}{Backspace}30');
    expect(last().start).toBe('2027-02-20');
    await userEvent.keyboard('{Enter}');
    expect(screen.getByRole('alert').textContent).toMatch(/valid date/);
    expect(field).toHaveProperty('value', '2027-02-30');
    // The date goes back to the one from before the typing, not to the 20 February that was
    // written on the way.
    expect(last().start).toBe('2026-03-15');
    // Enter was used up by the refused text; passed on, it could make the surroundings act as if
    // the edit were finished.
    expect(onKeyDown).not.toHaveBeenCalledWith(expect.objectContaining({ key: 'Enter' }));
    // Picking a day replaces the refused text and takes the message away.
    await press('16');
    expect(field).toHaveProperty('value', '2026-03-16');
    expect(screen.queryByRole('alert')).toBeNull();
  });

  // Each row has the text typed before the outside change, the rest typed after it, and the date
  // that should stand in the end. In the third row the text was complete and written before the
  // change, so the later outside date wins. In the fourth the finished text is no date.
  it.each([
    ['2027-0', '6-02', '2027-06-02'],
    ['May 6', ', 2027', '2027-05-06'],
    ['2027-01-30', '', '2026-04-01'],
    ['2027-02-3', '0', '2026-04-01'],
  ])('keeps %s while the date changes elsewhere', async (begun, rest, stored) => {
    // Rendered without `Host`, so that the value changes only through `rerender`.
    const { rerender } = render(<DatabaseDateEditor value="2026-03-15" onChange={onChange} />);
    await press('2026-03-15');
    const field = screen.getByRole('textbox', { name: 'Date' });
    await userEvent.keyboard(begun);
    // Drops what the first keys wrote, so that only writes after the outside change count.
    onChange.mockReset();
    rerender(<DatabaseDateEditor value="2026-04-01" onChange={onChange} />);
    expect(field).toHaveProperty('value', begun);
    await userEvent.keyboard(`${rest}{Tab}`);
    // No write at all means that the outside date still stands.
    expect(last()?.start ?? '2026-04-01').toBe(stored);
  });

  it('moves through days by keys, into the next month too', async () => {
    render(<Host value="2026-03-30" />);
    await press('2026-03-30');
    // Two presses end one week on, 30 March plus 7 days, so the first one leads from the text
    // field into the days and the second moves.
    await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}');
    expect(last().start).toBe('2026-04-06');
    expect(screen.getByText('April 2026')).toBeTruthy();
  });

  it('plans a repeating task with a reminder, and keeps all of it on another day', async () => {
    render(<Host value="2026-05-05" />);
    await press('2026-05-05');
    await press('Add reminder');
    await userEvent.selectOptions(screen.getByRole('combobox', { name: /Reminder 1/ }), '1_day_before');
    await press(/^Repeat:/);
    await userEvent.click(screen.getByRole('option', { name: /On specific weekdays/ }));
    const weekdays = within(screen.getByRole('group', { name: 'Repeat weekdays' }));
    // 5 May 2026 is a Tuesday, and the new repeat starts out with the weekday of the chosen date.
    expect(weekdays.getByRole('button', { name: 'Tue' }).getAttribute('aria-pressed')).toBe('true');
    await userEvent.click(weekdays.getByRole('button', { name: 'Fri' }));
    await press(/^Ends:/);
    await userEvent.click(screen.getByRole('option', { name: 'After number of times' }));
    // Picks 12 May in the calendar. Everything chosen so far has to survive the new day, including
    // the count of 10, which was filled in without being typed.
    await press('12');
    expect(last()).toMatchObject({
      reminder: '1_day_before',
      reminder_schedules: [{ offset: '1_day_before', days_of_week: [], time: null }],
      recurrence: 'weekly_on_days',
      recurrence_days_of_week: [2, 5],
      recurrence_end_type: 'after_count',
      recurrence_end_count: 10,
    });
    expect(last().start).toBe('2026-05-12');
  });

  it('shows from which hour a reminder of a day counts and when it rings, and takes another one', async () => {
    // A year far ahead, because the text "Rings on" appears only for a moment that is still to
    // come.
    render(<Host value="2999-05-05" />);
    await press('2999-05-05');
    await press('Add reminder');
    const hour = screen.getByLabelText('At time');
    expect(hour).toHaveProperty('value', '09:00');
    expect(screen.getByText(/Rings on May 5, 2999 9:00 AM/)).toBeTruthy();
    // The 09:00 in the field is the default on display; the stored time stays null until somebody
    // sets one.
    expect(last().reminder_schedules).toMatchObject([{ time: null }]);
    // Sets the whole time in one event instead of typing its parts.
    fireEvent.change(hour, { target: { value: '18:30' } });
    expect(screen.getByText(/Rings on May 5, 2999 6:30 PM/)).toBeTruthy();
    expect(last().reminder_schedules).toMatchObject([{ time: '18:30' }]);
  });

  it('moves the end of a range along with a start that would pass it, and only then', async () => {
    render(<Host value={{ start: '2026-05-12', end: '2026-05-15' }} />);
    await press('2026-05-12');
    await press('14');
    expect(last()).toMatchObject({ end: '2026-05-15' });
    // The shift is counted from the range as it was on opening, 12 to 15 May: 15 + 21 - 12 = 24.
    // Counted from the 14th of the step before, it would be 22.
    await press('21');
    expect(last()).toMatchObject({ end: '2026-05-24' });
    // The 13th does not pass the original end, so the end returns to the 15th instead of staying
    // at the 24th.
    await press('13');
    expect(last()).toMatchObject({ end: '2026-05-15' });
  });

  it('writes repeat choices that were made before any day', async () => {
    render(<Host />);
    await press('Select date');
    await press(/^Repeat:/);
    await userEvent.click(screen.getByRole('option', { name: 'Daily' }));
    // A repeat without a day has nothing to be stored on, so the value stays empty while the
    // editor keeps the choice for the day that follows.
    expect(last()).toBe('');
    await press('Today');
    expect(last()).toMatchObject({ recurrence: 'daily' });
  });

  it('lets "Never" stand against a property whose repeats end', async () => {
    // The property ends its repeats after 3 times. "Never" must therefore be written out, as a
    // missing setting would fall back to that count.
    const config = { recurrence: 'daily', recurrence_end_type: 'after_count', recurrence_end_count: 3 };
    render(<Host value="2026-05-05" config={config} />);
    await press('2026-05-05');
    await press(/^Ends: After 3 times/);
    await userEvent.click(screen.getByRole('option', { name: 'Never' }));
    expect(last()).toMatchObject({ recurrence_end_type: 'never' });
  });

  it('shows the days of the default repeat, and takes other ones as a repeat of its own', async () => {
    const config = { recurrence: 'weekly_on_days', recurrence_days_of_week: [4] };
    // The value has days but no repeat of its own, so the property's Thursday applies and its
    // Tuesday does not. Adding Friday gives [4, 5], not [2, 5].
    render(<Host value={{ start: '2026-05-05', recurrence_days_of_week: [2] }} config={config} />);
    await press('2026-05-05');
    await press('Fri');
    expect(last()).toMatchObject({ recurrence: 'weekly_on_days', recurrence_days_of_week: [4, 5] });
  });

  it('types both days of a month without swapping them under the hands', async () => {
    render(<Host value={{ start: '2026-05-05', recurrence: 'twice_monthly' }} />);
    await press('2026-05-05');
    const first = screen.getByRole('spinbutton', { name: 'Day 1' });
    await userEvent.clear(first);
    await userEvent.type(first, '20');
    // 20 is larger than the other day, 15. The stored days are in ascending order, yet the field
    // being typed in keeps its 20.
    expect(last()).toMatchObject({ recurrence_days_of_month: [15, 20] });
    expect(first).toHaveProperty('value', '20');
  });

  it('tells when the focus has left all of its surfaces, and only then', async () => {
    const onBlur = vi.fn();
    // Waits for a frame and then a timer, so that a focus check put off until after the event has
    // had its turn.
    const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    render(
      <>
        <Host value="2026-05-05" onBlur={onBlur} />
        <button type="button">Elsewhere</button>
      </>,
    );
    await press('2026-05-05');
    // Opening a menu moves the focus within the editor, which must not count as leaving it.
    await press(/^Repeat:/);
    await frame();
    expect(onBlur).not.toHaveBeenCalled();
    await press('Elsewhere');
    await frame();
    expect(onBlur).toHaveBeenCalledTimes(1);
    expect(screen.queryByRole('dialog')).toBeNull();
  });

  it('reads a text that is left by a press elsewhere, which says first when it is no date', async () => {
    // Turned on for this test so that the presses below also have to get past the filter for
    // double clicks. The returned function turns it off at the end.
    const stopIgnoring = ignoreStraySecondPresses();
    const onElsewhere = vi.fn();
    render(
      <>
        <Host value="2026-05-05" />
        <button type="button" onClick={onElsewhere}>
          Elsewhere
        </button>
      </>,
    );
    await press('2026-05-05');
    await userEvent.keyboard('May 6, 2027');
    // One press does both: it finishes the typed words as a date and reaches the button.
    await press('Elsewhere');
    expect(last().start).toBe('2027-05-06');
    expect(onElsewhere).toHaveBeenCalledTimes(1);

    await press('2027-05-06');
    await userEvent.keyboard('tomorrow');
    // The first press outside is spent on the message: the button's count stays at 1 and the
    // editor remains open.
    await press('Elsewhere');
    expect(screen.getByRole('alert')).toBeTruthy();
    expect(onElsewhere).toHaveBeenCalledTimes(1);
    // The second press gets through and closes the editor. The refused text is dropped and the
    // last valid date stays.
    await press('Elsewhere');
    expect(screen.queryByRole('dialog')).toBeNull();
    expect(onElsewhere).toHaveBeenCalledTimes(2);
    expect(last().start).toBe('2027-05-06');
    stopIgnoring();
  });
});
