/*
 * Holds the Polish texts in a constant; `calendarTexts` gets the tag `pl-PL` and five phrases, and
 * its result becomes `ovdCalendar`.
 */
import { calendarTexts } from './calendar-texts';

/**
 * The dots in `loading` and `ovdPullRefresh` are part of the texts.
 */
export const plPL = {
  name: 'Nazwa',
  save: 'Zapisz',
  clear: 'Wyczyść',
  back: 'Wstecz',
  cancel: 'Anuluj',
  confirm: 'Potwierdź',
  delete: 'Usuń',
  done: 'Gotowe',
  loading: 'Ładowanie...',
  ovdPullRefresh: { pulling: 'Pociągnij, aby odświeżyć...', loosing: 'Puść, aby odświeżyć...' },
  ovdDialog: { additional: 'Dodatkowe' },
  ovdPreview: { reupload: 'Prześlij ponownie' },
  ovdSidebar: { label: 'Panel boczny' },
  ovdCalendar: calendarTexts('pl-PL', {
    confirm: 'Potwierdź',
    start: 'Początek',
    end: 'Koniec',
    notSelected: 'Nie wybrano',
    changeMonthYear: 'Zmień miesiąc i rok, bieżący widok to',
  }),
};
