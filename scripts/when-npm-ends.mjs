/**
 * npm runs a script beneath a shell. A signal that ends npm ends the shell too, but not the script: this calls
 * `end` then.
 */
export function whenNpmEnds(end) {
  if (!process.env.npm_lifecycle_event) return;
  const shell = process.ppid;
  const watch = setInterval(() => {
    if (process.ppid === shell) return;
    clearInterval(watch);
    end();
  }, 500);
  watch.unref();
}
