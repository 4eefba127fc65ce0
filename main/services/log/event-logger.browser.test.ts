import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EventLogger } from './event-logger';

const events = EventLogger.getInstance();

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'info').mockReturnValue();
  events.start();
});
afterEach(() => {
  events.stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
  document.body.innerHTML = '';
});

function show(html: string): void {
  document.body.innerHTML = html;
}

const find = <T extends Element = HTMLElement>(selector: string) => document.querySelector<T>(selector)!;

/** The log entry of the last tap or change. */
function lastEntry(): unknown {
  vi.advanceTimersByTime(300);
  return vi.mocked(console.info).mock.lastCall?.at(-1);
}

const tap = (selector: string) => find(selector).dispatchEvent(new MouseEvent('click', { bubbles: true }));

function type(selector: string, text: string): void {
  find<HTMLInputElement>(selector).value = text;
  find(selector).dispatchEvent(new Event('change', { bubbles: true }));
}

test.each([
  [
    `<button id="go" data-insp-path="a/b/c">${'x'.repeat(60)}</button>`,
    { id: 'go', inspPath: 'c', innerText: `${'x'.repeat(50)}...` },
  ],
  ['<img src="data:,a">', { tagName: 'img', src: 'data:,a' }],
  ['<svg class="trash icon"><use href="#a"/></svg>', { tagName: 'use', svgName: 'trash.svg' }],
  [
    '<div role="switch" aria-checked="true" id="beep"><div class="ovd-switch__node"></div></div>',
    { tagName: 'div', id: 'beep', switchStatusBefore: 'true' },
  ],
])('tells what was tapped: %s', (html, entry) => {
  show(html);
  // The innermost element, which a finger would hit.
  let target = document.body.firstElementChild!;
  while (target.firstElementChild) target = target.firstElementChild;
  target.addEventListener('click', () =>
    document.querySelector('[role]')?.setAttribute('aria-checked', 'false'),
  );
  target.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  expect(lastEntry()).toMatchObject(entry);
});

test('logs new values, but no secrets, even while an eye button shows them', () => {
  show('<input id="name"><input id="password" type="password"><i></i><input id="key" data-secret>');
  find('i').addEventListener('click', () => find('#password').setAttribute('type', 'text'));

  type('#name', 'Ada');
  expect(lastEntry()).toBe('Ada');
  type('#password', 'hunter2');
  expect(lastEntry()).toBe('***');
  tap('i');
  type('#password', 'hunter3');
  expect(lastEntry()).toBe('***');
  type('#key', 'hunter4');
  expect(lastEntry()).toBe('***');
});
