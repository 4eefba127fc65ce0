/*
 * Holds the texts in Simplified Chinese, including a calendar made by `calendarTexts`.
 */
import { calendarTexts } from './calendar-texts';

/**
 * The tests expect “周日” but the short form “日”, and “一月” but “12月”.
 */
export const zhCN = {
  name: '姓名',
  save: '保存',
  clear: '清空',
  back: '返回',
  cancel: '取消',
  confirm: '确认',
  delete: '删除',
  done: '完成',
  loading: '加载中...',
  ovdPullRefresh: { pulling: '下拉即可刷新...', loosing: '释放即可刷新...' },
  ovdDialog: { additional: '附加的' },
  ovdPreview: { reupload: '重新上传' },
  ovdSidebar: { label: '侧边栏' },
  ovdCalendar: calendarTexts('zh-CN', {
    confirm: '确认',
    start: '开始',
    end: '结束',
    notSelected: '未选择',
    changeMonthYear: '更改月份和年份，当前视图是',
  }),
};
