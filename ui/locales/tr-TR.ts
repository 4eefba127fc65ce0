/*
 * Provides the Turkish texts; the calendar's phrases go to `calendarTexts` together with the tag
 * `tr-TR`.
 */
import { calendarTexts } from './calendar-texts';

/**
 * “İptal” needs its dotted capital, which is a letter of its own in Turkish.
 */
export const trTR = {
  name: 'Ad',
  save: 'Kaydet',
  clear: 'Temizle',
  back: 'Geri',
  cancel: 'İptal',
  confirm: 'Onayla',
  delete: 'Sil',
  done: 'Bitti',
  loading: 'Yükleniyor...',
  ovdPullRefresh: { pulling: 'Yenilemek için çekin...', loosing: 'Yenilemek için bırakın...' },
  ovdDialog: { additional: 'Ek' },
  ovdPreview: { reupload: 'Yeniden yükle' },
  ovdSidebar: { label: 'Kenar çubuğu' },
  ovdCalendar: calendarTexts('tr-TR', {
    confirm: 'Onayla',
    start: 'Başlangıç',
    end: 'Bitiş',
    notSelected: 'Seçilmedi',
    changeMonthYear: 'Ayı ve yılı değiştir, geçerli görünüm:',
  }),
};
