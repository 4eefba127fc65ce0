/**
 * npm runs a script beneath a shell. A signal that ends npm ends the shell too, but not the script: this calls
 * `end` then, and also when the script itself is to end. What it has started would go on for hours.
 */
export function whenNpmEnds(end) {
  process.once('SIGTERM', end);
  if (!process.env.npm_lifecycle_event) return;
  const shell = process.ppid;
  const watch = setInterval(() => {
    if (process.ppid === shell) return;
    clearInterval(watch);
    end();
  }, 500);
  watch.unref();
}
