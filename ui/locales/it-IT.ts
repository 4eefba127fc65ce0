/*
 * Supplies the Italian texts, a constant that is filled when the module loads, calendar included.
 */
import { calendarTexts } from './calendar-texts';

/**
 * `locales.test.ts` expects the weekdays in `ovdCalendar` to begin with “Domenica”, so Sunday has
 * index 0.
 */
export const itIT = {
  name: 'Nome',
  save: 'Salva',
  clear: 'Cancella',
  back: 'Indietro',
  cancel: 'Annulla',
  confirm: 'Conferma',
  delete: 'Elimina',
  done: 'Fatto',
  loading: 'Caricamento...',
  ovdPullRefresh: { pulling: 'Tira per aggiornare...', loosing: 'Rilascia per aggiornare...' },
  ovdDialog: { additional: 'Aggiuntivo' },
  ovdPreview: { reupload: 'Carica di nuovo' },
  ovdSidebar: { label: 'Barra laterale' },
  ovdCalendar: calendarTexts('it-IT', {
    confirm: 'Conferma',
    start: 'Inizio',
    end: 'Fine',
    notSelected: 'Non selezionato',
    changeMonthYear: 'Cambia mese e anno, vista corrente è',
  }),
};
