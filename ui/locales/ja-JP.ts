/*
 * Holds the Japanese texts, with the calendar's part made by `calendarTexts` for the tag `ja-JP`.
 */
import { calendarTexts } from './calendar-texts';

/**
 * `confirm` is worded twice, here and for the calendar.
 */
export const jaJP = {
  name: '名前',
  save: '保存',
  clear: 'クリア',
  back: '戻る',
  cancel: 'キャンセル',
  confirm: '確認',
  delete: '削除',
  done: '完了',
  loading: '読み込み中...',
  ovdPullRefresh: { pulling: '引っ張って更新...', loosing: '離して更新...' },
  ovdDialog: { additional: '追加' },
  ovdPreview: { reupload: '再アップロード' },
  ovdSidebar: { label: 'サイドバー' },
  ovdCalendar: calendarTexts('ja-JP', {
    confirm: '確認',
    start: '開始',
    end: '終了',
    notSelected: '未選択',
    changeMonthYear: '年月を変更、現在の表示は',
  }),
};
