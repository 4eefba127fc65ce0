/*
 * Holds the texts in European Portuguese, as in “A carregar...” and “Guardar”, with a calendar
 * part from `calendarTexts`.
 */
import { calendarTexts } from './calendar-texts';

/**
 * The tag `pt-PT` has to fit this wording, as it is passed on separately from the phrases.
 */
export const ptPT = {
  name: 'Nome',
  save: 'Guardar',
  clear: 'Limpar',
  back: 'Voltar',
  cancel: 'Cancelar',
  confirm: 'Confirmar',
  delete: 'Eliminar',
  done: 'Concluído',
  loading: 'A carregar...',
  ovdPullRefresh: { pulling: 'Puxe para atualizar...', loosing: 'Solte para atualizar...' },
  ovdDialog: { additional: 'Adicional' },
  ovdPreview: { reupload: 'Carregar novamente' },
  ovdSidebar: { label: 'Barra lateral' },
  ovdCalendar: calendarTexts('pt-PT', {
    confirm: 'Confirmar',
    start: 'Início',
    end: 'Fim',
    notSelected: 'Não selecionado',
    changeMonthYear: 'Alterar mês e ano, a vista atual é',
  }),
};
