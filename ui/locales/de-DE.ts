/*
 * Collects the German interface texts in one constant; the calendar's part is the result of
 * `calendarTexts`, called once when the module loads.
 */
import { calendarTexts } from './calendar-texts';

/**
 * `confirm` appears again among the calendar's phrases, so new wording needs both places.
 */
export const deDE = {
  name: 'Name',
  save: 'Speichern',
  clear: 'Leeren',
  back: 'Zurück',
  cancel: 'Abbrechen',
  confirm: 'Bestätigen',
  delete: 'Löschen',
  done: 'Fertig',
  loading: 'Wird geladen...',
  ovdPullRefresh: { pulling: 'Zum Aktualisieren ziehen...', loosing: 'Zum Aktualisieren loslassen...' },
  ovdDialog: { additional: 'Zusätzlich' },
  ovdPreview: { reupload: 'Erneut hochladen' },
  ovdSidebar: { label: 'Seitenleiste' },
  ovdCalendar: calendarTexts('de-DE', {
    confirm: 'Bestätigen',
    start: 'Beginn',
    end: 'Ende',
    notSelected: 'Nicht ausgewählt',
    changeMonthYear: 'Monat und Jahr ändern, aktuelle Ansicht ist',
  }),
};
