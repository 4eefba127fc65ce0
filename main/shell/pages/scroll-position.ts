import type { RouterScrollBehavior } from 'vue-router';

/** How long to wait until the content of a page is there again. */
const PATIENCE = 2000;

/** New pages open at the top. When the user goes back to a page, it is scrolled to where he left it. */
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
    // The observer also reports the current size at once.
    observer.observe(document.body);
  });
}
