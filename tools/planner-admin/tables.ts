// What the planner's database holds, and how the page names it.

export const tables = ['plans', 'focus_records', 'plan_records', 'tags'] as const;
/**
 * Derived from the list, so a new name there makes the compiler ask for its entry in fieldConfigs
 * and in the server's samples.
 */
export type Table = (typeof tables)[number];

/**
 * The order of the names is the order of the columns and of the checkboxes.
 */
interface FieldConfig {
  /** Shown at start. */
  core: readonly string[];
  /**
   * Added after the core fields when all are shown. A name in both lists would give two columns,
   * which is why tags leaves createdDate out of the shared fields.
   */
  extended: readonly string[];
}

/**
 * Trimming first keeps outer spaces from giving empty names.
 */
const words = (text: string) => text.trim().split(/\s+/);

const UPKEEP = words('isDeleted version isSynced createdDate modifiedDate deleteDate lastSyncDate platform');

/**
 * The names also steer the formatting: one that contains Date or Time is shown as a local date and
 * time.
 */
export const fieldConfigs: Readonly<Record<Table, FieldConfig>> = {
  plans: {
    core: words('id summary taskDescription status startDate icon'),
    extended: [
      ...words('userId endDate repeatRule repeatRulePlainText priority reminderDate reminderRule'),
      ...words('hasSetReminderNotification execTime color category tagId toolType toolId timerDuration'),
      ...UPKEEP,
    ],
  },
  focus_records: {
    core: words('id duration type status startDate endDate'),
    extended: ['userId', 'recordId', ...UPKEEP],
  },
  plan_records: {
    core: words('id status taskId executionDate note'),
    extended: ['userId', 'noteDate', 'timerRecordId', ...UPKEEP],
  },
  tags: {
    core: words('id name icon createdDate'),
    extended: ['userId', ...UPKEEP.filter((field) => field !== 'createdDate')],
  },
};

/**
 * A field in fieldConfigs needs a label here: the column heads fall back to the field's name, but
 * the checkboxes do not, and the compiler does not report a missing key.
 */
export const fieldLabels: Readonly<Record<string, string>> = {
  id: 'ID',
  userId: '用户ID',
  summary: '标题',
  taskDescription: '描述',
  status: '状态',
  startDate: '开始时间',
  endDate: '结束时间',
  repeatRule: '重复规则',
  repeatRulePlainText: '重复规则文本',
  priority: '优先级',
  reminderDate: '提醒时间',
  reminderRule: '提醒规则',
  hasSetReminderNotification: '开启提醒',
  execTime: '执行时间',
  color: '颜色',
  icon: '图标',
  category: '分类',
  tagId: '标签ID',
  name: '名称',
  toolType: '工具类型',
  toolId: '工具ID',
  timerDuration: '计时器时长',
  isDeleted: '是否删除',
  version: '版本',
  isSynced: '已同步',
  createdDate: '创建时间',
  modifiedDate: '修改时间',
  deleteDate: '删除时间',
  lastSyncDate: '最后同步时间',
  platform: '平台',
  duration: '时长(分钟)',
  type: '类型',
  recordId: '记录ID',
  taskId: '任务ID',
  note: '笔记',
  noteDate: '笔记时间',
  executionDate: '执行时间',
  timerRecordId: '计时器记录ID',
};

/**
 * The text is escaped when the badge is built, but the class name is inserted as it is.
 */
interface StatusBadge {
  text: string;
  className: string;
}

/**
 * The tint 'completed' gives the class status-completed, so several statuses can share one look.
 */
const badge = (text: string, tint: string): StatusBadge => ({ text, className: `status-${tint}` });

/** By the status of a record; every other status shows itself. */
export const statusMap = new Map([
  ['COMPLETED', badge('已完成', 'completed')],
  ['IN-PROCESS', badge('进行中', 'in-progress')],
  ['NEEDS-ACTION', badge('待处理', 'needs-action')],
  ['CANCELLED', badge('已取消', 'cancelled')],
  ['active', badge('活跃', 'in-progress')],
  ['paused', badge('暂停', 'needs-action')],
  ['completed', badge('完成', 'completed')],
  ['cancelled', badge('取消', 'cancelled')],
]);
