/*
 * Turns records and field settings into HTML strings, without touching the DOM. tableMarkup builds
 * a row per record, and each cell passes through formatFieldValue before it is cut and escaped.
 * fieldPanelMarkup builds the checkboxes and buttons that choose the columns. The data-action,
 * data-table and data-id attributes written here are what the page's listeners read to act on a
 * click or change.
 */
import { fieldConfigs, fieldLabels, statusMap, type Table } from './tables';

// Records come from a server and may hold any text: what is returned here is safe to become markup.

export type PlannerRecord = Record<string, unknown>;

const CELL_LENGTH = 50;

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

export function escapeHtml(text: unknown): string {
  // null and undefined become empty text. One pass over the characters means that the & of a new
  // entity is not escaped again.
  return String(text ?? '').replace(/[&<>"']/g, (character) => ENTITIES[character]!);
}

export function truncateText(text: string, maxLength: number): string {
  // The dots come on top of the limit, so a cut text has maxLength + 3 characters.
  return text.length > maxLength ? `${text.slice(0, maxLength)}...` : text;
}

export function getStatusBadge(status: unknown): string {
  // The class comes from the map or this constant, never from the record, so only the text needs
  // escaping.
  const { text, className } = statusMap.get(String(status)) ?? {
    text: String(status),
    className: 'status-needs-action',
  };
  return `<span class="status-badge ${className}">${escapeHtml(text)}</span>`;
}

/** The text of a cell; of a status its badge, as markup. */
export function formatFieldValue(field: string, value: unknown, _record?: PlannerRecord): string {
  // Number 0 and false must get past this line, since they have meanings below, such as 'Android'
  // and '否'.
  if (value === undefined || value === null || value === '' || value === '0') return '无';
  // The match is case-sensitive: execTime is a time, but timerDuration is not and shows 0 as '0'.
  if (field.includes('Date') || field.includes('Time')) {
    return value === 0 ? '无' : new Date(value as string | number).toLocaleString();
  }
  if (typeof value === 'boolean') return value ? '是' : '否';
  if (field === 'platform') return value === 0 ? 'Android' : 'iOS';
  if (field === 'status') return getStatusBadge(value);
  return String(value);
}

function cell(field: string, record: PlannerRecord): string {
  const text = formatFieldValue(field, record[field], record);
  // The badge is already markup; escaping or cutting it would break its tags.
  if (field === 'status') return `<td>${text}</td>`;
  // Cuts before escaping, so that the cut cannot split an entity such as &amp; and the limit
  // counts visible characters.
  return `<td title="${escapeHtml(text)}">${escapeHtml(truncateText(text, CELL_LENGTH))}</td>`;
}

function row(table: Table, fields: readonly string[], record: PlannerRecord): string {
  const id = escapeHtml(record.id);
  return `<tr>${fields.map((field) => cell(field, record)).join('')}<td class="actions"><button type="button" class="btn btn-danger" data-action="delete" data-table="${table}" data-id="${id}">删除</button></td></tr>`;
}

export function tableMarkup(
  table: Table,
  fields: readonly string[],
  records: readonly PlannerRecord[],
): string {
  if (!records.length) return emptyState('暂无数据', '点击上方按钮添加数据');
  const heads = [...fields.map((field) => fieldLabels[field] ?? field), '操作'];
  const head = heads.map((label) => `<th>${escapeHtml(label)}</th>`).join('');
  const body = records.map((record) => row(table, fields, record)).join('');
  return `<div class="table-container"><table class="data-table"><thead><tr>${head}</tr></thead><tbody>${body}</tbody></table></div>`;
}

/**
 * Both arguments are inserted unescaped, so callers pass fixed text, not text from a record.
 */
export function emptyState(heading: string, text: string): string {
  return `<div class="empty-state"><h3>${heading}</h3><p>${text}</p></div>`;
}

function fieldGroup(table: Table, title: string, fields: readonly string[], visible: readonly string[]) {
  const boxes = fields.map((field) => {
    const checked = visible.includes(field) ? ' checked' : '';
    return `<label><input type="checkbox" data-table="${table}" value="${field}"${checked}>${fieldLabels[field]}</label>`;
  });
  return `<div class="field-group"><h4>${title}</h4>${boxes.join('')}</div>`;
}

export function fieldPanelMarkup(table: Table, visible: readonly string[]): string {
  const { core, extended } = fieldConfigs[table];
  // The span takes an id only where its label changes later, as with the collapse button.
  const button = (action: string, label: string, id = '') =>
    `<button type="button" class="btn btn-small" data-action="${action}" data-table="${table}"><span${id && ` id="${id}"`}>${label}</span></button>`;
  return `<div class="field-control-panel"><div class="field-control-header"><h3>字段显示控制</h3><div>${button(
    'core',
    '仅显示核心字段',
  )}${button('all', '显示所有字段')}${button('collapse', '收起', `toggle-text-${table}`)}</div></div><div class="field-control-body" id="field-control-body-${table}">${fieldGroup(
    table,
    '核心字段',
    core,
    visible,
  )}${fieldGroup(table, '扩展字段', extended, visible)}</div></div>`;
}
