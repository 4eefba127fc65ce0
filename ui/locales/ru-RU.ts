/*
 * Holds the Russian texts as fixed strings, while the calendar's come from a call to
 * `calendarTexts` at load time.
 */
import { calendarTexts } from './calendar-texts';

/**
 * The colon after “текущий вид” lets the view's name follow in its basic form.
 */
export const ruRU = {
  name: 'Имя',
  save: 'Сохранить',
  clear: 'Очистить',
  back: 'Назад',
  cancel: 'Отмена',
  confirm: 'Подтвердить',
  delete: 'Удалить',
  done: 'Готово',
  loading: 'Загрузка...',
  ovdPullRefresh: { pulling: 'Потяните, чтобы обновить...', loosing: 'Отпустите, чтобы обновить...' },
  ovdDialog: { additional: 'Дополнительно' },
  ovdPreview: { reupload: 'Загрузить снова' },
  ovdSidebar: { label: 'Боковая панель' },
  ovdCalendar: calendarTexts('ru-RU', {
    confirm: 'Подтвердить',
    start: 'Начало',
    end: 'Конец',
    notSelected: 'Не выбрано',
    changeMonthYear: 'Изменить месяц и год, текущий вид:',
  }),
};
