/*
 * Checks the markup builders as pure functions from records to strings, without a DOM: how empty
 * and zero values read, where long text is cut, and that text from records is escaped.
 */
import { expect, it } from 'vitest';
import { fieldPanelMarkup, formatFieldValue, tableMarkup } from './markup';

// Number 0 means something different by field, while the string '0' counts as empty. The status
// 'constructor' shows that the lookup finds no inherited object members.
it.each<[field: string, value: unknown, shown: string]>([
  ['platform', 0, 'Android'],
  ['platform', 1, 'iOS'],
  ['platform', '0', '无'],
  ['createdDate', 0, '无'],
  ['execTime', 0, '无'],
  ['timerDuration', 0, '0'],
  ['priority', 0, '0'],
  ['isSynced', false, '否'],
  ['createdDate', 1e12, new Date(1e12).toLocaleString()],
  ['status', 'DONE', '<span class="status-badge status-needs-action">DONE</span>'],
  ['status', 'constructor', '<span class="status-badge status-needs-action">constructor</span>'],
])('%s %j shows %s', (field, value, shown) => {
  expect(formatFieldValue(field, value)).toBe(shown);
});

it('cuts a long text, whose tooltip has all of it', () => {
  // The limit is inclusive: 50 characters stay whole, 51 are cut.
  const cells = tableMarkup(
    'tags',
    ['name', 'icon'],
    [{ id: 1, name: 'a'.repeat(50), icon: 'b'.repeat(51) }],
  );
  expect(cells).toContain(`>${'a'.repeat(50)}<`);
  expect(cells).toContain(`title="${'b'.repeat(51)}">${'b'.repeat(50)}...<`);
});

it('shows markup in a record as text', () => {
  const hostile = `"><img src=x onerror='alert(1)'>`;
  const markup = tableMarkup(
    'plans',
    ['summary', 'status'],
    [{ id: hostile, summary: hostile, status: hostile }],
  );
  expect(markup).not.toContain('<img');
  // The four places are the tooltip and text of the summary, the badge, and the data-id of the
  // delete button.
  expect(markup.match(/&quot;&gt;&lt;img src=x onerror=&#39;alert\(1\)&#39;&gt;/g)).toHaveLength(4);
});

it('keeps the column of actions when every field is hidden', () => {
  expect(tableMarkup('tags', [], [{ id: 1 }])).toContain('<tr><th>操作</th></tr>');
  expect(fieldPanelMarkup('tags', [])).not.toContain('checked');
});
