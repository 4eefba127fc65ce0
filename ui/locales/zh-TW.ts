/*
 * Holds the texts in Traditional Chinese; the calendar's come through `calendarTexts`.
 */
import { calendarTexts } from './calendar-texts';

/**
 * Sunday is “週日” here and “周日” in `zh-CN`, so the two cannot share calendar names.
 */
export const zhTW = {
  name: '姓名',
  save: '儲存',
  clear: '清除',
  back: '返回',
  cancel: '取消',
  confirm: '確認',
  delete: '刪除',
  done: '完成',
  loading: '載入中...',
  ovdPullRefresh: { pulling: '下拉即可重新整理...', loosing: '放開即可重新整理...' },
  ovdDialog: { additional: '附加的' },
  ovdPreview: { reupload: '重新上傳' },
  ovdSidebar: { label: '側邊欄' },
  ovdCalendar: calendarTexts('zh-TW', {
    confirm: '確認',
    start: '開始',
    end: '結束',
    notSelected: '未選擇',
    changeMonthYear: '更改月份和年份，目前檢視是',
  }),
};
