/*
 * Provides the Korean texts: general words at the top level, and special ones in nested objects.
 */
import { calendarTexts } from './calendar-texts';

/**
 * The calendar has its own `confirm`, separate from the general one.
 */
export const koKR = {
  name: '이름',
  save: '저장',
  clear: '지우기',
  back: '뒤로',
  cancel: '취소',
  confirm: '확인',
  delete: '삭제',
  done: '완료',
  loading: '로딩 중...',
  ovdPullRefresh: { pulling: '당겨서 새로고침...', loosing: '놓아서 새로고침...' },
  ovdDialog: { additional: '추가' },
  ovdPreview: { reupload: '다시 업로드' },
  ovdSidebar: { label: '사이드바' },
  ovdCalendar: calendarTexts('ko-KR', {
    confirm: '확인',
    start: '시작',
    end: '종료',
    notSelected: '선택되지 않음',
    changeMonthYear: '월과 연도 변경, 현재 보기는',
  }),
};
