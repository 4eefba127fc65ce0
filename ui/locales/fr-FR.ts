/*
 * Gives the French wording of buttons, hints and the calendar, where `calendarTexts` takes the
 * phrases written here.
 */
import { calendarTexts } from './calendar-texts';

/**
 * The apostrophe in “l’année” is the typographic one; a straight one would end the single-quoted
 * string.
 */
export const frFR = {
  name: 'Nom',
  save: 'Enregistrer',
  clear: 'Effacer',
  back: 'Retour',
  cancel: 'Annuler',
  confirm: 'Confirmer',
  delete: 'Supprimer',
  done: 'Terminé',
  loading: 'Chargement...',
  ovdPullRefresh: { pulling: 'Tirer pour actualiser...', loosing: 'Relâcher pour actualiser...' },
  ovdDialog: { additional: 'Supplémentaire' },
  ovdPreview: { reupload: 'Téléverser à nouveau' },
  ovdSidebar: { label: 'Barre latérale' },
  ovdCalendar: calendarTexts('fr-FR', {
    confirm: 'Confirmer',
    start: 'Début',
    end: 'Fin',
    notSelected: 'Non sélectionné',
    changeMonthYear: 'Changer le mois et l’année, la vue actuelle est',
  }),
};
