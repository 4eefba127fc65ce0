/*
 * Holds the Kazakh texts; those of the calendar are passed through `calendarTexts` instead of
 * being stored directly.
 */
import { calendarTexts } from './calendar-texts';

/**
 * `changeMonthYear` ends with a colon, so whatever names the current view can follow without being
 * inflected.
 */
export const kkKZ = {
  name: 'Аты',
  save: 'Сақтау',
  clear: 'Тазалау',
  back: 'Артқа',
  cancel: 'Бас тарту',
  confirm: 'Растау',
  delete: 'Жою',
  done: 'Дайын',
  loading: 'Жүктелуде...',
  ovdPullRefresh: { pulling: 'Жаңарту үшін тартыңыз...', loosing: 'Жаңарту үшін жіберіңіз...' },
  ovdDialog: { additional: 'Қосымша' },
  ovdPreview: { reupload: 'Қайта жүктеп салу' },
  ovdSidebar: { label: 'Бүйірлік тақта' },
  ovdCalendar: calendarTexts('kk-KZ', {
    confirm: 'Растау',
    start: 'Басы',
    end: 'Соңы',
    notSelected: 'Таңдалмаған',
    changeMonthYear: 'Ай мен жылды өзгерту, ағымдағы көрініс:',
  }),
};
