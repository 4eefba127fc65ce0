import type { RouterScrollBehavior } from 'vue-router';

/** How long the content of a page may take to come back. */
const PATIENCE = 2000;

/** A new page opens at its top, one that the user returns to where it was left. */
export const scrollBehavior: RouterScrollBehavior = async (_to, _from, left) => {
  if (!left) return { left: 0, top: 0 };
  const { href } = location;
  await untilPageReaches(left.top);
  return location.href === href && left;
};

function untilPageReaches(top: number): Promise<void> {
  return new Promise((resolve) => {
    const observer = new ResizeObserver(() => {
      if (document.documentElement.scrollHeight - innerHeight >= top) finish();
    });
    const timer = setTimeout(finish, PATIENCE);
    function finish() {
      observer.disconnect();
      clearTimeout(timer);
      resolve();
    }
    // It reports at once, too.
    observer.observe(document.body);
  });
}
