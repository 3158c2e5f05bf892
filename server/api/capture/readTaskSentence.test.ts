/*
 * Runs `readTaskSentence` on sentences as people say them and compares the title that is left, the
 * due time and the guesses it admits to. Every sentence goes through `read`, which sets the clock
 * to a wall time in a named zone and adds the instant that `toDateValue` makes of the result. Two
 * large tables run in zones on both sides of UTC, so that a reading that leans on the UTC date
 * shows up. The smaller tests after them cover the end of a year, the wording of guesses, the
 * stored form and clock changes. No case depends on another.
 */
import { describe, expect, it } from 'vitest';
import { fromWallTime, zoneNamed } from '../../../src/database/engine/dates/calendar';
import { readTaskSentence } from './readTaskSentence';
import { taskReadingSchema } from './taskReading';
import { toDateValue } from './taskRow';

/**
 * Takes the current time as the clock in that zone shows it, so a table can be read without
 * converting anything. The function under test gets the instant and the zone, as it does from the
 * server.
 */
function read(text: string, wallNow: string, zoneName: string) {
  const zone = zoneNamed(zoneName);
  // The Z only makes `Date.parse` independent of the zone of the machine; `fromWallTime` then
  // finds the real instant. For 10:30 on March 11, 2026, that is 09:30 UTC in Berlin, 17:30 UTC in
  // Los Angeles and 21:30 UTC on March 10 in Auckland.
  const reading = readTaskSentence(text, fromWallTime(Date.parse(`${wallNow}Z`), zone), zone);
  // `due` is a clock time without a zone, `start` the instant in UTC. Only `start` shows whether a
  // clock change, or a zone named in the sentence, was counted correctly. It is undefined where
  // the reading gives no date value.
  return { ...reading, start: toDateValue(reading, zone)?.start };
}

// At 10:30 on Wednesday, March 11, it is still Tuesday in UTC for Auckland, and evening for Los Angeles.
describe.each(['America/Los_Angeles', 'Europe/Berlin', 'Pacific/Auckland'])('in %s', (zone) => {
  // A row holds the sentence, the title, the due time without its year, the number of guesses and
  // further fields to match. "Pay rent Friday" has one guess, the time of 09:00. "call mom at 5"
  // has two: that 5 means 17:00, and that it is today. "Movie tonight at 8" has none, since
  // "tonight" settles both the day and the half of the day. A due time of null means that the
  // sentence must give no date at all, as in "Buy sun cream".
  it.each<[text: string, title: string, due: string | null, guesses: number, more?: object]>([
    ['Pay rent Friday', 'Pay rent', '03-13T09:00', 1],
    [
      "Remind me to pick up the kids at Sam's house tomorrow at 4:30",
      "Pick up the kids at Sam's house",
      '03-12T16:30',
      1,
    ],
    ['call mom at 5', 'Call mom', '03-11T17:00', 2],
    ['Standup at 9am', 'Standup', '03-12T09:00', 1],
    ["Call Ana tomorrow 5 o'clock", 'Call Ana', '03-12T17:00', 1],
    ['Call Ana tomorrow at 5 o’clock', 'Call Ana', '03-12T17:00', 1],
    ['Take out the bins today at 8', 'Take out the bins', '03-11T20:00', 1],
    ['Movie tonight at 8', 'Movie', '03-11T20:00', 0],
    ['Run tomorrow morning at 6', 'Run', '03-12T06:00', 0],
    ['Call Ana at 8 tomorrow evening', 'Call Ana', '03-12T20:00', 0],
    ['Call Ana tomorrow at 8 in the evening', 'Call Ana', '03-12T20:00', 0],
    ['Call Ana by 9 tonight', 'Call Ana', '03-11T21:00', 0],
    ['Take pills at 8 every evening', 'Take pills', '03-11T20:00', 1, { repeat: { preset: 'daily' } }],
    ['Call Ana tomorrow evening', 'Call Ana', '03-12T18:00', 1],
    ['Lunch with Bo at noon on Monday', 'Lunch with Bo', '03-16T12:00', 0],
    ['Tomorrow call the bank at 14:15', 'Call the bank', '03-12T14:15', 0],
    ['Call Ana at 0800 123 456 tomorrow', 'Call Ana at 0800 123 456', '03-12T09:00', 1],
    ['Call Ana at 01 42 68 53 00 tomorrow at 5pm', 'Call Ana at 01 42 68 53 00', '03-12T17:00', 0],
    ['Call Ana at 1730 12 March', 'Call Ana', '03-12T17:30', 0],
    ['Flight tomorrow at 05:40', 'Flight', '03-12T05:40', 0],
    ['File taxes on the 15th', 'File taxes', '03-15T09:00', 1],
    ['Car service the twenty first at 8am', 'Car service', '03-21T08:00', 0],
    ['Car service the twenty first', 'Car service', '03-21T09:00', 1],
    ['Car service the thirty second at 8am', 'Car service the thirty second', '03-12T08:00', 2],
    ['Pay the card by the 3rd at 6pm', 'Pay the card', '04-03T18:00', 0],
    ['Dentist on the 2nd of April at 3pm', 'Dentist', '04-02T15:00', 0],
    ['Pay on the 3rd in April', 'Pay', '04-03T09:00', 1],
    ['On the 3rd in May call Ana at 5pm', 'Call Ana', '05-03T17:00', 0],
    ['Call Ana in May on the 3rd', 'Call Ana', '05-03T09:00', 1],
    ['Paint the hall in April on the 3rd floor', 'Paint the hall on the 3rd floor', '04-01T09:00', 2],
    [
      'Stretch every day until the 3rd in April at 6pm',
      'Stretch',
      '03-11T18:00',
      1,
      { repeat: { until: '2026-04-03' } },
    ],
    ['Dentist on 31.3. at 14:00', 'Dentist', '03-31T14:00', 0],
    ['Flight on 2.4.2026 at 14:00', 'Flight', '04-02T14:00', 0],
    ['Install 3.1.2 tomorrow at 14:00', 'Install 3.1.2', '03-12T14:00', 0],
    ['Send invoices by the end of the month', 'Send invoices', '03-31T09:00', 1],
    ['Finish slides today', 'Finish slides', '03-11T17:00', 1],
    ['Read this by Friday', 'Read this', '03-13T09:00', 1],
    ['Check the oven in 20 minutes', 'Check the oven', '03-11T10:50', 0],
    ['Follow up in 3 days', 'Follow up', '03-14T09:00', 1],
    ['Plan the trip next week', 'Plan the trip', '03-18T09:00', 2],
    ['Buy sun cream', 'Buy sun cream', null, 0],
    ['Watch a 30 min video', 'Watch a 30 min video', null, 0],
    ['Practice piano for 20 minutes tomorrow', 'Practice piano for 20 minutes', '03-12T09:00', 1],
    ['Ask May about the morning shift', 'Ask May about the morning shift', null, 0],
    ['Fix the light on the 3rd floor', 'Fix the light on the 3rd floor', null, 0],
    ["Read Friday's notes", "Read Friday's notes", null, 0],
    ['Write the weekly report', 'Write the weekly report', null, 0],
    ['Urgent: renew the passport by March 20', 'Renew the passport', '03-20T09:00', 1, { priority: 'High' }],
    ['Clean the garage, low priority', 'Clean the garage', null, 0, { priority: 'Low' }],
    ['Gym every Monday and Thursday at 7pm', 'Gym', '03-12T19:00', 0, { repeat: { days_of_week: [1, 4] } }],
    ['Take vitamins every morning', 'Take vitamins', '03-12T09:00', 2, { repeat: { preset: 'daily' } }],
    ['Standup every weekday at 9:15am', 'Standup', '03-12T09:15', 0, { repeat: { preset: 'weekdays' } }],
    ['Standup weekdays 9:15', 'Standup', '03-12T09:15', 1, { repeat: { preset: 'weekdays' } }],
    ['Pay rent on the 1st of every month', 'Pay rent', '04-01T09:00', 1, { repeat: { preset: 'monthly' } }],
    ['Water plants every 3 days at 6pm', 'Water plants', '03-11T18:00', 1, { repeat: { interval: 3, unit: 'day' } }],
    ['Stretch every day until April 1 at 6pm', 'Stretch', '03-11T18:00', 1, { repeat: { until: '2026-04-01' } }],
    [
      'Stretch every day until Friday the 20th at 6pm',
      'Stretch',
      '03-11T18:00',
      1,
      { repeat: { until: '2026-03-20' } },
    ],
    ['Take pills every day at 8pm until the 20th', 'Take pills', '03-11T20:00', 1, { repeat: { until: '2026-03-20' } }],
    ['Bins out every first Monday of the month at 7pm', 'Bins out', '04-06T19:00', 1, { repeat: null }],
    ['Payroll on the last Friday of every month', 'Payroll', '03-27T09:00', 2, { repeat: null }],
    ['Read chapter 3 to 5', 'Read chapter 3 to 5', null, 0],
    ['Workshop from 3 to 5', 'Workshop', '03-11T15:00', 3],
    ['Call Bo at half past 3', 'Call Bo', '03-11T15:30', 2],
    ['Leave at a quarter to 1', 'Leave', '03-11T12:45', 2],
    ['Send the EOD report by EOD', 'Send the EOD report', '03-11T17:00', 2],
    ['Send the draft by the end of the week', 'Send the draft', '03-13T09:00', 2],
    ['Dinner with Sam tomorrow at 7', 'Dinner with Sam', '03-12T19:00', 1],
    ['Wake up tomorrow at 6', 'Wake up', '03-12T06:00', 1],
    ['Read https://example.com/2025/03/04/post tomorrow', 'Read https://example.com/2025/03/04/post', '03-12T09:00', 1],
    ['Send invoice #2024-11 tonight', 'Send invoice #2024-11', '03-11T20:00', 1],
    ['Mail notes-2025-03-04.pdf to may@example.com', 'Mail notes-2025-03-04.pdf to may@example.com', null, 0],
    ['Watch "Saturday Night Fever" on Friday at 8pm', 'Watch "Saturday Night Fever"', '03-13T20:00', 0],
    ['Review the plan day after tomorrow at noon', 'Review the plan', '03-13T12:00', 0],
    ['Check the mail in an hour and a half', 'Check the mail', '03-11T12:00', 0],
    ['Call the bank first thing tomorrow', 'Call the bank', '03-12T09:00', 1],
    ['Buy a Sunday roast on Saturday', 'Buy a Sunday roast', '03-14T09:00', 2],
    ['Take pills every day at 11am and 8pm', 'Take pills at 11am and 8pm', '03-11T11:00', 2],
    ['Meeting with Jan 2-3pm Friday', 'Meeting with Jan', '03-13T14:00', 1],
    ['Cancel the trial before 5/1', 'Cancel the trial', '05-01T09:00', 2],
    ['Gym Mon, Wed and Fri at 6pm', 'Gym', '03-11T18:00', 1, { repeat: { days_of_week: [1, 3, 5] } }],
    ['Gym every Mon, Tue, Wed and Fri at 6pm', 'Gym', '03-11T18:00', 0, { repeat: { days_of_week: [1, 2, 3, 5] } }],
    ['"Call mom tomorrow at 5pm"', 'Call mom', '03-12T17:00', 0],
    ['Move the Monday meeting to Thursday at 2pm', 'Move the Monday meeting', '03-12T14:00', 1],
    ['Renew the insurance in June', 'Renew the insurance', '06-01T09:00', 2],
    ['Read chapter 10 tomorrow at 4pm', 'Read chapter 10', '03-12T16:00', 0],
    ['Call Bo at 10 tomorrow', 'Call Bo', '03-12T10:00', 1],
    ['Check in tomorrow', 'Check in', '03-12T09:00', 1],
    ['Sign the contract Tuesday the 24th', 'Sign the contract', '03-24T09:00', 1],
    ['Prepare Friday the 13th party', 'Prepare party', '03-13T09:00', 1],
    ['Attend Friday the 2nd round', 'Attend the 2nd round', '03-13T09:00', 1],
    ['Send the report on the 31st of next month', 'Send the report', '04-30T09:00', 1],
    ['Submit the form by midnight tonight', 'Submit the form', '03-11T23:59', 1],
    ['Call Dr. Sun at 4 p.m. tomorrow', 'Call Dr. Sun', '03-12T16:00', 0],
    ['Meet at 10 Mill Street tomorrow', 'Meet at 10 Mill Street', '03-12T09:00', 1],
    ['Upgrade to version 2.10 tomorrow', 'Upgrade to version 2.10', '03-12T09:00', 1],
    ['Yoga Tuesdays and Thursdays at 7pm', 'Yoga', '03-12T19:00', 0, { repeat: { days_of_week: [2, 4] } }],
    ['Stretch every day at 6pm for 2 weeks', 'Stretch', '03-11T18:00', 1, { repeat: { until: '2026-03-24' } }],
    ['Dentist Friday 2pm, remind me an hour before', 'Dentist', '03-13T14:00', 0, { reminder: '1_hour_before' }],
    [
      'Pay 300 for the car on Friday at 3pm and remind me one hour before',
      'Pay 300 for the car',
      '03-13T15:00',
      0,
      { reminder: '1_hour_before' },
    ],
    ['Dentist Friday 2pm, remind me two days before', 'Dentist', '03-13T14:00', 0, { reminder: '2_days_before' }],
    [
      'Dentist Friday 2pm, remind me thirty minutes early',
      'Dentist',
      '03-13T14:00',
      0,
      { reminder: '30_minutes_before' },
    ],
    ['Remind me an hour before the flight', 'An hour before the flight', null, 1, { reminder: null }],
    [
      'Pack 2 hours before the meeting tomorrow at 5pm',
      'Pack 2 hours before the meeting',
      '03-12T17:00',
      1,
      {
        ambiguities: ['No time could be read from this, so "2 hours before the meeting" stays in the title.'],
      },
    ],
    ['Take the pill 1 hour after dinner', 'Take the pill 1 hour after dinner', null, 1],
    ['Leave 30min before the flight Friday 5pm', 'Leave 30min before the flight', '03-13T17:00', 1],
    [
      'Pack a couple of hours before we leave tomorrow at 5pm',
      'Pack a couple of hours before we leave',
      '03-12T17:00',
      1,
      {
        ambiguities: ['No time could be read from this, so "a couple of hours before we leave" stays in the title.'],
      },
    ],
    ['Check the oven in 1h30', 'Check the oven', '03-11T12:00', 0],
    ['Call Bo before 6', 'Call Bo', '03-11T18:00', 2],
    ['Bins out every fortnight at 7pm', 'Bins out', '03-11T19:00', 1, { repeat: { preset: 'biweekly' } }],
    ['Take pills every 8 hours starting at 9pm', 'Take pills every 8 hours', '03-11T21:00', 2, { repeat: null }],
    ['Take pills twice a day', 'Take pills twice a day', null, 1],
    ['Pay rent every last day of the month', 'Pay rent', '03-31T09:00', 1, { repeat: { preset: 'monthly' } }],
    ['Pay rent every month on the last day', 'Pay rent', '03-31T09:00', 1, { repeat: { preset: 'monthly' } }],
    ['Pay rent on the 1st and 15th', 'Pay rent on the 1st and 15th', '03-15T09:00', 2, { repeat: null }],
    ['Pay rent on the 1st and 15th of April', 'Pay rent on the 1st and 15th of April', '04-15T09:00', 2],
    [
      'Pay rent on the 1st and 15th of every month',
      'Pay rent',
      '03-15T09:00',
      1,
      { repeat: { days_of_month: [1, 15] } },
    ],
    ['Paint the doors on the 1st and 2nd floor', 'Paint the doors on the 1st and 2nd floor', null, 0],
    ['Pay the gas bill due 25th', 'Pay the gas bill', '03-25T09:00', 1],
    ['Gym every day except Sunday at 6pm', 'Gym', '03-11T18:00', 0, { repeat: { days_of_week: [1, 2, 3, 4, 5, 6] } }],
    ['Training Fridays 5:30 pm', 'Training', '03-13T17:30', 0, { repeat: { days_of_week: [5] } }],
    [
      'Tea in 3 minutes, remind me 1 minute before',
      'Tea',
      '03-11T10:33',
      1,
      { reminder: 'at_time', ambiguities: ['The reminder was set to the due time.'] },
    ],
    ['Call Bo around 5', 'Call Bo', '03-11T17:00', 2],
    ['Call Bo after four tomorrow', 'Call Bo', '03-12T16:00', 1],
    ['Pick up parcel after 5pm today', 'Pick up parcel', '03-11T17:00', 0],
    ['Pick up parcel any time after 17:30 at the station', 'Pick up parcel at the station', '03-11T17:30', 1],
    ['Move the call to 5pm tomorrow', 'Move the call', '03-12T17:00', 0],
    ['Tidy up after 3pm class tomorrow', 'Tidy up after class', '03-12T15:00', 0],
    ['After 5pm call Bo', 'After 5pm call Bo', '03-11T17:00', 1],
    ['See who to look after tonight', 'See who to look after', '03-11T20:00', 1],
    ['Invite around 5 people', 'Invite around 5 people', null, 0],
    ['Meet Lea at half past six', 'Meet Lea', '03-11T18:30', 2],
    ['Meet Lea at half six', 'Meet Lea at half six', null, 1],
    ['Pay taxes by the middle of next month', 'Pay taxes by the middle of next month', null, 1],
    ['Watch Saturday Night Live', 'Watch Saturday Night Live', '03-14T20:00', 1],
    ['Quiz night on Friday at 8pm', 'Quiz night', '03-13T20:00', 0],
    ['Call Bo in the evening on Friday', 'Call Bo', '03-13T18:00', 1],
    ['Review the budget on the first Monday of June', 'Review the budget', '06-01T09:00', 1],
    ['Review the budget on the 2nd Monday of next month', 'Review the budget', '04-13T09:00', 1],
    ['Backup laptop first Monday of next month', 'Backup laptop', '04-06T09:00', 1],
    ['Last Friday in June clean the gutters', 'Clean the gutters', '06-26T09:00', 1],
    ['Send invoices last Friday of the month at 5pm', 'Send invoices', '03-27T17:00', 1],
    ['Write the last Friday of the month report', 'Write the last Friday of the month report', null, 0],
    ['Check the roast at 10 to 5', 'Check the roast', '03-11T16:50', 2],
    ['Check the roast at ten past four', 'Check the roast', '03-11T16:10', 2],
    ['Meeting at 14h tomorrow', 'Meeting', '03-12T14:00', 0],
    ['Haircut a week on Monday', 'Haircut', '03-23T09:00', 1],
    ['Take pill in an hour and call Bob tomorrow', 'Take pill and call Bob tomorrow', '03-11T11:30', 1],
    ['Take pill in an hour, then call Bob on Friday', 'Take pill, then call Bob on Friday', '03-11T11:30', 1],
    ['Call Bob tomorrow and Ana on Friday at 5pm', 'Call Bob tomorrow and Ana', '03-13T17:00', 1],
    ['Call Bob tomorrow and pay rent on the 15th', 'Call Bob and pay rent on the 15th', '03-12T09:00', 2],
    ['Dentist on the 24th (Tuesday) at 3pm', 'Dentist', '03-24T15:00', 0],
    ['Today call Bob in an hour', 'Call Bob', '03-11T11:30', 0],
    ['Jogging Mon and Fri 7am', 'Jogging Mon and Fri 7am', '03-13T07:00', 1],
    ['Print slides two days before Friday', 'Print slides two days before Friday', null, 1],
    ['Buy eggs before Easter', 'Buy eggs before Easter', null, 1],
    ['Raise the hourly rate on Christmas cards', 'Raise the hourly rate on Christmas cards', null, 0],
    ['Prepare slides for the 3pm meeting tomorrow', 'Prepare slides for the 3pm meeting', '03-12T15:00', 0],
    ['Prepare notes for Monday meeting', 'Prepare notes for Monday meeting', '03-16T09:00', 1],
    ['Buy tickets for the 8:15 train on Monday', 'Buy tickets for the 8:15 train', '03-16T08:15', 1],
    ['Cancel the Friday dinner', 'Cancel the Friday dinner', '03-13T09:00', 1],
    ['Take vitamins every day at 8 and 20', 'Take vitamins at 8 and 20', '03-12T08:00', 3],
    ['Meet at 10 or 11 on Friday', 'Meet at 10 or 11 on Friday', '03-13T10:00', 2],
    ['Back up the laptop on the last day of the month', 'Back up the laptop', '03-31T09:00', 1],
    ['Call mom tomorrow at five thirty', 'Call mom', '03-12T17:30', 1],
    ['Call mom in twenty minutes', 'Call mom', '03-11T10:50', 0],
    ['Look at three flats', 'Look at three flats', null, 0],
    ['Cut the price by ten', 'Cut the price by ten', null, 0],
    ['Work on the first, second and third chapter', 'Work on the first, second and third chapter', null, 0],
    ['Rent is due on the first of the month', 'Rent', '04-01T09:00', 1],
    ['Pay rent by the first of next month', 'Pay rent', '04-01T09:00', 1],
    ['Pay rent first of next month', 'Pay rent', '04-01T09:00', 1],
    ["Read the first of next month's papers", "Read the first of next month's papers", null, 0],
    ['Check the plan a week from Friday', 'Check the plan', '03-20T09:00', 1],
    ['Check the plan next week on Tuesday at 2pm', 'Check the plan', '03-17T14:00', 1],
    ['Fetch the parcel between 4 and 6pm tomorrow', 'Fetch the parcel', '03-12T16:00', 1],
    ['Fetch the parcel between 11 and 1pm tomorrow', 'Fetch the parcel', '03-12T11:00', 1],
    ['Lunch from 11 to 1 tomorrow afternoon', 'Lunch', '03-12T11:00', 1],
    ['Gym every mon wed fri at 7am', 'Gym', '03-13T07:00', 0, { repeat: { days_of_week: [1, 3, 5] } }],
    ['Standup Mon-Fri at 9:15am', 'Standup', '03-12T09:15', 1, { repeat: { preset: 'weekdays' } }],
    ['Conference Monday to Friday', 'Conference', '03-16T09:00', 2, { repeat: null }],
    ['Payroll every 3rd Friday of the month', 'Payroll', '03-20T09:00', 2, { repeat: null }],
    ['Team sync every second Friday at 3pm', 'Team sync', '03-13T15:00', 0, { repeat: { preset: 'biweekly' } }],
    ['Pay rent every 1st of the month', 'Pay rent', '04-01T09:00', 1, { repeat: { preset: 'monthly' } }],
    ['Every 1st of the month pay rent', 'Pay rent', '04-01T09:00', 1, { repeat: { preset: 'monthly' } }],
    [
      'Pay rent every 1st of the month starting in May',
      'Pay rent',
      '05-01T09:00',
      2,
      { repeat: { preset: 'monthly' } },
    ],
    ['Pay rent every month on the 20th starting March', 'Pay rent', '03-20T09:00', 2],
    ['Gym every Monday starting in April at 7pm', 'Gym', '04-06T19:00', 0, { repeat: { days_of_week: [1] } }],
    ['Photos from Sunday', 'Photos from Sunday', null, 0],
    ['Send the photos from Sunday on Friday', 'Send the photos from Sunday', '03-13T09:00', 1],
    ['Back up the photos from Sunday tomorrow', 'Back up the photos from Sunday', '03-12T09:00', 1],
    ['Send the slides from Monday tomorrow at 5pm', 'Send the slides from Monday', '03-12T17:00', 0],
    ['Eat the leftovers from Sunday tonight', 'Eat the leftovers from Sunday', '03-11T20:00', 1],
    ['Eat the leftovers from yesterday this evening', 'Eat the leftovers from yesterday', '03-11T18:00', 1],
    ['Answer the email from Tue next week', 'Answer the email from Tue', '03-18T09:00', 2],
    ['Send the pics from this morning on Friday', 'Send the pics from this morning', '03-13T09:00', 1],
    ['Watch the recordings from Monday to Friday', 'Watch the recordings from Monday to Friday', null, 0],
    ['Sort the photos from Monday and Tuesday tonight', 'Sort the photos from Monday and Tuesday', '03-11T20:00', 1],
    ['Holiday from Sunday', 'Holiday', '03-15T09:00', 1],
    ['Meeting from 11 to 2 this afternoon', 'Meeting', '03-11T11:00', 1],
    ['Meeting from 2 to 4 this afternoon', 'Meeting', '03-11T14:00', 1],
    ["Lunch with Bo at noon on New Year's Eve", 'Lunch with Bo', '12-31T12:00', 0],
    ['Party tonight at 12', 'Party', '03-11T23:59', 1],
    ['Party at 12:30 tonight', 'Party', '03-12T00:30', 0],
    ['Essay due Friday at midnight', 'Essay', '03-13T23:59', 1],
    ['Payroll every last Friday', 'Payroll', '03-27T09:00', 2, { repeat: null }],
    ['Can you remind me to water the plants tomorrow?', 'Water the plants', '03-12T09:00', 1],
    ['Set a reminder for 5pm to stretch', 'Stretch', '03-11T17:00', 1],
    ['Water the plants today at 7:50 PM remind me', 'Water the plants', '03-11T19:50', 0],
    ['Stretch at 5pm, and remind me then.', 'Stretch', '03-11T17:00', 1],
    ['Ask Ann to remind me tomorrow', 'Ask Ann to remind me', '03-12T09:00', 1],
    ['Call Jo tomorrow 3pm. Note: ask about Friday', 'Call Jo', '03-12T15:00', 0, { notes: 'ask about Friday' }],
  ])('%s', (text, title, due, guesses, more = {}) => {
    // At 10:30 some usual times have passed and others have not, and many rows rely on that.
    // "Standup at 9am" moves to March 12, and "Finish slides today" gets 17:00 because 09:00 is
    // over. Another hour here would change the expected values.
    const reading = read(text, '2026-03-11T10:30', zone);
    // The `&&` keeps null as null instead of making text of it. `toMatchObject` compares just the
    // fields that a row names: `{ preset: 'daily' }` accepts a repeat with more fields, while a
    // list such as `[1, 4]` must match in full. A row without `repeat` therefore does not notice
    // one that is lost or invented; `repeat: null` demands that there is none, as for "Payroll on
    // the last Friday of every month".
    expect(reading).toMatchObject({ title, due: due && `2026-${due}`, ...more });
    // Only the number of guesses counts here, so their wording can change without touching the
    // table, but a new kind of message breaks rows. "Standup every weekday at 9:15am" has none,
    // and "Standup weekdays 9:15" has one.
    expect(reading.ambiguities).toHaveLength(guesses);
  });
});

/**
 * What a row of the second table can add to its title and due time. Leaving a field out has a
 * meaning for three of them: without `evening` both readings must give the same due time, without
 * `end` there must be no end, and without `repeat` it must be null. A missing `unread` is not
 * checked.
 */
interface Meant {
  /** When said in the evening, if that makes a difference. */
  evening?: string;
  /**
   * Written like the due time. A range of days ends at 17:00 on its last day: "Trip Fri-Sun" goes
   * from 03-13T09:00 to 03-15T17:00. Midnight as an end belongs to the next day, so a party on
   * Saturday until midnight ends at 03-15T00:00, whereas a task due at midnight is put at 23:59.
   */
  end?: string;
  /**
   * Weekdays count from Sunday as 0, so `[1, 4]` is Monday and Thursday. `until` is the last day
   * that still counts: ten days from March 11 end on March 20, and three months from Friday, March
   * 13, end on June 12, since June 13 would begin a fourth.
   */
  repeat?: object;
  /** The words that no date was made of. */
  unread?: string;
}

// Said on a Wednesday, March 11, once before and once after work. The days and times are those that a person means.
const SAID: ReadonlyArray<[text: string, title: string, due: string | null, more?: Meant]> = [
  ['Dentist Tues 5pm', 'Dentist', '03-17T17:00'],
  ['Dentist sat @10', 'Dentist', '03-14T10:00'],
  ['Dentist 9am sat', 'Dentist', '03-14T09:00'],
  ['Dentist 2moro 5pm', 'Dentist', '03-12T17:00'],
  ['Dentist tomorrow pm', 'Dentist', '03-12T15:00'],
  ['Dentist tomorrow lunchtime', 'Dentist', '03-12T12:00'],
  ['Dentist Friday 14h', 'Dentist', '03-13T14:00'],
  ['Dentist 2 weeks today at 5pm', 'Dentist', '03-25T17:00'],
  ['Rent the van for a week tomorrow', 'Rent the van for a week', '03-12T09:00'],
  ['Dentist on the twenty-fifth of March at 5pm', 'Dentist', '03-25T17:00'],
  ['Dentist March thirty first', 'Dentist', '03-31T09:00'],
  ['Dentist Friday 14.30 sharp', 'Dentist 14.30 sharp', '03-13T09:00', { unread: '14.30' }],
  ['Lunch at 12', 'Lunch', '03-11T12:00', { evening: '03-12T12:00' }],
  ['On Christmas Eve fetch the goose at 10am', 'Fetch the goose', '12-24T10:00'],
  ['Christmas dinner 6pm', 'Christmas dinner', '12-25T18:00'],
  ['Thanksgiving lunch at noon', 'Thanksgiving lunch', '11-26T12:00'],
  ['Wrap Christmas presents at 9pm', 'Wrap Christmas presents', '03-11T21:00', { unread: 'Christmas' }],
  ['Good Friday service at 9pm', 'Good Friday service', '03-11T21:00', { unread: 'Good Friday' }],
  ['Ring gran sun', 'Ring gran sun', null, { unread: 'sun' }],
  [
    'Swimming every Monday 4pm except in July',
    'Swimming except in July',
    '03-16T16:00',
    { repeat: { preset: 'weekly_on_days', days_of_week: [1] }, unread: 'except in July' },
  ],
  [
    'Gym every evening except weekends',
    'Gym',
    '03-11T18:00',
    { evening: '03-12T18:00', repeat: { preset: 'weekly_on_days', days_of_week: [1, 2, 3, 4, 5] } },
  ],
  ['Dentist Weds 5pm', 'Dentist', '03-11T17:00', { evening: '03-18T17:00' }],
  ['Dentist Wednesday 9am', 'Dentist', '03-11T09:00', { evening: '03-18T09:00' }],
  ['Rent on the 30th 2pm', 'Rent', '03-30T14:00'],
  ['Call mom tomorow', 'Call mom', '03-12T09:00'],
  ['Call mom tommorow at 9am', 'Call mom', '03-12T09:00'],
  ["Dinner on Valentine's Day at 7pm", 'Dinner', '2027-02-14T19:00'],
  ['Pay the invoice March 11', 'Pay the invoice', '03-11T09:00', { evening: '03-11T23:59' }],
  ['Pay the invoice on the 11th', 'Pay the invoice', '03-11T09:00', { evening: '03-11T23:59' }],
  ['Pay the invoice Wednesday', 'Pay the invoice', '03-11T09:00', { evening: '03-11T23:59' }],
  ['Pay the invoice today', 'Pay the invoice', '03-11T09:00', { evening: '03-11T23:59' }],
  ['Pay the invoice on Thursday', 'Pay the invoice', '03-12T09:00'],
  ['Pay the invoice next Wednesday', 'Pay the invoice', '03-18T09:00'],
  ['Pay the invoice Wednesday week', 'Pay the invoice', '03-18T09:00'],
  ['Pay the invoice by Friday EOD', 'Pay the invoice', '03-13T17:00'],
  ['Pay the invoice by 5', 'Pay the invoice', '03-11T17:00', { evening: '03-12T17:00' }],
  ['Pay the invoice by the end of the year', 'Pay the invoice', '12-31T09:00'],
  ['Pay the invoice this week', 'Pay the invoice', '03-13T09:00'],
  ['Pay the invoice in March', 'Pay the invoice', '03-31T09:00'],
  ['Pay the invoice 3/20', 'Pay the invoice', '03-20T09:00'],
  ['Pay the invoice the 20th', 'Pay the invoice', '03-20T09:00'],
  [
    'Yoga every other Monday and Thursday',
    'Yoga',
    '03-12T09:00',
    { repeat: { preset: 'weekly_on_days', days_of_week: [1, 4] } },
  ],
  ['Yoga every other Thursday at 6pm', 'Yoga', '03-12T18:00', { repeat: { preset: 'biweekly', days_of_week: [4] } }],
  [
    'Stretch daily until Friday',
    'Stretch',
    '03-11T09:00',
    { evening: '03-12T09:00', repeat: { preset: 'daily', until: '2026-03-13' } },
  ],
  ['Stretch everyday at 7am', 'Stretch', '03-12T07:00', { repeat: { preset: 'daily' } }],
  [
    'Gym every Monday starting January 1',
    'Gym',
    '2027-01-04T09:00',
    { repeat: { preset: 'weekly_on_days', days_of_week: [1] } },
  ],
  [
    'Gym every Monday starting next week',
    'Gym',
    '03-16T09:00',
    { repeat: { preset: 'weekly_on_days', days_of_week: [1] } },
  ],
  [
    'Gym every Monday in April',
    'Gym',
    '04-06T09:00',
    { repeat: { preset: 'weekly_on_days', days_of_week: [1], until: '2026-04-30' } },
  ],
  [
    'Gym every Saturday from April 4 to May 30',
    'Gym',
    '04-04T09:00',
    { repeat: { preset: 'weekly_on_days', days_of_week: [6], until: '2026-05-30' } },
  ],
  ['Gym Tuesdays and Thursdays', 'Gym', '03-12T09:00', { repeat: { preset: 'weekly_on_days', days_of_week: [2, 4] } }],
  ['Gym Tue/Thu 6pm', 'Gym', '03-12T18:00', { repeat: { preset: 'weekly_on_days', days_of_week: [2, 4] } }],
  [
    'Standup Monday through Friday 9:15am',
    'Standup',
    '03-11T09:15',
    { evening: '03-12T09:15', repeat: { preset: 'weekdays' } },
  ],
  [
    'Standup every working day at 9am',
    'Standup',
    '03-11T09:00',
    { evening: '03-12T09:00', repeat: { preset: 'weekdays' } },
  ],
  ['Meeting Friday 2pm to 4pm', 'Meeting', '03-13T14:00', { end: '03-13T16:00' }],
  ['Meeting tomorrow 10-11am', 'Meeting', '03-12T10:00', { end: '03-12T11:00' }],
  ['Conference May 3 to May 5', 'Conference', '05-03T09:00', { end: '05-05T17:00' }],
  ['Trip Fri-Sun', 'Trip', '03-13T09:00', { end: '03-15T17:00' }],
  ['Party Saturday from 8pm until midnight', 'Party', '03-14T20:00', { end: '03-15T00:00' }],
  ['Movie tonight at 9', 'Movie', '03-11T21:00'],
  ['Run tomorrow 6am', 'Run', '03-12T06:00'],
  ['Lunch Sat noon', 'Lunch', '03-14T12:00'],
  ['Lunch Sat', 'Lunch', '03-14T09:00'],
  ['Call Bo @ 9pm', 'Call Bo', '03-11T21:00'],
  ['Call Bo at 21:00', 'Call Bo', '03-11T21:00'],
  ['Call Bo this evening', 'Call Bo', '03-11T18:00', { evening: '03-11T23:59' }],
  ['Call Bo early tomorrow', 'Call Bo', '03-12T09:00'],
  ['Call Bo on the evening of the 12th', 'Call Bo', '03-12T18:00'],
  ['Call Bo after the weekend', 'Call Bo', '03-16T09:00'],
  ['Call Bo in two weeks', 'Call Bo', '03-25T09:00'],
  ['Call Bo 3 days from today', 'Call Bo', '03-14T09:00'],
  ['Call Bo in 20 minutes', 'Call Bo', '03-11T08:30', { evening: '03-11T20:00' }],
  ['Call Bo once a week', 'Call Bo', '03-11T09:00', { evening: '03-12T09:00', repeat: { preset: 'weekly' } }],
  [
    'Call Bo every 3rd day',
    'Call Bo',
    '03-11T09:00',
    { evening: '03-12T09:00', repeat: { preset: 'custom', interval: 3, unit: 'day' } },
  ],
  ['Call Bo every March 20', 'Call Bo', '03-20T09:00', { repeat: { preset: 'yearly' } }],
  ['Call Bo every 5th', 'Call Bo', '04-05T09:00', { repeat: { preset: 'monthly' } }],
  ['Call Bo 1st of every month', 'Call Bo', '04-01T09:00', { repeat: { preset: 'monthly' } }],
  ['Call Bo monthly on the last day', 'Call Bo', '03-31T09:00', { repeat: { preset: 'monthly' } }],
  [
    'Take medicine daily at 9pm for 10 days',
    'Take medicine',
    '03-11T21:00',
    { repeat: { preset: 'daily', until: '2026-03-20' } },
  ],
  [
    'Take medicine every day at 9pm for the next 5 days',
    'Take medicine',
    '03-11T21:00',
    { repeat: { preset: 'daily', until: '2026-03-15' } },
  ],
  [
    'Take medicine every day till the end of the month',
    'Take medicine',
    '03-11T09:00',
    { evening: '03-12T09:00', repeat: { preset: 'daily', until: '2026-03-31' } },
  ],
  ['Take out the trash Monday nights', 'Take out the trash', '03-16T20:00'],
  ['Move the meeting from Monday 2pm to Tuesday 3pm', 'Move the meeting from Monday 2pm', '03-17T15:00'],
  ['Move the meeting from 9pm to 10pm', 'Move the meeting', '03-11T22:00'],
  ['At 9pm feed the cat', 'Feed the cat', '03-11T21:00'],
  [
    'On Tuesdays water the cactus',
    'Water the cactus',
    '03-17T09:00',
    { repeat: { preset: 'weekly_on_days', days_of_week: [2] } },
  ],
  ['Taco Tuesday', 'Taco Tuesday', '03-17T09:00'],
  [
    'Walk the dog every morning and evening',
    'Walk the dog morning and evening',
    '03-11T09:00',
    { evening: '03-12T09:00', repeat: { preset: 'daily' } },
  ],
  ['Meet at 9:75', 'Meet at 9:75', null, { unread: 'at 9:75' }],
  ['Meet Ana on February 30', 'Meet Ana on February 30', null, { unread: 'on February 30' }],
  ['Meet Ana at 9ish', 'Meet Ana at 9ish', null, { unread: 'at 9ish' }],
  ['Meet Ana on my birthday', 'Meet Ana on my birthday', null, { unread: 'on my birthday' }],
  ['Meet Ana every spring', 'Meet Ana every spring', null, { unread: 'every spring' }],
  ['Meet Ana on Firday at 11:59pm', 'Meet Ana on Firday', '03-11T23:59', { unread: 'Firday' }],
  ['Weekly sync on Monday at 9am', 'Weekly sync', '03-16T09:00', { unread: 'Weekly' }],
  ['Standup M-F 11:30pm', 'Standup', '03-11T23:30', { repeat: { preset: 'weekdays' } }],
  [
    'Every 1st and 3rd Monday meet Ana at 5pm',
    'Every 1st and 3rd meet Ana',
    '03-16T17:00',
    { unread: 'Every 1st and 3rd' },
  ],
  ['Meet Ana on 15.04.26 at 14:00', 'Meet Ana', '04-15T14:00'],
  ['Meet Ana Friday 14.30', 'Meet Ana', '03-13T14:30'],
  ['Meet Ana Friday night 9', 'Meet Ana', '03-13T21:00'],
  ['Meet Ana the Monday after next', 'Meet Ana', '03-23T09:00'],
  ['Meet Ana within the next 2 days', 'Meet Ana', '03-13T09:00'],
  ['Credit card due 28th monthly', 'Credit card', '03-28T09:00', { repeat: { preset: 'monthly' } }],
  ['Review goals at the end of every month', 'Review goals', '03-31T09:00', { repeat: { preset: 'monthly' } }],
  ['Meet Ana tomorrow 8.30am', 'Meet Ana', '03-12T08:30'],
  ["Meet Ana in two weeks' time", 'Meet Ana', '03-25T09:00'],
  ['Move the dentist from Monday to Friday 3pm', 'Move the dentist from Monday', '03-13T15:00'],
  ['Every morning at 7 take the pills', 'Take the pills', '03-12T07:00', { repeat: { preset: 'daily' } }],
  ['Bins out biweekly on Tuesdays', 'Bins out', '03-17T09:00', { repeat: { preset: 'biweekly', days_of_week: [2] } }],
  [
    'Standup on weekdays except Thursday at 9am',
    'Standup',
    '03-11T09:00',
    { evening: '03-13T09:00', repeat: { preset: 'weekly_on_days', days_of_week: [1, 2, 3, 5] } },
  ],
  [
    'Pay rent every 1st and 15th',
    'Pay rent',
    '03-15T09:00',
    { repeat: { preset: 'twice_monthly', days_of_month: [1, 15] } },
  ],
  [
    'Yoga every Friday through April',
    'Yoga',
    '03-13T09:00',
    { repeat: { preset: 'weekly_on_days', days_of_week: [5], until: '2026-04-30' } },
  ],
  [
    'Yoga every Friday for 3 months',
    'Yoga',
    '03-13T09:00',
    { repeat: { preset: 'weekly_on_days', days_of_week: [5], until: '2026-06-12' } },
  ],
];

// These two zones put the UTC date on either side of the user's. At 19:40 in Los Angeles it is
// already Thursday in UTC, and at 08:10 in Auckland it is still Tuesday. A reading that took its
// day from UTC would be a day late in the one and a day early in the other.
describe.each(['America/Los_Angeles', 'Pacific/Auckland'])('said in the morning and in the evening in %s', (zone) => {
  // Short dates begin with a month, so with 0 or 1; a leading 2 can only be that of a year.
  // "2027-02-14T19:00" stays as it is, "03-17T17:00" gets 2026 in front, and null stays null.
  const inFull = (time: string | null) => time && (time.startsWith('2') ? time : `2026-${time}`);

  // Rows of three parts have no last object, hence the empty default. `repeat` falls back to null,
  // which makes this table stricter than the first: a repeat that a row does not mention is an
  // error.
  it.each(SAID)('%s', (text, title, due, { evening, end, repeat = null, unread } = {}) => {
    // 08:10 lies before the usual 09:00 and 19:40 after it and after 17:00. "Pay the invoice
    // today" is due at 09:00 in the morning, but at 23:59 in the evening, as the day was named and
    // cannot move. "Stretch daily until Friday" starts a day later instead.
    const said = ['2026-03-11T08:10', '2026-03-11T19:40'].map((time) => read(text, time, zone));
    // How far a time that has passed moves depends on the words. From the evening, "Lunch at 12"
    // goes to the next day, "Dentist Weds 5pm" a whole week on to March 18, and "Pay the invoice
    // on the 11th" stays on its day at 23:59. "Call Bo at 21:00" is still ahead at both hours and
    // needs no `evening`.
    expect(said.map((reading) => reading.due)).toEqual([inFull(due), inFull(evening ?? due)]);
    for (const reading of said) {
      // The hour may change the day of a task, but not its title or how it repeats, so both
      // readings are held to the same values.
      expect(reading).toMatchObject({ title, repeat });
      // Without `end` in the row this asks for undefined, so an end that was wrongly found fails
      // as well. "Move the meeting from 9pm to 10pm" is such a case: 22:00 is the new time, not
      // the end of a meeting.
      expect(reading.end).toBe(end && (evening ? expect.anything() : inFull(end)));
      // The quotes pin down exactly which words are reported: for "Meet Ana on Firday at 11:59pm"
      // it is "Firday" without its "on", while the time is still understood. The words become part
      // of a pattern, so in "14.30" the dot matches any character, and a new row with brackets or
      // a question mark would have to escape them.
      if (unread) expect(reading.ambiguities.join()).toMatch(new RegExp(`"${unread}".* stays in the title`));
    }
  });
});

// December 28, 2026, is a Monday, so what has passed rolls into 2027 while "December on the 30th"
// does not. When a weekday and a date are both named, both must fit: the first Friday the 13th
// after this day is in August 2027. "Every Monday starting January 1" begins on January 4, because
// January 1 is a Friday. A year that is named, such as 2028, is kept.
it.each([
  ['Call Ana in April on the 3rd', '2027-04-03T09:00'],
  ['Call Ana on the 3rd in Apr at 5pm', '2027-04-03T17:00'],
  ['Call Ana in April 2028 by the 3rd', '2028-04-03T09:00'],
  ['Call Ana in December on the 30th', '2026-12-30T09:00'],
  ['Call Ana on the 3rd', '2027-01-03T09:00'],
  ['Call Ana Friday the 13th', '2027-08-13T09:00'],
  ['Call Ana Monday the 13th of September', '2027-09-13T09:00'],
  ['Call Ana every Monday starting January 1', '2027-01-04T09:00'],
])('at the end of a year: %s', (text, due) => {
  expect(read(text, '2026-12-28T10:30', 'Europe/Berlin')).toMatchObject({ title: 'Call Ana', due });
});

// February has no 30th, so two months from December 30 end on its last day. `addMonths` gets there
// by taking the earlier of two days: December plus two is month 14 of 2026, whose 30th runs over
// to March 2 and whose last day is February 28. Three months lead to March 30, which shows that
// months are counted from the date itself and not from the shortened one.
it.each([
  ['Call Ana in 2 months', '2027-02-28T09:00'],
  ['Call Ana 3 months from now at 5pm', '2027-03-30T17:00'],
  ['Call Ana in a week', '2027-01-06T09:00'],
])('counted from December 30: %s', (text, due) => {
  expect(read(text, '2026-12-30T10:30', 'Europe/Berlin')).toMatchObject({ title: 'Call Ana', due });
});

// The tables count guesses or look for a part of one; here the full wording matters, so a message
// that is reworded must be changed here too. At 10:30 on a Wednesday 5pm is still ahead, which
// gives today, and 9am is over, which gives tomorrow. "Wednesday 5pm" is explained because it
// could also mean next week. "Today at 5pm" leaves nothing open, hence the empty list.
it.each([
  ['Call mom at 5pm', ['No day was given, so today is assumed.']],
  ['Call mom at 9am', ['No day was given, so tomorrow is assumed.']],
  ['Call mom Wednesday 5pm', ['"Wednesday 5pm" was taken as today.']],
  ['Call mom once a week at 5pm', ['It starts today.']],
  ['Call mom today at 5pm', []],
])('says which day was assumed: %s', (text, ambiguities) => {
  expect(read(text, '2026-03-11T10:30', 'Europe/Berlin').ambiguities).toEqual(ambiguities);
});

// April is chosen for its length. Its last day is the 30th, and a repeat that keeps to that date
// misses May 31, so the user has to be told. Asked in March, the task would start on the 31st; the
// first table has such a row, and its one guess is the missing time.
it('repeats on the 30th what was asked for on the last day of months, when the first has 30 days, and says so', () => {
  const { start, ambiguities } = read('Pay rent on the last day of every month at 5pm', '2026-04-10T10:30', 'UTC');
  // In UTC the clock time and the instant are the same, so 17:00 can be compared directly.
  expect(start).toBe('2026-04-30T17:00:00.000Z');
  expect(ambiguities).toEqual(['A task cannot repeat on the last day of a month, so it repeats on the 30th.']);
});

// The reading goes through `taskReadingSchema` because the one from a preview does so too when it
// comes back to create the task. A field that the reader sets and the schema does not know would
// not survive that trip, and the second day of the month would be lost.
it('stores both days of a task that repeats twice a month', () => {
  const reading = read('Pay rent every month on the 1st and 15th', '2026-03-11T10:30', 'UTC');
  // The names change on the way: `preset` is stored as `recurrence`, and `days_of_month` as
  // `recurrence_days_of_month`.
  expect(toDateValue(taskReadingSchema.parse(reading), zoneNamed('UTC'))).toMatchObject({
    recurrence: 'twice_monthly',
    recurrence_days_of_month: [1, 15],
  });
});

// If two neighbouring parts of a pattern can both take blanks, a match that fails at the final x
// is tried again with every split of every run of blanks. That work multiplies with each of the
// twenty repeats, so such a pattern would show as a test that does not finish, not as a wrong
// title.
it('reads a sentence with many blanks without trying every way to divide them', () => {
  // One "An hour" and nineteen more make up the twenty. Each run of blanks has shrunk to one, and
  // the first letter is a capital.
  expect(read(`${'an hour     '.repeat(20)}x`, '2026-03-11T10:30', 'UTC').title).toBe(
    `An hour${' an hour'.repeat(19)} x`,
  );
});

// One minute after 10:30:59 is 10:31:59, which is 09:31:59 in UTC, as Berlin is one hour ahead in
// March before the change. Had the seconds been cut off, the task would be due at 10:31:00, a
// single second after it was asked for.
it('counts a minute from the second in which it was asked for', () => {
  const reading = read('Tea in 1 minute', '2026-03-11T10:30:59', 'Europe/Berlin');
  // Parsing with the schema first shows that a due time with seconds is accepted and keeps them.
  expect(toDateValue(taskReadingSchema.parse(reading), zoneNamed('Europe/Berlin'))?.start).toBe(
    '2026-03-11T09:31:59.000Z',
  );
});

// The clocks of Berlin go forward on March 29 at 2:00.
it.each([
  ['Brunch tomorrow at 11am', '2026-03-28T12:00', '2026-03-29T09:00:00.000Z'],
  ['Brunch today at 11am', '2026-03-28T08:00', '2026-03-28T10:00:00.000Z'],
  ['Clean up this weekend at 3pm', '2026-03-28T12:00', '2026-03-28T14:00:00.000Z'],
  ['Take the pill in 4 hours', '2026-03-28T23:00', '2026-03-29T02:00:00.000Z'],
  ['Call Ken on March 30 at 3pm Tokyo time', '2026-03-28T12:00', '2026-03-30T06:00:00.000Z'],
  ['Demo on March 30 at 9am Pacific time', '2026-03-28T12:00', '2026-03-30T16:00:00.000Z'],
  ['Watch the game Monday 8pm est', '2026-03-28T12:00', '2026-03-31T01:00:00.000Z'],
  ['Call Boston on April 2 at 3pm EDT', '2026-03-28T12:00', '2026-04-02T19:00:00.000Z'],
  ['At 3pm EDT call Boston on April 2', '2026-03-28T12:00', '2026-04-02T19:00:00.000Z'],
  ['Call Boston every Friday at 3pm EDT', '2026-03-28T12:00', '2026-04-03T19:00:00.000Z'],
])('across a clock change: %s', (text, wallNow, start) => {
  // The instant is compared, since the clock time alone would hide a wrong offset. Berlin is one
  // hour ahead of UTC on March 28 and two from the change on, so 11am is 10:00 UTC on that day and
  // 09:00 on the next. Four hours from 23:00 are real hours: they end at 02:00 UTC, when clocks
  // show 04:00. A zone in the sentence replaces the user's, and its letters are taken at their
  // word: "8pm est" counts five hours behind UTC although New York is on summer time by then, "3pm
  // EDT" four.
  expect(read(text, wallNow, 'Europe/Berlin').start).toBe(start);
});
