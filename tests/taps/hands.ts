import type { Page } from 'playwright';

/** Something to tap: its text, and which of the controls with this text it is. */
export interface Target {
  name: string;
  nth: number;
}

/** Runs in the page: all that a finger can reach there, from top to bottom. */
function findTargets(wanted?: Target): { targets: Target[]; at?: { x: number; y: number } } {
  const CONTROLS =
    'button, a, input, select, textarea, summary, [role="button"], [role="switch"], [role="slider"]';
  const pointer = (element: Element | null) => !!element && getComputedStyle(element).cursor === 'pointer';
  const targets: Target[] = [];
  const counts = new Map<string, number>();
  for (const element of document.querySelectorAll<HTMLElement>('#app *, .ovd-popup *, body > div *')) {
    const isTarget = element.matches(CONTROLS) || (pointer(element) && !pointer(element.parentElement));
    if (!isTarget || element.matches(':disabled, [aria-disabled="true"]')) continue;
    const box = element.getBoundingClientRect();
    if (box.width < 4 || box.height < 4) continue;
    const middle = () => {
      const { left, top, width, height } = element.getBoundingClientRect();
      return { x: left + width / 2, y: top + height / 2 };
    };
    const isOnTop = () => {
      const { x, y } = middle();
      const hit = document.elementFromPoint(x, y);
      return !!hit && (element.contains(hit) || hit.contains(element));
    };
    const { y } = middle();
    if (y < 0 || y > innerHeight) element.scrollIntoView({ block: 'center' });
    if (!isOnTop()) continue;
    const words = element.getAttribute('aria-label') || element.textContent?.trim().replace(/\s+/g, ' ');
    const name = (words || element.dataset.testid || element.className?.toString() || element.tagName).slice(
      0,
      40,
    );
    const nth = counts.get(name) ?? 0;
    counts.set(name, nth + 1);
    targets.push({ name, nth });
    if (wanted?.name === name && wanted.nth === nth) return { targets, at: middle() };
  }
  return { targets };
}

export const targetsOf = async (page: Page): Promise<Target[]> =>
  (await page.evaluate(findTargets, undefined)).targets;

/** Taps the target where it is now, as a finger does. Answers whether it was there. */
export async function tap(page: Page, target: Target): Promise<boolean> {
  const { at } = await page.evaluate(findTargets, target);
  if (at) await page.mouse.click(at.x, at.y);
  return !!at;
}
