/*
 * Provides the English texts under the keys that the other locales use too, with the calendar's
 * part built by `calendarTexts`.
 */
import { calendarTexts } from './calendar-texts';

/**
 * `pulling` is for the drag itself and `loosing` for letting go.
 */
export const enUS = {
  name: 'Name',
  save: 'Save',
  clear: 'Clear',
  back: 'Back',
  cancel: 'Cancel',
  confirm: 'Confirm',
  delete: 'Delete',
  done: 'Done',
  loading: 'Loading...',
  ovdPullRefresh: { pulling: 'Pull to refresh...', loosing: 'Release to refresh...' },
  ovdDialog: { additional: 'Additional' },
  ovdPreview: { reupload: 'Upload again' },
  ovdSidebar: { label: 'Sidebar' },
  ovdCalendar: calendarTexts('en-US', {
    confirm: 'Confirm',
    start: 'Start',
    end: 'End',
    notSelected: 'Not selected',
    changeMonthYear: 'Change month and year, current view is',
  }),
};
