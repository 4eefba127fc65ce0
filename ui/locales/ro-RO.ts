/*
 * Provides the Romanian texts; the nested objects have the same keys as in the other locales, and
 * `calendarTexts` makes the last one.
 */
import { calendarTexts } from './calendar-texts';

/**
 * A key renamed here alone would leave its readers without a text in this language.
 */
export const roRO = {
  name: 'Nume',
  save: 'Salvează',
  clear: 'Golește',
  back: 'Înapoi',
  cancel: 'Anulează',
  confirm: 'Confirmă',
  delete: 'Șterge',
  done: 'Gata',
  loading: 'Se încarcă...',
  ovdPullRefresh: {
    pulling: 'Trage pentru a reîmprospăta...',
    loosing: 'Eliberează pentru a reîmprospăta...',
  },
  ovdDialog: { additional: 'Suplimentar' },
  ovdPreview: { reupload: 'Încarcă din nou' },
  ovdSidebar: { label: 'Bară laterală' },
  ovdCalendar: calendarTexts('ro-RO', {
    confirm: 'Confirmă',
    start: 'Început',
    end: 'Sfârșit',
    notSelected: 'Neselectat',
    changeMonthYear: 'Schimbă luna și anul, vizualizarea curentă este',
  }),
};
