/*
 * Holds the Spanish texts as plain strings, except for the calendar, whose phrases pass through
 * `calendarTexts` along with the tag `es-ES`.
 */
import { calendarTexts } from './calendar-texts';

/**
 * `changeMonthYear` stops after “es”, so it reads as complete only with a view named after it.
 */
export const esES = {
  name: 'Nombre',
  save: 'Guardar',
  clear: 'Limpiar',
  back: 'Atrás',
  cancel: 'Cancelar',
  confirm: 'Confirmar',
  delete: 'Eliminar',
  done: 'Hecho',
  loading: 'Cargando...',
  ovdPullRefresh: { pulling: 'Desliza para actualizar...', loosing: 'Suelta para actualizar...' },
  ovdDialog: { additional: 'Adicional' },
  ovdPreview: { reupload: 'Subir de nuevo' },
  ovdSidebar: { label: 'Barra lateral' },
  ovdCalendar: calendarTexts('es-ES', {
    confirm: 'Confirmar',
    start: 'Inicio',
    end: 'Fin',
    notSelected: 'No seleccionado',
    changeMonthYear: 'Cambiar mes y año, vista actual es',
  }),
};
