/*
 * Runs the planner page: it loads a table from the server, renders it with the chosen columns and
 * handles deletion. The chosen columns live in currentVisibleFields for as long as the page is
 * open; a change to them is followed by loadData, which fetches again and replaces the table and
 * its field panel together. Since that markup is replaced so often, clicks and changes are handled
 * by two listeners on the document. The same functions are also put on the global object.
 */
import * as markup from './markup';
import { emptyState, fieldPanelMarkup, type PlannerRecord, tableMarkup } from './markup';
import { fieldConfigs, type Table, tables } from './tables';

const fieldsOf = (table: Table, kind: 'core' | 'all') => {
  const { core, extended } = fieldConfigs[table];
  // Returns a new array, because toggleField pushes onto the list it gets and must not alter the
  // shared configuration.
  return kind === 'core' ? [...core] : [...core, ...extended];
};

const currentVisibleFields = Object.fromEntries(
  tables.map((table) => [table, fieldsOf(table, 'core')]),
) as Record<Table, string[]>;

const listOf = (table: Table) => document.getElementById(`${table}-list`)!;

/** A slow answer must not replace that of a later request for the same table. */
const latestLoad = new Map<Table, symbol>();

async function loadData(table: Table): Promise<void> {
  // Each call gets a unique symbol, even for the same table. If a second load starts before the
  // first is answered, the map holds the second symbol and the first result is dropped, whether it
  // is content or an error.
  const load = Symbol(table);
  latestLoad.set(table, load);
  const list = listOf(table);
  list.innerHTML = '<div class="loading">正在加载数据...</div>';
  let content: string;
  try {
    const answer = await fetch(`/api/${table}`);
    content = renderGenericTable(table, await answer.json());
  } catch (error) {
    console.error(`loading ${table} failed`, error);
    content = emptyState('加载失败', '请检查网络连接');
  }
  if (latestLoad.get(table) === load) list.innerHTML = content;
}

const createFieldControlPanel = (table: Table) => fieldPanelMarkup(table, currentVisibleFields[table]);

function renderGenericTable(table: Table, records: PlannerRecord[]): string {
  // An error answer from the server is a JSON object, not a list. Throwing here brings it to the
  // catch in loadData, which shows the failure message.
  if (!Array.isArray(records)) throw new TypeError('the answer is no list');
  return createFieldControlPanel(table) + tableMarkup(table, currentVisibleFields[table], records);
}

function showTab(table: Table): Promise<void> {
  for (const pane of document.querySelectorAll('.tab-pane')) {
    pane.classList.toggle('active', pane.id === table);
  }
  for (const button of document.querySelectorAll<HTMLElement>('.tab-button')) {
    button.classList.toggle('active', button.dataset.table === table);
  }
  return loadData(table);
}

function toggleField(table: Table, field: string, visible: boolean): Promise<void> {
  // A field that is shown again goes to the end, so its column becomes the last one. Showing a
  // field that is already visible changes nothing.
  const others = currentVisibleFields[table].filter((shown) => shown !== field);
  if (!visible) currentVisibleFields[table] = others;
  else if (!currentVisibleFields[table].includes(field)) currentVisibleFields[table].push(field);
  return loadData(table);
}

function showFields(table: Table, kind: 'core' | 'all'): Promise<void> {
  // Discards the choice made by single checkboxes and restores the configured order.
  currentVisibleFields[table] = fieldsOf(table, kind);
  updateFieldCheckboxes(table);
  return loadData(table);
}

function updateFieldCheckboxes(table: Table): void {
  for (const box of listOf(table).querySelectorAll<HTMLInputElement>('input[type="checkbox"]')) {
    box.checked = currentVisibleFields[table].includes(box.value);
  }
}

function toggleFieldPanel(table: Table): void {
  const body = document.getElementById(`field-control-body-${table}`)!;
  body.hidden = !body.hidden;
  // The label names what the next click does, so it is the opposite of the current state.
  document.getElementById(`toggle-text-${table}`)!.textContent = body.hidden ? '展开' : '收起';
}

async function deleteRecord(table: Table, id: string): Promise<void> {
  if (!confirm('确定要删除这条记录吗？')) return;
  let answer: { success?: boolean; error?: string };
  try {
    // Encoding keeps an id with a slash in one path segment; the server decodes it.
    const response = await fetch(`/api/${table}/${encodeURIComponent(id)}`, { method: 'DELETE' });
    answer = await response.json();
  } catch (error) {
    console.error(`deleting from ${table} failed`, error);
    alert('删除失败，请检查网络连接');
    return;
  }
  // The outcome is read from the body, not from the HTTP status: an unknown id is answered with
  // status 200 and success false.
  if (answer.success) {
    // The reload starts first, because alert blocks until it is dismissed.
    void loadData(table);
    alert('删除成功！');
  } else {
    alert(`删除失败：${answer.error || '未知错误'}`);
  }
}

const NAMES = {
  Plan: ['plans', '计划'],
  FocusRecord: ['focus_records', '专注记录'],
  PlanRecord: ['plan_records', '任务记录'],
  Tag: ['tags', '标签'],
} as const;

/**
 * Gives four functions per entry. For Tag these are createTag, editTag, deleteTag and
 * renderTagsTable.
 */
const recordCalls = Object.entries(NAMES).flatMap(([name, [table, label]]) => [
  [`create${name}`, () => alert(`${label}创建功能正在开发中...`)],
  [`edit${name}`, () => alert(`${label}编辑功能正在开发中...`)],
  [`delete${name}`, (id: string) => deleteRecord(table, id)],
  [`render${name}sTable`, (records: PlannerRecord[]) => renderGenericTable(table, records)],
]);

/** The functions that the page's markup and the console may call. */
Object.assign(globalThis, Object.fromEntries(recordCalls), {
  showTab,
  loadData,
  toggleField,
  showCoreFields: (table: Table) => showFields(table, 'core'),
  showAllFields: (table: Table) => showFields(table, 'all'),
  updateFieldCheckboxes,
  toggleFieldPanel,
  createFieldControlPanel,
  renderGenericTable,
  formatFieldValue: markup.formatFieldValue,
  escapeHtml: markup.escapeHtml,
  truncateText: markup.truncateText,
  getStatusBadge: markup.getStatusBadge,
});

/**
 * The keys are the data-action values that the markup builders write.
 */
const actions: Record<string, (table: Table, id: string) => unknown> = {
  delete: deleteRecord,
  core: (table) => showFields(table, 'core'),
  all: (table) => showFields(table, 'all'),
  collapse: toggleFieldPanel,
};

document.addEventListener('click', ({ target }) => {
  // The click may land on the span inside a button, so the search goes up from the target.
  const button = target instanceof Element && target.closest<HTMLElement>('[data-action]');
  if (!button) return;
  // Only delete buttons carry an id; the other actions ignore it.
  const { action = '', table, id = '' } = button.dataset;
  void actions[action]?.(table as Table, id);
});

document.addEventListener('change', ({ target }) => {
  // The checkboxes of the field panel carry data-table, which tells them from other inputs.
  if (!(target instanceof HTMLInputElement) || !target.dataset.table) return;
  void toggleField(target.dataset.table as Table, target.value, target.checked);
});

void loadData('plans');
