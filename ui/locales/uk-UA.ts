/*
 * Holds the Ukrainian texts in one object, whose calendar part is what `calendarTexts` returns for
 * `uk-UA`.
 */
import { calendarTexts } from './calendar-texts';

/**
 * “Ім’я” has a typographic apostrophe, as a straight one would end the string in these quotes.
 */
export const ukUA = {
  name: 'Ім’я',
  save: 'Зберегти',
  clear: 'Очистити',
  back: 'Назад',
  cancel: 'Скасувати',
  confirm: 'Підтвердити',
  delete: 'Видалити',
  done: 'Готово',
  loading: 'Завантаження...',
  ovdPullRefresh: { pulling: 'Потягніть, щоб оновити...', loosing: 'Відпустіть, щоб оновити...' },
  ovdDialog: { additional: 'Додатково' },
  ovdPreview: { reupload: 'Завантажити знову' },
  ovdSidebar: { label: 'Бічна панель' },
  ovdCalendar: calendarTexts('uk-UA', {
    confirm: 'Підтвердити',
    start: 'Початок',
    end: 'Кінець',
    notSelected: 'Не вибрано',
    changeMonthYear: 'Змінити місяць і рік, поточний вигляд:',
  }),
};
