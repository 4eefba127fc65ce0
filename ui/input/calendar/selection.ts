/*
 * Works out the value that follows from tapping a day, for a single date, a range or a set of
 * dates.
 */
import { datesOf, isSameDay, type SelectionMode, type SelectionValue } from './calendar-dates';

/**
 * Sorts in place, so callers pass a new array and the current value stays as it was.
 */
const ascending = (dates: Date[]) => dates.sort((a, b) => a.getTime() - b.getTime());

/** The new value after a tap on a day, and whether the choice is complete. */
export function selectDay(
  day: Date,
  { value, mode }: { value: SelectionValue; mode: SelectionMode },
): { value: SelectionValue; isComplete: boolean } {
  const date = new Date(day);
  if (mode === 'single') return { value: date, isComplete: true };
  const chosen = datesOf(value);
  if (mode === 'range') {
    const [start] = chosen;
    // A tap after a complete range starts a new one.
    if (!start || chosen.length > 1) return { value: [date], isComplete: false };
    return { value: ascending([new Date(start), date]), isComplete: true };
  }
  // Tapping a chosen day removes it; removing the last one gives null.
  const others = chosen.filter((other) => !isSameDay(other, date));
  const next = others.length < chosen.length ? others : ascending([...others, date]);
  return { value: next.length > 0 ? next : null, isComplete: true };
}
