/*
 * Holds the Thai texts, with general words first and the calendar's part built by `calendarTexts`
 * at the end.
 */
import { calendarTexts } from './calendar-texts';

/**
 * The space in `changeMonthYear` separates two phrases, since Thai sets no comma there.
 */
export const thTH = {
  name: 'ชื่อ',
  save: 'บันทึก',
  clear: 'ล้าง',
  back: 'กลับ',
  cancel: 'ยกเลิก',
  confirm: 'ยืนยัน',
  delete: 'ลบ',
  done: 'เสร็จสิ้น',
  loading: 'กำลังโหลด...',
  ovdPullRefresh: { pulling: 'ดึงเพื่อรีเฟรช...', loosing: 'ปล่อยเพื่อรีเฟรช...' },
  ovdDialog: { additional: 'เพิ่มเติม' },
  ovdPreview: { reupload: 'อัปโหลดอีกครั้ง' },
  ovdSidebar: { label: 'แถบด้านข้าง' },
  ovdCalendar: calendarTexts('th-TH', {
    confirm: 'ยืนยัน',
    start: 'เริ่มต้น',
    end: 'สิ้นสุด',
    notSelected: 'ยังไม่ได้เลือก',
    changeMonthYear: 'เปลี่ยนเดือนและปี มุมมองปัจจุบันคือ',
  }),
};
